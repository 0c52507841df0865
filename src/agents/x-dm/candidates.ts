// Turns people found on X into candidates, unless the filter rules them out.

import type { PageBudget } from '../../outreach/outreach.ts';
import { valid } from '../../outreach/outreach.ts';
import { excerpt, textWeight } from '../../shared/shared.ts';
import type { x } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';
import { createFilter, heuristicScore, icpTokens, type PeopleFilter } from '../prospecting/prospecting.ts';
import { hasToWait } from './getting-to-know.ts';
import type { XDmWork } from './settings.ts';
import { changeState } from './state.ts';

export type Source = 'followers' | 'people' | 'timeline' | 'engaged' | 'keyword';

export interface Candidate {
  handle: string;
  source: Source;
  /** How many of the user's search words appear in the person's bio or post. */
  warmth: number;
  name?: string;
  bio?: string;
  /** The post that led to the person. */
  post?: { text: string; url: string };
}

/** One search for people. */
export interface Search {
  work: XDmWork;
  budget: PageBudget;
  filter: PeopleFilter;
  tokens: string[];
}

const SHORTEST_POST = 40;

export function beginSearch(work: XDmWork, budget: PageBudget): Search {
  const { persona, config } = work;
  const suppressed = new Set(config.suppressedXHandles);
  return {
    work,
    budget,
    filter: createFilter(work, {
      own: persona.twitterHandle,
      isPerson: (handle) => valid(handle) && !hasToWait(work, handle),
      isSuppressed: (handle) => suppressed.has(handle),
    }),
    tokens: icpTokens({ ...config, keywords: config.dmKeywords }),
  };
}

/** A person from a list; undefined when the filter rules them out. */
export function fromCell(search: Search, cell: x.UserCell, source: Source): Candidate | undefined {
  const { name, bio } = cell;
  const handle = hasSecurityThreat(`${name} ${bio}`) ? undefined : search.filter.accept(cell.handle);
  if (!handle) return undefined;
  return { handle, source, name, bio: bio.slice(0, 400), warmth: heuristicScore(bio, search.tokens) };
}

export function fromPost(search: Search, card: x.TweetCard, source: Source): Candidate | undefined {
  const { text, url, author, isAd } = card;
  if (isAd || textWeight(text) < SHORTEST_POST) return undefined;
  if (hasSecurityThreat(text)) {
    const threat = { tweet: text, at: new Date().toISOString() };
    changeState(search.work.stateFile, (state) => void state.securityThreats.push(threat));
    return undefined;
  }
  const handle = search.filter.accept(author);
  const warmth = heuristicScore(text, search.tokens);
  return handle ? { handle, source, warmth, post: { text: excerpt(text, 500), url } } : undefined;
}
