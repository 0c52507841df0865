// Opens the conversation for a message, and checks that the message still fits. If the person has written in
// the meantime, a new draft is written and reviewed again.

import type { StoredMessage } from '../../outreach/outreach.ts';
import { type InstagramDmConfig, tryOrLog } from '../../shared/shared.ts';
import { assertLanguage, instagram, SendError, showsMessage } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';
import { recordConversation } from './conversation.ts';
import { type DraftRules, inboundRequestsLink, validDraft } from './draft-rules.ts';
import { openPages } from './pages.ts';
import { recipientOf } from './recipient.ts';
import type { InstagramDmWork } from './settings.ts';
import { generateDm } from './writing.ts';

/** Why a message was not sent: first the wording for automatic sending, then for sending by hand. */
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

export const isReply = ({ action_type }: StoredMessage) => action_type === 'dm_reply';

/** Opens the person's conversation; throws when the message does not fit there any more. */
export async function openForMessage(work: InstagramDmWork, message: StoredMessage, { byHand = false } = {}) {
  const { page, account } = work;
  const { handle, draft } = message;
  const refuse = (reason: keyof typeof REASONS) => new SendError(REASONS[reason][Number(byHand)], reason);
  // These pages are counted, but the limit never delays sending.
  openPages(work).take(2);
  await instagram.openPerson(page, handle);
  await assertLanguage(page, work.platform, 'instagram');
  const { ok, actual } = await instagram.verifyLoggedInHandle(page, account);
  if (!ok) throw actual ? otherAccount(actual, account, byHand) : refuse('unknownAccount');

  const opened = await instagram.openConversation(page, handle);
  if (opened === 'closed') recordConversation(work, handle, opened);
  if (typeof opened === 'string') throw refuse(opened);
  const { chat } = opened;
  recordConversation(work, handle, chat);
  const { state, fingerprint, latestInboundText } = chat;
  if (state === 'direction_ambiguous') throw refuse(state);
  // If the text is there already, an earlier attempt reached the person.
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

/** Writes a new draft: an answer to what the person wrote, or a first message if they have deleted it. */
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
  work.outreach.replaceDraftContext(message.id, {
    draft,
    actionType: isAnswer ? 'dm_reply' : 'direct_message',
    relationshipSnapshot: { state, fingerprint, latestInboundText },
    lastError: isAnswer
      ? 'Conversation changed. Review the refreshed reply before sending.'
      : 'The inbound conversation is no longer present. Review the refreshed first message before sending.',
  });
}

function otherAccount(actual: string, account: string, byHand = false): SendError {
  const error = `Instagram is signed in as @${actual}, not @${account}${byHand ? '.' : ''}`;
  return new SendError(error, 'other-account');
}

/** The conversation for which the draft was written. */
export function snapshotOf({ relationship_snapshot: stored }: StoredMessage): {
  fingerprint?: string;
  latestInboundText?: string | null;
} {
  return tryOrLog('a conversation on file', () => JSON.parse(stored || '{}')) ?? {};
}

export function rulesFor(
  { productUrl, dmMaxWords, dmMaxChars }: Pick<InstagramDmConfig, 'productUrl' | 'dmMaxWords' | 'dmMaxChars'>,
  message: StoredMessage,
  inbound: string | null | undefined,
): DraftRules {
  return {
    isReply: isReply(message),
    linkRequested: isReply(message) && inboundRequestsLink(inbound ?? ''),
    productUrl,
    maxWords: dmMaxWords,
    maxChars: dmMaxChars,
  };
}
