// Sends a reviewed message on X. If the person accepts no messages from strangers, the message waits until
// the two follow each other.

import type { Messenger, PageWork } from '../../engine/engine.ts';
import type { Outreach, StoredMessage } from '../../outreach/outreach.ts';
import { type Agent, normHandle, type XDmConfig, type XRelationship } from '../../shared/shared.ts';
import { readyForFirstMessage, SendError, sendMessage, watchForMessage, x } from '../../sites/sites.ts';
import { confirmAccount } from '../common/common.ts';

type Work = PageWork<XDmConfig>;

export interface MessengerServices {
  outreach: Outreach;
  /** What the user has to do before the agent can continue with this person. */
  needs(relationship: XRelationship): string | undefined;
  /** Stops getting in contact with a person because the user has rejected the message to them. */
  stop(account: string, handle: string): unknown;
}

export function createMessenger({ outreach, needs, stop }: MessengerServices): Messenger<XDmConfig> {
  const relationship = (account: string, { handle }: Pick<StoredMessage, 'handle'>) =>
    outreach.xRelationships().get(account, handle);

  /**
   * Why the person must not be written to yet; undefined if they may, also if no earlier contact is
   * necessary.
   */
  function obstacle(account: string, message: StoredMessage): string | undefined {
    const known = relationship(account, message);
    if (!known || (known.state === 'ready' && !known.paused)) return undefined;
    return known.reason || 'Relationship is not ready for messaging';
  }

  /** Opens the person's conversation. A user who sends by hand may do so at any time. */
  async function open(work: Work, message: StoredMessage, byHand = false): Promise<void> {
    const { page, persona } = work;
    const account = normHandle(persona.twitterHandle);
    await x.openPerson(page, message.handle);
    await confirmAccount(work, 'twitter', account);
    const store = outreach.xRelationships();
    const known = relationship(account, message);
    if (known && !byHand) {
      const isOpen = () =>
        !obstacle(account, message) &&
        ['approved', 'pending_review'].includes(outreach.getMessage(message.id)?.status ?? '');
      const reason = obstacle(account, message);
      if (reason) throw new SendError(reason, 'relationship');
      const now = store.observe(known, await x.readAccess(page, known, isOpen));
      if (now?.state !== 'ready') {
        throw new SendError('Messaging access changed. Your reviewed DM is waiting again.', 'relationship');
      }
    }
    await x.openConversation(page, message.handle);
    if (message.follow_state === 'waiting') outreach.clearFollowWait(message.id);
  }

  return {
    nameOf: ({ handle }) => `@${normHandle(handle)}`,
    profileUrl: ({ handle }) => x.profileUrl(normHandle(handle)),

    waits({ twitterHandle = '' }, message) {
      const known = relationship(twitterHandle, message);
      if (known) return known.state !== 'ready' || known.paused;
      // The last check showed that the person takes no messages.
      const { follow_state: state, next_follow_check_at: nextAt } = message;
      return state === 'waiting' && nextAt !== null && Date.parse(nextAt) > Date.now();
    },
    needs({ twitterHandle = '' }, person) {
      const known = relationship(twitterHandle, person);
      const isInProgress = known && !known.paused && known.state !== 'ready' && known.state !== 'stopped';
      return isInProgress ? needs(known) : undefined;
    },
    pauseAfter: () => 7500 + Math.random() * 15_000,

    async send(work, message, outgoing) {
      const { page, persona } = work;
      await open(work, message);
      return sendMessage(page, x.conversationWith(page, message.handle), {
        text: outgoing.text,
        async release() {
          if (obstacle(normHandle(persona.twitterHandle), message)) {
            throw new SendError(
              'Messaging access or relationship approval changed. Draft kept.',
              'relationship',
            );
          }
          await outgoing.release();
        },
      });
    },

    async openComposer(work, message) {
      try {
        await open(work, message, true);
      } catch (error) {
        if (!(error instanceof SendError && error.code === 'wall')) throw error;
        return { hint: `${error.message} The draft is on your clipboard.` };
      }
      const conversation = x.conversationWith(work.page, message.handle);
      const look = watchForMessage(
        message.draft,
        await readyForFirstMessage(work.page, conversation, message.draft),
      );
      return {
        hint: "Draft copied to clipboard — paste it (Cmd/Ctrl+V) and hit send. I'll mark it Sent automatically.",
        watch: (page) => look(page, x.conversationWith(page, message.handle)),
      };
    },

    note(agent, message, event) {
      const { twitterHandle = '' } = agent;
      const store = outreach.xRelationships();
      // Another agent's message may be waiting for the same person; its preparation continues.
      const isTheirs = (relationship(twitterHandle, message)?.message_id ?? message.id) === message.id;
      if (event === 'skipped' && isTheirs) stop(twitterHandle, message.handle);
      if (event === 'waits') store.start(introduction(agent, message));
    },
  };
}

/** How the agent gets in contact with the person while the message waits, according to its settings. */
function introduction(agent: Agent, { id, handle }: StoredMessage) {
  return {
    account: agent.twitterHandle ?? '',
    handle,
    agentId: agent.id,
    messageId: id,
    engage: agent.engageBeforeMessaging === true,
    follow: agent.followQualifiedProspects === true,
  };
}
