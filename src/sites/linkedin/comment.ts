// Publishes a comment on a post.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import {
  assertNoComment,
  type CommentOptions,
  type Comments,
  findAmongComments,
  type ShownComment,
} from '../comments.ts';
import { type Editor, emptyEditor, fillEditor, focusEditor, readEditor } from '../editor.ts';
import { plainCharacters, pressShortcut } from '../keyboard.ts';
import { type Outgoing, SendError } from '../outgoing.ts';
import type { Sighting } from '../own-list.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { assertLoggedIn, navigate } from './navigation.ts';

const EDITORS = [
  'div[role="textbox"].ql-editor',
  '.ql-editor[contenteditable="true"]',
  '[role="textbox"][aria-label*="Text editor" i]',
  'div.tiptap.ProseMirror[role="textbox"]',
];
const MAX_CLICKS = 6;
const TELLING_WORDS = 30;
const MOST_OF_THEM = 0.7;

/** Throws when the account has already commented on the post, or when the site did not accept the comment. */
export async function executeComment(
  page: Page,
  postUrl: string,
  outgoing: Outgoing,
  options: CommentOptions,
): Promise<void> {
  await navigate(page, postUrl, { settleMs: 3500, mayBeOpen: options.mayBeOpen });
  assertLoggedIn(page);
  await assertNoComment(page, comments, options);
  const editor = await openCommentBox(page);
  try {
    // The editor ignores text that is inserted all at once.
    if (
      !(await fillEditor(page, editor, plainCharacters(outgoing.text, { dashes: true }), ['type', 'type']))
    ) {
      throw new SendError('Comment text never registered in the box (input not accepted)', 'not-inserted');
    }
    await pause(800);
    const button = await waitFor(() => findElement(page, findSubmit, EDITORS), { ms: 4000, everyMs: 1000 });
    await outgoing.release();
    if (button) {
      await button.evaluate((element) => (element as HTMLElement).click());
    } else if (await focusEditor(editor)) {
      await pressShortcut(page, 'Enter');
    }
    const isTaken = await waitFor(async () => !(await readEditor(editor)), { ms: 12_000, everyMs: 500 });
    if (!isTaken) {
      throw new SendError('Comment not confirmed — text still in box after submit', 'unconfirmed');
    }
  } catch (error) {
    await emptyEditor(page, editor).catch(() => {});
    throw error;
  } finally {
    await editor.dispose().catch(() => {});
  }
}

/** Reloads the post and looks for a comment of the account below it. */
export async function findComment(page: Page, postUrl: string, text: string, own: string): Promise<Sighting> {
  await navigate(page, postUrl);
  assertLoggedIn(page);
  return findAmongComments(page, comments, own, text);
}

const comments: Comments = {
  hasFullNames: true,
  areDrawn: (page) => findElement(page, findOpener).then((opener) => opener !== null),
  read: (page) => readPage(page, readComments),
};

function readComments(dom: Dom): ShownComment[] {
  const comment = ':is([class*="comments-comment-entity"], [class*="comments-comment-item"])';
  return dom.findAll(`${comment} a[href*="/in/"]`).map((link) => {
    // After the name follows the degree of connection.
    const name = dom.textOf(link);
    const whole = link.closest('article') ?? link.closest(comment);
    return {
      author: name.replace(/\s*•.*/s, ''),
      text: dom.textOf(whole),
      isOwn: /• You\b/.test(name),
    };
  });
}

/** Opens the post. It does not allow comments if its other buttons are shown without "Comment". */
export async function takesComments(page: Page, postUrl: string): Promise<boolean> {
  await navigate(page, postUrl);
  const canComment = await waitFor(() => comments.areDrawn(page), { ms: 4000 });
  return canComment || !(await readPage(page, hasRepostButton));
}

const hasRepostButton = (dom: Dom) =>
  dom.findAll('button').some((button) => dom.says(button, 'linkedin.repost') === 'yes');

/**
 * Whether the page shows the post that a search found. Search results shorten texts and write hashtags
 * differently.
 */
export async function showsPost(page: Page, text: string): Promise<boolean> {
  const shown = (await readPage(page, (dom) => dom.allText())).toLowerCase();
  const words = (text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? []).slice(0, TELLING_WORDS);
  return words.filter((word) => shown.includes(word)).length >= words.length * MOST_OF_THEM;
}

async function openCommentBox(page: Page): Promise<Editor> {
  for (let clicks = 0; ; clicks++) {
    const editor = await findElement(page, pickEditor, EDITORS);
    if (editor) return editor;
    if (clicks === MAX_CLICKS) throw new SendError('Comment box not found', 'no-composer');
    const opener = await findElement(page, findOpener);
    await opener?.evaluate((button) => {
      button.scrollIntoView({ block: 'center', behavior: 'instant' });
      (button as HTMLElement).click();
    });
    await opener?.dispose();
    await pause(1500);
  }
}

/** The editor for comments, not the one of an open conversation. */
function pickEditor(dom: Dom, selectors: string[]): HTMLElement | null {
  const editors = selectors.flatMap((selector) => dom.findAll(selector));
  const isMessage = (editor: HTMLElement) =>
    dom.says(editor, 'linkedin.message-field') === 'yes' || editor.closest('[class*="msg-"]') !== null;
  return editors.find((editor) => !isMessage(editor)) ?? null;
}

function findOpener(dom: Dom): HTMLElement | undefined {
  return dom
    .findAll('button')
    .find(
      (button) =>
        dom.says(button, 'linkedin.comment') === 'yes' && dom.says(button, 'linkedin.comments-on') !== 'yes',
    );
}

/**
 * The button that sends the comment. The one that opens the editor has the same name, but is further away
 * from the editor.
 */
function findSubmit(dom: Dom, selectors: string[]): HTMLElement | null {
  const [editor] = selectors.flatMap((selector) => dom.findAll(selector)).filter(dom.isVisible);
  const buttons = dom
    .findAll('button')
    .filter(
      (button) =>
        dom.says(button, 'linkedin.comment') === 'yes' &&
        dom.says(button, 'linkedin.comments-on') !== 'yes' &&
        !button.matches(':disabled') &&
        dom.isVisible(button),
    );
  for (let around: Element | null = editor ?? null; around; around = around.parentElement) {
    const near = buttons.find((button) => around?.contains(button));
    // The post's own comment area contains both the editor and the button.
    if (near) return near;
  }
  return null;
}
