// How a reviewed message reaches a person on Instagram. A first message goes into an empty conversation, an answer
// into the one that it answers. When the person has written meanwhile, the draft is written anew and reviewed again.

import type { Page } from 'puppeteer-core';
import type { Messenger, PageWork } from '../../engine/engine.ts';
import { dmSendCapFor, instagramDraftAccountMatches, type StoredMessage } from '../../outreach/outreach.ts';
import {
  type Agent,
  type InstagramDmConfig,
  instagramHandle,
  quietly,
  readSettings,
} from '../../shared/shared.ts';
import { instagram, SendError, sendMessage, showsMessage, watchForMessage } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { hasSecurityThreat, say } from '../common/common.ts';
import { enterConversation } from './conversation.ts';
import { type DraftRules, inboundRequestsLink, validDraft } from './draft-rules.ts';
import { openPages } from './pages.ts';
import { recipientOf } from './recipient.ts';
import type { InstagramDmServices, InstagramDmWork } from './settings.ts';
import { kind } from './state.ts';
import { generateDm } from './writing.ts';

type Complete = (work: PageWork<InstagramDmConfig>) => InstagramDmWork;

/** What the user hears of a message that was to be sent, and of one that he wanted to send by hand. */
const REASONS = {
  unknownAccount: [
    'Instagram could not verify the signed-in account',
    'Instagram could not verify the signed-in account. Send blocked.',
  ],
  closed: [
    'This profile does not currently accept messages',
    'This profile does not currently accept messages.',
  ],
  unread: ['Instagram message composer did not load', 'Instagram did not open a message composer.'],
  outbound_exists: [
    'Existing founder-sent Instagram conversation found. Send blocked',
    'The founder already messaged this person.',
  ],
  direction_ambiguous: [
    'Instagram conversation is not safe to send',
    'Instagram conversation direction could not be verified. Send blocked.',
  ],
  wroteFirst: [
    'The prospect sent a message. A reply draft was generated for fresh approval',
    'The prospect messaged first. A reply draft was generated for review.',
  ],
  changed: [
    'The Instagram conversation changed. Review the refreshed reply before sending',
    'The conversation changed. The reply draft was refreshed for review.',
  ],
  unfitReply: [
    'Reply failed the Instagram link or length safety check',
    'This reply failed the Instagram link or length safety check.',
  ],
  unfitFirst: [
    'First message failed the Instagram no-link or length safety check',
    'Instagram first messages cannot include a URL and must stay under the length limit.',
  ],
} as const;

const isReply = ({ action_type }: StoredMessage) => action_type === 'dm_reply';

