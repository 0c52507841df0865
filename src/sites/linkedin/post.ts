// Publishes a new post, with or without a picture.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Editor, emptyEditor, fillEditor, readEditor } from '../editor.ts';
import { lettersOf, plainCharacters } from '../keyboard.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import type { Sighting } from '../own-list.ts';
import { type Action, actOnPage, type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { isSameText } from '../same-text.ts';
import { permalink, siteUrl } from './addresses.ts';
import { assertLoggedIn } from './navigation.ts';
import { attachPicture } from './picture.ts';
import { readProfile } from './profile.ts';

const OPENERS = [
  'div.share-box-feed-entry__top-bar button',
  'button.share-box-feed-entry__trigger',
  '[data-control-name="share.sharebox_feed_entry_trigger"]',
];
const EDITORS =
  'div.ProseMirror[contenteditable="true"], .ql-editor[contenteditable="true"], [role="textbox"][contenteditable="true"]';

/**
 * Publishes a post from the feed. Returns its address if the site shows it. Throws when the text was not
 * accepted.
 */
export async function executePost(
  page: Page,
  outgoing: Outgoing,
  picture?: string,
): Promise<{ postUrl?: string; hasPicture: boolean }> {
  const text = plainCharacters(outgoing.text, { dashes: true });
  await openComposer(page);
  let editor = await findEditor(page);
  try {
    await write(page, editor, text);
    const hasPicture = picture !== undefined && (await attachPicture(page, picture));
    if (picture) {
      // The site may have replaced the composer after the picture was added.
      editor = await findEditor(page);
      if (lettersOf(await readEditor(editor)) !== lettersOf(text)) await write(page, editor, text);
    }
    const button = await waitFor(() => findElement(page, findPostButton, EDITORS), {
      ms: 7000,
      everyMs: 1000,
    });
    if (!button) {
      throw new SendError('Post button never enabled (text not accepted by LinkedIn)', 'not-submitted');
    }
    await outgoing.release();
    await button.evaluate((element) => (element as HTMLElement).click());
    const isTaken = await waitFor(async () => !(await readEditor(editor)), { ms: 15_000, everyMs: 500 });
    if (!isTaken) {
      throw new SendError('Post not confirmed — composer still open after submit', 'unconfirmed');
    }
    const postUrl = await waitFor(async () => permalink(await readPage(page, readNewPost)), { ms: 3000 });
    return { hasPicture, ...(postUrl && { postUrl }) };
  } catch (error) {
    await emptyEditor(page, editor).catch(() => {});
    throw error;
  } finally {
    await editor.dispose().catch(() => {});
  }
}

/**
 * Whether the account with this slug has published the text. The profile shows the latest posts alone, and not
 * when they were written, so a text that is not among them may still exist.
 */
export async function findPost(page: Page, slug: string, text: string): Promise<Sighting> {
  const { posts } = await readProfile(page, `${siteUrl}in/${encodeURIComponent(slug)}/`);
  return posts.some((shown) => isSameText(text, shown)) ? {} : 'cannot-tell';
}

async function openComposer(page: Page): Promise<void> {
  const isOpen = await waitFor(() => actOnPage(page, clickOpener, OPENERS), { ms: 10_500, everyMs: 1500 });
  if (isOpen) return pause(2500);
  assertLoggedIn(page);
  const title = await page.title().catch(() => '');
  throw new SendError(`Start a post button not found (url: ${page.url()}, title: "${title}")`, 'no-composer');
}

async function findEditor(page: Page): Promise<Editor> {
  const editor = await waitFor(() => findElement(page, pickEditor, EDITORS), { ms: 9000, everyMs: 1000 });
  if (!editor) throw new SendError('Post editor not found (composer did not open)', 'no-composer');
  return editor;
}

async function write(page: Page, editor: Editor, text: string): Promise<void> {
  if (await fillEditor(page, editor, text)) return pause(600);
  throw new SendError('LinkedIn post aborted: text never landed in the composer', 'not-inserted');
}

const clickOpener: Action<[selectors: string[]], boolean> = {
  run(dom, selectors) {
    const named = selectors.flatMap((selector) => dom.find(selector) ?? []);
    const worded = dom
      .findAll('button, div[role="button"]')
      .filter((button) => dom.says(button, 'linkedin.start-post') === 'yes');
    const [opener] = [...named, ...worded];
    opener?.click();
    return opener !== undefined;
  },
};

/** The editor for posts. Conversations and comments can be open on the same page. */
function pickEditor(dom: Dom, selector: string): HTMLElement | null {
  const editors = dom.findAll(selector);
  const isOther = (editor: HTMLElement) =>
    dom.says(editor, 'linkedin.message-field') === 'yes' ||
    dom.says(editor, 'linkedin.comment-field') === 'yes' ||
    dom.enclosing('[class*="msg-"], [class*="comments-"]', editor) !== null;
  const inDialog = editors.find((editor) => dom.enclosing('[role="dialog"]', editor) && !isOther(editor));
  return inDialog ?? editors.find((editor) => !isOther(editor)) ?? null;
}

/**
 * The "Post" button, which is enabled once the site has accepted the text. Other buttons are called "Post to
 * …" or "Repost".
 */
function findPostButton(dom: Dom, editors: string): HTMLElement | null {
  const dialogs = dom.findAll('[role="dialog"]').filter((dialog) => dom.find(editors, dialog));
  const isPost = (button: HTMLElement) =>
    !button.matches(':disabled') &&
    button.ariaDisabled !== 'true' &&
    dom.says(button, 'linkedin.post') === 'yes';
  const roots: ParentNode[] = dialogs.length > 0 ? dialogs : [document];
  return roots.flatMap((root) => dom.findAll('button', root)).find(isPost) ?? null;
}

/** The link in the site's notice about the new post. */
function readNewPost(dom: Dom): string {
  const notices = dom.findAll('[role="alert"], [role="status"], .artdeco-toast-item');
  const links = notices.flatMap((notice) => dom.findAll('a[href]', notice) as HTMLAnchorElement[]);
  return links.find((link) => dom.says(link, 'linkedin.view-post') === 'yes')?.href ?? '';
}
