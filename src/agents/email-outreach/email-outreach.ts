// Finds businesses that fit the user's ideal customer, finds out who reads their mail, and drafts an e-mail
// to each, with follow-ups. Nothing is sent before the user has reviewed it.

import type { AgentModule } from '../../engine/engine.ts';
import type { EmailOutreachConfig } from '../../shared/shared.ts';
import { resolveCampaignConfig } from './campaign-config.ts';
import { NOBODY, runCycle } from './cycle.ts';
import { recipientOf } from './follow-ups.ts';
import { listRequests } from './lists/requests.ts';
import { completed, type EmailAgentServices, settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';
import { writeEmail } from './writing.ts';

export type { EmailAgentServices } from './settings.ts';

export function createEmailOutreach(services: EmailAgentServices): AgentModule<EmailOutreachConfig, State> {
  const { emails } = services;
  return {
    loadState,
    saveState,
    settings: (agent, options) => settings(services, agent, options),
    runWithoutBrowser: (work) => runCycle(completed(work, services)),
    services: (tools) => ({ handlers: listRequests(tools, services) }),
    outreach: {
      draftedToday: (agentId) => emails.getDaily(agentId).drafted,
      // `waitingForReview` is left out on purpose: it would hold runs back, but due follow-ups are drafted
      // however many drafts wait.
      async findOne(work) {
        const openPage = async () => work.page;
        const { drafts, obstacle } = await runCycle(completed({ ...work, openPage }, services));
        const [messageId] = drafts;
        return messageId ? { ok: true, messageId } : { ok: false, error: obstacle || NOBODY };
      },
      async rewrite(work, messageId) {
        const message = emails.getMessage(String(messageId));
        const campaign = message && emails.getCampaign(message.campaign_id);
        if (!campaign) return undefined;
        const openPage = () => Promise.reject(new Error('Writing needs no page.'));
        const own = completed({ ...work, openPage }, services);
        const letter = await writeEmail(
          { ...own, ...resolveCampaignConfig(own, campaign), campaign },
          recipientOf(services, message),
          { instead: message.body_text },
        );
        return letter ? { subject: letter.subject, text: letter.body } : undefined;
      },
    },
  };
}
