// What the functions of an agent hand on: the work at hand, and the model bound to this kind of agent.

import { setTimeout as pause } from 'node:timers/promises';
import type { PageWork, Work } from '../../engine/engine.ts';
import {
  addEntry,
  type LlmChat,
  loadMemory,
  type NewEntry,
  saveMemory,
} from '../../generation/generation.ts';
import { type CommonConfig, type LogLevel, withoutBrowserWords } from '../../shared/shared.ts';

export type Writing<Config> = Work<Config> & { chat: LlmChat };
export type Browsing<Config> = PageWork<Config> & { chat: LlmChat };

/** A line for the user, who reads along what the agent does and why. */
export function say({ emit }: Pick<Work, 'emit'>, msg: string, level: LogLevel = 'info'): void {
  emit('log', { level, msg: withoutBrowserWords(msg) });
}

/** Nothing is done now: told to whoever reads along, and to whoever asks later what came of the run. */
export function sayHeldBack(
  work: Pick<Work, 'emit'>,
  reason: string,
  level: LogLevel = 'info',
  tell = say,
): void {
  work.emit('held-back', { reason: withoutBrowserWords(reason) });
  tell(work, reason, level);
}

/** One page that hangs is no reason to give up the others: then `empty` stands for what it shows. */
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

/** The text waits on when the site refuses it, unlike one of a run: what it is about is not free for another one. */
export const isDrafted = ({ gate: { way } }: Pick<Work, 'gate'>): boolean =>
  way === 'planned' || way === 'asked';

/** What the agent wrote, so that its next texts say something else. */
export function addToMemory({ memoryFile }: Pick<Work, 'memoryFile'>, text: NewEntry): void {
  saveMemory(memoryFile, addEntry(loadMemory(memoryFile), text));
}

/** A pause between two actions, which ends early when the user stops the agent. */
export async function rest({ config }: { config: Pick<CommonConfig, 'shouldStop'> }, ms: number) {
  for (let left = ms; left > 0 && !config.shouldStop?.(); left -= 5000) await pause(Math.min(left, 5000));
}
