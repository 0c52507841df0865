// Requests about agents as a whole: list, copy and delete them, and resume automation that was paused for
// this session.

import { linkedSince } from '../generation/generation.ts';
import { type Agent, COPY_MARK, type Handlers, messageOf, todayKey } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Automation, LiveAgents } from './automation.ts';

/**
 * Whether automation is paused until the user resumes it: after a start with `--pause-automation`, or when a
 * file with protected addresses was lost.
 */
export interface SessionPause {
  paused: boolean;
}

export function agentRequests(
  host: Host,
  automation: Automation,
  liveAgents: LiveAgents,
  session: SessionPause,
  forgetAgent: (agentId: string) => void,
): Handlers {
  const { store } = host;

  return {
    'get-agents': liveAgents.all,
    'get-agent-state'(id) {
      const agent = findAgent(store, id);
      // The id becomes part of a file name.
      if (!agent && !/^[\w.-]+$/.test(id)) return { date: todayKey(), log: [] };
      return liveAgents.stateOf(agent ?? { id, platform: 'twitter' });
    },

    'duplicate-agent'(id) {
      const agents = store.loadAgents();
      const original = agents.find((agent) => agent.id === id);
      if (!original) return { ok: false, error: 'Agent not found' };
      const now = Date.now();
      let stamp = now;
      while (agents.some((agent) => agent.id === `agent-${stamp}`)) stamp++;
      const copy: Agent = {
        ...original,
        id: `agent-${stamp}`,
        personaName: `${original.personaName || 'Agent'}${COPY_MARK}`,
        approvalMode: 'manual',
        schedulerOn: false,
        nextRunAt: null,
        automationSchedule: null,
        rateLimitedUntil: null,
        // The original's failed searches do not count for the copy.
        healthPausedAt: null,
        healthReason: null,
        zeroYieldStreak: 0,
        idleReason: undefined,
        wayOut: undefined,
        lookAt: undefined,
        breakReason: undefined,
        // The copy is not paused, even if the original is. Otherwise texts that the user approves would wait
        // forever.
        pausedAt: null,
        // During a rest after a rate limit, the original runs less often. The copy gets the normal interval.
        postFreqHrs: original.preRateLimitFreqHrs || original.postFreqHrs,
        preRateLimitFreqHrs: undefined,
        preRateLimitFreqMinutes: undefined,
        automationRevision: now,
      };
      Object.assign(copy, linkedSince(undefined, copy));
      store.saveAgents([...agents, copy]);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true, agentId: copy.id, agent: copy };
    },

    'delete-agent'(id) {
      automation.stopAgentScheduler(id);
      store.saveAgents(store.loadAgents().filter((agent) => agent.id !== id));
      forgetAgent(id);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true };
    },

    'get-automation-session-state': () => ({ paused: session.paused, ...automation.queue() }),
    'resume-automation-session'() {
      if (automation.queue().running) return { ok: false, error: 'Wait for the current work to finish' };
      session.paused = false;
      try {
        if (store.getFlag('protectionLost')) store.setFlag('protectionLost', false);
        automation.startSchedulersAfterInit()();
      } catch (error) {
        session.paused = true;
        return { ok: false, error: messageOf(error) };
      }
      // The campaigns say that automation is paused, so the pages must read them again.
      host.emit('outreach-email-updated', {});
      return { ok: true };
    },
  };
}
