// What an agent did, entry by entry, for as long as the agent exists. The state file is rewritten often, so
// it keeps only the latest entries; older ones move to a file beside it that is only added to.

import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { type AgentState, isRecord, type StateLogEntry } from '../shared/shared.ts';
import { IN_PART, leaveAlone, readRecord } from './json-file.ts';

/** Runs, limits and what agents know of each other look no further back. */
const KEPT = 100;
const MOST = 2 * KEPT;

const olderThan = (stateFile: string) => stateFile.replace(/(\.json)?$/, '-log.jsonl');

/** An agent's memory, with a log that can be read however it was spoilt; undefined while there is none. */
export function readState<State extends AgentState>(file: string): State | undefined {
  const state = readRecord<State>(file);
  if (!state) return undefined;
  const stored: unknown = state.log ?? [];
  const log = Array.isArray(stored) ? stored.filter(isRecord) : [];
  if (!Array.isArray(stored) || log.length < stored.length) leaveAlone(file, ...IN_PART);
  return { ...state, log };
}

/** Moves old entries out of the log. To be called before a state is written. */
export function shortenLog(stateFile: string, { log }: AgentState): void {
  if (log.length <= MOST) return;
  const old = log.slice(0, -KEPT).map((entry) => JSON.stringify(entry));
  // The line break keeps the new lines apart from a last one that was cut off.
  appendFileSync(olderThan(stateFile), `\n${old.join('\n')}`, { mode: 0o600 });
  log.splice(0, old.length);
}

/** The whole log, oldest first. A long one takes a moment to read: not for the main thread. */
export function readLog(stateFile: string): StateLogEntry[] {
  const older = olderThan(stateFile);
  const lines = new Set(existsSync(older) ? readFileSync(older, 'utf8').split('\n') : []);
  // An interruption between writing the two files leaves some entries in both.
  for (const entry of readState(stateFile)?.log ?? []) lines.add(JSON.stringify(entry));
  return [...lines].flatMap((line) => {
    try {
      return [JSON.parse(line) as StateLogEntry];
    } catch {
      return [];
    }
  });
}
