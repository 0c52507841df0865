// Publishes a new post.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Outgoing, SendError } from '../outgoing.ts';
import { type Action, actOnPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { waitForElement } from '../settled.ts';
import { homeUrl } from './addresses.ts';
import {
  COMPOSER,
  discardAfter,
  fillComposer,
  findComposer,
  isSendable,
  submitComposer,
} from './composer.ts';
import { confirmTweet, listenForTweet } from './confirmation.ts';
import { isLoginPage, navigate } from './navigation.ts';

/**
 * In order of preference: `clickFirst` takes the first selector that matches, wherever its element
 * stands on the page. `openHome` waits for any of them.
 */
const ENTRIES = [
  '[data-testid="SideNav_NewTweet_Button"]',
  '[data-testid="SideNav_NewTweet_Button_Account_Switcher"]',
  'a[href="/compose/post"]',
  '[aria-label="Post"]',
  COMPOSER,
];
/**
 * With 1.5 seconds after each failed try, the search lasts about 9 seconds.
 */
const TRIES = 6;

/** Opens the page on which posts are written, and waits until it is loaded. */
export async function openHome(page: Page): Promise<void> {
  await navigate(page, homeUrl, { timeout: 45_000 });
  await pause(3000);
  // Checked after the pause, which leaves time for a redirect to the login page, and before the
  // wait for buttons that such a page may lack.
  if (isLoginPage(page)) throw new SendError('Not logged in to X', 'login_required');
  await waitForElement(page, ENTRIES.join(', '), 20_000);
}

/** Publishes a post from the home page. Returns its id. Throws when the site did not confirm it. */
export async function executePost(page: Page, outgoing: Outgoing): Promise<{ id: string }> {
  // Does not navigate, so the page must already show one of the `ENTRIES`, as it does after
  // `openHome`.
  await openComposer(page);
  const composer = await waitFor(() => findComposer(page), { ms: 10_000 });
  if (!composer) throw new SendError('Compose box not found', 'no-composer');
  return discardAfter(page, composer, async () => {
    if (!(await fillComposer(page, composer, outgoing.text))) {
      throw new SendError('Post text did not insert into composer', 'not-inserted');
    }
    await pause(1200);
    const way = { scope: 'page', byKey: true } as const;
    if (!(await isSendable(page, composer, way))) {
      throw new SendError('X does not let this post be sent. It may be too long.', 'not-submitted');
    }
    // Listening starts before the post is sent, so a quick answer is not missed. The time limit
    // for the answer also runs from here.
    const confirmation = listenForTweet(page);
    try {
      // If this throws, nothing has been submitted.
      await outgoing.release();
      await submitComposer(page, composer, way);
      // Without an address, only a request for a new post counts, not one for a reply.
      return await confirmTweet(await confirmation.answer());
    } finally {
      confirmation.stop();
    }
  });
}

async function openComposer(page: Page): Promise<void> {
  for (let tries = 0; tries < TRIES; tries++) {
    // A click does not prove that the composer opened; `executePost` waits for it afterwards.
    if (await actOnPage(page, clickFirst, ENTRIES)) return pause(2500);
    await pause(1500);
  }
  throw new SendError('Compose button not found', 'no-composer');
}

const clickFirst: Action<[selectors: string[]], boolean> = {
  run(dom, selectors) {
    // Selectors without a match add nothing to the list, so `entry` is undefined only if all fail,
    // and the caller then tries again.
    const [entry] = selectors.flatMap((selector) => dom.find(selector) ?? []);
    entry?.click();
    return entry !== undefined;
  },
};
