// Everything that an agent did, for as long as it exists. The state file is rewritten often, so it contains
// only the latest entries. Older ones are moved to a second file, to which entries are only appended.

import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { type AgentState, isRecord, type StateLogEntry } from '../shared/shared.ts';
import { leaveAlone, PARTLY_READABLE, readRecord } from './json-file.ts';

/** Runs, limits and other agents need no older entries. */
const KEPT = 100;
const MAX_ENTRIES = 2 * KEPT;

const olderThan = (stateFile: string) => stateFile.replace(/(\.json)?$/, '-log.jsonl');

/** An agent's state, whose log can always be read even if it was damaged; undefined when there is none. */
export function readState<State extends AgentState>(file: string): State | undefined {
  const state = readRecord<State>(file);
  if (!state) return undefined;
  const stored: unknown = state.log ?? [];
  const log = Array.isArray(stored) ? stored.filter(isRecord) : [];
  if (!Array.isArray(stored) || log.length < stored.length) leaveAlone(file, ...PARTLY_READABLE);
  return { ...state, log };
}

/** Moves old entries out of the log. Call this before saving a state. */
export function shortenLog(stateFile: string, { log }: AgentState): void {
  if (log.length <= MAX_ENTRIES) return;
  const old = log.slice(0, -KEPT).map((entry) => JSON.stringify(entry));
  // If the last line was cut off earlier, the line break separates the new lines from it.
  appendFileSync(olderThan(stateFile), `\n${old.join('\n')}`, { mode: 0o600 });
  log.splice(0, old.length);
}

/**
 * The whole log, oldest entry first. Do not call this in the main thread, since reading a long log takes a
 * moment.
 */
export function readLog(stateFile: string): StateLogEntry[] {
  const older = olderThan(stateFile);
  const lines = new Set(existsSync(older) ? readFileSync(older, 'utf8').split('\n') : []);
  // If the process ended between writing the two files, some entries are in both.
  for (const entry of readState(stateFile)?.log ?? []) lines.add(JSON.stringify(entry));
  return [...lines].flatMap((line) => {
    try {
      return [JSON.parse(line) as StateLogEntry];
    } catch {
      return [];
    }
  });
}
