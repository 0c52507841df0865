// Publishes a reply to a post.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Outgoing, SendError } from '../outgoing.ts';
import { waitForElement } from '../settled.ts';
import { offersLogin } from '../strangers.ts';
import { statusId } from './addresses.ts';
import { elementOf, postElement } from './cards.ts';
import { discardAfter, fillComposer, focusComposer, isSendable, submitComposer } from './composer.ts';
import { confirmTweet, listenForTweet } from './confirmation.ts';
import { navigate } from './navigation.ts';
import { openReplyComposer } from './reply-target.ts';

const SHOWN_MS = 15_000;

/** Returns the id of the reply. Throws when the site did not confirm it. */
export async function executeReply(
  page: Page,
  tweetUrl: string,
  outgoing: Outgoing,
  /** Checks the page of the post before anything is written. Throws when the post should not be answered. */
  look: () => Promise<void> = async () => {},
  /** The agent has just read the post on this page, and has not tried to answer it yet. */
  { mayBeOpen = false } = {},
): Promise<{ id: string }> {
  await navigate(page, tweetUrl, { mayBeOpen });
  await pause(4000);
  // While the page is loading, it shows no answers, which would look as if nobody had answered.
  await waitForElement(page, elementOf(statusId(tweetUrl) ?? ''), SHOWN_MS);
  if (await offersLogin(page, postElement)) throw new SendError('Not logged in to X', 'login_required');
  await look();
  const composer = await openReplyComposer(page, tweetUrl);
  return discardAfter(page, composer, async () => {
    if (!(await fillComposer(page, composer, outgoing.text))) {
      throw (await focusComposer(page, composer))
        ? new SendError('Reply text did not insert into composer', 'not-inserted')
        : new SendError('Reply composer disappeared', 'no-composer');
    }
    await pause(1500);
    if (!(await isSendable(page, composer, { scope: 'composer' }))) {
      throw new SendError('Reply submit button not found or disabled', 'not-submitted');
    }
    const confirmation = listenForTweet(page, tweetUrl);
    try {
      await outgoing.release();
      if (!(await submitComposer(page, composer, { scope: 'composer' }))) {
        throw new SendError('Reply submit button not found or disabled', 'not-submitted');
      }
      return await confirmTweet(await confirmation.answer(), tweetUrl);
    } finally {
      confirmation.stop();
    }
  });
}
