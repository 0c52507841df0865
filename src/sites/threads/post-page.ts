// The page of one post: whether the post exists, and which of the many "Reply" controls belongs to it.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { isFresh } from '../loading.ts';
import { SendError } from '../outgoing.ts';
import { type Dom, findElement, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { offersLogin } from '../strangers.ts';
import { isSamePage, postId } from './addresses.ts';
import { isLoginPage, navigate } from './navigation.ts';

const READY_MS = 20_000;
const LOOK_MS = 500;
const POSTS = '[data-pressable-container="true"]';

type Failure = 'error' | 'unavailable';

/**
 * Opens the post so that it can be answered. Throws when the post no longer exists, or does not load at the
 * second attempt.
 */
export async function ensurePostReady(
  page: Page,
  postUrl: string,
  log: (message: string) => void = () => {},
): Promise<void> {
  if (!isSamePage(page.url(), postUrl) || !(await isFresh(page))) await navigate(page, postUrl);
  let seen = await lookUntilReady(page, postUrl);
  if (seen === 'error' || !seen) {
    log('Threads could not load the selected post. Retrying once before generating a reply.');
    await pause(2000);
    await navigate(page, postUrl);
    seen = await lookUntilReady(page, postUrl);
  }
  if (seen === 'ready') return;
  const [message, code] = {
    login: ['Threads requires login or account verification', 'login_required'],
    unavailable: ['The selected Threads post is unavailable', 'target-gone'],
    error: [
      'Threads could not load this post: "Something went wrong" persisted after retry. No reply was sent.',
      'site-trouble',
    ],
    late: ['Threads post did not become ready after retry. No reply was sent.', 'not-ready'],
  }[seen ?? 'late'];
  throw new SendError(message, code);
}

function lookUntilReady(page: Page, postUrl: string): Promise<Failure | 'login' | 'ready' | undefined> {
  const look = async () => {
    if (isLoginPage(page) || (await offersLogin(page, POSTS))) return 'login' as const;
    const failure = await readPage(page, readFailure, POSTS);
    if (failure) return failure;
    const control = await findReplyControl(page, postUrl);
    await control?.dispose();
    return control && ('ready' as const);
  };
  return waitFor(look, { ms: READY_MS, everyMs: LOOK_MS });
}

/** The "Reply" control of this post; null when it is not certain which one it is. */
export function findReplyControl(page: Page, postUrl: string) {
  return findElement(page, findControl, postId(postUrl) ?? '');
}

function readFailure(dom: Dom, posts: string): Failure | null {
  const lines = dom.linesOf(document.body).split('\n');
  const buttons = dom.findAll('button, [role="button"]');
  const hasRetry = buttons.some((button) => dom.says(button, 'threads.retry') === 'yes');
  const isBroken = dom.says(lines.join(' '), 'threads.failed') === 'yes';
  if (hasRetry && isBroken) return 'error';
  const count = (texts: string[]) => texts.filter((line) => dom.says(line, 'threads.gone') === 'yes').length;
  // People can write the same words.
  const written = dom.findAll(posts).map(dom.linesOf).join('\n');
  return count(lines) > count(written.split('\n')) ? 'unavailable' : null;
}

function findControl(dom: Dom, wanted: string): HTMLElement | null {
  const named = '[aria-label], svg title, [role="button"], button';
  const controls = new Set<HTMLElement>();
  for (const element of dom.findAll(named)) {
    if (dom.says(element, 'threads.reply') !== 'yes') continue;
    const control = element.closest<HTMLElement>('[role="button"], button');
    const isOff = control?.closest(':disabled, [aria-disabled="true"], [inert], [aria-hidden="true"]');
    if (control && dom.isVisible(control) && !isOff && !control.closest('[role="dialog"]')) {
      controls.add(control);
    }
  }
  const idOf = (link: Element) => /\/post\/([\w-]+)/.exec(link.getAttribute('href') ?? '')?.[1];
  const links = dom.findAll('a[href*="/post/"]');
  const own = links.filter((link) => idOf(link) === wanted);
  // Look in the smallest element around the post that contains a control, since larger ones contain other
  // posts.
  for (const link of own) {
    for (let block = link.parentElement; block && block !== document.body; block = block.parentElement) {
      const around = block;
      if (links.some((other) => around.contains(other) && idOf(other) !== wanted)) break;
      const inside = [...controls].filter((control) => around.contains(control));
      if (inside.length === 1) return inside[0];
      if (inside.length > 1) break;
    }
  }
  // The page may show another post in place of this one.
  return null;
}
