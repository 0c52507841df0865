// Finds posts of other people that the agent may answer, in the user's home timeline and in searches. Which
// of the two comes first alternates.

import { RateLimitError } from '../../browser/browser.ts';
import { messageOf, normHandle, textWeight } from '../../shared/shared.ts';
import { SendError, x } from '../../sites/sites.ts';
import {
  hasSecurityThreat,
  isTaken,
  meteredPage,
  pickPost,
  readIfItLoads,
  reportNotChosen,
  say,
} from '../common/common.ts';
import { ANSWERS } from './publishers.ts';
import { searchesFor } from './searches.ts';
import type { XWork } from './settings.ts';
import { changeState, loadState, recordToday, type State } from './state.ts';

const MAX_CANDIDATES = 5;
const MAX_SEARCHES = 3;
const CARDS_PER_SEARCH = 15;
const SHORTEST_TEXT = 40;

export interface Candidate extends x.TweetCard {
  source: 'timeline' | 'search';
}

/** Posts that passed all tests, and how many were read. */
interface Pool {
  candidates: Candidate[];
  seen: Set<string>;
  scraped: number;
}

/** The model's choice first, then other posts in case it cannot be answered; empty if nothing fits. */
export async function findCandidates(
  { page, ...others }: XWork,
  { mustPick = false } = {},
): Promise<Candidate[]> {
  const { emit, stateFile, book, persona } = others;
  // The metered page loads nothing while the account rests, and records a limit of X. This also applies to
  // searches for drafts.
  const work = {
    ...others,
    page: meteredPage(page, { book, account: persona.twitterHandle ?? '' }),
  };
  const state = loadState(stateFile);
  const pool: Pool = {
    candidates: [],
    seen: new Set([
      ...Object.keys(state.repliedPostIds),
      ...state.engagedTwitterPostIds,
      ...(work.config.excludeIds ?? []),
    ]),
    scraped: 0,
  };
  // With `mustPick`, some post is always selected, so only keyword searches are read, not the timeline.
  const sources = mustPick ? [searchAll] : inTurn(work);
  for (const source of sources) {
    if (pool.candidates.length >= MAX_CANDIDATES) break;
    if ((await source(work, pool)) === 'logged-out') return [];
  }

  const { candidates, scraped } = pool;
  emit('yield', { scraped, filtered: candidates.length });
  if (candidates.length === 0) {
    say(work, 'No suitable tweet found this cycle');
    return [];
  }
  say(work, `${candidates.length} candidates, asking the supervisor to pick the best...`);
  const { post, standIns, reason, failure } = await pickPost(work, candidates, {
    platformLabel: 'tweets',
    mustPick,
    passOver: ({ id }) => changeState(stateFile, (now) => recordToday(now, id)),
  });
  if (!post && failure) {
    reportNotChosen(work, failure);
    return [];
  }
  if (!post) {
    say(work, `No candidate worth replying to — skipping cycle${reason && `: ${reason}`}`);
    return [];
  }
  say(work, `Picked @${post.author} (from ${post.source})${reason && ` — ${reason}`}`);
  return [post, ...standIns];
}

function inTurn({ stateFile }: XWork) {
  const isSearchFirst = loadState(stateFile).replySourceToggle === 1;
  changeState(stateFile, (state) => {
    state.replySourceToggle = isSearchFirst ? 0 : 1;
  });
  return isSearchFirst ? [searchSome, readTimeline] : [readTimeline, searchSome];
}

async function readTimeline(work: XWork, pool: Pool): Promise<'logged-out' | undefined> {
  say(work, 'Checking home timeline for reply candidates...');
  try {
    const cards = await x.readHomeTimeline(work.page, work.persona.twitterHandle ?? '');
    if (x.isLoginPage(work.page)) {
      say(work, 'Not logged in to X', 'warn');
      return 'logged-out';
    }
    say(work, `Home timeline: ${cards.length} posts`);
    offer(work, pool, cards, 'timeline');
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    // The searches may still work.
    say(work, `Timeline scrape failed: ${messageOf(error)}`, 'warn');
  }
}

const searchSome = (work: XWork, pool: Pool) => search(work, pool, MAX_SEARCHES);
const searchAll = (work: XWork, pool: Pool) => search(work, pool, Infinity);

async function search(work: XWork, pool: Pool, max: number): Promise<undefined> {
  const searches = searchesFor(work.config.keywords);
  const start = loadState(work.stateFile).replySearchOffset % searches.length;
  // The next run starts one search further, not after the last search of this run, so that skipped posts are
  // seen again.
  changeState(work.stateFile, (state) => {
    state.replySearchOffset = (start + 1) % searches.length;
  });
  for (let turn = 0; turn < Math.min(max, searches.length); turn++) {
    if (pool.candidates.length >= MAX_CANDIDATES || work.config.shouldStop?.()) return;
    const place = (start + turn) % searches.length;
    const { query, url } = searches[place];
    say(work, `Searching [${place + 1}/${searches.length}]: "${query}"`);
    const cards = await readIfItLoads(work, () => x.readSearch(work.page, url, CARDS_PER_SEARCH), []);
    if (x.isLoginPage(work.page)) throw new SendError('Not logged in to X', 'login_required');
    say(work, `Found ${cards.length} tweets for "${query}"`);
    offer(work, pool, cards, 'search');
  }
}

function offer(work: XWork, pool: Pool, cards: x.TweetCard[], source: Candidate['source']): void {
  pool.scraped += cards.length;
  const state = loadState(work.stateFile);
  for (const card of cards) {
    if (pool.candidates.length >= MAX_CANDIDATES) return;
    if (pool.seen.has(card.id) || !isAnswerable(work, state, card)) continue;
    pool.seen.add(card.id);
    pool.candidates.push({ ...card, source });
  }
}

function isAnswerable(work: XWork, { interactedUsersAt }: State, card: x.TweetCard): boolean {
  const { persona, stateFile } = work;
  const { author, text, url: tweetUrl } = card;
  const handle = normHandle(author);
  if (handle === normHandle(persona.twitterHandle)) return false;
  if (isTaken(work, ANSWERS, { tweetUrl, author }, persona.twitterHandle ?? '')) return false;
  if (Object.keys(interactedUsersAt).some((answered) => normHandle(answered) === handle)) return false;
  if (hasSecurityThreat(text)) {
    const threat = { tweet: text, at: new Date().toISOString() };
    changeState(stateFile, (state) => void state.securityThreats.push(threat));
    return false;
  }
  return textWeight(text) >= SHORTEST_TEXT;
}
