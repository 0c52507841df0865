// People whom the agent does not have to look at again. This is checked first, since each person costs a page
// and a call of the model.

import type { Work } from '../../engine/engine.ts';
import { normHandle, todayKey } from '../../shared/shared.ts';
import { isAboutModel, isRetriedLater } from './failures.ts';
import type { Judgements, People } from './people.ts';

/** The person's page did not load. They are tried once more on another day. */
const UNREAD = 'not_loaded';
const GIVEN_UP = 'scrape_failed';

interface Known {
  people: Judgements;
}

/** Stores what the agent decided about a person, who is then not offered again. */
export function judge(work: Known, handle: string, outcome: string, score?: number): void {
  const { lastFailure } = work.people;
  // If this decision worked, the failure before probably had to do with that person only, so it is forgotten.
  // But without a score, the decision proves nothing about the model; and that the model finds something to
  // say is only proved by a written message.
  const isOpen = isAboutModel(lastFailure) && score === undefined;
  if (!isOpen && lastFailure?.kind !== 'silence') work.people.lastFailure = undefined;
  work.people.judge(handle, outcome, score);
}

/** Records that a person's page showed nothing, which may be a problem of the site. True the second time. */
export function recordUnread(work: Known, handle: string): boolean {
  const isSecond = wasUnread(work, handle);
  judge(work, handle, isSecond ? GIVEN_UP : UNREAD);
  return isSecond;
}

/** True when the person's page, or something else that was needed, did not load earlier. */
export const wasUnread = (work: Known, handle: string): boolean =>
  outcomeOf(work, handle)?.outcome === UNREAD;

/** True when the person's page did not load today: they are tried again on another day. */
export function isPostponed(work: Known, handle: string): boolean {
  const known = outcomeOf(work, handle);
  return known?.outcome === UNREAD && todayKey(Date.parse(known.at)) === todayKey();
}

/** True for a person who was found, but not judged yet. */
export function isOpen(work: Known, handle: string): boolean {
  const known = outcomeOf(work, handle);
  return !known || known.outcome === UNREAD || isRetriedLater(known);
}

const outcomeOf = ({ people }: Known, handle: string) => people.judgementOf(handle);

export interface PeopleFilter {
  /**
   * The person's handle as it is stored; undefined if this run can skip the person, or has already accepted
   * them.
   */
  accept(handle: string): string | undefined;
  /** How many of the skipped people are on the do-not-contact list. */
  suppressed(): number;
}

/** Each run has a filter of its own. */
export function createFilter(
  work: Partial<Pick<Work, 'emit'>> & { people: Judgements & Pick<People, 'isWrittenTo'> },
  rules: {
    /** The user's own account. */
    own: string | undefined;
    isPerson(handle: string): boolean;
    isSuppressed(handle: string): boolean;
  },
): PeopleFilter {
  const seen = new Set([normHandle(rules.own)]);
  let suppressed = 0;

  const isJudged = (handle: string) => {
    const known = outcomeOf(work, handle);
    return Boolean(
      known && !isRetriedLater(known) && (known.outcome !== UNREAD || isPostponed(work, handle)),
    );
  };

  function accept(raw: string): string | undefined {
    const handle = normHandle(raw);
    if (!handle || seen.has(handle) || !rules.isPerson(handle)) return undefined;
    if (rules.isSuppressed(handle)) {
      seen.add(handle);
      suppressed++;
      if (!outcomeOf(work, handle)) judge(work, handle, 'suppressed');
      return undefined;
    }
    if (isJudged(handle) || work.people.isWrittenTo(handle)) return undefined;
    seen.add(handle);
    return handle;
  }

  return {
    accept(raw) {
      const handle = accept(raw);
      work.emit?.('yield', { scraped: 1, filtered: handle ? 1 : 0 });
      return handle;
    },
    suppressed: () => suppressed,
  };
}
