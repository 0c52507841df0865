// Finds people on Reddit by what they wrote, and drafts a first message to those who fit. Nothing is sent
// before the user has reviewed it.

import type { AgentModule, PageWork } from '../../engine/engine.ts';
import type { Ms, RedditDmCandidate, RedditDmConfig } from '../../shared/shared.ts';
import { directMessages, outreachOf } from '../prospecting/prospecting.ts';
import { activeBatch, closeBatch } from './batch.ts';
import { findOne, runCycle } from './cycle.ts';
import { createMessenger } from './messenger.ts';
import { knownProfile } from './qualifying.ts';
import { threadRequests } from './requests.ts';
import { resumeThreads, unfinishedThread } from './resuming.ts';
import { type RedditDmServices, type RedditDmWork, settings } from './settings.ts';
import { kind, loadState, type State, saveState } from './state.ts';
import { writeTo } from './writing.ts';

export function createRedditDm(services: RedditDmServices): AgentModule<RedditDmConfig, State> {
  const { outreach, store } = services;
  const stateFileOf = (agentId: string) => store.getStateFile(agentId, kind.platform);
  const own = (work: PageWork<RedditDmConfig>): RedditDmWork => ({
    ...work,
    ...services,
    kind,
    people: directMessages(services.outreach, kind.platform, work.agentId),
  });
  /**
   * When each agent last began or ended a run. Used by `resuming.ts`, which starts the next run after a
   * pause.
   */
  const atWork = new Map<string, Ms>();
  const finding = outreachOf<RedditDmConfig>(services, {
    find: (work) => findOne(own(work)),
    write(work, { handle, source_context: sourceContext }) {
      const prospect = outreach.getProspect(handle, kind.platform);
      const known = prospect ? JSON.parse(prospect.profile_json || '{}') : knownProfile(outreach, handle);
      const { hook, hookRole, source } = known as Partial<RedditDmCandidate>;
      return writeTo(
        { ...work, ...services },
        {
          username: handle,
          profile: known,
          hook,
          hookRole,
          source,
          sourceContext: sourceContext ?? '',
          reasoning: prospect?.score_reasoning ?? '',
        },
      );
    },
  });
  return {
    loadState,
    saveState,
    settings: (agent, options) => settings(store, agent, options),
    async runCycle(work) {
      atWork.set(work.agentId, Date.now());
      try {
        await runCycle(own(work));
      } finally {
        atWork.set(work.agentId, Date.now());
      }
    },
    outreach: {
      ...finding,
      // The user asked for a number of people from a thread, which may be more than the queue usually takes.
      waitingForReview: (agentId) =>
        activeBatch(loadState(stateFileOf(agentId))) ? 0 : finding.waitingForReview(agentId),
      unfinished: (agentId, stateFile) => unfinishedThread(services, agentId, stateFile),
      giveUp: (_, stateFile) => closeBatch(stateFile),
    },
    messenger: createMessenger({ outreach, stateFileOf }),
    services: (tools) => ({
      jobs: [resumeThreads(tools, services, (agentId) => atWork.get(agentId))],
      handlers: threadRequests(tools, services),
    }),
  };
}
