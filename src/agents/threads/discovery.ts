// Finds posts of other people that the agent may answer: in the user's home feed, and in searches if the feed
// contains too few.

import { type LogLevel, normHandle, textWeight } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import {
  hasSecurityThreat,
  isTaken,
  pickPost,
  readIfItLoads,
  reportNotChosen,
  say,
} from '../common/common.ts';
import { ANSWERS } from './publishers.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, loadState, recordToday } from './state.ts';

const MAX_CANDIDATES = 5;
/**
 * Each term is searched in two orders, so this allows up to six result pages.
 */
const MAX_SEARCHES = 3;
/**
 * Counts the posts from the feed too, and is checked between terms, so one term's results can
 * exceed it.
 */
const MAX_POSTS = 15;
/**
 * A position in the pool, not a number of searched posts: with 12 posts from the feed, at most 8
 * from searches are examined.
 */
const MAX_EXAMINED = 20;
const MAX_OPENED = 3;
const SHORTEST_TEXT = 40;

/** The home page must be open. Returns the model's choice first, then the others; empty if nothing fits. */
export async function findPosts(
  work: ThreadsWork,
  { mustPick = false } = {},
): Promise<threads.ThreadsPost[]> {
  const { page, persona, config, emit, stateFile } = work;
  const { repliedPostIds, engagedThreadPostIds, replySearchOffset } = loadState(stateFile);
  const terms = searchTerms(config.keywords);
  // The remainder keeps a stored offset valid after the keywords change: 7 with 5 terms starts at
  // 2, and 3 is stored for the next search. `searchTerms` returns at least one term, so the
  // divisor is never zero.
  const start = replySearchOffset % terms.length;
  changeState(stateFile, (state) => {
    state.replySearchOffset = (start + 1) % terms.length;
  });
  if (threads.isLoginPage(page)) return none(work, 'Not logged in', 'warn');

  // Also collects ids during the search, so a post that appears in the feed and in several results
  // enters the pool once.
  const seen = new Set([
    ...Object.keys(repliedPostIds),
    ...engagedThreadPostIds,
    ...(config.excludeIds ?? []),
  ]);
  const ownHandle = persona.threadsHandle ?? '';
  const answered = new Set(Object.keys(loadState(stateFile).interactedUsersAt).map(normHandle));
  const pool: threads.ThreadsPost[] = [];
  let scraped = 0;
  const add = (posts: threads.ThreadsPost[]) => {
    // Counts what was read before filtering, repeats included, for the `yield` event.
    scraped += posts.length;
    for (const post of posts) {
      if (seen.has(post.id)) continue;
      // Marked before the author is checked, so a rejected post is not checked again when it turns
      // up in another result.
      seen.add(post.id);
      const { url: postUrl, author } = post;
      // Left out early: people who were answered lately must not take a place among the candidates.
      if (answered.has(normHandle(author)) || isTaken(work, ANSWERS, { postUrl, author }, ownHandle))
        continue;
      pool.push(post);
    }
  };
  say(work, 'Checking home feed for reply candidates...');
  add(await threads.readHomeFeed(page, ownHandle));
  say(work, `Home feed: ${pool.length} posts`);
  // The filter runs over the whole feed before the cut, so threats are recorded even in posts
  // beyond the fifth candidate.
  const candidates = pool.filter((post) => isAnswerable(work, post)).slice(0, MAX_CANDIDATES);
  // Marks where the searched posts begin. Feed posts have been judged already and are not examined
  // a second time.
  const fromFeed = pool.length;

  for (let turn = 0; turn < Math.min(MAX_SEARCHES, terms.length); turn++) {
    // Candidates do not grow inside this loop, so the first test only stops searches when the feed
    // alone was enough.
    if (candidates.length >= MAX_CANDIDATES || pool.length >= MAX_POSTS || config.shouldStop?.()) break;
    const term = terms[(start + turn) % terms.length];
    say(work, `Searching Threads for: "${term}"`);
    for (const order of ['recent', 'top'] as const) {
      const search = () => threads.readSearch(page, threads.searchUrl(term, order), ownHandle);
      const posts = await readIfItLoads(work, search, []);
      // A missing result ends everything, even with candidates from the feed. An empty list just
      // adds nothing.
      if (!posts) return none(work, 'Not logged in', 'warn');
      add(posts);
    }
  }
  const found = pool.slice(fromFeed, MAX_EXAMINED);
  // If the feed filled all places, the wanted number is 0 and `examine` returns without opening a
  // page.
  candidates.push(...(await examine(work, found, MAX_CANDIDATES - candidates.length)));

  emit('yield', { scraped, filtered: candidates.length });
  if (candidates.length === 0) return none(work, 'No suitable post found across keywords');
  say(work, `${candidates.length} candidates, asking the supervisor to pick the best...`);
  const { post, standIns, reason, failure } = await pickPost(work, candidates, {
    platformLabel: 'Threads posts',
    mustPick,
    passOver: ({ id }) => changeState(stateFile, (state) => recordToday(state, id)),
  });
  // A failed choice is reported differently from a model that found nothing worth answering; both
  // return an empty list.
  if (!post && failure) {
    reportNotChosen(work, failure);
    return [];
  }
  if (!post) {
    return none(work, `No candidate worth replying to — skipping cycle${reason && `: ${reason}`}`);
  }
  say(work, `Picked @${post.author}: "${post.text.slice(0, 60)}..."${reason && ` (${reason})`}`);
  return [post, ...standIns];
}

