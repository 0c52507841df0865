// Decides what a blank page or a nonsensical answer of the model means. If it happens with one person only,
// it has to do with that person. If it also happens with the next person, the site or the model has a
// problem: both people are kept for later, and the run ends.

import { UNREADABLE_MODEL, USELESS_MODEL } from '../../generation/generation.ts';
import { DAY, type WayOut } from '../../shared/shared.ts';
import { askUser, reportBlocked, say } from '../common/common.ts';
import type { Judgement, Judgements } from './people.ts';
import type { Prospecting } from './work.ts';

const WHAT_IS_WRONG = {
  profile: 'Profiles do not load as they should',
  messages: 'The buttons for messages do not appear',
  score: UNREADABLE_MODEL,
  sites: 'Web sites cannot be found. Check the internet connection',
  text: USELESS_MODEL,
  silence:
    'The model finds nothing to write to people who fit. Check the description of your product, or choose another model',
};
export type FailureKind = keyof typeof WHAT_IS_WRONG;

/**
 * How many people in a row must be affected before the site or the model counts as the cause. Default: 2. The
 * model may well have nothing to say to two people.
 */
const MAX_IN_A_ROW: Partial<Record<FailureKind, number>> = { silence: 3 };

/**
 * The outcome of a person for whom something failed that may have nothing to do with them. They are tried
 * again, after everybody else. The failure counts if it happens again although somebody else got a message in
 * the meantime, or after `LONGEST_RETRY_MS`.
 */
const RETRY_LATER = 'spared';
const LONGEST_RETRY_MS = 14 * DAY;

/** What failed for a person, and what was stored about them before. */
export interface PersonFailure {
  handle: string;
  kind: FailureKind;
  before: Judgement | null;
  /** Undoes what else was stored. */
  undo?(): void;
  /** The person right before them, if the same thing failed there. */
  previous?: PersonFailure;
}

export const isAboutModel = (failure: PersonFailure | undefined): boolean =>
  failure?.kind === 'score' || failure?.kind === 'text';

/** All people in a row for whom the same thing failed, the last one first. */
function inARow(latest: PersonFailure | undefined): PersonFailure[] {
  const affected: PersonFailure[] = [];
  for (let one = latest; one; one = one.previous) affected.push(one);
  return affected;
}

/** Tells the user why a run ends early although nothing is wrong with the people. */
export function sayUntilNextRun(work: Pick<Prospecting, 'emit'>, reason: string, wayOut?: WayOut): void {
  const tell: typeof say = (work, sentence, level) =>
    say(work, `${sentence} Nobody is lost: the next run goes on from here.`, level);
  if (wayOut) askUser(work, reason, wayOut, tell);
  else reportBlocked(work, reason, 'warn', tell);
}

/**
 * Records that something failed for a person. `mark` stores the outcome for them. It is undone if the same
 * thing fails for the following people.
 */
export function recordFailure(
  work: Pick<Prospecting, 'emit'> & { people: Judgements },
  handle: string,
  kind: FailureKind,
  mark: () => void,
  undo?: () => void,
): 'next' | 'stop' {
  const { people } = work;
  const { lastFailure: last } = people;
  const previous = last?.kind === kind && last.handle !== handle ? last : undefined;
  const latest: PersonFailure = { handle, kind, before: people.judgementOf(handle), undo, previous };
  mark();
  people.lastFailure = latest;
  const affected = inARow(latest);
  if (affected.length < (MAX_IN_A_ROW[kind] ?? 2)) return 'next';
  for (const one of affected) retryLater(work, one);
  people.lastFailure = undefined;
  sayUntilNextRun(work, `${WHAT_IS_WRONG[kind]}.`, isAboutModel(latest) ? 'model' : undefined);
  return 'stop';
}

/**
 * Call this at the end of a run. The last people for whom something failed are tried again, since nobody after them
 * proved that everything else works. A page that showed nothing is opened again on another day anyway.
 */
export function retryRecentFailures({ people }: { people: Judgements }): void {
  const { lastFailure } = people;
  if (lastFailure?.kind !== 'profile' && lastFailure?.kind !== 'messages')
    for (const one of inARow(lastFailure)) retryLater({ people }, one);
  people.lastFailure = undefined;
}

function retryLater({ people }: { people: Judgements }, { handle, before, undo }: PersonFailure): void {
  const earlier = isRetriedLater(before) ? before : null;
  const isLong = earlier && Date.now() - Date.parse(earlier.at) > LONGEST_RETRY_MS;
  if (earlier && (isLong || people.hasDraftedSince(earlier.at))) return;
  people.restore(handle, earlier ?? { outcome: RETRY_LATER, at: new Date().toISOString() });
  undo?.();
}

export const isRetriedLater = (judgement: Judgement | null): boolean => judgement?.outcome === RETRY_LATER;

/** Moves people who are tried again to the end, so that they do not block others if they fail again. */
export function retriedLast<Person>(
  { people }: { people: Judgements },
  found: Person[],
  handleOf: (person: Person) => string,
): Person[] {
  const place = (person: Person) => Number(isRetriedLater(people.judgementOf(handleOf(person))));
  return found.toSorted((one, other) => place(one) - place(other));
}
