// One person after the other, until there are enough drafts.

import { rest, say } from '../common/common.ts';
import { sparedLast } from './trouble.ts';
import type { Prospecting } from './work.ts';

/** What became of a person: the id of a message that waits for the user now; the next one; or nobody else now. */
export type Verdict<Id = number> = Id | 'next' | 'stop';

const BETWEEN_MS = 10_000;
const SPREAD_MS = 5_000;

/** Gives the new messages. */
export async function takeOn<Person, Id = number>(
  work: Pick<Prospecting, 'config' | 'emit' | 'people'>,
  found: Person[],
  {
    target,
    pagesLeft,
    handleOf,
    judge,
  }: {
    target: number;
    pagesLeft(): number;
    handleOf(person: Person): string;
    judge(person: Person): Promise<Verdict<Id>>;
  },
): Promise<Id[]> {
  const drafts: Id[] = [];
  for (const person of sparedLast(work, found, handleOf)) {
    if (drafts.length >= target) break;
    if (work.config.shouldStop?.()) {
      say(work, 'Stopped by user.');
      break;
    }
    if (pagesLeft() <= 0) {
      say(work, 'Page budget for this cycle spent — continuing next run.');
      break;
    }
    const verdict = await judge(person);
    if (verdict === 'stop') break;
    if (verdict === 'next') continue;
    drafts.push(verdict);
    if (drafts.length < target) await rest(work, BETWEEN_MS + (2 * Math.random() - 1) * SPREAD_MS);
  }
  return drafts;
}
