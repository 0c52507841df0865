// Publishes a new post, or a reply to a post.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Editor, emptyEditor } from '../editor.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Action, actOnPage, type Dom, findElement } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { homeUrl } from './addresses.ts';
import { EDITORS, fillEditor, findActiveEditor, isTaken, pressPost, submitSomehow } from './composer.ts';
import { isLoginPage, navigate } from './navigation.ts';
import { ensurePostReady, findReplyControl } from './post-page.ts';

const TRIES = 6;
/** Marks the editors that existed before the click on "Reply". */
const MARK = 'data-tarvo-pre-reply';

/** Opens the page on which posts are written, and waits until it is loaded. */
export async function openHome(page: Page): Promise<void> {
  await navigate(page, homeUrl, { timeout: 45_000 });
  await pause(3000);
  if (isLoginPage(page)) throw new SendError('Not logged in to Threads', 'login_required');
  await waitFor(() => findElement(page, findCreate), { ms: 20_000 });
}

/**
 * Publishes a post from the home page. The site does not confirm it, so only the profile shows whether it was
 * published.
 */
export async function executePost(page: Page, outgoing: Outgoing): Promise<void> {
  await openComposer(page);
  const editor = await findActiveEditor(page);
  try {
    await writeOrEmpty(page, editor, outgoing, async () => {
      await submitSomehow(page, editor);
      await pause(3000);
    });
  } finally {
    await editor.dispose().catch(() => {});
  }
}

/** Throws when the site did not accept the reply. */
export async function executeReply(
  page: Page,
  postUrl: string,
  outgoing: Outgoing,
  /** Checks the page of the post before anything is written. Throws when the post should not be answered. */
  look: () => Promise<void> = async () => {},
): Promise<void> {
  await ensurePostReady(page, postUrl);
  await look();
  const editor = await openReplyComposer(page, postUrl);
  try {
    await writeOrEmpty(
      page,
      editor,
      outgoing,
      async () => {
        await pressPost(editor);
        if (!(await isTaken(editor))) {
          throw new SendError('Threads did not confirm the reply was submitted', 'unconfirmed');
        }
      },
      { needsButton: true },
    );
  } finally {
    await editor.dispose().catch(() => {});
  }
}

/** Writes the text. If it must not be sent, it is deleted, since the next click could send it. */
async function writeOrEmpty(
  page: Page,
  editor: Editor,
  outgoing: Outgoing,
  submit: () => Promise<void>,
  { needsButton = false } = {},
): Promise<void> {
  await fillEditor(page, editor, outgoing.text);
  try {
    // A text that the site refuses must not count as sent.
    const look = () => pressPost(editor, { onlyLook: true });
    const isLive = await waitFor(async () => (await look()) === 'live', { ms: 5000 });
    if (!isLive && (needsButton || (await look()) === 'dead')) {
      throw new SendError('Threads does not take this text: its Post button stays off', 'not-submitted');
    }
    await outgoing.release();
  } catch (error) {
    await emptyEditor(page, editor).catch(() => {});
    throw error;
  }
  await submit();
}

async function openComposer(page: Page): Promise<void> {
  for (let tries = 0; tries < TRIES; tries++) {
    const create = await findElement(page, findCreate);
    await create?.evaluate((control) => (control as HTMLElement).click());
    if (create) return pause(2000);
    await pause(1500);
  }
  throw new SendError('Create button not found', 'no-composer');
}

async function openReplyComposer(page: Page, postUrl: string): Promise<Editor> {
  await actOnPage(page, markEditors, EDITORS, MARK);
  const control = await waitFor(() => findReplyControl(page, postUrl), { ms: 20_000, everyMs: 500 });
  if (!control) throw new SendError('Reply button not found for the selected Threads post', 'no-composer');
  const isClicked = await control.evaluate((element) => {
    if (element.isConnected) (element as HTMLElement).click();
    return element.isConnected;
  });
  await control.dispose();
  if (!isClicked) throw new SendError('Threads reply button disappeared', 'no-composer');
  const open = () => findElement(page, findNewEditor, EDITORS, MARK);
  const editor = await waitFor(open, { ms: 10_000, everyMs: 250 });
  if (!editor) throw new SendError('Reply composer not found', 'no-composer');
  return editor;
}

const findCreate = (dom: Dom) =>
  dom
    .findAll('svg')
    .find((icon) => dom.says(icon, 'threads.create') === 'yes')
    ?.closest('div[role="button"], button, a');

const markEditors: Action<[selector: string, mark: string], void> = {
  run(dom, selector, mark) {
    for (const element of dom.findAll(`[${mark}]`)) element.removeAttribute(mark);
    for (const editor of dom.findAll(selector)) editor.setAttribute(mark, '');
  },
};

function findNewEditor(dom: Dom, selector: string, mark: string): HTMLElement | null {
  const editors = dom.findAll(selector).filter(dom.isVisible);
  const opened = editors.filter((editor) => !editor.hasAttribute(mark));
  const focused = dom.focused();
  return (
    opened.find((editor) => editor.closest('[role="dialog"]')) ??
    opened[0] ??
    editors.find((editor) => editor.contains(focused)) ??
    null
  );
}
