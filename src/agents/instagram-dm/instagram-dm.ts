// Finds people on Instagram who fit the user's ideal customer, and drafts a message to each. Nothing leaves
// before the user has reviewed it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import { type InstagramDmConfig, instagramHandle } from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { directMessages, outreachOf } from '../prospecting/prospecting.ts';
import { findOne, runCycle } from './cycle.ts';
import { createMessenger } from './messenger.ts';
import { recipientOf } from './recipient.ts';
import { type InstagramDmServices, type InstagramDmWork, settings } from './settings.ts';
import { kind, loadState, type State, saveState } from './state.ts';
import { generateDm } from './writing.ts';

/**
 * Joins the shared services with the parts of this agent into the module that the engine runs.
 * `own` completes the work of a run, a trial or a sending with the account and its people, so
 * these steps all derive the account from the settings in the same way. Writing takes the services
 * alone, and its recipient comes from the stored message.
 */
export function createInstagramDm(services: InstagramDmServices): AgentModule<InstagramDmConfig, State> {
  const own = (work: PageWork<InstagramDmConfig>): InstagramDmWork => {
    const account = instagramHandle(work.config.instagramHandle);
    return {
      ...work,
      ...services,
      kind,
      account,
      people: directMessages(services.outreach, kind.platform, work.agentId, account),
    };
  };
  const outreach = outreachOf<InstagramDmConfig>(services, {
    find: (work) => findOne(own(work)),
    write: (work, message) => generateDm({ ...work, ...services }, recipientOf(services, message)),
  });
  return {
    loadState,
    saveState,
    settings: (agent, options) => settings(services.store, agent, options),
    runCycle: (work) => runCycle(own(work)),
    outreach: {
      ...outreach,
      // The handle is looked up at each call, so a changed setting counts at once. Without a valid
      // handle, or without the agent, null is passed as the account.
      waitingForReview(agentId) {
        const account = instagramHandle(findAgent(services.store, agentId)?.instagramHandle);
        return services.outreach.waitingForUser(agentId, account || null);
      },
    },
    messenger: createMessenger(services, own),
  };
}
