// Sends a reviewed message or invitation on LinkedIn: a message to the user's connections, an invitation with
// a note to everybody else.

import type { Messenger, OpenComposer, PageWork } from '../../engine/engine.ts';
import type { Outreach, StoredMessage } from '../../outreach/outreach.ts';
import { type LinkedinOutreachConfig, linkedinProfileAt, MINUTE } from '../../shared/shared.ts';
import { linkedin, readyForFirstMessage, SendError, sendMessage } from '../../sites/sites.ts';
import { confirmAccount, withLinkedInLimits } from '../common/common.ts';

type Work = PageWork<LinkedinOutreachConfig>;

const PASTE = 'Draft copied. Paste only when you are ready to send.';

/** Errors for a user who has the page open. */
const UNAVAILABLE: Record<string, string | undefined> = {
  'no-connect': 'Connect is unavailable or an invitation is already pending',
  'no-message': 'Message is unavailable for this LinkedIn profile',
};

export function createMessenger({
  outreach,
}: {
  outreach: Pick<Outreach, 'linkedinSafety' | 'getProspect' | 'replaceDraftContext'>;
}): Messenger<LinkedinOutreachConfig> {
  const account = outreach.linkedinSafety;
  const isInvitation = ({ action_type }: StoredMessage) => action_type === 'connection_request';

  function profileUrl({ profile_url, handle }: StoredMessage): string | undefined {
    const stored = profile_url || outreach.getProspect(handle, 'linkedin-outreach')?.profile_url;
    return linkedinProfileAt(stored);
  }

  function profileOf(message: StoredMessage): string {
    const url = profileUrl(message);
    if (!url) throw new SendError('LinkedIn profile URL is missing', 'no-address');
    return url;
  }

  const confirmSender = (work: Work) => confirmAccount(work, 'linkedin', work.config.linkedinHandle);

  /** Turns an invitation into a message if the person is connected by now. The user reviews it again. */
  const orMessage =
    (work: Work, { id, draft }: StoredMessage) =>
    async (error: unknown): Promise<never> => {
      if (error instanceof SendError && error.code === 'connected') {
        await confirmSender(work);
        const relationshipSnapshot = { degree: '1st', messageAvailable: true };
        outreach.replaceDraftContext(id, { draft, actionType: 'direct_message', relationshipSnapshot });
      }
      throw error;
    };

  return {
    nameOf: ({ handle }) => linkedin.plainSlug(handle),
    profileUrl,
    unconfirmedText: "LinkedIn didn't confirm it. Check their profile.",

    limit(agent, message, sent) {
      const action = isInvitation(message) ? 'connection_request' : 'direct_message';
      const { ok, reason = '', gate } = account.checkSend(action, agent, sent);
      return ok ? undefined : { reason, onlyInvitations: gate === 'invitations' };
    },
    pauseAfter: (message) =>
      isInvitation(message) ? between(2 * MINUTE, 5 * MINUTE) : between(1.5 * MINUTE, 4 * MINUTE),

    flaw: (_agent, message, text) =>
      isInvitation(message) && text.trim().length > linkedin.MAX_IN_NOTE
        ? `LinkedIn connection notes must be 1 to ${linkedin.MAX_IN_NOTE} characters`
        : undefined,

    onSite: (task) => withLinkedInLimits(account, task),

    send: (work, message, outgoing) =>
      withLinkedInLimits(account, async () => {
        const url = profileOf(message);
        if (isInvitation(message)) {
          return linkedin.sendInvitation(work.page, url, outgoing).catch(orMessage(work, message));
        }
        const conversation = await linkedin.openConversation(work.page, url);
        await confirmSender(work);
        return sendMessage(work.page, conversation, outgoing);
      }),

    openComposer: (work, message) =>
      withLinkedInLimits<OpenComposer>(account, async () => {
        const { page } = work;
        const url = profileOf(message);
        if (isInvitation(message)) {
          await linkedin.openProfile(page, url, { isAwaited: true });
          await confirmSender(work);
          await linkedin.openNote(page).catch(orMessage(work, message));
          return { hint: `Connection note opened blank. ${PASTE}`, mode: 'connection_request' };
        }
        const conversation = await linkedin.openConversation(page, url, { isAwaited: true });
        await confirmSender(work);
        await readyForFirstMessage(page, conversation, message.draft);
        return { hint: `LinkedIn message composer opened blank. ${PASTE}`, mode: 'direct_message' };
      }).catch((error) => {
        const reason = error instanceof SendError && UNAVAILABLE[error.code];
        throw reason ? new SendError(reason, error.code) : error;
      }),

    note(agent, message, event) {
      if (event !== 'sent') return;
      account.recordSend(isInvitation(message) ? 'connection_request' : 'direct_message', agent.id);
    },
  };
}

const between = (min: number, max: number) => min + Math.random() * (max - min);
