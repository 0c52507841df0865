// Sends a reviewed message through Reddit's chat, whose address was found on the person's profile.

import type { Page } from 'puppeteer-core';
import type { Messenger, PageWork } from '../../engine/engine.ts';
import type { Outreach, StoredMessage } from '../../outreach/outreach.ts';
import type { RedditDmConfig } from '../../shared/shared.ts';
import { personGone, readyForFirstMessage, reddit, SendError, sendMessage } from '../../sites/sites.ts';
import { confirmAccount } from '../common/common.ts';
import { changeState } from './state.ts';

export interface MessengerServices {
  outreach: Pick<Outreach, 'getProspect'>;
  /** The agent's state file. */
  stateFileOf(agentId: string): string;
}

export function createMessenger({ outreach, stateFileOf }: MessengerServices): Messenger<RedditDmConfig> {
  // Gives the chat address for both ways of sending. A stored prospect is answered from its saved
  // profile; only an unknown handle costs a look at the page.
  async function findChat(page: Page, { handle }: StoredMessage): Promise<string | undefined> {
    const prospect = outreach.getProspect(handle, 'reddit-dm');
    // Earlier versions may have stored an X user of the same name instead.
    if (!prospect) return reddit.findChatUrl(page, handle);
    // A missing or empty profile is read as an empty object, so it ends in the callers' branch for
    // no address instead of a parse error. Malformed JSON still throws.
    return reddit.chatUrlOf(JSON.parse(prospect.profile_json || '{}') as reddit.ChatAddress);
  }

  const confirmSender = (work: PageWork<RedditDmConfig>) =>
    confirmAccount(work, 'reddit', work.persona.redditUsername);

  return {
    nameOf: ({ handle }) => `u/${handle}`,
    profileUrl: ({ handle }) => reddit.profileUrl(handle),
    // Waits between 45 seconds and just under 120: a random value of 0.5 gives 82,500 ms.
    pauseAfter: () => 45_000 + Math.random() * 75_000,

    async send(work, message, outgoing) {
      const address = await findChat(work.page, message);
      if (!address) {
        throw new SendError('no chat link on file for this prospect (re-run research)', 'no-address');
      }
      const { page } = work;
      const { handle } = message;
      // A chat without an editor can also mean that the account no longer exists, so only that
      // error leads to a second check. If the person is gone, the error is replaced by one that
      // says so; every other error passes on unchanged.
      const conversation = await reddit.openConversation(page, handle, address).catch(async (error) => {
        const isClosed = error instanceof SendError && error.code === 'no-composer';
        if (isClosed && (await reddit.isGone(page, handle))) throw personGone(`u/${handle}`, 'Reddit');
        throw error;
      });
      // Must stay between opening the chat and sending: if the check rejects, the message is never
      // typed into the conversation.
      await confirmSender(work);
      return sendMessage(work.page, conversation, outgoing);
    },

    async openComposer(work, message) {
      const { page } = work;
      const address = await findChat(page, message);
      if (address) {
        const opened = reddit.openConversation(page, message.handle, address);
        // Without an editor, the page itself shows the user why.
        const conversation = await opened.catch((error) => {
          // Swallowing this one error leaves `conversation` undefined, so the steps below still
          // run but no draft is prepared. Other errors reach the caller.
          if (!(error instanceof SendError && error.code === 'no-composer')) throw error;
        });
        // Runs even when no editor was found, but not on the path without an address, which merely
        // shows the profile.
        await confirmSender(work);
        if (conversation) await readyForFirstMessage(page, conversation, message.draft);
      } else await reddit.visit(page, reddit.profileUrl(message.handle));
      return {
        hint: 'Draft copied to clipboard — paste it (Cmd/Ctrl+V) and hit send, then click "Mark as sent".',
      };
    },

    // Only the first sent message sets the time: `??=` leaves an existing value alone, so later
    // sends do not move it. Other events leave the state untouched.
    note({ id }, _message, event) {
      if (event !== 'sent') return;
      changeState(stateFileOf(id), (state) => {
        state.firstSendAt ??= new Date().toISOString();
      });
    },
  };
}
