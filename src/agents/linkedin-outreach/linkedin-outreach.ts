// Writes to people on LinkedIn, one at a time and only what the user has reviewed.

import type { AgentModule } from '../../engine/engine.ts';
import type { LinkedinOutreachConfig } from '../../shared/shared.ts';
import { createMessenger } from './messenger.ts';
import { type LinkedInOutreachServices, settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';

export function createLinkedInOutreach(
  services: LinkedInOutreachServices,
): AgentModule<LinkedinOutreachConfig, State> {
  return {
    ...{ loadState, saveState },
    settings: (agent, options) => settings(services.store, agent, options),
    messenger: createMessenger(services),
  };
}
