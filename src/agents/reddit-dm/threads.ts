// Opens threads, and finds the people who write in them.

import { setTimeout as pause } from 'node:timers/promises';
import { RateLimitError } from '../../browser/browser.ts';
import {
  assertChoice,
  isDailyLimit,
  material,
  oneLine,
  POLITICAL,
  parseSelection,
} from '../../generation/generation.ts';
import { messageOf, type RedditDmCandidate, several } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { hasSecurityThreat, rest, say } from '../common/common.ts';
import { readSource } from '../prospecting/prospecting.ts';
import { fromComments, fromPost, type Search } from './candidates.ts';
import type { RedditDmWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

const THREADS_PER_LIST = 2;
const MIN_COMMENTS = 3;
const MAX_TO_CHOOSE_FROM = 10;

/** True for errors that end the whole search, not only one of its sources. */
export const endsSearch = (error: unknown) =>
  error instanceof RateLimitError || error instanceof reddit.SoftLimitError || isDailyLimit(error);

/** One address for each thread, whatever else a link to it contains. */
export const threadKey = (url: string) => reddit.canonicalThreadUrl(url) ?? url;

/** Recognises threads that were read before. */
export function knownThreads({ work, read }: Search): (row: reddit.ListingRow) => boolean {
  const { minedThreadUrls } = loadState(work.stateFile);
  return ({ url }) => threadKey(url) in minedThreadUrls || read.has(threadKey(url));
}

/** Finds people in the best threads of the open listing; `rows` are its first ones. */
export async function mineTopThreads(
  search: Search,
  rows: reddit.ListingRow[],
  { where, source, subreddit }: { where: string; source: string; subreddit?: string },
): Promise<RedditDmCandidate[]> {
  const { work, pages } = search;
  const isKnown = knownThreads(search);
  const fresh = await readSource(work, source, rows, {
    keyOf: ({ url }) => threadKey(url),
    fresh: (some) =>
      some.filter((row) => {
        const { comments = MIN_COMMENTS, title, excerpt } = row;
        return comments >= MIN_COMMENTS && !isKnown(row) && !hasSecurityThreat(`${title} ${excerpt}`);
      }),
    further: () => reddit.readFurtherPosts(work.page, subreddit),
    mayGoOn() {
      if (pages.left() <= 0) return false;
      pages.take();
      return true;
    },
  });
  if (fresh.length === 0) {
    say(work, `No fresh threads in ${where} this cycle.`);
    return [];
  }
  const picked = await pickThreads(work, fresh.slice(0, MAX_TO_CHOOSE_FROM));
  return mineEach(
    search,
    picked.map(({ url }) => url),
  );
}

/** Finds people in one thread after the other, while there are pages. */
export async function mineEach(search: Search, urls: string[], enough = Number.POSITIVE_INFINITY) {
  const found: RedditDmCandidate[] = [];
  for (const url of urls) {
    if (search.pages.left() <= 0 || found.length >= enough || search.work.config.shouldStop?.()) break;
    found.push(...(await mineThread(search, url)));
    await rest(search.work, 2500 + Math.random() * 5000);
  }
  return found;
}

async function mineThread(search: Search, address: string): Promise<RedditDmCandidate[]> {
  const { work, pages } = search;
  const { page, config, persona, stateFile } = work;
  say(work, `Reading thread: ${address.slice(0, 90)}...`);
  try {
    await reddit.navigate(page, address, { timeout: 30_000 });
  } catch (error) {
    if (endsSearch(error)) throw error;
    say(work, `Thread load failed: ${messageOf(error)}`, 'warn');
    return [];
  }
  // A share link shows its thread's address only once it is open.
  const url = reddit.canonicalThreadUrl(page.url()) ?? address;
  pages.take();
  search.read.add(threadKey(url));
  await pause(2000 + Math.random() * 3000);
  if (await reddit.detectBlockPage(page)) throw new reddit.SoftLimitError('reading a thread');
  // Stored under both addresses, so that a share link is recognised next time.
  const isDone = () => recordRead(stateFile, [address, url]);

  await reddit.waitForPost(page);
  const post = await reddit.inspectPost(page, persona.redditUsername ?? '');
  if (post.skip === 'no-post') {
    say(work, 'Skipping thread (could not read the post).');
    isDone();
    return [];
  }
  const place = { url, context: contextOf(url, post) };
  const author = config.sourceOriginalPosters && !post.skip ? fromPost(search, post, place) : undefined;
  const comments = config.sourceCommenters
    ? await reddit.scrapeComments(page, persona.redditUsername ?? '', config.keywords)
    : [];
  const commenters = fromComments(search, comments, { ...place, sourceType: 'thread' });
  const found = [...(author ? [author] : []), ...commenters];
  if (found.length === 0) isDone();
  say(work, `${several(found.length, 'candidate')} from this thread.`);
  return found;
}

function recordRead(stateFile: string, urls: string[]): void {
  changeState(stateFile, ({ minedThreadUrls }) => {
    for (const url of urls) minedThreadUrls[threadKey(url)] = new Date().toISOString();
  });
}

/** A thread's name for the model, such as "[SaaS] How did you find your first customers?" */
export const contextOf = (url: string, post: reddit.PostInspection) =>
  `[${reddit.subredditOf(url) ?? 'reddit'}] ${post.skip ? '' : post.title}`;

const PICKING = `You choose Reddit threads in which somebody will look for people who have a problem that a product solves.
Good: people tell of the problem from their own life, ask how to solve it, or complain about what they use. A thread with many such voices beats one with a better title.
Bad: news, jokes, adverts, lists of tools by their makers, threads ${POLITICAL}, and those that only share a word with the product.`;

/** The threads worth reading, as the model picks them. When it fails, those that were found first. */
async function pickThreads(
  { chat, config, stateFile }: RedditDmWork,
  rows: reddit.ListingRow[],
): Promise<reddit.ListingRow[]> {
  const { icpDescription, icpProfile, keywords, targetingContext } = config;
  const question = [
    `Whom we look for: ${icpDescription || icpProfile?.expandedDescription}`,
    keywords.length > 0 && `Topics (by meaning, not by word): ${keywords.slice(0, 8).join(', ')}`,
    targetingContext,
    `Posts:\n${material(rows.map(describe).join('\n'))}`,
    `Return the numbers of the threads worth reading, best first, comma-separated, at most ${THREADS_PER_LIST}. If none is, return "-1".`,
  ];
  try {
    const answer = await chat(
      [
        { role: 'system', content: PICKING },
        { role: 'user', content: question.filter(Boolean).join('\n\n') },
      ],
      config,
    );
    assertChoice(answer);
    const places = parseSelection(answer, rows.length, THREADS_PER_LIST);
    // Threads that the model rejected are not offered again, so the next search continues below them.
    if (places.length === 0 && answer.includes('-1'))
      recordRead(
        stateFile,
        rows.map(({ url }) => url),
      );
    return places.map((place) => rows[place]);
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    return rows.slice(0, THREADS_PER_LIST);
  }
}

function describe({ subreddit = '?', title, excerpt, comments }: reddit.ListingRow, place: number): string {
  const count = comments === undefined ? '' : ` (${comments} comments)`;
  return `${place}. [r/${subreddit}] ${oneLine(title)}${count}${excerpt && `: ${oneLine(excerpt).slice(0, 240)}`}`;
}
