// What an agent's functions pass to each other: the current work, and the model that is configured for this
// kind of agent.

import { setTimeout as pause } from 'node:timers/promises';
import type { PageWork, Work } from '../../engine/engine.ts';
import {
  addEntry,
  type LlmChat,
  loadMemory,
  type NewEntry,
  saveMemory,
  UNREADABLE_MODEL,
  UnreadableAnswer,
} from '../../generation/generation.ts';
import { type CommonConfig, type LogLevel, type WayOut, withoutBrowserWords } from '../../shared/shared.ts';

export type Writing<Config> = Work<Config> & { chat: LlmChat };
export type Browsing<Config> = PageWork<Config> & { chat: LlmChat };

/** Writes a line into the log, where the user follows what the agent does and why. */
export function say({ emit }: Pick<Work, 'emit'>, msg: string, level: LogLevel = 'info'): void {
  emit('log', { level, msg: withoutBrowserWords(msg) });
}

/** Tells the user why nothing is done now: in the log, and in the result of the run. */
export function reportBlocked(
  work: Pick<Work, 'emit'>,
  reason: string,
  level: LogLevel = 'info',
  tell = say,
): void {
  work.emit('held-back', { reason: withoutBrowserWords(reason) });
  tell(work, reason, level);
}

/** Tells the user why nothing can be done until they have done something themselves. */
export function askUser(work: Pick<Work, 'emit'>, reason: string, wayOut: WayOut, tell = say): void {
  work.emit('held-back', { reason: withoutBrowserWords(reason), wayOut });
  tell(work, reason, 'warn');
}

/** Tells the user that the model has judged nothing, and why. `error` is how it failed. */
export function reportUnjudged(work: Pick<Work, 'emit'>, error: unknown, reason: string, tell = say): void {
  if (error instanceof UnreadableAnswer) askUser(work, `${UNREADABLE_MODEL}.`, 'model', () => {});
  else work.emit('held-back', { reason: withoutBrowserWords(reason) });
  tell(work, reason, 'warn');
}

/** Returns `empty` if a page does not load in time, so that the run continues with the others. */
export async function readIfItLoads<T>(
  work: Pick<Work, 'emit'>,
  read: () => Promise<T>,
  empty: T,
): Promise<T> {
  try {
    return await read();
  } catch (error) {
    if ((error as Error | undefined)?.name !== 'TimeoutError') throw error;
    say(work, 'This page does not load. Going on without it.', 'warn');
    return empty;
  }
}

/**
 * True for a text from the queue. If the site refuses it, it stays in the queue, so its subject stays
 * reserved.
 */
export const isDrafted = ({ gate: { trigger } }: Pick<Work, 'gate'>): boolean =>
  trigger === 'planned' || trigger === 'asked';

/** Remembers a text, so that the agent's next ones say something else. */
export function addToMemory({ memoryFile }: Pick<Work, 'memoryFile'>, text: NewEntry): void {
  saveMemory(memoryFile, addEntry(loadMemory(memoryFile), text));
}

export interface Resting {
  config: Pick<CommonConfig, 'shouldStop'>;
  emit: Work['emit'];
}

/**
 * A pause between two actions, which ends early when the user stops the agent. Every longer pause of an agent
 * has to use this, since the watchdog ends a run that is silent for minutes.
 */
export async function rest({ config, emit }: Resting, ms: number): Promise<void> {
  for (let left = ms; left > 0 && !config.shouldStop?.(); left -= 5000) {
    emit('alive', {});
    await pause(Math.min(left, 5000));
  }
}
