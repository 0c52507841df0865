// Sends a reviewed message on Instagram: a first message into an empty conversation, an answer into the one
// that it answers.

import type { Page } from 'puppeteer-core';
import type { Messenger, PageWork } from '../../engine/engine.ts';
import { dmSendCapFor, instagramDraftAccountMatches, type StoredMessage } from '../../outreach/outreach.ts';
import { type InstagramDmConfig, instagramHandle, readSettings } from '../../shared/shared.ts';
import { instagram, SendError, sendMessage, watchForMessage } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { say } from '../common/common.ts';
import { validDraft } from './draft-rules.ts';
import { isReply, openForMessage, rulesFor, snapshotOf } from './opening.ts';
import type { InstagramDmServices, InstagramDmWork } from './settings.ts';
import { kind } from './state.ts';

/**
 * Carries a reviewed draft into its conversation, either by sending it or by opening the page for
 * the user to paste it. `refusal` and `flaw` judge a draft without loading a page. `send` and
 * `openComposer` both go through `openForMessage`, and `note` then stores what was sent, so that
 * the account's other agents know of the contact. `watch` belongs to the manual way: it looks for
 * the pasted message and checks that the account is still the same one.
 */
type Complete = (work: PageWork<InstagramDmConfig>) => InstagramDmWork;

export function createMessenger(
  { outreach, store }: InstagramDmServices,
  complete: Complete,
): Messenger<InstagramDmConfig> {
  return {
    nameOf: ({ handle }) => kind.nameOf(handle),
    profileUrl: ({ handle }) => instagram.profileUrl(handle),
    // Between 45 and 120 seconds, different each time.
    pauseAfter: () => 45_000 + Math.random() * 75_000,

    refusal(agent, message, byHand) {
      if (instagramDraftAccountMatches(agent, message)) return undefined;
      const reason = 'This draft belongs to a different Instagram account.';
      return byHand ? `${reason} Create a fresh draft for the active account.` : reason;
    },

    flaw(agent, message, text) {
      const { config } = readSettings('instagram-dm', agent);
      // The rules use what the person had last written when the snapshot was taken, so a link is
      // allowed only if they asked for it there. The settings are read anew, so changed limits
      // also apply to older drafts.
      if (validDraft(text, rulesFor(config, message, snapshotOf(message).latestInboundText)))
        return undefined;
      return isReply(message)
        ? 'Instagram replies must stay under the limit and may only include the product URL when the prospect explicitly requested it.'
        : 'Instagram first messages must stay under the limit and cannot include a URL.';
    },

    async send(incomplete, message, outgoing) {
      const work = complete(incomplete);
      const { page } = work;
      // `chat` is the conversation as it was on opening. `release` compares against it later.
      const { conversation, chat } = await openForMessage(work, message);
      return sendMessage(
        page,
        conversation,
        {
          text: outgoing.text,
          async release() {
            // Reads the conversation once more before the message is released. If the person has
            // written in between, the fingerprint differs and the draft is kept, since it would
            // answer an outdated conversation. A conversation that can no longer be read stops the
            // sending in the same way.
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
      // Counted for the account and not for the agent, so agents that share an account share the
      // day's number. With a cap of 20, the 20th message may go out and the 21st is refused.
      const sentToday = outreach.accountBook.sentToday({ site: 'instagram', account }, 'message');
      // A message that was already sent is only looked up in its conversation, so the limits do not apply.
      if (agent && message.status !== 'sent' && sentToday >= cap) {
        throw new SendError(`Daily Instagram DM limit (${cap}) reached for @${account}.`, 'limit');
      }
      // Looks beyond this draft: another agent may have written to the same person after it was
      // made.
      if (message.status !== 'sent' && outreach.wasWrittenTo(message)) {
        const error = 'Another agent on this Instagram account already messaged this person.';
        throw new SendError(error, 'conversation');
      }
      await openForMessage(work, message, { byHand: true });
      // Once false, it stays false: `watch` then finds nothing more, and the warning below appears
      // only once.
      let isOurs = true;
      return {
        hint: 'Instagram draft copied. Paste it when ready and send.',
        async watch(page) {
          const sent = isOurs ? await findOwnMessage(page, message) : undefined;
          if (!sent) return undefined;
          // The account is checked only after a message was found, and before it is reported as
          // sent. Otherwise a message from another account could be recorded for this one.
          const { actual } = await instagram.verifyLoggedInHandle(page, account, { patienceMs: 0 });
          const now = findAgent(store, agentId);
          // If the page shows no handle, the stored agent alone decides. It must still exist and
          // match the draft, as its settings may have changed while the user was writing.
          isOurs = (!actual || actual === account) && !!now && instagramDraftAccountMatches(now, message);
          if (isOurs) return sent;
          const change =
            'Instagram account identity changed. Send detection stopped without recording this draft.';
          say(work, change, 'warn');
        },
      };
    },

    note({ id: agentId, instagramHandle: own }, { id, handle, account_key, action_type }, event) {
      // The account stored with the message comes first, since the agent's handle may have changed
      // after the draft was made.
      const accountKey = instagramHandle(account_key ?? own);
      if (event !== 'sent' || !accountKey) return;
      const person = { platform: kind.platform, identity: handle, accountKey };
      const url = outreach.getMessage(id)?.conversation_url;
      // The conversation is marked as written to, and the interaction is recorded besides, because
      // the first holds only the present state.
      outreach.social.setConversation({
        ...person,
        state: 'outbound_exists',
        conversationUrl: url,
        lastOutboundAt: new Date().toISOString(),
      });
      outreach.social.recordInteraction({
        ...person,
        agentId,
        actionType: action_type || 'direct_message',
        direction: 'outbound',
        status: 'sent',
        sourceUrl: url,
      });
    },
  };
}

/** Finds the message that the user sent by hand, even if they have written more since. */
async function findOwnMessage(page: Page, { draft, handle }: StoredMessage) {
  const chat = await instagram.conversationWith(page, handle).read();
  const own = chat?.bubbles.filter(({ direction }) => direction === 'outbound') ?? [];
  // Newest first, so if the same text was sent twice, the later one is found.
  for (const { text } of own.toReversed()) {
    // Each text is presented as if it were the only message of the conversation, so a later one
    // cannot hide the draft. The conversation itself was read only once, above.
    const sent = await watchForMessage(draft, 0)(page, {
      read: async () => chat && { ...chat, messages: [text] },
    });
    if (sent) return sent;
  }
  return undefined;
}
