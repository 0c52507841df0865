// What an agent remembers from run to run. The user's decisions, approved drafts and trials are entered
// into the same file while a run is under way, so nobody keeps a state over a pause: it is read, changed
// and written in one go.

import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import type { AgentState, Iso, Ms } from '../../shared/shared.ts';
import { readRecord, shortenLog, writeJson } from '../../store/store.ts';

export interface StateFile<State extends AgentState> {
  loadState(file: string): State;
  saveState(file: string, state: State): void;
  changeState(file: string, change: (state: State) => void): State;
}

/** `asOfToday` completes what the file holds, of which every part may be missing, and begins a new day. */
export function stateFile<State extends AgentState>(
  asOfToday: (stored: Partial<State>) => State,
): StateFile<State> {
  const loadState = (file: string) => asOfToday(readRecord<Partial<State>>(file) ?? {});
  const saveState = (file: string, state: State) => {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    shortenLog(file, state);
    writeJson(file, state);
  };
  return {
    loadState,
    saveState,
    changeState(file, change) {
      const state = loadState(file);
      change(state);
      saveState(file, state);
      return state;
    },
  };
}

/** Of a list of things with their times those that are not older than `ms`. */
export function youngerThan(ms: Ms, times: Record<string, Iso> | null | undefined): Record<string, Iso> {
  const oldest = Date.now() - ms;
  return Object.fromEntries(Object.entries(times ?? {}).filter(([, at]) => Date.parse(at) >= oldest));
}
