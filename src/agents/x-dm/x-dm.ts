// Finds people on X who fit the user's ideal customer, and drafts a first message to each. Nothing is sent
// before the user has reviewed it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import type { XDmConfig } from '../../shared/shared.ts';
import type { x } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { directMessages, outreachOf } from '../prospecting/prospecting.ts';
import { findOne, runCycle } from './cycle.ts';
import { hourlyLook } from './hourly.ts';
import { createMessenger } from './messenger.ts';
import { oneProspectRequest } from './one-prospect.ts';
import type { ReplyModule } from './relationship-reply.ts';
import { createRelationships, type Relationships } from './relationships.ts';
import { settings, type XDmServices, type XDmWork } from './settings.ts';
import { kind, loadState, type State, saveState } from './state.ts';
import { writeTo } from './writing.ts';

export { createReplyGate, type ReplyGate } from './reply-gate.ts';

/**
 * Builds the module around one shared variable, `relationships`, which `services` fills. The other
 * members look it up when they are called and must cope with its absence: before `services` has
 * run, nothing counts as due.
 */
export function createXDm(services: XDmServices & { replies: ReplyModule }): AgentModule<XDmConfig, State> {
  const { outreach, store } = services;
  /** Undefined until the application has created its services. */
  let relationships: Relationships | undefined;
  // Adds to the work of one run what the functions of this agent need. `people` depends on
  // `work.agentId`, so this is built per call and not once for the module.
  const own = (work: PageWork<XDmConfig>): XDmWork => ({
    ...work,
    ...services,
    kind,
    people: directMessages(services.outreach, kind.platform, work.agentId),
  });
  const finding = outreachOf<XDmConfig>(services, {
    find: (work) => findOne(own(work)),
    write(work, { handle }) {
      // Only the handle arrives here; the profile and the reasoning come from the stored prospect.
      // Without one, the profile is empty and the reasoning ''. The `||` also replaces an empty
      // `profile_json`, on which `JSON.parse` would throw.
      const prospect = outreach.getProspect(handle, kind.platform);
      const profile: Partial<x.XProfile> & { sourceTweet?: string } = JSON.parse(
        prospect?.profile_json || '{}',
      );
      // The post that led to the person is stored inside the profile's JSON, under `sourceTweet`.
      const { sourceTweet: post } = profile;
      return writeTo(
        { ...work, ...services },
        { handle, profile, post, reasoning: prospect?.score_reasoning ?? '' },
      );
    },
  });
  return {
    loadState,
    saveState,
    settings: (agent, options) => settings(store, agent, options),
    runCycle: (work) => runCycle(own(work), { others: relationships }),
    outreach: {
      ...finding,
      // Even if the queue is full, the agent runs for the people with whom it is getting in contact.
      waitingForReview: (agentId) =>
        relationships?.isDue(findAgent(store, agentId)?.twitterHandle ?? '')
          ? 0
          : finding.waitingForReview(agentId),
    },
    messenger: createMessenger({
      outreach,
      // These must stay arrow functions: the messenger is created while `relationships` is still
      // undefined, and passing the value itself would keep it so.
      needs: (relationship) => relationships?.needs(relationship),
      stop: (account, handle) => relationships?.stop(account, handle),
    }),
    // The assignment comes first, since the hourly job and the request handler receive the very
    // object that `runCycle`, `messenger` and the review queue use.
    services(tools) {
      relationships = createRelationships(tools, services);
      return {
        jobs: [hourlyLook(tools, relationships)],
        handlers: oneProspectRequest(tools, { ...services, relationships, complete: own }),
      };
    },
  };
}
