// What forbids an e-mail to leave, whoever gets it: nobody is signed in who could stop it, or the user has paused what
// goes out by itself. It is asked once more right before the text leaves.

import { AGENT_PAUSED, PAUSED, SIGNED_OUT } from '../../engine/engine.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { EmailMessage, EmailStore } from '../store/store.ts';

export interface HoldingServices {
  db: Pick<EmailStore, 'getCampaign'>;
  /** Automation waits until the user resumes it. */
  isPaused(): boolean;
  isSignedOut(): boolean;
}

/** The reason as a sentence; undefined when it may go. */
export type HeldBack = (
  message: Pick<EmailMessage, 'agent_id' | 'campaign_id' | 'scheduled_at'>,
) => string | undefined;

export function createHold({ store }: Host, { db, isPaused, isSignedOut }: HoldingServices): HeldBack {
  return (message) => {
    if (isSignedOut()) return SIGNED_OUT;
    // The user waits for those without a time.
    if (!message.scheduled_at) return undefined;
    if (isPaused()) return PAUSED;
    if (findAgent(store, message.agent_id)?.pausedAt) return AGENT_PAUSED;
    const isActive = db.getCampaign(message.campaign_id)?.status === 'active';
    return isActive ? undefined : 'The campaign of this email is paused.';
  };
}
