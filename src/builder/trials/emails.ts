// The trial of the e-mail agent: it finds a first person and drafts an e-mail to them. Nothing is sent; the
// draft waits together with those of the agent's runs.

import type { EmailStore } from '../../email/email.ts';
import {
  type AnswerOf,
  answerTo,
  type Handlers,
  type OnboardingConfig,
  type PayloadOf,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { TrialDesk } from './trial-desk.ts';

export interface EmailTrialServices {
  emails: Pick<
    EmailStore,
    | 'createCampaign'
    | 'updateCampaign'
    | 'deleteCampaign'
    | 'getCampaign'
    | 'draftedToday'
    | 'listQueue'
    | 'getMessage'
    | 'updateDraft'
    | 'setSchedule'
  >;
}

const KIND = 'email-outreach';
/** Lower limits than an agent's own, so that one try finds a person, and only one. */
const LENIENT = { minFitScore: 40, dailyDraftGoal: 1, prospectsPerCycle: 1, followUpEnabled: false };

export function emailTrial(trial: TrialDesk, host: Host, { emails }: EmailTrialServices): Handlers {
  function openCampaign(ob: OnboardingConfig): { id: string; isNew: boolean } {
    const agentId = trial.describe(KIND, ob).id;
    const known = emails.getCampaign(ob.campaignId);
    if (known?.agent_id === agentId) return { id: known.id, isNew: false };
    const id = emails.createCampaign({
      agentId,
      name: `${ob.personaName || 'Agent'} campaign`,
      goal: ob.messageGoal || '',
      templateJson: ob.emailTemplate,
      steps: Array.isArray(ob.emailSequence) ? ob.emailSequence : null,
    });
    return { id, isNew: true };
  }

  async function find(ob: OnboardingConfig): Promise<AnswerOf<'find-trial-email-prospect'>> {
    const { id: campaignId, isNew } = openCampaign(ob);
    const { id: agentId } = trial.describe(KIND, ob);
    try {
      const wish = { ...ob, ...LENIENT, campaignId };
      const found = await trial.findPerson(KIND, wish, 'Searching for a prospect matching your ICP...');
      if (!found.ok) return { ok: false, error: found.error };
      const message = emails.listQueue(agentId, ['pending_review']).find(({ id }) => id === found.messageId);
      if (!message) return { ok: false, error: 'Draft not found' };
      const { score, source } = message;
      host.trackEvent('email_trial_prospect_found', { score, source });
      return { ok: true, message, campaignId };
    } finally {
      // An empty campaign is deleted again. Otherwise it would look for people every night.
      if (isNew && emails.draftedToday(agentId, campaignId) === 0) emails.deleteCampaign(campaignId);
    }
  }

  /** Returns the e-mail if this trial may rewrite it, and otherwise throws. */
  function ownDraft(agentId: string, messageId: string) {
    const message = emails.getMessage(messageId);
    if (!message) throw new Error('Draft not found');
    if (message.agent_id !== agentId) throw new Error('Draft does not belong to this agent.');
    if (message.status !== 'pending_review' && message.status !== 'approved') {
      throw new Error(`Draft is already ${message.status}`);
    }
    return message;
  }

  async function rewrite({
    ob,
    messageId,
  }: PayloadOf<'regen-trial-email'>): Promise<AnswerOf<'regen-trial-email'>> {
    const { id: agentId } = trial.describe(KIND, ob);
    const { campaign_id: campaignId } = ownDraft(agentId, messageId);
    // The user may have chosen another template since the campaign began.
    if (ob.emailTemplate) emails.updateCampaign(campaignId, { templateJson: ob.emailTemplate });
    const written = await trial.rewrite(KIND, { ...ob, campaignId }, messageId);
    if (!written?.text || !written.subject) {
      return { ok: false, error: 'Could not generate a new draft. Try again.' };
    }
    // The e-mail may have been sent while the model was writing. A new text also needs a new approval.
    if (ownDraft(agentId, messageId).status === 'approved') emails.setSchedule(messageId, null);
    const { subject, text: body } = written;
    if (emails.updateDraft(messageId, { subject, bodyText: body }) === 0) {
      return { ok: false, error: 'Draft not found' };
    }
    host.trackEvent('email_trial_draft_regenerated');
    return { ok: true, subject, body };
  }

  return {
    'find-trial-email-prospect': (ob) => answerTo(find(ob)),
    'regen-trial-email': (wish) => answerTo(rewrite(wish)),
  };
}
