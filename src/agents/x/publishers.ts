// Publishes posts and replies on X. Some replies prepare a message to their reader, or answer people below
// the user's own posts: those are checked right before they are sent.

import type { Page } from 'puppeteer-core';
import type { AgentModule, PublishItem } from '../../engine/engine.ts';
import { stripEmDashes } from '../../generation/generation.ts';
import { type DraftContext, normHandle, type XConfig } from '../../shared/shared.ts';
import { type Outgoing, ownPosts, type PublishingError, SendError, x } from '../../sites/sites.ts';
import {
  aboutPost,
  aboutReply,
  forgetPerson,
  hasSecurityThreat,
  meteredPage,
  personRestFor,
  postMemory,
  say,
} from '../common/common.ts';
import { isForOwnPost } from '../own-posts/last-look.ts';
import type { ReplyGate } from '../x-dm/reply-gate.ts';
import type { XWork } from './settings.ts';
import { recordTarget, type State } from './state.ts';

type Sending = Pick<XWork, 'page' | 'emit'>;

export interface Gates {
  preparing: ReplyGate;
}

/** Each post gets one reply, and each stranger one a week. */
export const ANSWERS = {
  site: 'twitter',
  answers: (context: DraftContext) => ({
    target: x.statusId(context.tweetUrl ?? ''),
    person: authorOf(context),
    personRest: personRestFor(context),
  }),
} as const;

export function createPublishers({
  preparing,
}: Gates): Required<NonNullable<AgentModule<XConfig, State>['publishers']>> {
  return {
    reply: {
      ...ANSWERS,

      async send(work, item, outgoing, account) {
        const { page, agentId, book } = work;
        const { tweetUrl: url = '', relationship } = item.context;
        const expectReason = () => {
          const reason = preparing.refusal(agentId, item);
          if (reason) throw new SendError(reason, 'withheld');
        };
        expectReason();
        const hasLooked = await isForOwnPost(page, item.context);
        const own = meteredPage(page, {
          book,
          account,
          budget: relationship && preparing.budgetFor(relationship.account),
          isAllowed: () => preparing.refusal(agentId, item) === undefined,
        });
        const look = async () => {
          if (relationship) await confirmTarget(own, item);
          if (hasLooked) return;
          const asked = { platform: 'twitter', postUrl: url, handle: account } as const;
          await ownPosts.assertNoReply(page, asked, { mustBeSure: work.gate.trigger === 'run' });
        };
        const sent = await tellingWhatIsLeft(
          work,
          x.executeReply(own, url, checked(outgoing, expectReason), look, {
            mayBeOpen: work.gate.trigger === 'run',
          }),
        );
        return { postUrl: addressOf(account, sent.id) };
      },
      find: ({ page }, { context }, { account: handle, text, since }) =>
        ownPosts.findOwnReply(page, context.tweetUrl ?? '', { platform: 'twitter', handle, text, since }),

      recordSent: (state, { context }, at) =>
        recordTarget(state, { id: x.statusId(context.tweetUrl ?? ''), author: authorOf(context) }, at),
      undoSent: (state, { context }) => forgetPerson(state, authorOf(context)),
      recordConfirmed: (_state, item, { postUrl }) => preparing.record(item, postUrl),
      earlier: ({ repliedPostIds: targets, interactedUsersAt: people }) => ({ targets, people }),
      entry: aboutReply,
    },

    post: {
      ...postMemory,
      site: 'twitter',
      async send(work, _item, outgoing, account) {
        const { page } = work;
        await x.openHome(page);
        const sent = await tellingWhatIsLeft(work, x.executePost(page, checked(outgoing)));
        return { postUrl: addressOf(account, sent.id) };
      },
      find: ({ page }, _item, { account: handle, text, since }) =>
        ownPosts.findOwnPost(page, { platform: 'twitter', handle, text, since }),
      entry: (item, { postUrl }) => ({ ...aboutPost(item), tweet: item.content, url: postUrl }),
    },
  };
}

/** The address of a post. Its number is enough: the site does not check the name. */
const addressOf = (account: string, id: string) => x.postUrl(normHandle(account) || 'i', id);

/** `expectReason` throws when there is no reason to send the text any more. */
const checked = ({ text, release }: Outgoing, expectReason = () => {}): Outgoing => ({
  text: stripEmDashes(text),
  async release() {
    expectReason();
    await release();
  },
});

/**
 * Throws unless the post is a recent one of the person's own. A reply below a shared or deleted post would
 * not get their attention.
 */
async function confirmTarget(page: Page, { context }: PublishItem): Promise<void> {
  const posts = x.eligiblePosts(await x.readRecentProfilePosts(page, authorOf(context)));
  const target = posts.find((post) => post.id === x.statusId(context.tweetUrl ?? ''));
  if (!target || hasSecurityThreat(target.text)) {
    const error = 'The recent original reply target is no longer available or eligible';
    throw new SendError(error, 'withheld');
  }
}

/**
 * Tells the user if a text that was not sent may still be in the composer, where the next agent would find
 * it.
 */
async function tellingWhatIsLeft<T>(work: Sending, sending: Promise<T>): Promise<T> {
  try {
    return await sending;
  } catch (error) {
    const { draftDiscard } = error as PublishingError;
    if (draftDiscard) say(work, draftDiscard.told, draftDiscard.isLeft ? 'warn' : 'info');
    throw error;
  }
}

/** The post's author; empty when neither the draft nor the address names one. */
function authorOf({ author, tweetUrl = '' }: DraftContext): string {
  const name = /([^/]+)\/status\//.exec(tweetUrl)?.[1] ?? '';
  return normHandle(author) || (name === 'web' ? '' : name);
}
