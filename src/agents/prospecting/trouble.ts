// A blank page or a nonsense answer of the model may be about one person. When the next person meets the same
// trouble, neither is to blame: both are kept for later, and the run ends.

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
  silence:
    'The model finds nothing to write to people who fit. Check the description of your product, or choose another model',
};
export type Trouble = keyof typeof WHAT_IS_WRONG;

/**
 * How many people in a row prove a trouble, where two are not enough: there may well be nothing to say to
 * two.
 */
const MOST_IN_A_ROW: Partial<Record<Trouble, number>> = { silence: 3 };

/**
 * The outcome of a person who was spared: they are tried again, after everybody else. If that fails for
 * `LONGEST_SPARED_MS`, the trouble is their own.
 */
const SPARED = 'spared';
const LONGEST_SPARED_MS = 3 * 24 * 60 * 60_000;

/** A person's trouble, and what was known of them before. */
export interface Doubt {
  handle: string;
  trouble: Trouble;
  before: Judgement | null;
  /** Takes back what else was stored. */
  undo?(): void;
  /** The person right before them, if they met the same trouble. */
  previous?: Doubt;
}

export const isAboutModel = (doubt: Doubt | undefined): boolean =>
  doubt?.trouble === 'score' || doubt?.trouble === 'text';

/** Tells the user why a run ends early through nobody's fault. */
export function sayUntilNextRun(work: Pick<Prospecting, 'emit'>, reason: string): void {
  const tell: typeof say = (work, sentence, level) =>
    say(work, `${sentence} Nobody is lost: the next run goes on from here.`, level);
  sayHeldBack(work, reason, 'warn', tell);
}

/**
 * Notes that a person met a trouble. `mark` stores their outcome, which stands unless others meet the same.
 */
export function doubt(
  work: Pick<Prospecting, 'emit'> & { people: Judgements },
  handle: string,
  trouble: Trouble,
  mark: () => void,
  undo?: () => void,
): 'next' | 'stop' {
  const { people } = work;
  const { doubt: last } = people;
  const previous = last?.trouble === trouble && last.handle !== handle ? last : undefined;
  const latest: Doubt = { handle, trouble, before: people.judgementOf(handle), undo, previous };
  mark();
  people.doubt = latest;
  const met: Doubt[] = [];
  for (let one: Doubt | undefined = latest; one; one = one.previous) met.push(one);
  if (met.length < (MOST_IN_A_ROW[trouble] ?? 2)) return 'next';
  for (const one of met) spare(work, one);
  people.doubt = undefined;
  sayUntilNextRun(work, `${WHAT_IS_WRONG[trouble]}.`);
  return 'stop';
}

/**
 * For the end of a run: spares the last person in trouble, since nobody after them showed that all else
 * works. `silence` is no trouble with one person, but an answer.
 */
export function spareDoubted({ people }: { people: Judgements }): void {
  if (people.doubt && people.doubt.trouble !== 'silence') spare({ people }, people.doubt);
  people.doubt = undefined;
}

function spare({ people }: { people: Judgements }, { handle, before, undo }: Doubt): void {
  if (before && isSpared(before) && Date.now() - Date.parse(before.at) > LONGEST_SPARED_MS) return;
  people.restore(handle, before ?? { outcome: SPARED, at: new Date().toISOString() });
  undo?.();
}

export const isSpared = (judgement: Judgement | null): boolean => judgement?.outcome === SPARED;

/** Puts spared people last, so that those with a trouble of their own hold up nobody else. */
export function sparedLast<Person>(
  { people }: { people: Judgements },
  found: Person[],
  handleOf: (person: Person) => string,
): Person[] {
  const place = (person: Person) => Number(isSpared(people.judgementOf(handleOf(person))));
  return found.toSorted((one, other) => place(one) - place(other));
}
