// Whom the agent need not look at again, asked before anybody costs a page or a question to the model.

import { normHandle, todayKey } from '../../shared/shared.ts';
import type { Judgements, People } from './people.ts';
import { isAboutModel, isSpared } from './trouble.ts';

/** A page did not load: the person gets another chance on another day, and only one. */
const UNREAD = 'not_loaded';
const GIVEN_UP = 'scrape_failed';

interface Known {
  people: Judgements;
}

/** What the agent made of a person. Whoever has an outcome is not offered again. */
export function judge(work: Known, handle: string, outcome: string, score?: number): void {
  const { doubt } = work.people;
  // Whoever was ruled out without a score shows nothing of the model that gives them, and without a message nothing of one
  // that has nothing to say.
  const isOpen = isAboutModel(doubt) && score === undefined;
  if (!isOpen && doubt?.trouble !== 'silence') work.people.doubt = undefined;
  work.people.judge(handle, outcome, score);
}

/** The person's page showed nothing, which may be the page's fault. True when it was the second time. */
export function noteUnread(work: Known, handle: string): boolean {
  const isSecond = wasUnread(work, handle);
  judge(work, handle, isSecond ? GIVEN_UP : UNREAD);
  return isSecond;
}

/** The person's page, or what else was needed, did not come on an earlier day. */
export const wasUnread = (work: Known, handle: string): boolean =>
  outcomeOf(work, handle)?.outcome === UNREAD;

/** The person's page did not load today, and is tried once more on another day. */
export function isPostponed(work: Known, handle: string): boolean {
  const known = outcomeOf(work, handle);
  return known?.outcome === UNREAD && todayKey(Date.parse(known.at)) === todayKey();
}

/** Whoever was found and not judged yet, for whatever reason. */
export function isOpen(work: Known, handle: string): boolean {
  const known = outcomeOf(work, handle);
  return !known || known.outcome === UNREAD || isSpared(known);
}

const outcomeOf = ({ people }: Known, handle: string) => people.judgementOf(handle);

export interface PeopleFilter {
  /** The person as the stores know them, once; undefined for whom this run need not look at. */
  accept(handle: string): string | undefined;
  /** How many of those stand on the do-not-contact list. */
  suppressed(): number;
}

/** One for each run. */
export function createFilter(
  work: { people: Judgements & Pick<People, 'isWrittenTo'> },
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
    return Boolean(known && !isSpared(known) && (known.outcome !== UNREAD || isPostponed(work, handle)));
  };

  return {
    accept(raw) {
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
    },
    suppressed: () => suppressed,
  };
}
