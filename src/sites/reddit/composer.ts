// Opens the right composer: the one below the post, or below a certain comment.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Outgoing } from '../outgoing.ts';
import { type Action, actOnPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { type ComposerResult, submitComposer } from './submit.ts';

const TRIES = 6;
/**
 * How long to wait for the composer. It is loaded only after a click, and a click has no effect before the
 * page's script is ready.
 */
const COMPOSER_MS = 5_000;

/**
 * A comment while its composer is being opened. Its id stays the same when the page changes in the meantime.
 */
interface Target {
  index: number;
  thingId: string;
}

/** Answers the comment at this position of the open page. */
export async function postCommentReply(
  page: Page,
  index: number,
  outgoing: Outgoing,
): Promise<ComposerResult> {
  const target = { index, thingId: await actOnPage(page, showComment, index) };
  const isOpen = () => actOnPage(page, focusEditor, 'comment', target);
  let pressed = false;
  for (let tries = 0; tries < TRIES; tries++) {
    await pause(1000);
    if (!(await actOnPage(page, clickReply, target))) continue;
    pressed = true;
    await pause(1500);
    if (!(await waitFor(isOpen, { ms: COMPOSER_MS }))) continue;
    await pause(400);
    return submitComposer(page, outgoing);
  }
  return { ok: false, error: pressed ? 'composer-not-found' : 'reply-button-not-found' };
}

/** Answers the open post. */
export async function postRootComment(page: Page, outgoing: Outgoing): Promise<ComposerResult> {
  for (let tries = 0; tries < TRIES && !(await focusComposerTextarea(page, 'root')); tries++) {
    const place = await actOnPage(page, showTrigger);
    // The button ignores clicks from scripts, so the mouse is used.
    if (place) await page.mouse.click(place.x, place.y);
    await pause(1200);
  }
  if (!(await focusComposerTextarea(page, 'root'))) return { ok: false, error: 'root-composer-not-found' };
  await pause(400);
  return submitComposer(page, outgoing);
}

/** Focuses the first open composer below the post, or below any comment. */
function focusComposerTextarea(page: Page, scope: 'root' | 'comment'): Promise<boolean> {
  return actOnPage(page, focusEditor, scope);
}

const focusEditor: Action<[scope: 'root' | 'comment', target?: Target], boolean> = {
  run(dom, scope, target) {
    const wanted = target?.thingId
      ? dom.findAll('shreddit-comment').find((comment) => comment.getAttribute('thingid') === target.thingId)
      : target && dom.findAll('shreddit-comment')[target.index];
    const holder = scope === 'root' ? 'comment-composer-host' : 'shreddit-comment';
    for (const composer of dom.findAll('shreddit-composer')) {
      const place = dom.enclosing(holder, composer);
      if (!place || (target && place !== wanted)) continue;
      const kinds = ['[data-lexical-editor]', '[role="textbox"]'];
      const editor = [
        ...kinds.flatMap((kind) => [...composer.querySelectorAll<HTMLElement>(kind)]),
        ...kinds.flatMap((kind) => dom.findAll(kind, composer)),
      ].find((element) => {
        // A closed composer contains an editor without size. Text typed there would trigger shortcuts of the
        // page.
        const { width, height } = element.getBoundingClientRect();
        return element.isContentEditable && width >= 4 && height >= 4;
      });
      if (!editor) continue;
      editor.scrollIntoView({ block: 'center', behavior: 'instant' });
      editor.focus();
      editor.click();
      if (editor.contains(dom.focused())) return true;
    }
    return false;
  },
};

const showComment: Action<[index: number], string> = {
  run(dom, index) {
    const comment = dom.findAll('shreddit-comment')[index];
    comment?.scrollIntoView({ block: 'center', behavior: 'instant' });
    return comment?.getAttribute('thingid') ?? '';
  },
};

const clickReply: Action<[target: Target], boolean> = {
  run(dom, { index, thingId }) {
    const comments = dom.findAll('shreddit-comment');
    const comment = thingId
      ? comments.find((other) => other.getAttribute('thingid') === thingId)
      : comments[index];
    if (!comment) return false;
    // Answers are inside the element of the comment that they answer, and have their own buttons.
    const isOwn = (element: Element) => dom.enclosing('shreddit-comment', element) === comment;
    const hasActions = dom.findAll('shreddit-comment-action-row', comment).some(isOwn);
    const reply =
      dom.findAll('[slot="comment-reply"] button', comment).find(isOwn) ??
      dom
        .findAll('button', comment)
        .find((button) => isOwn(button) && dom.says(dom.textOf(button), 'reddit.reply') === 'yes');
    if (!hasActions || !reply) return false;
    reply.click();
    return true;
  },
};

/** Where to click to open the composer below the post; null when there is nothing to click yet. */
const showTrigger: Action<[], { x: number; y: number } | null> = {
  run(dom) {
    const host = dom.find('comment-composer-host');
    const trigger = host && dom.find('[data-testid="trigger-button"]', host);
    if (!trigger) return null;
    trigger.scrollIntoView({ block: 'center', behavior: 'instant' });
    const { x, y, width, height } = trigger.getBoundingClientRect();
    if (width >= 2 && height >= 2) return { x: x + width / 2, y: y + height / 2 };
    trigger.click();
    return null;
  },
};
