// Finds posts to comment on: in the user's groups first, then by a keyword, then in the home feed if both
// returned few posts, and among reels if the user wants that.

import { RateLimitError } from '../../browser/browser.ts';
import { withoutEmpty } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { confirmAccount, isLowContent, isTaken, rest } from '../common/common.ts';
import { publisher } from './publisher.ts';
import { isRelevant, objectionTo, plainName } from './screening.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, loadState } from './state.ts';

const MAX_CANDIDATES = 6;
const GROUPS_PER_CYCLE = 3;
const GROUP_PAUSE_MS = 6000;
const PAUSE_SPREAD_MS = 3000;

export interface Candidate extends facebook.FacebookPost {
  key: string;
  /** "group", "feed", "reel", or the keyword that found it. */
  source: string;
}

interface Discovery {
  work: FacebookWork;
  keywords: string[];
  candidates: Candidate[];
  seen: Set<string>;
  /** Posts that were looked at. */
  scraped: number;
  /** The account that comments; known once a page was loaded. */
  account?: string;
}

export interface Discovered {
  candidates: Candidate[];
  needsLogin: boolean;
}

export async function discoverCandidates(work: FacebookWork): Promise<Discovered> {
  const { engagedPostKeys, repliedPostKeys } = loadState(work.stateFile);
  const { excludeKeys = [], keywords } = work.config;
  const discovery: Discovery = {
    work,
    keywords: withoutEmpty(keywords),
    candidates: [],
    scraped: 0,
    seen: new Set([...Object.keys(repliedPostKeys), ...engagedPostKeys, ...excludeKeys]),
  };
  try {
    const needsLogin = (await discover(discovery)) === 'needs-login';
    if (needsLogin) {
      say(work, 'Login wall hit during discovery. Log in first.', 'warn');
      work.emit('status', 'needs-login');
    }
    return { candidates: discovery.candidates, needsLogin };
  } finally {
    // Reported after a failure too: if it read no posts at all, the site has probably changed.
    const { scraped, candidates } = discovery;
    work.emit('yield', { scraped, filtered: candidates.length });
  }
}

async function discover(discovery: Discovery): Promise<'needs-login' | undefined> {
  const { work, keywords, candidates } = discovery;
  const { facebookGroups, includeReels } = work.config;
  const isStopped = () => work.config.shouldStop?.() === true;
  if (keywords.length === 0 && facebookGroups.length === 0) {
    say(work, 'No keywords or groups configured — nothing to search.', 'warn');
    return undefined;
  }
  if (facebookGroups.length > 0 && !(await readGroups(discovery))) return 'needs-login';

  // Without keywords, nothing tells which posts of the home feed fit.
  for (const { read, enough } of keywords.length > 0 ? GENERAL : []) {
    if (isStopped()) return undefined;
    if (candidates.length >= enough) continue;
    // Posts from the groups can still be used if the site now asks for a login, or does not answer.
    const isRead = await read(discovery).catch((error) => {
      if (candidates.length === 0) throw error;
      return goOn(error);
    });
    if (!isRead) return candidates.length === 0 ? 'needs-login' : undefined;
  }
  if (includeReels && !isFull(discovery) && !isStopped()) await readReels(discovery);
  say(work, `Discovery done: ${candidates.length} candidate(s).`);
  return undefined;
}

/** The sources after the groups, each skipped when `enough` posts were found before. */
const GENERAL = [
  { read: search, enough: 5 },
  { read: readHomeFeed, enough: 2 },
];

/** When a source does not load, the run goes on with what it has. A rate limit ends it. */
function goOn(error: unknown): undefined {
  if (error instanceof RateLimitError) throw error;
}

const isFull = ({ candidates }: Discovery) => candidates.length >= MAX_CANDIDATES;

