// A page that stays blank or a model that answers nonsense may be about one person. When the next one meets the same,
// the day is to blame: then neither of the two is given up, and the run ends.

import { USELESS_MODEL } from '../../generation/generation.ts';
import { say, sayHeldBack } from '../common/common.ts';
import type { Judgement, Judgements } from './people.ts';
import type { Prospecting } from './work.ts';

const WHAT_IS_WRONG = {
  profile: 'Profiles do not load as they should',
  messages: 'The buttons for messages do not appear',
  score: "The model's answers cannot be read. Check which model this agent uses",
  sites: 'Web sites cannot be found. Check the internet connection',
  text: USELESS_MODEL,
};
export type Trouble = keyof typeof WHAT_IS_WRONG;

/** Somebody who was spared goes last from then on, and after so long it is about them. */
const SPARED = 'spared';
const LONGEST_SPARED_MS = 3 * 24 * 60 * 60_000;

/** What happened to somebody, and what was known of them before. */
export interface Doubt {
  handle: string;
  trouble: Trouble;
  before: Judgement | null;
  /** Takes back what was entered besides. */
  undo?(): void;
}

export const isAboutModel = (doubt: Doubt | undefined): boolean =>
  doubt?.trouble === 'score' || doubt?.trouble === 'text';

/** For the end of a run in which something went wrong that is nobody's fault. */
export function sayUntilNextRun(work: Pick<Prospecting, 'emit'>, reason: string): void {
  const tell: typeof say = (work, sentence, level) =>
    say(work, `${sentence} Nobody is lost: the next run goes on from here.`, level);
  sayHeldBack(work, reason, 'warn', tell);
}

/** `mark` enters what becomes of the person where nobody else meets the same. */
export function doubt(
  work: Pick<Prospecting, 'emit'> & { people: Judgements },
  handle: string,
  trouble: Trouble,
  mark: () => void,
  undo?: () => void,
): 'next' | 'stop' {
  const { people } = work;
  const last = people.doubt;
  const latest: Doubt = { handle, trouble, before: people.judgementOf(handle), undo };
  mark();
  people.doubt = latest;
  if (last?.trouble !== trouble || last.handle === handle) return 'next';
  spare(work, last);
  spare(work, latest);
  people.doubt = undefined;
  sayUntilNextRun(work, `${WHAT_IS_WRONG[trouble]}.`);
  return 'stop';
}

/** For the end of a run: with nobody after them did it go well, so it need not be about them. */
export function spareDoubted({ people }: { people: Judgements }): void {
  if (people.doubt) spare({ people }, people.doubt);
  people.doubt = undefined;
}

function spare({ people }: { people: Judgements }, { handle, before, undo }: Doubt): void {
  if (before && isSpared(before) && Date.now() - Date.parse(before.at) > LONGEST_SPARED_MS) return;
  people.restore(handle, before ?? { outcome: SPARED, at: new Date().toISOString() });
  undo?.();
}

export const isSpared = (judgement: Judgement | null): boolean => judgement?.outcome === SPARED;

/** So that two people with whom something is wrong indeed keep nobody else waiting. */
export function sparedLast<Person>(
  { people }: { people: Judgements },
  found: Person[],
  handleOf: (person: Person) => string,
): Person[] {
  const place = (person: Person) => Number(isSpared(people.judgementOf(handleOf(person))));
  return found.toSorted((one, other) => place(one) - place(other));
}
