// Looks at one person after the other, until there are enough drafts.

import type { Ms } from '../../shared/shared.ts';
import { rest, say } from '../common/common.ts';
import { retriedLast, retryRecentFailures } from './failures.ts';
import type { Judgements } from './people.ts';
import type { Prospecting } from './work.ts';

/**
 * The result for one person: the id of the drafted message, `next` to continue without one, or `stop` to end
 * the run.
 */
export type Verdict<Id = number> = Id | 'next' | 'stop';

export const NO_PAGES_LEFT = 'Page budget for this cycle spent — continuing next run.';

/** The pause between two drafts, plus or minus `spread`. */
const PAUSE = { ms: 10_000, spread: 5_000 };

/** Returns the ids of the new messages. */
export async function processCandidates<Person, Id = number>(
  work: Pick<Prospecting, 'config' | 'emit'> & { people: Judgements },
  found: Person[],
  {
    target,
    pagesLeft,
    handleOf,
    judge,
    pause = PAUSE,
  }: {
    target: number;
    pagesLeft(): number;
    handleOf(person: Person): string;
    judge(person: Person): Promise<Verdict<Id>>;
    pause?: { ms: Ms; spread: Ms };
  },
): Promise<Id[]> {
  const drafts: Id[] = [];
  try {
    for (const person of retriedLast(work, found, handleOf)) {
      if (drafts.length >= target) break;
      if (work.config.shouldStop?.()) {
        say(work, 'Stopped by user.');
        break;
      }
      if (pagesLeft() <= 0) {
        say(work, NO_PAGES_LEFT);
        break;
      }
      const verdict = await judge(person);
      if (verdict === 'stop') break;
      if (verdict === 'next') continue;
      drafts.push(verdict);
      if (drafts.length < target) await rest(work, pause.ms + (2 * Math.random() - 1) * pause.spread);
    }
  } finally {
    retryRecentFailures(work);
  }
  return drafts;
}
