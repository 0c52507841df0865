// Settings that every new agent gets, although the set-up does not ask for them.

import { DEFAULT_SEQUENCE, EMAIL_TONE } from '../campaign-defaults.ts';
import { DISCOVERY_SOURCE_IDS } from '../email-sources.ts';
import type { AgentSettings } from '../records/records.ts';

export const NEW_AGENT: AgentSettings = {
  safeSearch: true,
  includeResearchUrl: true,
  prospectsPerCycle: 2,
  dailyDraftGoal: 10,
  emailTone: EMAIL_TONE,
  discoverySources: DISCOVERY_SOURCE_IDS,
  emailSequence: DEFAULT_SEQUENCE,
};
