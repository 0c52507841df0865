// Why an e-mail must not be sent now, apart from an answer of its recipient: nobody is signed in who could
// stop it, automation is paused, or an earlier e-mail may have been sent. Checked again right before the
// e-mail is sent.

import { PAUSED, SIGNED_OUT, TEXT_OPEN } from '../../engine/engine.ts';
import { SENDING_STOPPED } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { AddressedEmail, EmailStore } from '../store/store.ts';

export interface BlockServices {
  db: Pick<EmailStore, 'getCampaign' | 'holdOn' | 'lostMailbox'>;
  /** The user has paused all automation. */
  isPaused(): boolean;
  isSignedOut(): boolean;
  /** The user is editing the text at the moment. */
  isTextOpen(agentId: string, textId: string): boolean;
}

export const NO_TEXT = 'This email has no text.';

export interface SendBlock {
  /** A message for the user. */
  reason: string;
  /** The reason goes away by itself, so the user need not send the e-mail again. */
  isPassing?: true;
}

/** Undefined when the e-mail may be sent. `isAsked`: the user pressed "Send" on this e-mail. */
export type FindBlock = (message: Unsent, isAsked?: boolean) => SendBlock | undefined;

type Agents = { store: Pick<Host['store'], 'loadAgents'> };
type Unsent = Pick<
  AddressedEmail,
  | 'id'
  | 'agent_id'
  | 'campaign_id'
  | 'parent_message_id'
  | 'email'
  | 'body_text'
  | 'scheduled_at'
  | 'stopped_at'
>;

/** The same for a whole list of e-mails, which reads the agents only once. */
export function findBlockForMany({ store }: Agents, services: BlockServices): FindBlock {
  const agents = store.loadAgents();
  return createFindBlock({ store: { loadAgents: () => agents } }, services);
}

export function createFindBlock(
  { store }: Agents,
  { db, isPaused, isSignedOut, isTextOpen }: BlockServices,
): FindBlock {
  return (message, isAsked = false) => {
    // Checked first, because it does not go away by itself. A temporary reason would hide it.
    if (!isAsked && message.scheduled_at && message.stopped_at) return { reason: SENDING_STOPPED };
    if (isSignedOut()) return { reason: SIGNED_OUT };
    const { email, campaign_id: campaignId } = message;
    if (!message.body_text.trim()) return { reason: NO_TEXT };
    const hold = db.holdOn(email, campaignId);
    if (hold) return { reason: [campaignId, ''].includes(hold.campaign_id) ? hold.reason : MAY_HAVE_ARRIVED };
    if (isAsked) return undefined;
    if (isTextOpen(message.agent_id, message.id)) return { reason: TEXT_OPEN, isPassing: true };
    if (isPaused()) return { reason: PAUSED };
    const unseen = unseenAnswers(db, message);
    if (unseen) return { reason: unseen };
    if (findAgent(store, message.agent_id)?.pausedAt) {
      return { reason: message.scheduled_at ? AGENT_PAUSED : ONE_BY_ONE };
    }
    const campaign = db.getCampaign(campaignId);
    if (!campaign) return { reason: 'The campaign of this email was deleted.' };
    if (campaign.status === 'active') return undefined;
    return { reason: `The campaign of this email is ${campaign.status}.` };
  };
}

/** The recipient may have answered the previous e-mail at an address whose inbox is no longer read. */
export function unseenAnswers(
  db: Pick<EmailStore, 'lostMailbox'>,
  { parent_message_id: parent }: Pick<AddressedEmail, 'parent_message_id'>,
): string | undefined {
  const mailbox = db.lostMailbox(parent);
  return mailbox
    ? `An answer to the email before this one would be at ${mailbox}, which no connected inbox reads any more. Look there, then send this one by itself.`
    : undefined;
}

const MAY_HAVE_ARRIVED =
  'An email of another campaign may have reached this address. Check Sent mail before you resume this one.';
const AGENT_PAUSED = 'This agent is paused. Its planned emails wait until you start it.';
const ONE_BY_ONE = 'This agent is paused. Start it again, or send its emails one by one.';
