// Finds people on Instagram who fit the user's ideal customer, and drafts a message to each. Nothing leaves before the
// user has reviewed it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import { type InstagramDmConfig, instagramHandle } from '../../shared/shared.ts';
import { createMessenger } from './messenger.ts';
import { type InstagramDmServices, type InstagramDmWork, settings } from './settings.ts';
import { kind, loadState, type State, saveState } from './state.ts';

export function createInstagramDm(services: InstagramDmServices): AgentModule<InstagramDmConfig, State> {
  const own = (work: PageWork<InstagramDmConfig>): InstagramDmWork => ({
    ...{ ...work, ...services, kind },
    account: instagramHandle(work.config.instagramHandle),
  });
  return {
    ...{ loadState, saveState },
    settings: (agent, options) => settings(services.store, agent, options),
    messenger: createMessenger(services, own),
  };
}
