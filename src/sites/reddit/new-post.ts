// Writes a new post in a subreddit, and finds it again.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { type Outgoing, SendError } from '../outgoing.ts';
import { findInOwnList, type Sighting } from '../own-list.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { holdsText } from '../same-text.ts';
import { homeUrl, subredditOf, userName } from './addresses.ts';
import { plainWording, readStamp } from './comments.ts';
import { openSubmitPage, TITLE_FIELDS } from './community.ts';
import { visit } from './navigation.ts';
import { countRefusals, empty } from './submit.ts';
import { humanType } from './typing.ts';

const BODY_FIELDS = [
  '[contenteditable="true"][name="body"]',
  '[contenteditable="true"][aria-label*="post body" i]',
  '[contenteditable="true"][aria-label*="body text" i]',
];
const POSTS = 'a[href*="/comments/"]';
const POST_BUTTON = ['button#inner-post-submit-button'];
const NOTICES = '[role="alert"], [role="status"], [aria-live="assertive"]';
/**
 * Reddit's words for what is missing in a post, or why it is refused. "Something went wrong" is not included,
 * since it can mean anything.
 */
const DEMAND =
  /\b(must|needs?|requires?d?|cannot|can['’]t|not allowed|(isn|aren)['’]t allowed|not permitted|too (long|short)|at (least|most))\b/i;
const FLAIRS_MS = 4_000;
const ENABLED_MS = 5_000;
const POSTED_MS = 30_000;

export interface NewPost {
  subreddit: string;
  title: string;
  body: string;
  flairName?: string;
}

/**
 * Publishes the post and returns its address. The page then shows the post. Otherwise throws a `SendError`:
 * the post may still have been published, unless the error says that Reddit refused it or that nothing was
 * sent.
 */
export async function submitPost(page: Page, post: NewPost, outgoing: Outgoing): Promise<string> {
  await openSubmitPage(page, post.subreddit);
  const title = await findElement(page, findVisible, TITLE_FIELDS);
  const body = await findElement(page, findVisible, BODY_FIELDS);
  if (!title || !body) throw nothingSent('Reddit post editor was not found.', 'composer-not-found');
  await fill(page, title, post.title);
  await fill(page, body, post.body);
  if (!(await holds(title, post.title, exactly)) || !(await holds(body, post.body, plainWording))) {
    throw nothingSent('Reddit did not retain the complete draft.', 'composer-disturbed');
  }
  await selectFlair(page, post.flairName);

  const button = await findElement(page, findVisible, POST_BUTTON);
  const isReady = () => button?.evaluate((element) => !element.matches(':disabled, [aria-disabled="true"]'));
  if (!button || !(await waitFor(async () => isReady(), { ms: ENABLED_MS, everyMs: 250 }))) {
    throw nothingSent('Reddit Post button was unavailable.', 'button-unavailable');
  }
  try {
    await outgoing.release();
  } catch (error) {
    // If the text stayed in the editor, the next click could send it.
    await Promise.all([clear(page, title), clear(page, body)]).catch(() => {});
    throw error;
  }
  const before = {
    refusals: await countRefusals(page).catch(() => 0),
    notices: await readPage(page, readNotices, NOTICES).catch(() => []),
  };
  // The editor may have been replaced. A click that fails has sent nothing.
  await button.evaluate((element) => (element as HTMLElement).click());

  const outcome = await waitFor(() => lookForOutcome(page, post, before), { ms: POSTED_MS, everyMs: 500 });
  if (outcome === 'too-fast') {
    throw new SendError('Reddit says that this account posts too fast. Nothing was posted.', 'rate-limited', {
      isRefused: true,
    });
  }
  if (outcome && 'objection' in outcome) {
    const error = `Reddit did not take the post: "${outcome.objection}"`;
    throw new SendError(error, 'site-refused', { isRefused: true });
  }
  if (outcome) return outcome.url;
  throw new SendError('Reddit did not confirm the post. Check your profile before retrying.', 'unverified');
}

/** Looks for the user's post in this subreddit, by title or by text, since the title may have changed. */
export async function findRecentOwnPost(
  page: Page,
  ownUsername: string,
  { subreddit, title, body }: Pick<NewPost, 'subreddit' | 'title' | 'body'>,
  since: number,
): Promise<Sighting<{ postUrl: string }>> {
  const name = userName(ownUsername);
  if (!name) throw new Error('Whose posts are the own ones?');
  const list = {
    open: () => visit(page, `${homeUrl}user/${encodeURIComponent(name)}/submitted/`, POSTS),
    async read() {
      const links = await readPage(page, readPostLinks, POSTS);
      return links.map((link) => ({ ...link, at: readStamp(link.created) }));
    },
  };
  const isIt = ({ url, text, card }: PostLink) =>
    isIn(subreddit, url) && (alike(text) === alike(title) || holdsText(body, card));
  const found = await findInOwnList(page, list, isIt, since);
  return typeof found === 'object' ? { postUrl: found.url } : found;
}

