// Finds posts of other people that the agent may answer: in the user's home feed, which shows their texts, and in
// searches where the feed does not give enough.

import { textWeight } from '../../generation/generation.ts';
import { normHandle } from '../../shared/shared.ts';
import { threads } from '../../sites/sites.ts';
import { hasSecurityThreat, isSensitiveTopic, pickPost, readIfItLoads, say } from '../common/common.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

const MOST_CANDIDATES = 5;
const MOST_SEARCHES = 3;
const MOST_POSTS = 15;
const MOST_EXAMINED = 20;
const MOST_OPENED = 3;
const SHORTEST_TEXT = 40;

/** The best one for the agent, on the home page; undefined when nothing fits. */
export async function findPost(
  work: ThreadsWork,
  { mustPick = false } = {},
): Promise<threads.ThreadsPost | undefined> {
  const { page, persona, config, emit, stateFile } = work;
  const { repliedPostIds, engagedThreadPostIds, replySearchOffset } = loadState(stateFile);
  const terms = searchTerms(config.keywords);
  const start = replySearchOffset % terms.length;
  changeState(stateFile, (state) => {
    state.replySearchOffset = (start + 1) % terms.length;
  });
  if (threads.isLoginPage(page)) return void say(work, 'Not logged in', 'warn');

  const seen = new Set([
    ...Object.keys(repliedPostIds),
    ...engagedThreadPostIds,
    ...(config.excludeIds ?? []),
  ]);
  const pool: threads.ThreadsPost[] = [];
  let scraped = 0;
  const add = (posts: threads.ThreadsPost[]) => {
    scraped += posts.length;
    for (const post of posts) {
      if (seen.has(post.id)) continue;
      seen.add(post.id);
      pool.push(post);
    }
  };
  const ownHandle = persona.threadsHandle ?? '';
  say(work, 'Checking home feed for reply candidates...');
  add(await threads.readHomeFeed(page, ownHandle));
  say(work, `Home feed: ${pool.length} posts`);
  const candidates = pool.filter((post) => isAnswerable(work, post)).slice(0, MOST_CANDIDATES);
  const fromFeed = pool.length;

  for (let turn = 0; turn < Math.min(MOST_SEARCHES, terms.length); turn++) {
    if (candidates.length >= MOST_CANDIDATES || pool.length >= MOST_POSTS || config.shouldStop?.()) break;
    const term = terms[(start + turn) % terms.length];
    say(work, `Searching Threads for: "${term}"`);
    for (const order of ['recent', 'top'] as const) {
      const search = () => threads.readSearch(page, threads.searchUrl(term, order), ownHandle);
      const posts = await readIfItLoads(work, search, []);
      if (!posts) return void say(work, 'Not logged in', 'warn');
      add(posts);
    }
  }
  const found = pool.slice(fromFeed, MOST_EXAMINED);
  candidates.push(...(await examine(work, found, MOST_CANDIDATES - candidates.length)));

  const met = Object.keys(loadState(stateFile).interactedUsersAt).map(normHandle);
  const left = candidates.filter(({ author }) => !met.includes(normHandle(author)));
  emit('yield', { scraped, filtered: left.length });
  if (left.length === 0) return void say(work, 'No suitable post found across keywords');
  say(work, `${left.length} candidates, asking the supervisor to pick the best...`);
  const { post, reason } = await pickPost(work, left, { platformLabel: 'Threads posts', mustPick });
  if (!post) {
    return void say(work, `No candidate worth replying to — skipping cycle${reason && `: ${reason}`}`);
  }
  say(work, `Picked @${post.author}: "${post.text.slice(0, 60)}..."${reason && ` (${reason})`}`);
  return post;
}

/** Posts of a search can lack their text, for which a few of them are opened. */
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
      if (opened >= MOST_OPENED) continue;
      opened++;
      text = await readIfItLoads(work, () => threads.fetchPostText(work.page, post.url), '');
    }
    if (isAnswerable(work, { text })) candidates.push({ ...post, text });
  }
  return candidates;
}

function isAnswerable({ stateFile }: ThreadsWork, { text }: { text: string }): boolean {
  if (textWeight(text) < SHORTEST_TEXT || isSensitiveTopic(text)) return false;
  if (!hasSecurityThreat(text)) return true;
  const threat = { post: text.slice(0, 100), at: new Date().toISOString() };
  changeState(stateFile, (state) => void state.securityThreats.push(threat));
  return false;
}

/** Long keywords find little, so their beginnings are searched for as well. */
export function searchTerms(keywords: string[]): string[] {
  const terms = new Map<string, string>();
  const add = (term: string) => {
    if (term && !terms.has(term.toLowerCase())) terms.set(term.toLowerCase(), term);
  };
  for (const keyword of keywords) {
    const term = keyword.trim();
    if (terms.has(term.toLowerCase())) continue;
    add(term);
    add(term.split(/\s+/).slice(0, 2).join(' '));
  }
  return terms.size > 0 ? [...terms.values()] : ['entrepreneurship'];
}
