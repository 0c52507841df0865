// Publishing a post of one's own.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { normHandle } from '../../shared/shared.ts';
import { type Action, actOnPage, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import type { PublishingError } from '../unsent.ts';
import { readAccount, verifyAccount, type XAccount } from './account.ts';
import { homeUrl } from './addresses.ts';
import {
  COMPOSER,
  describeDiscard,
  discardDraft,
  fillComposer,
  findComposer,
  readComposer,
  submitComposer,
} from './composer.ts';
import { isLoginPage, navigate } from './navigation.ts';

const ENTRIES = [
  '[data-testid="SideNav_NewTweet_Button"]',
  '[data-testid="SideNav_NewTweet_Button_Account_Switcher"]',
  'a[href="/compose/post"]',
  '[aria-label="Post"]',
  COMPOSER,
];
const TRIES = 6;

export interface PostOptions {
  /** Whose profile the post belongs on. */
  account?: string;
  /** Asked right before the post is sent. */
  allowed?(): boolean;
}

/** Throws a sentence for the user unless the post left the composer. */
export async function executePost(page: Page, text: string, options: PostOptions = {}): Promise<void> {
  await navigate(page, homeUrl, { timeout: 45_000 });
  await pause(3000);
  if (isLoginPage(page)) throw new Error('Not logged in to X');
  await waitFor(() => readPage(page, hasAny, ENTRIES), { ms: 20_000 });
  const account = await readOwnAccount(page, options.account);
  await openComposer(page);
  let selector = COMPOSER;
  try {
    const found = await waitFor(() => findComposer(page), { ms: 10_000 });
    if (!found) throw new Error('Compose box not found');
    selector = found;
    if (!(await fillComposer(page, selector, text)))
      throw new Error('Post text did not insert into composer');
    await pause(1200);
    if (options.allowed?.() === false) throw new Error('Post cancelled before submission');
    verifyAccount(account, await readAccount(page));
    await submitComposer(page, selector, { scope: 'page', byKey: true });
    const hasLeft = await waitFor(async () => !(await readComposer(page, selector)), { ms: 10_000 });
    if (!hasLeft) throw new Error('Post not confirmed — composer still has text after submit');
  } catch (error) {
    (error as PublishingError).draftDiscard = describeDiscard(await discardDraft(page, selector));
    throw error;
  }
}

/** Throws when another account than the wanted one is logged in. */
export async function readOwnAccount(page: Page, wanted?: string): Promise<XAccount> {
  const account = await readAccount(page);
  if (!account.handle) throw new Error('Cannot verify the X account for this post');
  if (normHandle(wanted) && normHandle(wanted) !== account.handle) {
    throw new Error('Confirm the correct X account is logged in');
  }
  return account;
}

async function openComposer(page: Page): Promise<void> {
  for (let tries = 0; tries < TRIES; tries++) {
    if (await actOnPage(page, clickFirst, ENTRIES)) return pause(2500);
    await pause(1500);
  }
  throw new Error('Compose button not found');
}

const hasAny = (dom: { find(selector: string): Element | null }, selectors: string[]) =>
  selectors.some((selector) => dom.find(selector) !== null);

const clickFirst: Action<[selectors: string[]], boolean> = {
  run(dom, selectors) {
    const [entry] = selectors.flatMap((selector) => dom.find(selector) ?? []);
    entry?.click();
    return entry !== undefined;
  },
};
