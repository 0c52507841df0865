// Drafts the message to a person who fits, or stores why there is none.

import { isDailyLimit } from '../../generation/generation.ts';
import { messageOf } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { recordFailure, sayUntilNextRun } from './failures.ts';
import { judge } from './known.ts';
import type { Judgements } from './people.ts';
import type { Prospecting } from './work.ts';

export interface Draft<Text = string> {
  text: Text;
}

/** If the model fails, this says nothing about the person: the user is told, and the run ends. */
export async function unlessModelFails<T>(
  work: Pick<Prospecting, 'emit'>,
  ask: () => Promise<T>,
): Promise<T | 'stop'> {
  try {
    return await ask();
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    sayUntilNextRun(work, messageOf(error));
    return 'stop';
  }
}

interface Drafting {
  handle: string;
  score: number;
  /** The outcome that is stored for a person if no message could be written. */
  outcome?: string;
  /** What is written, and where it is sent, in words for the user. */
  what?: string;
  to?: string;
}

/** `write` returns the result of `writeMessage`, or an object that contains such a text. */
export async function draftMessage<Text = string>(
  work: Pick<Prospecting, 'emit'> & { people: Judgements; kind: Pick<Prospecting['kind'], 'nameOf'> },
  { handle, score, outcome = 'scrape_failed', what = 'DM', to = '' }: Drafting,
  write: () => Promise<Text | '' | undefined>,
): Promise<Draft<Text> | 'next' | 'stop'> {
  const who = work.kind.nameOf(handle);
  say(work, `Drafting a personalized ${what} for ${who}${to}...`);
  const draft = await unlessModelFails(work, async () => ({ text: await write() }));
  if (draft === 'stop') return draft;
  const { text } = draft;
  if (text) return { text };
  say(work, `Couldn't draft a usable ${what} for ${who} — skipping despite a ${score}/100 fit.`, 'warn');
  const giveUp = () => judge(work, handle, outcome, score);
  return recordFailure(work, handle, text === undefined ? 'text' : 'silence', giveUp);
}
