// Reads the number of likes, replies and views of a post from its buttons.

import type { Page } from 'puppeteer-core';
import { withCdpTimeout } from '../../browser/browser.ts';
import { readControls, readPage } from '../../sites/sites.ts';
import type { VisionConfig } from './message.ts';

/** A count is null if the site does not show it. */
export interface Engagement {
  likes: number | null;
  replies: number | null;
  reposts: number | null;
  bookmarks: number | null;
  views: number | null;
}

const READ_MS = 5_000;

const SINGULAR: [keyof Engagement, string][] = [
  ['likes', 'like'],
  ['replies', 'reply'],
  ['reposts', 'repost'],
  ['bookmarks', 'bookmark'],
  ['views', 'views'],
];

/** The counts of one post; without a selector, of the whole page. Never throws. */
export async function scrapeEngagement(
  page: Page,
  selector: string | null | undefined,
  { onStall }: Pick<VisionConfig, 'onStall'> = {},
): Promise<Engagement> {
  const read = () => readPage(page, readControls, selector ?? undefined);
  const controls = await withCdpTimeout(read, READ_MS, 'read engagement', onStall).catch(() => []);
  return {
    likes: countOf('likes?|reactions?', controls),
    replies: countOf('reply|replies|comments?', controls),
    reposts: countOf('reposts?|retweets?', controls),
    bookmarks: countOf('bookmarks?', controls),
    views: countOf('views?', controls),
  };
}

/** The counts as text, such as "Engagement: 1 like, 0 replies, 12 views."; empty when none is known. */
export function formatEngagement(counts: Partial<Engagement>): string {
  const known = SINGULAR.flatMap(([name, one]) => {
    const count = counts[name];
    return count == null ? [] : [`${count} ${count === 1 ? one : name}`];
  });
  return known.length ? `Engagement: ${known.join(', ')}.` : '';
}

/**
 * The number in texts such as "45 Likes. Like" or "Like 1.2K". Only the first match counts, since it belongs
 * to the post itself.
 */
function countOf(name: string, controls: string[]): number | null {
  const control = controls.find((text) => new RegExp(`\\b(${name})\\b`, 'i').test(text)) ?? '';
  const number = '(\\d[\\d.,]*) ?([KMB]?)';
  const [, digits, unit] =
    new RegExp(`${number} (?:${name})\\b`, 'i').exec(control) ??
    new RegExp(`\\b(?:${name})\\W+${number}\\b`, 'i').exec(control) ??
    [];
  if (!digits) return null;
  const factor = { K: 1e3, M: 1e6, B: 1e9 }[unit.toUpperCase()] ?? 1;
  return Math.round(Number.parseFloat(digits.replaceAll(',', '')) * factor);
}
