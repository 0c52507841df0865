// What the set-up of an agent stores: a draft while the user goes through the steps, and the finished agent.

import { isDeepStrictEqual } from 'node:util';
import {
  awaitsProfile,
  type CompanyWriter,
  clearLearning,
  endedByModel,
  linkedSince,
  profileAfter,
  refreshIcpInBackground,
} from '../generation/generation.ts';
import {
  type Agent,
  type Handlers,
  messageOf,
  type OnboardingConfig,
  type OneShotFlags,
  orRefusal,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { mergeOnboardingAgent, NO_EARLIER_INTERVAL } from './agent-rules.ts';
import { ensureReplyCompanion } from './companions/x-reply.ts';
import { completionEvents } from './completion-events.ts';
import { companyOf, rememberCompany } from './remembered-company.ts';

export interface OnboardingOptions {
  company: Pick<CompanyWriter, 'generateIcpProfile'>;
  startAgentScheduler(agentId: string): unknown;
}

const ONE_SHOT_FLAGS: (keyof OneShotFlags)[] = [
  'resetLearning',
  'trialSkipped',
  'trialNotApplicable',
  'trialExecutionOk',
  'trialReviewCompleted',
];

export function onboardingRequests(
  host: Host,
  { company, startAgentScheduler }: OnboardingOptions,
): Handlers {
  const { store } = host;

  /** The agent as it is stored, and as it will be. `forced` overrides what the page sends. */
  function merge(payload: OnboardingConfig, forced: (stored: Agent | undefined) => Partial<Agent>) {
    const agents = store.loadAgents();
    const id = payload.agentId || `agent-${Date.now()}`;
    const stored = agents.find((agent) => agent.id === id);
    const agent = mergeOnboardingAgent(stored, payload, { id, ...forced(stored) });
    // The page sends only the changed fields. For an agent that was deleted in the meantime, they are not
    // enough to create it again.
    if (!agent.platform) throw new Error('This agent does not exist any more.');
    Object.assign(agent, linkedSince(stored, agent), endedByModel(stored, agent));
    const isAsBefore = isDeepStrictEqual(stored?.icpProfile, agent.icpProfile);
    if (stored?.onboardingComplete && isAsBefore) agent.icpProfile = profileAfter(stored, agent);
    return { agents, stored, agent };
  }

  function remember(agent: Agent, site: unknown): void {
    const defaults = store.loadDefaults();
    if (rememberCompany(defaults, companyOf(agent, site))) store.saveDefaults(defaults);
  }

  /** Deletes trial drafts, since those for one site must not be published on another. */
  function forgetDrafts(agentId: string): void {
    const pending = store.loadPendingBacklog();
    if (pending[agentId]?.length) store.savePendingBacklog({ ...pending, [agentId]: [] });
  }

  /** Runs an optional step. If it fails, the user must not lose the agent that they have just set up. */
  function attempt(agentId: string, failure: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      host.sendLog({ level: 'warn', msg: `${failure}: ${messageOf(error)}`, agentId });
    }
  }

  return {
    'save-onboarding-config': orRefusal((payload) => {
      const { agents, agent, stored } = merge(payload, (stored) => ({
        isDraft: !stored || stored.isDraft === true,
        // The page may mark an agent as unfinished, but saving never does that by itself.
        ...(stored?.onboardingComplete && { onboardingComplete: true }),
      }));
      store.saveAgents(withAgent(agents, agent));
      if (stored && stored.platform !== agent.platform) forgetDrafts(agent.id);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true as const, agentId: agent.id, agent };
    }),

    'complete-onboarding': orRefusal((payload) => {
      const merged = merge(payload, () => ({ onboardingComplete: true, isDraft: false }));
      const { stored } = merged;
      let { agent, agents } = merged;
      const events = completionEvents(stored, agent, payload);
      for (const flag of ONE_SHOT_FLAGS) delete agent[flag];
      // The set-up is over, so the schedule that the user chose applies from now on.
      delete agent.pausedForEditing;
      if (!agent.automationSchedule && agent.postFreqHrs !== stored?.postFreqHrs) {
        Object.assign(agent, NO_EARLIER_INTERVAL);
      }
      agents = withAgent(agents, agent);

      let newCompanion: Agent | undefined;
      if (agent.platform === 'twitter-dm' && agent.engageBeforeMessaging) {
        const linked = ensureReplyCompanion(agents, agent, store.loadDefaults().ai);
        ({ agents, source: agent } = linked);
        if (linked.created) newCompanion = linked.companion;
      }
      store.saveAgents(agents);
      if (newCompanion) startAgentScheduler(newCompanion.id);
      if (awaitsProfile(agent)) refreshIcpInBackground(host, company, agent);

      attempt(agent.id, 'Could not remember company profile', () => remember(agent, payload.scrapedSite));
      // The steps of the set-up have already stored the new voice, so the page sends the one from before.
      const voiceBefore = payload._voiceBefore ?? stored?.generatedPersona ?? '';
      if (payload.resetLearning && (agent.generatedPersona ?? '') !== voiceBefore) {
        attempt(agent.id, 'Failed to reset learning', () => clearLearning(store.getMemoryFile(agent.id)));
      }
      for (const { event, properties } of events) host.trackEvent(event, properties);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true as const, agentId: agent.id, agent };
    }),
  };
}

function withAgent(agents: Agent[], agent: Agent): Agent[] {
  const index = agents.findIndex(({ id }) => id === agent.id);
  return index < 0 ? [...agents, agent] : agents.with(index, agent);
}
