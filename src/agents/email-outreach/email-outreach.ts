// Finds businesses that fit the user's ideal customer, finds out who reads their mail, and drafts an e-mail
// to each, with follow-ups. Nothing is sent before the user has reviewed it.

import type { AgentModule } from '../../engine/engine.ts';
import type { EmailOutreachConfig, EmitAgentEvent, LogEntry } from '../../shared/shared.ts';
import { resolveCampaignConfig } from './campaign-config.ts';
import { runCycle } from './cycle.ts';
import { recipientOf } from './follow-ups.ts';
import { listRequests } from './lists/requests.ts';
import { completed, type EmailAgentServices, settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';
import { writeEmail } from './writing.ts';

export type { EmailAgentServices } from './settings.ts';

const NOBODY =
  'No good-fit prospect with a findable email this round. Try broadening your ICP or adding a local search like "plumbers in Austin TX".';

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
        let trouble = '';
        const emit: EmitAgentEvent = (name, data) => {
          const { level, msg } = data as Partial<LogEntry>;
          if (name === 'log' && level === 'warn' && msg) trouble = msg;
          work.emit(name, data);
        };
        const [messageId] = await runCycle(completed({ ...work, emit, openPage }, services));
        return messageId ? { ok: true, messageId } : { ok: false, error: trouble || NOBODY };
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
