// Turns posts and comments into candidates. What a person wrote is what the message will be about.

import { excerpt, type RedditDmCandidate, textWeight } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';
import { createFilter, heuristicScore, icpTokens, type PeopleFilter } from '../prospecting/prospecting.ts';
import type { Pages } from './pages.ts';
import type { RedditDmWork } from './settings.ts';
import { changeState } from './state.ts';

/** One search for people. */
export interface Search {
  work: RedditDmWork;
  pages: Pages;
  filter: PeopleFilter;
  tokens: string[];
  /** The keys of threads that this search has opened. */
  read: Set<string>;
}

/** The thread where something was written. */
export interface Place {
  url: string;
  context: string;
  sourceType?: string;
}

const SHORTEST = 40;
const LONGEST = 800;
const NOBODY = /^(\[deleted\]|automoderator|.*bot)$|\//;

export function beginSearch(work: RedditDmWork, pages: Pages): Search {
  const { persona, config } = work;
  return {
    work,
    pages,
    filter: newFilter(work, persona.redditUsername),
    tokens: icpTokens(config),
    read: new Set(),
  };
}

export function newFilter(
  work: Pick<RedditDmWork, 'people'> & Partial<Pick<RedditDmWork, 'emit'>>,
  own = '',
): PeopleFilter {
  const filter = createFilter(work, {
    own: reddit.userName(own),
    isPerson: (name) => !NOBODY.test(name),
    isSuppressed: () => false,
  });
  return { ...filter, accept: (name) => filter.accept(reddit.userName(name)) };
}

/** A post's author as a candidate; undefined when the post or its author is of no use. */
export function fromPost(
  search: Search,
  { author, body }: { author: string; body: string },
  place: Place,
): RedditDmCandidate | undefined {
  return isUsable(search, body) ? candidate(search, author, body, 'post', place) : undefined;
}

/**
 * The commenters as candidates, each with the comment that tells most about them, in the order of the thread.
 */
export function fromComments(
  search: Search,
  comments: reddit.ScrapedComment[],
  place: Place,
): RedditDmCandidate[] {
  const telling = ({ text, relevant }: reddit.ScrapedComment) =>
    heuristicScore(text, search.tokens) + (relevant ? 2 : 0);
  const best = new Map<string, reddit.ScrapedComment>();
  for (const comment of comments) {
    const name = comment.author.toLowerCase();
    const known = best.get(name);
    if (!isUsable(search, comment.text)) continue;
    if (!known || telling(comment) > telling(known)) best.set(name, comment);
  }
  return [...best.values()].flatMap((comment) => {
    const person = candidate(search, comment.author, comment.text, 'comment', place);
    return person ? [{ ...person, h: telling(comment) }] : [];
  });
}

function candidate(
  { filter, tokens }: Search,
  author: string,
  text: string,
  hookRole: RedditDmCandidate['hookRole'],
  { url, context, sourceType }: Place,
): RedditDmCandidate | undefined {
  const username = filter.accept(author);
  return username
    ? {
        username,
        hook: excerpt(text, LONGEST),
        hookRole,
        sourceType,
        source: 'thread',
        sourceUrl: url,
        sourceContext: context,
        h: heuristicScore(text, tokens),
      }
    : undefined;
}

function isUsable({ work }: Search, text: string): boolean {
  if (hasSecurityThreat(text)) {
    const threat = { comment: text.slice(0, 300), at: new Date().toISOString() };
    changeState(work.stateFile, ({ securityThreats }) => void securityThreats.push(threat));
    return false;
  }
  return textWeight(text) >= SHORTEST;
}
