// Finds makers of software by what was posted about it on Hacker News lately.

import { oneLine, parseJson, readableText } from '../../../generation/generation.ts';
import { textIn } from '../../../shared/shared.ts';
import { say } from '../../common/common.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';
import { type DiscoveryAdapter, keywordsOf, lines, nextOf, SEARCH_DAYS } from './adapter.ts';
import { siteOf } from './own-site.ts';

interface Story {
  title: string;
  url: string;
  author: string;
  points: number;
  objectID: string;
  text: string;
}

const SEARCH = 'https://hn.algolia.com/api/v1/search_by_date';
const STORIES = '30';
const MAX_CANDIDATES = 8;
const LONGEST_TEXT = 400;

export const hackerNews: DiscoveryAdapter = {
  id: 'hacker-news',
  label: 'Hacker News',
  needsPage: false,
  async discover(_page, context) {
    const keywords = keywordsOf(context);
    if (keywords.length === 0) return [];
    const found: ProspectCandidate[] = [];
    for (const story of await search(context, nextOf(context, 'hn', keywords))) {
      if (found.length === MAX_CANDIDATES) break;
      const candidate = candidateOf(story);
      if (candidate && context.accept(candidate)) found.push(candidate);
    }
    return found;
  },
};

async function search(context: DiscoveryContext, keyword: string): Promise<Story[]> {
  const key = `hn:${keyword.toLowerCase()}`;
  const known = context.cacheGet<Story[]>(key, SEARCH_DAYS);
  if (known) return known;
  say(context, `📰 Searching Hacker News for "${keyword}"`);
  const query = new URLSearchParams({ query: keyword, tags: 'story', hitsPerPage: STORIES });
  const answer = await context.httpsGetText(`${SEARCH}?${query}`).catch(() => '');
  const { hits } = (parseJson(answer) ?? {}) as { hits?: unknown };
  if (!Array.isArray(hits)) return [];
  const stories = hits.map(asStory).filter(({ objectID }) => objectID);
  context.cacheSet(key, stories);
  return stories;
}

const asStory = (hit: Record<string, unknown> | null): Story => ({
  title: oneLine(textIn(hit?.title)),
  url: textIn(hit?.url),
  author: textIn(hit?.author),
  points: Number(hit?.points) || 0,
  objectID: textIn(hit?.objectID),
  text: readableText(textIn(hit?.story_text)).slice(0, LONGEST_TEXT),
});

/** Undefined when the post does not link to the maker's own site. */
function candidateOf({ title, url, author, points, objectID, text }: Story): ProspectCandidate | undefined {
  const { siteUrl, domain } = siteOf(url);
  if (!domain) return undefined;
  const isLaunch = /^show hn/i.test(title);
  const posted = `"${title}" (${points} points, posted by ${author})`;
  return {
    identityKeys: [`hn:${objectID}`, `domain:${domain}`],
    source: 'hacker-news',
    name: isLaunch ? author : null,
    company: null,
    domain,
    siteUrl,
    sourceUrl: `https://news.ycombinator.com/item?id=${objectID}`,
    evidence: lines(`${isLaunch ? 'Show HN launch' : 'HN story'}: ${posted}`, text),
  };
}