/** Reads the next groups on the list. False when the site asks for a login. */
async function readGroups(discovery: Discovery): Promise<boolean> {
  const { work, candidates } = discovery;
  const { stateFile, config, page } = work;
  const groups = config.facebookGroups;
  const start = loadState(stateFile).groupOffset % groups.length;
  const turn = groups.slice(start, start + GROUPS_PER_CYCLE);
  changeState(stateFile, (state) => {
    state.groupOffset = (start + turn.length) % groups.length;
  });
  for (const [index, group] of turn.entries()) {
    if (isFull(discovery) || config.shouldStop?.()) break;
    if (index > 0) await rest(work, GROUP_PAUSE_MS + (2 * Math.random() - 1) * PAUSE_SPREAD_MS);
    say(work, `👥 Scanning group ${group} ...`);
    const posts = await facebook.readGroup(page, group, knownIn(discovery)).catch((error) => {
      goOn(error);
      return [];
    });
    if (!posts) return false;
    if (posts.length === 0) {
      say(work, '  ↳ no readable posts (not a member, empty, or restricted) — skipping group');
      continue;
    }
    const before = candidates.length;
    await offer(discovery, posts, 'group');
    say(work, `  group yielded ${candidates.length - before} candidate(s).`);
  }
  return true;
}

async function search(discovery: Discovery): Promise<boolean> {
  const { work, keywords } = discovery;
  const turn = loadState(work.stateFile).searchOffset % keywords.length;
  // The next search takes the next keyword, so that one without results does not block the others.
  changeState(work.stateFile, (state) => {
    state.searchOffset = (turn + 1) % keywords.length;
  });
  const keyword = keywords[turn];
  say(work, `🔎 Searching "${keyword}"...`);
  const posts = await facebook.readSearch(work.page, keyword, knownIn(discovery));
  if (!posts) return false;
  say(work, `🔎 "${keyword}": ${posts.length} card(s) on the results page.`);
  await offer(discovery, posts, keyword);
  return true;
}

async function readHomeFeed(discovery: Discovery): Promise<boolean> {
  const { work, keywords } = discovery;
  say(work, 'Search thin — falling back to home feed.');
  const posts = await facebook.readHomeFeed(work.page, knownIn(discovery));
  if (!posts) return false;
  const relevant = posts.filter(({ text }) => isRelevant(text, keywords));
  await offer(discovery, relevant, 'feed');
  return true;
}

async function readReels(discovery: Discovery): Promise<void> {
  const { work, keywords } = discovery;
  say(work, '🎬 Scanning Reels...');
  const reels = (await facebook.readReels(work.page).catch(goOn)) ?? [];
  if (reels === 'other-language') {
    return say(work, 'Agents comment on reels only where Facebook is in English. Leaving them out.', 'warn');
  }
  const fitting = reels.filter(({ text }) => !text || isRelevant(text, keywords) || !isLowContent(text));
  await offer(discovery, fitting, 'reel');
}

/**
 * Leaves out posts that were already handled and authors that must be left alone, so that reading continues
 * until new ones appear.
 */
const knownIn = (discovery: Discovery): facebook.ReadOptions => ({
  isKnown: (post) => discovery.seen.has(facebook.postKey(post)) || isAnswered(discovery, post),
});

function isAnswered({ work, account = work.ownAccount }: Discovery, post: facebook.FacebookPost): boolean {
  return isTaken(work, publisher, { postKey: facebook.postKey(post), author: post.author }, account);
}

/** Keeps the posts that may be commented on, while there is room. */
async function offer(discovery: Discovery, posts: facebook.FacebookPost[], source: string): Promise<void> {
  const { work, keywords, candidates, seen } = discovery;
  discovery.account ??= await confirmAccount(work, 'facebook', work.ownAccount);
  const { account } = discovery;
  // The site shows the full name, while the user may have entered another form of it.
  const own = [account, work.ownAccount].map(plainName).filter(Boolean);
  const isSearch = keywords.includes(source);
  const place = isSearch ? '' : ` (${source})`;
  for (const post of posts) {
    if (isFull(discovery)) return;
    discovery.scraped++;
    const { author, text } = post;
    const key = facebook.postKey(post);
    if (isAnswered(discovery, post)) seen.add(key);
    const objection = objectionTo({ text, author, key }, { seen, own });
    if (objection) {
      if (isSearch) say(work, `  ↳ skip ${author} (${objection})`);
      continue;
    }
    seen.add(key);
    candidates.push({ ...post, key, source });
    const [who, shown] = source === 'reel' ? ['reel', 50] : [author + place, 60];
    say(work, `  ✓ keep ${who} — "${text.slice(0, shown)}"`);
  }
}
