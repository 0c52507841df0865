// The trial of agents that write to people: they find a first person and draft a message. Nothing is sent;
// the draft waits together with those of the agent's runs.

import { instagramDraftAccountMatches, type Outreach } from '../../outreach/outreach.ts';
import {
  type Agent,
  type AnswerOf,
  answerTo,
  type DmKey,
  type Handlers,
  isDmKey,
  type OnboardingConfig,
  type OutreachMessage,
  type PayloadOf,
  siteName,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { refusalOf, type TrialDesk } from './trial-desk.ts';

export interface MessageTrialServices {
  outreach: Pick<Outreach, 'getMessage' | 'listMessages' | 'updateDraft' | 'setReviewed'>;
}

/** A lower score than an agent's own, so that one try finds a person. */
const FIT = 45;
const FIT_ON_LINKEDIN = 40;

export function messageTrial(trial: TrialDesk, host: Host, { outreach }: MessageTrialServices): Handlers {
  const kindOf = ({ platform }: OnboardingConfig): DmKey => (isDmKey(platform) ? platform : 'twitter-dm');

  /** Returns the message's id if this trial may rewrite it, and otherwise throws. */
  function ownMessage(kind: DmKey, agent: Agent, messageId: number): number {
    const message = outreach.getMessage(messageId);
    if (!message) throw new Error('Draft not found');
    if (message.agent_id !== agent.id || (message.platform || 'twitter-dm') !== kind) {
      throw new Error('Draft does not belong to this agent.');
    }
    if (message.status !== 'pending_review' && message.status !== 'approved') {
      throw new Error(`Draft is already ${message.status}`);
    }
    if (!instagramDraftAccountMatches(agent, message)) {
      throw new Error('The Instagram account changed. Find a fresh trial prospect for the active account.');
    }
    return message.id;
  }

  async function rewrite({
    ob,
    messageId,
  }: PayloadOf<'regen-trial-dm'>): Promise<AnswerOf<'regen-trial-dm'>> {
    const kind = kindOf(ob);
    const agent = trial.describe(kind, ob);
    const id = ownMessage(kind, agent, messageId);
    const written = await trial.rewrite(kind, ob, id);
    if (!written?.text) return { ok: false, error: 'Could not generate a new draft. Try again.' };
    // The message may have been sent while the model wrote.
    ownMessage(kind, agent, messageId);
    // The user approved another text, so the new one needs approval again.
    outreach.setReviewed([id], 'pending_review');
    if (outreach.updateDraft(id, written.text) === 0) return { ok: false, error: 'Draft not found' };
    host.trackEvent('dm_trial_draft_regenerated');
    return { ok: true, draft: written.text };
  }

  return {
    async 'find-trial-dm-prospect'(ob) {
      const kind = kindOf(ob);
      const wish = { ...ob, minFitScore: kind === 'linkedin-outreach' ? FIT_ON_LINKEDIN : FIT };
      try {
        const searching = `Searching ${siteName(kind)} for a prospect matching your ICP...`;
        const found = await trial.findPerson(kind, wish, searching);
        // Finding nobody is not an error, and has its own message.
        if (!found.ok) return { reason: 'no_match', ...found };
        const { id: agentId } = trial.describe(kind, ob);
        const message = outreach.listMessages(agentId).find(({ id }) => id === found.messageId);
        if (!message) return { ok: false, error: 'Draft not found' };
        const { score, dmOpen: dm_open } = message as OutreachMessage;
        host.trackEvent('dm_trial_prospect_found', { score, dm_open });
        return { ok: true, message };
      } catch (error) {
        return refusalOf(error);
      }
    },

    'regen-trial-dm': (wish) => answerTo(rewrite(wish)),
  };
}
