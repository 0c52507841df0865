// Reddit threads from which a search can start: recently used ones, and those in which the user's agents have
// replied.

import { html, nothing } from 'lit-html';
import type { ThreadSuggestions } from '../../../shared/shared.ts';

/**
 * What the dialog takes over from a clicked thread: `url` fills the link field and `note` the
 * angle.
 */
export interface Thread {
  url: string;
  /** The user's notes on how the messages should begin. */
  note: string;
}

/**
 * Adds the texts for display. Rows are passed to the callbacks as they are, which only see them as
 * a `Thread`.
 */
interface Row extends Thread {
  title: string;
  meta: string;
}

/**
 * Brings both kinds of suggestions into one shape. The labels are headings and also tell the
 * groups apart in `isChosen` and `choose`, so they have to differ.
 */
function threadRows({ recent, commented }: ThreadSuggestions): [label: string, rows: Row[]][] {
  // Leaves out empty parts, so no separator is left over: "r/SaaS", "" and "3h ago" become "r/SaaS
  // · 3h ago".
  const meta = (...parts: string[]) => parts.filter(Boolean).join(' · ');
  // Empty for zero, which makes `meta` drop the part instead of writing "0 replies".
  const of = (count: number, one: string, many: string) =>
    count > 0 ? `${count} ${count === 1 ? one : many}` : '';
  const place = (subreddit: string) => (subreddit ? `r/${subreddit}` : '');
  return [
    [
      'Recently used',
      recent.map(({ url, title, subreddit, note, found, lastUsedAt }) => ({
        url,
        note: note ?? '',
        title: title || shortUrl(url),
        meta: meta(place(subreddit), of(found, 'person found', 'people found'), timeAgo(lastUsedAt)),
      })),
    ],
    [
      'From your Reddit replies',
      commented.map(({ url, title, subreddit, replies, alreadyUsed, at }) => ({
        url,
        note: '',
        title: title || shortUrl(url),
        meta: meta(
          place(subreddit),
          of(replies, 'reply', 'replies'),
          alreadyUsed ? 'already sourced' : '',
          timeAgo(at),
        ),
      })),
    ],
  ];
}

/**
 * Keeps no state: the caller owns the choice and answers `isChosen` for each row at every draw.
 * Undefined means that the suggestions are still being read.
 */
export function threadList(
  suggestions: ThreadSuggestions | 'failed' | undefined,
  isChosen: (thread: Thread, group: string) => boolean,
  choose: (thread: Thread, group: string) => void,
) {
  if (!suggestions) return html`<p class="dim" role="status">Loading…</p>`;
  if (suggestions === 'failed') {
    return html`<p class="dim">Earlier threads could not be read. Paste a post or share link above.</p>`;
  }
  // Groups without rows are dropped first, so no heading stands alone, and the text for no threads
  // appears only when both are empty.
  const groups = threadRows(suggestions).filter(([, rows]) => rows.length > 0);
  if (groups.length === 0) {
    return html`<p class="dim">No threads yet. Paste a post or share link above.</p>`;
  }
  return groups.map(
    ([label, rows]) => html`<section class="threads">
      <h4>${label}</h4>
      ${rows.map(
        (
          row,
        ) => html`<button class="thread" aria-pressed=${isChosen(row, label)} @click=${() => choose(row, label)}>
          <b class="cut" data-tip=${row.title}>${row.title}</b>
          <small>${row.meta}</small>
          ${row.note ? html`<small>Angle: ${row.note}</small>` : nothing}
        </button>`,
      )}
    </section>`,
  );
}

/**
 * Stands in for a missing title. An address on reddit.com is cut down to its path, starting with
 * "/r/"; one on another host is returned whole.
 */
function shortUrl(url: string): string {
  return url.replace(/^https?:\/\/(?:[a-z]+\.)?reddit\.com/i, '');
}

/** Empty for an invalid time. */
export function timeAgo(time: string, now = Date.now()): string {
  // Rounded down, so 59 seconds are 0 minutes. A time in the future gives a negative number and
  // reads as "just now".
  const minutes = Math.floor((now - Date.parse(time)) / 60_000);
  // Has to come first: comparisons with NaN are false, so an invalid time would fall through to
  // the years.
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  // Whole days of 1440 minutes: 1500 minutes are "1d ago", while 1439 are still "23h ago".
  const days = Math.floor(minutes / 1440);
  if (days < 1) return `${Math.floor(minutes / 60)}h ago`;
  if (days < 30) return `${days}d ago`;
  // Months count as 30 days and years as 12 such months, so 359 days give "11mo ago" and 360
  // already "1y ago".
  const months = Math.floor(days / 30);
  return months < 12 ? `${months}mo ago` : `${Math.floor(months / 12)}y ago`;
}
