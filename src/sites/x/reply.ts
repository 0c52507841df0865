// Publishing a reply, once. What the agents of one account share says whether it may go out: the day's
// limit, and whom the account has answered.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { normalize, type XRelationshipStore } from '../../outreach/outreach.ts';
import { messageOf } from '../../shared/shared.ts';
import type { PublishingError } from '../unsent.ts';
import { readAccount, verifyAccount } from './account.ts';
import { statusId } from './addresses.ts';
import { describeDiscard, discardDraft, fillComposer, focusComposer, submitComposer } from './composer.ts';
import { confirmReply, listenForReply } from './confirmation.ts';
import { navigate } from './navigation.ts';
import { openReplyComposer } from './reply-target.ts';

const MOST_REPLIES = 50;

export type ReplyLedger = Pick<
  XRelationshipStore,
  'reserve' | 'repliesToday' | 'reservationStatus' | 'releaseReservation'
>;

export interface ReplyOptions {
  /** Who should be logged in; absent: whoever is. */
  account?: string;
  /** The post's author, where its address does not tell. */
  author?: string;
  /** Who took the post when the reply was written. */
  owner?: string;
  /** The account's limit of a day. */
  replyLimit?: number;
  /** Asked right before the reply is sent. */
  allowed?(): boolean;
}

/** The account answers this post or its author already: another try is of no use. */
export const ALREADY_ANSWERED = 'This account already reserved or replied to this post or author';

/** Gives the reply's id; throws a sentence for the user when the site did not confirm it. */
export async function executeReply(
  page: Page,
  tweetUrl: string,
  text: string,
  ledger: ReplyLedger,
  options: ReplyOptions = {},
): Promise<{ id: string }> {
  const { replyLimit = MOST_REPLIES, allowed } = options;
  const before = await readAccount(page);
  const account = before.handle;
  if (!account) throw new Error('Cannot verify the X account for this reply');
  if (options.account && normalize(options.account) !== account) {
    throw new Error('Confirm the correct X account is logged in');
  }
  const id = statusId(tweetUrl) ?? '';
  const owner = options.owner ?? `reply-${account}-${id}`;
  assertReplyBudget(ledger, account, replyLimit);
  if (!ledger.reserve(account, id, normalize(options.author ?? authorIn(tweetUrl)), owner)) {
    throw new Error(ALREADY_ANSWERED);
  }
  let composer: string | undefined;
  /** From then on the reply may stand there, whatever happens. */
  let isAttempted = false;
  let answers: ReturnType<typeof listenForReply> | undefined;
  try {
    await navigate(page, tweetUrl);
    await pause(4000);
    composer = await openReplyComposer(page, tweetUrl);
    if (!(await fillComposer(page, composer, text))) {
      throw new Error(
        (await focusComposer(page, composer))
          ? 'Reply text did not insert into composer'
          : 'Reply composer disappeared',
      );
    }
    await pause(1500);
    answers = listenForReply(page, tweetUrl);
    if (allowed?.() === false) throw new Error('Reply cancelled before submission');
    verifyAccount(before, await readAccount(page));
    assertReplyBudget(ledger, account, replyLimit);
    ledger.reservationStatus(account, id, 'attempted');
    isAttempted = true;
    if (!(await submitComposer(page, composer, { scope: 'composer' }))) {
      throw new Error('Reply submit button not found or disabled');
    }
    const reply = await confirmReply(await answers.answer(), tweetUrl);
    ledger.reservationStatus(account, id, 'confirmed');
    return reply;
  } catch (error) {
    if (!isAttempted) release(ledger, account, id, owner);
    if (composer) {
      (error as PublishingError).draftDiscard = describeDiscard(await discardDraft(page, composer));
    }
    throw error;
  } finally {
    answers?.stop();
  }
}

export function assertReplyBudget(
  ledger: Pick<ReplyLedger, 'repliesToday'>,
  account: string,
  limit: number,
): void {
  const used = ledger.repliesToday(account);
  if (used >= limit) throw new Error(`This X account reached its daily reply limit (${used}/${limit})`);
}

function authorIn(tweetUrl: string): string {
  return /([^/]+)\/status\//.exec(tweetUrl)?.[1] ?? '';
}

/** What went wrong before matters more than what goes wrong here. */
function release(ledger: ReplyLedger, account: string, id: string, owner: string): void {
  try {
    ledger.releaseReservation(account, id, owner);
  } catch (error) {
    console.warn(`[x] @${account} keeps a post reserved: ${messageOf(error)}`);
  }
}
