// The first tab: the one that the main process asks for, or else the Agents tab.

import { platformFacts } from '../../shared/shared.ts';
import { showActionsPane } from './actions/actions.ts';
import { openOutreachProfileModal } from './business-profile/business-profile.ts';
import { openEmailOutreachTab } from './emails/emails.ts';
import { state } from './state.ts';

export function startLanding(): void {
  tarvo.onInit(({ openOutreachAgentId, openActionsAgentId }) => {
    if (openOutreachAgentId === '') return openEmailOutreachTab();
    const outreach = state.agentsMap.get(openOutreachAgentId ?? '')?.platform;
    if (outreach === 'email-outreach') {
      openEmailOutreachTab(openOutreachAgentId ?? undefined);
      setTimeout(openOutreachProfileModal);
    } else if (openOutreachAgentId && platformFacts(outreach)?.purpose === 'message') {
      showActionsPane(openOutreachAgentId);
    } else if (openActionsAgentId && state.agentsMap.has(openActionsAgentId)) {
      showActionsPane(openActionsAgentId);
    }
  });
}
