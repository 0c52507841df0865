// What an agent remembers between runs. The user's decisions, approved drafts and trials change the same file
// during a run. So code must not keep a state while it waits for something else: it must read, change and
// write the file in one step.

import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { type AgentState, type Iso, isClockPossible, type Ms } from '../../shared/shared.ts';
import { leaveAlone, PARTLY_READABLE, readState, shortenLog, writeJson } from '../../store/store.ts';

export interface StateFile<State extends AgentState> {
  loadState(file: string): State;
  saveState(file: string, state: State): void;
  changeState(file: string, change: (state: State) => void): State;
}

/** `asOfToday` adds what is missing in the stored state, and resets the daily values on a new day. */
export function stateFile<State extends AgentState>(
  asOfToday: (stored: Partial<State>) => State,
): StateFile<State> {
  const loadState = (file: string) => {
    const stored: Partial<State> = readState<State>(file) ?? {};
    const usual = asOfToday({});
    const spoilt = (Object.keys(usual) as (keyof State)[]).filter(
      (name) => !isLike(stored[name], usual[name]),
    );
    if (spoilt.length === 0) return asOfToday(stored);
    leaveAlone(file, ...PARTLY_READABLE);
    return asOfToday({ ...stored, ...Object.fromEntries(spoilt.map((name) => [name, undefined])) });
  };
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

/**
 * False for a value of the wrong type, which would make every run fail. Some records were lists in earlier
 * versions.
 */
function isLike(value: unknown, usual: unknown): boolean {
  if (value === undefined || value === null || usual === undefined || usual === null) return true;
  return Array.isArray(usual) ? Array.isArray(value) : typeof value === typeof usual;
}

/** What is older than `ms` began before this time. Nothing is while the clock is decades ahead. */
export const oldestKept = (ms: Ms): Ms => (isClockPossible() ? Date.now() - ms : 0);

/** Keeps the entries whose time is at most `ms` ago. */
export function youngerThan(ms: Ms, times: Record<string, Iso> | null | undefined): Record<string, Iso> {
  const oldest = oldestKept(ms);
  return Object.fromEntries(Object.entries(times ?? {}).filter(([, at]) => Date.parse(at) >= oldest));
}