export function createMessenger(
  { outreach, store }: InstagramDmServices,
  complete: Complete,
): Messenger<InstagramDmConfig> {
  function sentToday({ id, instagramHandle: handle }: Agent): number {
    const account = instagramHandle(handle);
    if (!account) return outreach.countSentToday(id);
    const agents = store
      .loadAgents()
      .filter((one) => one.platform === kind.platform && instagramHandle(one.instagramHandle) === account);
    return outreach.countSentTodayForAccount(
      kind.platform,
      account,
      agents.map((one) => one.id),
    );
  }

  /** Opens the person's conversation, into which the message still fits. */
  async function open(work: InstagramDmWork, message: StoredMessage, { byHand = false } = {}) {
    const { page, account } = work;
    const { handle, draft } = message;
    const refuse = (reason: keyof typeof REASONS) => new SendError(REASONS[reason][Number(byHand)], reason);
    // They count like all others, and keep no message back.
    openPages(work).take(2);
    await instagram.openPerson(page, handle);
    const { ok, actual } = await instagram.verifyLoggedInHandle(page, account);
    if (!ok) throw actual ? otherAccount(actual, account, byHand) : refuse('unknownAccount');

    const opened = await instagram.openConversation(page, handle);
    if (opened === 'closed') enterConversation(work, handle, opened);
    if (typeof opened === 'string') throw refuse(opened);
    const { chat } = opened;
    enterConversation(work, handle, chat);
    const { state, fingerprint, latestInboundText } = chat;
    if (state === 'direction_ambiguous') throw refuse(state);
    // Its own words there are an earlier attempt that has reached the person.
    if (state === 'outbound_exists' && (byHand || !showsMessage(chat, draft))) throw refuse(state);
    if (state !== 'outbound_exists') {
      const hasChanged = isReply(message)
        ? fingerprint !== snapshotOf(message).fingerprint
        : state === 'inbound_only';
      if (hasChanged) {
        await regenerateInstagramDraft(work, message, chat);
        throw refuse(isReply(message) ? 'changed' : 'wroteFirst');
      }
      if (!validDraft(draft, rulesFor(work.config, message, latestInboundText))) {
        throw refuse(isReply(message) ? 'unfitReply' : 'unfitFirst');
      }
    }
    return opened;
  }

  return {
    nameOf: ({ handle }) => kind.nameOf(handle),
    profileUrl: ({ handle }) => instagram.profileUrl(handle),
    sentToday,
    pauseAfter: () => 45_000 + Math.random() * 75_000,

    refusal(agent, message, byHand) {
      if (instagramDraftAccountMatches(agent, message)) return undefined;
      const reason = 'This draft belongs to a different Instagram account.';
      return byHand ? `${reason} Create a fresh draft for the active account.` : reason;
    },

    flaw(agent, message, text) {
      const { config } = readSettings('instagram-dm', agent);
      if (validDraft(text, rulesFor(config, message, snapshotOf(message).latestInboundText)))
        return undefined;
      return isReply(message)
        ? 'Instagram replies must stay under the limit and may only include the product URL when the prospect explicitly requested it.'
        : 'Instagram first messages must stay under the limit and cannot include a URL.';
    },

    async send(incomplete, message, outgoing) {
      const work = complete(incomplete);
      const { page, account } = work;
      const { conversation, chat } = await open(work, message);
      return sendMessage(
        page,
        conversation,
        {
          text: outgoing.text,
          async release() {
            const { actual } = await instagram.verifyLoggedInHandle(page, account, { patienceMs: 0 });
            if (actual && actual !== account) throw otherAccount(actual, account);
            const now = await conversation.read();
            if (now?.fingerprint !== chat.fingerprint) {
              throw new SendError('The Instagram conversation changed. Draft kept.', 'changed');
            }
            await outgoing.release();
          },
        },
        { isAnswer: isReply(message) && chat.state === 'inbound_only' },
      );
    },

    async openComposer(incomplete, message) {
      const work = complete(incomplete);
      const { agentId, account } = work;
      const agent = findAgent(store, agentId);
      const cap = agent ? dmSendCapFor(agent) : 0;
      if (agent && sentToday(agent) >= cap) {
        throw new SendError(`Daily Instagram DM limit (${cap}) reached for @${account}.`, 'limit');
      }
      await open(work, message, { byHand: true });
      let isOurs = true;
      return {
        hint: 'Instagram draft copied. Paste it when ready and send.',
        async watch(page) {
          const sent = isOurs ? await findOwnMessage(page, message) : undefined;
          if (!sent) return undefined;
          const { actual } = await instagram.verifyLoggedInHandle(page, account, { patienceMs: 0 });
          const now = findAgent(store, agentId);
          isOurs = (!actual || actual === account) && !!now && instagramDraftAccountMatches(now, message);
          if (isOurs) return sent;
          const change =
            'Instagram account identity changed. Send detection stopped without recording this draft.';
          say(work, change, 'warn');
        },
      };
    },

    note({ id: agentId, instagramHandle: own }, { id, handle, account_key, action_type }, event) {
      const accountKey = instagramHandle(account_key ?? own);
      if (event !== 'sent' || !accountKey) return;
      const person = { platform: kind.platform, identity: handle, accountKey };
      const url = outreach.getMessage(id)?.conversation_url;
      outreach.social.setConversation({
        ...{ ...person, state: 'outbound_exists', conversationUrl: url },
        lastOutboundAt: new Date().toISOString(),
      });
      outreach.social.recordInteraction({
        ...{ ...person, agentId, actionType: action_type || 'direct_message', direction: 'outbound' },
        ...{ status: 'sent', sourceUrl: url },
      });
    },
  };

  /** The draft as an answer to what the person has said by now, or as a first message when nothing is left of it. */
  async function regenerateInstagramDraft(
    work: InstagramDmWork,
    message: StoredMessage,
    chat: instagram.InstagramChat,
  ): Promise<void> {
    const { state, fingerprint, latestInboundText } = chat;
    const recipient = { ...recipientOf(work, message), conversation: chat };
    const draft = hasSecurityThreat(latestInboundText) ? '' : await generateDm(work, recipient);
    if (!draft) {
      const error = 'Conversation changed, but a safe replacement draft could not be generated';
      throw new SendError(error, 'changed');
    }
    const isAnswer = state === 'inbound_only';
    outreach.replaceDraftContext(message.id, {
      draft,
      actionType: isAnswer ? 'dm_reply' : 'direct_message',
      relationshipSnapshot: { state, fingerprint, latestInboundText },
      lastError: isAnswer
        ? 'Conversation changed. Review the refreshed reply before sending.'
        : 'The inbound conversation is no longer present. Review the refreshed first message before sending.',
    });
  }
}

function otherAccount(actual: string, account: string, byHand = false): SendError {
  const error = `Instagram is signed in as @${actual}, not @${account}${byHand ? '.' : ''}`;
  return new SendError(error, 'other-account');
}

/** The conversation for which the draft was written. */
function snapshotOf({ relationship_snapshot: stored }: StoredMessage): {
  fingerprint?: string;
  latestInboundText?: string;
} {
  return quietly('a conversation on file', () => JSON.parse(stored || '{}')) ?? {};
}

function rulesFor(
  { productUrl, dmMaxWords, dmMaxChars }: Pick<InstagramDmConfig, 'productUrl' | 'dmMaxWords' | 'dmMaxChars'>,
  message: StoredMessage,
  inbound = '',
): DraftRules {
  return {
    isReply: isReply(message),
    linkRequested: isReply(message) && inboundRequestsLink(inbound),
    ...{ productUrl, maxWords: dmMaxWords, maxChars: dmMaxChars },
  };
}

/** What the user has sent by hand. */
async function findOwnMessage(page: Page, { draft, handle }: StoredMessage) {
  const chat = await instagram.conversationWith(page, handle).read();
  if (!chat) return undefined;
  const own = chat.bubbles.filter(({ direction }) => direction === 'outbound').map(({ text }) => text);
  return watchForMessage(draft, 0)(page, { read: async () => ({ ...chat, messages: own }) });
}
