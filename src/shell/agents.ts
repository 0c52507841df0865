// Agents as a whole: listing them as they are now, copying and deleting them, and automation that was
// paused for this session.

import { type Agent, type Handlers, messageOf, quietly, todayKey } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Automation, LiveAgents } from './automation.ts';

/** Automation that waits until the user resumes it: `--pause-automation` asks for that, and a lost protection list. */
export interface SessionPause {
  paused: boolean;
}

export function agentRequests(
  host: Host,
  automation: Automation,
  liveAgents: LiveAgents,
  session: SessionPause,
  /** Whoever keeps something of agents is told when one is gone. */
  keepers: { forgetAgent(agentId: string): void }[],
): Handlers {
  const { store } = host;

  return {
    'get-agents': liveAgents.all,
    'get-agent-state'(id) {
      const agent = findAgent(store, id);
      // The id becomes part of a file's name.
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
        personaName: `${original.personaName || 'Agent'} (copy)`,
        approvalMode: 'manual',
        schedulerOn: false,
        nextRunAt: null,
        automationSchedule: null,
        rateLimitedUntil: null,
        // It has not searched in vain itself.
        healthPausedAt: null,
        healthReason: null,
        zeroYieldStreak: 0,
        idleReason: undefined,
        // Nor has anybody paused it: what the user approves of it would wait for good.
        pausedAt: null,
        // During a rest the original is slowed down, and what it returns to belongs to that rest.
        postFreqHrs: original.preRateLimitFreqHrs || original.postFreqHrs,
        preRateLimitFreqHrs: undefined,
        preRateLimitFreqMinutes: undefined,
        automationRevision: now,
      };
      store.saveAgents([...agents, copy]);
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true, agentId: copy.id, agent: copy };
    },

    'delete-agent'(id) {
      automation.stopAgentScheduler(id);
      store.saveAgents(store.loadAgents().filter((agent) => agent.id !== id));
      for (const keeper of keepers) quietly('what a deleted agent left', () => keeper.forgetAgent(id));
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
      // Campaigns said that they wait for this.
      host.emit('outreach-email-updated', {});
      return { ok: true };
    },
  };
}