interface PostLink {
  url: string;
  text: string;
  /** All text that the list shows for the post. */
  card: string;
  /** The time of the post; empty when the page does not show it. */
  created: string;
}

const nothingSent = (why: string, code: string) => new SendError(`${why} Nothing was submitted.`, code);

const exactly = (text: string) => text.trim();
const alike = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();
const isIn = (subreddit: string, url: string) => subredditOf(url)?.toLowerCase() === subreddit.toLowerCase();

/** Clears the field first, because the site restores unsent text. */
async function fill(page: Page, field: ElementHandle<Element>, text: string): Promise<void> {
  await clear(page, field);
  await humanType(page, text);
  await pause(300);
}

async function clear(page: Page, field: ElementHandle<Element>): Promise<void> {
  await field.click();
  await empty(page);
}

async function holds(
  field: ElementHandle<Element>,
  text: string,
  plain: (text: string) => string,
): Promise<boolean> {
  const written = await field.evaluate((element) =>
    // biome-ignore lint/performance/useDomNodeTextContent: only `innerText` shows where lines end.
    'value' in element ? String(element.value) : (element as HTMLElement).innerText,
  );
  return plain(written) === plain(text);
}

/** Selects a flair, if it is offered. Subreddits that require one show an error without it. */
async function selectFlair(page: Page, name = ''): Promise<void> {
  if (!name.trim() || !(await actOnPage(page, openFlairs))) return;
  // The list appears before it reacts to clicks.
  await pause(500);
  await waitFor(() => actOnPage(page, clickFlair, name), { ms: FLAIRS_MS, everyMs: 500 });
  await pause(300);
}

const openFlairs: Action<[], boolean> = {
  run(dom) {
    const buttons = dom.findAll('button, [role="button"]').filter(dom.isVisible);
    const opener =
      buttons.find(({ id }) => id.includes('flair')) ??
      buttons.find((button) => dom.says(dom.textOf(button), 'reddit.flair') === 'yes');
    opener?.click();
    return opener !== undefined;
  },
};

const clickFlair: Action<[name: string], boolean> = {
  run(dom, name) {
    const wanted = name.replace(/\s+/g, ' ').trim().toLowerCase();
    const options = dom.findAll('button, [role="option"], label').filter(dom.isVisible);
    const flair = options.find((option) => dom.textOf(option).toLowerCase() === wanted);
    flair?.click();
    return flair !== undefined;
  },
};

/**
 * Waits for the new post. The user may open another post in the meantime, so subreddit and title must match.
 */
async function lookForOutcome(
  page: Page,
  { subreddit, title }: NewPost,
  before: { refusals: number; notices: string[] },
): Promise<{ url: string } | { objection: string } | 'too-fast' | undefined> {
  try {
    const url = page.url();
    if (url.includes('/comments/')) {
      const shown = await readPage(page, (dom) => dom.textOf(dom.find('h1')));
      return isIn(subreddit, url) && plainWording(shown) === plainWording(title) ? { url } : undefined;
    }
    if ((await countRefusals(page)) > before.refusals) return 'too-fast';
    const notices = await readPage(page, readNotices, NOTICES);
    const objection = notices.find((notice) => !before.notices.includes(notice) && DEMAND.test(notice));
    return objection ? { objection } : undefined;
  } catch {
    return undefined; // the page is changing to the new post
  }
}

const readNotices = (dom: Dom, notices: string) => dom.findAll(notices).map(dom.textOf).filter(Boolean);

/** The first visible match, trying the selectors in order. */
function findVisible(dom: Dom, selectors: string[]): Element | undefined {
  for (const selector of selectors) {
    const element = dom.findAll(selector).find((element) => {
      const { width, height } = element.getBoundingClientRect();
      return width > 0 && height > 0;
    });
    if (element) return element;
  }
  return undefined;
}

function readPostLinks(dom: Dom, posts: string): PostLink[] {
  return dom.findAll(posts).map((link) => {
    const card = dom.enclosing('shreddit-post', link);
    return {
      url: (link as HTMLAnchorElement).href,
      text: dom.textOf(link),
      card: dom.textOf(card),
      created: card?.getAttribute('created-timestamp') ?? '',
    };
  });
}
