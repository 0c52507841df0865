// Sends a post or a reply, whether a run wrote it or the user approved it. All agents of an account share a
// book of whom it answered, which has its say before anything is typed.

import type { Page } from 'puppeteer-core';
import type { Published, PublishResult } from '../../engine/engine.ts';
import { stripEmDashes } from '../../generation/generation.ts';
import type { PageBudget } from '../../outreach/outreach.ts';
import { type Ms, normHandle } from '../../shared/shared.ts';
import { ownPosts, type PublishingError, SendError, x } from '../../sites/sites.ts';
import {
  enterPost,
  hasSecurityThreat,
  isSensitiveTopic,
  meteredPage,
  orRefusal,
  publishOnce,
  say,
} from '../common/common.ts';
import { ALREADY_ANSWERED } from '../own-posts/gate.ts';
import type { XWork } from './settings.ts';
import { changeState, enterTarget, type State } from './state.ts';

type Sending = Omit<XWork, 'chat' | 'research'>;

/** How runs call themselves in the account's book; drafts go by their ids. */
export const RUN_OWNER = 'reply-';

interface Text {
  text: string;
  /** By the user. */
  isReviewed: boolean;
}

export interface Reply extends Text {
  url: string;
  author?: string;
  /** Who took the post when the reply was written; absent: nobody so far. */
  owner?: string;
  /** It prepares a message to the post's author. */
  preparing?: {
    budget: PageBudget;
    /** Why it must not go out any more. */
    refusal(): string | undefined;
  };
}

/** Gives the address of the reply where it is known. */
export function sendReply(work: Sending, reply: Reply): Promise<PublishResult> {
  const { url, text, isReviewed, author, owner, preparing } = reply;
  return orRefusal(async () => {
    const { page, config } = work;
    const before = await findAccount(work, 'reply');
    const account = before.handle;
    const ledger = work.ledger();
    const id = x.statusId(url) ?? '';
    const target = { id, author: author || authorIn(url) };
    const holder = owner ?? `${RUN_OWNER}${account}-${id}`;
    const checkBudget = () => {
      const used = ledger.repliesToday(account);
      const limit = config.accountReplyLimit || config.replyLimitPerDay;
      if (used < limit) return;
      throw new SendError(`This X account reached its daily reply limit (${used}/${limit})`, 'daily_limit');
    };

    checkBudget();
    // Who has no name must not stand for everybody without one.
    if (!ledger.reserve(account, id, target.author || id, holder)) {
      throw new SendError(
        'This account already reserved or replied to this post or author',
        ALREADY_ANSWERED,
      );
    }
    const own = meteredPage(page, {
      store: ledger,
      account,
      budget: preparing?.budget,
      isAllowed: () => preparing?.refusal() === undefined,
    });
    const isRun = owner === undefined && !isReviewed;
    const look = async () => {
      if (preparing) await confirmTarget(own, target.author, id);
      if (!isRun) return;
      if (await ownPosts.hasAnswered(page, { platform: 'twitter', postUrl: url, handle: account })) {
        throw new SendError('This account has answered there already, by hand', ALREADY_ANSWERED);
      }
    };
    let isAttempted = false;
    try {
      return await publishOnce<State>(work, {
        text: stripEmDashes(text),
        isReviewed,
        platform: 'twitter',
        changeState,
        async lastLook() {
          const refusal = preparing?.refusal();
          if (refusal) throw new SendError(refusal, 'withheld');
          x.verifyAccount(before, await x.readAccount(page));
          checkBudget();
        },
        enter(state, at) {
          isAttempted = true;
          ledger.reservationStatus(account, id, 'attempted');
          enterTarget(state, target, at);
          // Nobody can tell what became of a reply that was not confirmed, so this is never taken back.
          return () => {};
        },
        async send(outgoing) {
          const sent = await tellingWhatIsLeft(work, x.executeReply(own, url, outgoing, look));
          ledger.reservationStatus(account, id, 'confirmed');
          return { postUrl: x.postUrl(account, sent.id) };
        },
      });
    } finally {
      if (!isAttempted) ledger.releaseReservation(account, id, holder);
    }
  });
}

/** Somebody is won over by an answer to what they wrote lately, not to what they passed on or took back. */
async function confirmTarget(page: Page, author: string, id: string): Promise<void> {
  const posts = x.eligiblePosts(await x.readRecentProfilePosts(page, author));
  const target = posts.find((post) => post.id === id);
  if (!target || hasSecurityThreat(target.text) || isSensitiveTopic(target.text)) {
    const error = 'The recent original reply target is no longer available or eligible';
    throw new SendError(error, 'withheld');
  }
}

export interface Post extends Text {
  /** The address of the article behind it, when the text holds it. */
  link?: string;
  /** The change of the user's software that it is about. */
  commit?: string;
  firstAttemptAt?: Ms;
}

export function sendPost(work: Sending, post: Post): Promise<PublishResult> {
  const { text, isReviewed, link, commit, firstAttemptAt } = post;
  return orRefusal(async () => {
    const { page } = work;
    await x.openHome(page);
    const before = await findAccount(work, 'post');
    return publishOnce<State>(work, {
      text: stripEmDashes(text),
      isReviewed,
      added: link ? [link] : [],
      firstAttemptAt,
      platform: 'twitter',
      changeState,
      async lastLook() {
        x.verifyAccount(before, await x.readAccount(page));
      },
      enter: (state, at) => enterPost(state, commit, at),
      async send(outgoing): Promise<Published> {
        // An earlier attempt was looked for on the profile.
        if (firstAttemptAt !== undefined) await x.openHome(page);
        await tellingWhatIsLeft(work, x.executePost(page, outgoing));
        return {};
      },
      find: (since) =>
        ownPosts.findOwnPost(page, { platform: 'twitter', handle: before.handle, text, since }),
    });
  });
}

/** Throws when another account than the agent's is logged in, or when nobody can tell which. */
async function findAccount({ page, persona }: Sending, what: 'post' | 'reply'): Promise<x.XAccount> {
  let account = await x.readAccount(page);
  if (!account.handle) {
    // The page may still show another site.
    await x.openHome(page);
    account = await x.readAccount(page);
  }
  if (!account.handle) throw new SendError(`Cannot verify the X account for this ${what}`, 'other-account');
  const own = normHandle(persona.twitterHandle);
  if (own && own !== account.handle) {
    throw new SendError('Confirm the correct X account is logged in', 'other-account');
  }
  return account;
}

/** A text that stays in the composer is offered to the next agent, so the user hears whether it is gone. */
async function tellingWhatIsLeft<T>(work: Sending, sending: Promise<T>): Promise<T> {
  try {
    return await sending;
  } catch (error) {
    const { draftDiscard } = error as PublishingError;
    if (draftDiscard) say(work, draftDiscard, draftDiscard.startsWith('Could not') ? 'warn' : 'info');
    throw error;
  }
}

function authorIn(url: string): string {
  const name = /([^/]+)\/status\//.exec(url)?.[1] ?? '';
  // Some addresses name nobody.
  return name === 'web' ? '' : name;
}
