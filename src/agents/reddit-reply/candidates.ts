// Decides which posts of a listing are worth opening, using only what the listing shows.

import { KEYWORD_GATE, keywordScore } from '../../generation/generation.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';

/** The fewest comments that a post needs for an agent that answers only comments. */
const COMMENTS_TO_ANSWER = 5;

/** Why a post is skipped. Posts that were already handled have no reason. */
type Flaw = 'outside' | 'own' | 'thin';

export interface PostFilter {
  /** True for a post that was already handled or offered. */
  isKnown(row: reddit.ListingRow): boolean;
  /** Accepts at most `max` posts, and returns how many passed. */
  offer(rows: reddit.ListingRow[], max?: number): number;
  passed: reddit.ListingRow[];
  /** Addresses of posts with instructions for the model. */
  threats: string[];
  rejected: Record<Flaw, number>;
  minComments: number;
}

/** `excluded` contains addresses of posts. */
export function createPostFilter(
  config: Pick<RedditReplyConfig, 'subreddits' | 'useGlobalSearch' | 'replyTarget'>,
  {
    excluded,
    isAnswered = () => false,
    ownUsername,
  }: { excluded: ReadonlySet<string>; isAnswered?(post: reddit.ListingRow): boolean; ownUsername?: string },
): PostFilter {
  const scope = config.useGlobalSearch ? undefined : new Set(config.subreddits.map(lowerCase));
  const minComments = config.replyTarget === 'comments' ? COMMENTS_TO_ANSWER : 0;
  const known = new Set(excluded);
  const passed: reddit.ListingRow[] = [];
  const threats: string[] = [];
  const rejected = { outside: 0, own: 0, thin: 0 };

  function flawOf({ subreddit = '', author, comments }: reddit.ListingRow): Flaw | undefined {
    if (scope && !scope.has(lowerCase(subreddit))) return 'outside';
    // The user's own posts rank high in their feed.
    if (reddit.sameUser(author, ownUsername)) return 'own';
    return comments !== undefined && comments < minComments ? 'thin' : undefined;
  }

  const isKnown = (row: reddit.ListingRow) => known.has(row.url) || isAnswered(row);

  return {
    isKnown,
    passed,
    threats,
    rejected,
    minComments,
    offer(rows, max = Infinity) {
      const before = passed.length;
      for (const row of rows) {
        if (passed.length - before >= max) break;
        if (isKnown(row)) continue;
        known.add(row.url);
        const text = `${row.title} ${row.excerpt}`;
        const flaw = flawOf(row);
        if (flaw) rejected[flaw]++;
        else if (hasSecurityThreat(text)) threats.push(row.url);
        else if (!row.stickied) passed.push(row);
      }
      return passed.length - before;
    },
  };
}

/** True when a post matches the keywords, or when there are none. */
export function isOnTopic({ title, excerpt }: reddit.ListingRow, keywords: string[]): boolean {
  return keywordScore(`${title} ${excerpt}`, keywords) >= KEYWORD_GATE;
}

const lowerCase = (text: string) => text.toLowerCase();