function none(work: ThreadsWork, ...line: [msg: string, level?: LogLevel]): [] {
  say(work, ...line);
  return [];
}

/** Search results can lack a post's text, so a few posts are opened to read it. */
async function examine(
  work: ThreadsWork,
  posts: threads.ThreadsPost[],
  wanted: number,
): Promise<threads.ThreadsPost[]> {
  const candidates: threads.ThreadsPost[] = [];
  let opened = 0;
  for (const post of posts) {
    if (candidates.length >= wanted || work.config.shouldStop?.()) break;
    let { text } = post;
    if (textWeight(text) < SHORTEST_TEXT) {
      // Goes on instead of stopping, since later posts may have enough text without being opened.
      if (opened >= MAX_OPENED) continue;
      // Counted before loading, so pages that fail use up the allowance too.
      opened++;
      text = await readIfItLoads(work, () => threads.fetchPostText(work.page, post.url), '');
    }
    // The copy carries the text that was read from the page, so the model judges the full text and
    // not the short one.
    if (isAnswerable(work, { text })) candidates.push({ ...post, text });
  }
  return candidates;
}

/**
 * Has a side effect: a threatening text is stored in the state, so calling this twice for a post
 * records it twice. Short texts are dropped first and leave no record.
 */
function isAnswerable({ stateFile }: ThreadsWork, { text }: { text: string }): boolean {
  if (textWeight(text) < SHORTEST_TEXT) return false;
  if (!hasSecurityThreat(text)) return true;
  const threat = { post: text.slice(0, 100), at: new Date().toISOString() };
  changeState(stateFile, (state) => void state.securityThreats.push(threat));
  return false;
}

/** Long keywords find little, so their beginnings are searched for as well. */
export function searchTerms(keywords: string[]): string[] {
  // Keyed by lowercase to drop repeats, while the first spelling and the order of the keywords are
  // kept.
  const terms = new Map<string, string>();
  const add = (term: string) => {
    if (term && !terms.has(term.toLowerCase())) terms.set(term.toLowerCase(), term);
  };
  for (const keyword of keywords) {
    const term = keyword.trim();
    if (terms.has(term.toLowerCase())) continue;
    add(term);
    // "small business owners" also gives "small business". A keyword of one or two words separated
    // by single spaces yields itself again, which `add` ignores.
    add(term.split(/\s+/).slice(0, 2).join(' '));
  }
  // Blank keywords add nothing, so this default keeps the list from being empty, which the
  // rotation in `findPosts` depends on.
  return terms.size > 0 ? [...terms.values()] : ['entrepreneurship'];
}
