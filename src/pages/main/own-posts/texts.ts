// Texts about posts, and when they are checked again.

import {
  HOUR,
  type LiveAgent,
  MINUTE,
  type OwnedPostRecord,
  several,
  stopText,
} from '../../../shared/shared.ts';

/** Reasons that the card words more briefly than the log. */
const SHORTER: Record<string, string> = {
  linked_agent_unavailable: 'the linked reply agent was removed',
  account_mismatch: 'the account changed',
  evicted: 'more than 20 posts were being watched',
};

/**
 * Rounds up and never goes below one minute: 61 seconds become "2m", and 5 seconds become "1m"
 * rather than "0m".
 */
const minutes = (ms: number) => `${Math.max(1, Math.ceil(ms / MINUTE))}m`;

/** When the comments below a Reddit post will be checked again. */
export function nurtureCheckText(at: number | undefined, now: number): string {
  // A missing time counts as 0, which lies far in the past, so it reads the same as a check that
  // is already due.
  const left = (at ?? 0) - now;
  if (left <= 0) return 'at the next worker tick';
  // Hours are rounded up too, so 61 minutes give "in 2h". The text never promises a check earlier
  // than it is planned.
  return left < HOUR ? `in ${minutes(left)}` : `in ${Math.ceil(left / HOUR)}h`;
}

/** The beginning of a post on one line, if possible without cutting a word. */
export function snippet(text: string): string {
  // Line breaks and runs of spaces become single spaces first, so the length is measured on what
  // is really shown.
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= 90) return line;
  const start = line.slice(0, 90);
  const lastSpace = start.lastIndexOf(' ');
  // The cut goes back to the last space only if that leaves more than 50 characters. With the last
  // space at 80, 80 characters stay; with it at 20, as before a long link, the text is cut inside
  // the word at 90.
  const words = lastSpace > 50 ? start.slice(0, lastSpace) : start;
  // Punctuation at the cut is dropped so that it does not stand before the ellipsis: "well, then,"
  // ends as "well, then…".
  return `${words.replace(/[\s.,;:!?-]+$/, '')}…`;
}

export function postAge(publishedAt: number | undefined, now: number): string {
  if (!publishedAt) return 'Watched until 72h old';
  const age = now - publishedAt;
  // Minutes are rounded and hours are cut off: 20 seconds show as "1m ago", and 1 hour 59 minutes
  // as "1h ago".
  if (age < HOUR) return `Posted ${Math.max(1, Math.round(age / MINUTE))}m ago`;
  return `Posted ${Math.floor(age / HOUR)}h ago`;
}

/** One line about all posts whose replies an agent answers. */
export function watchSummary(
  { schedulerOn }: Pick<LiveAgent, 'schedulerOn'>,
  posts: OwnedPostRecord[],
  now: number,
): string {
  // Counts the replies of all posts, also of stopped ones, since a reply can still wait after its
  // post is no longer watched.
  const waiting = posts.reduce((sum, { needsYou }) => sum + (needsYou?.length ?? 0), 0);
  const line = schedulerOn
    ? watchLine(posts, now)
    : 'Paused. Start this agent to keep answering replies on your posts.';
  return waiting > 0 ? `${line} · ${waiting} waiting for you` : line;
}

function watchLine(posts: OwnedPostRecord[], now: number): string {
  const active = posts.filter(({ status }) => status === 'active');
  // One active post is enough for the "Watching" line. The last stopped post is only looked up
  // when none is active.
  if (active.length > 0) {
    const watching = `Watching ${several(active.length, 'post')}`;
    // `nextCheck` and `countsText` return an empty text when they have nothing to tell; the filter
    // drops it so that no separator is left over.
    return [watching, nextCheck(active, now), countsText(posts)].filter(Boolean).join(' · ');
  }
  // The comparison starts at -1, so a stopped post without a stop time, counted as 0, is still
  // found when it is the only one.
  const last = posts
    .filter(({ status }) => status === 'stopped')
    .reduce<OwnedPostRecord | undefined>(
      (latest, post) => ((post.stoppedAt ?? 0) > (latest?.stoppedAt ?? -1) ? post : latest),
      undefined,
    );
  if (!last) return 'Checks your profile every 20 minutes for posts from the last 72 hours.';
  const reason = last.stopReason ?? '';
  return `No posts from the last 72 hours. Last one stopped: ${SHORTER[reason] ?? stopText(reason)}.`;
}

function nextCheck(active: OwnedPostRecord[], now: number): string {
  // Posts without a planned check are left out. If none remain, the function returns early, as
  // `Math.min()` of nothing is Infinity.
  const times = active.map(({ nextCheckAt }) => nextCheckAt).filter((at) => at !== null && at !== undefined);
  if (times.length === 0) return '';
  const left = Math.min(...times) - now;
  return left <= 0 ? 'next check soon' : `next check in ${minutes(left)}`;
}

function countsText(posts: OwnedPostRecord[]): string {
  // A post may lack `counts`, or a single number in them. Both add 0, as one undefined value would
  // otherwise turn the whole sum into NaN.
  const sum = (count: (counts: OwnedPostRecord['counts']) => number) =>
    posts.reduce((total, { counts }) => total + (counts ? count(counts) || 0 : 0), 0);
  const counts: [number, string][] = [
    [sum(({ answered }) => answered), 'answered'],
    [sum(({ drafted }) => drafted), 'drafted'],
    [sum(({ skippedManual }) => skippedManual), 'you answered'],
    [sum(({ skippedSpam, skippedExcluded }) => (skippedSpam || 0) + (skippedExcluded || 0)), 'skipped'],
  ];
  // Zeros are left out: 3 answered, 0 drafted and 1 skipped give "3 answered · 1 skipped".
  return counts
    .filter(([count]) => count > 0)
    .map(([count, what]) => `${count} ${what}`)
    .join(' · ');
}
