// What every new agent is stored with although the set-up asks nobody about it.

import { DISCOVERY_SOURCE_IDS } from '../email-sources.ts';
import type { AgentSettings } from '../records/records.ts';

export const NEW_AGENT: AgentSettings = {
  safeSearch: true,
  includeResearchUrl: true,
  prospectsPerCycle: 2,
  dailyDraftGoal: 10,
  emailTone: 'warm and direct',
  discoverySources: DISCOVERY_SOURCE_IDS,
  emailSequence: [
    { waitDays: 0, promptHint: 'initial cold email' },
    { waitDays: 3, promptHint: 'gentle bump, reference the first email briefly' },
    { waitDays: 7, promptHint: 'last check-in, offer to close the loop, no pressure' },
  ],
};
