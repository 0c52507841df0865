// From somebody who fits to the words for them, or to what becomes of them without any.

import { isDailyLimit } from '../../generation/generation.ts';
import { messageOf } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { judge } from './known.ts';
import { doubt } from './trouble.ts';
import type { Prospecting } from './work.ts';

export interface Draft {
  text: string;
}

/** A model that fails says nothing about anybody: the user is told, and the run ends. */
export async function unlessModelFails<T>(
  work: Pick<Prospecting, 'emit'>,
  ask: () => Promise<T>,
): Promise<T | 'stop'> {
  try {
    return await ask();
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    say(work, `${messageOf(error)} Nobody is lost: the next run goes on from here.`, 'warn');
    return 'stop';
  }
}

/** `write` as `writeMessage` gives it; `outcome` is how somebody is remembered for whom there is nothing. */
export async function draftMessage(
  work: Pick<Prospecting, 'people' | 'emit' | 'kind'>,
  { handle, score, outcome = 'scrape_failed' }: { handle: string; score: number; outcome?: string },
  write: () => Promise<string | undefined>,
): Promise<Draft | 'next' | 'stop'> {
  const who = work.kind.nameOf(handle);
  say(work, `Drafting a personalized DM for ${who}...`);
  const draft = await unlessModelFails(work, async () => ({ text: await write() }));
  if (draft === 'stop') return draft;
  const { text } = draft;
  if (text) return { text };
  say(work, `Couldn't draft a usable DM for ${who} — skipping despite a ${score}/100 fit.`, 'warn');
  const giveUp = () => judge(work, handle, outcome, score);
  if (text === undefined) return doubt(work, handle, 'text', giveUp);
  giveUp();
  return 'next';
}
