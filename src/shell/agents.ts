// Agents as a whole: listing them as they are now, copying and deleting them, and automation that was
// paused for this session.

import { type Agent, type Handlers, messageOf, quietly, todayKey } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Automation, LiveAgents } from './automation.ts';

/** Whether automation waits for the user: after `--pause-automation`, or when a protection list was lost. */
export interface SessionPause {
  paused: boolean;
}

export function agentRequests(
  host: Host,
  automation: Automation,
  liveAgents: LiveAgents,
  session: SessionPause,
  /** Services that keep something for each agent: they are told when one is deleted. */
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
        // The copy has not searched in vain itself.
        healthPausedAt: null,
        healthReason: null,
        zeroYieldStreak: 0,
        idleReason: undefined,
        // Nobody has paused the copy. If it were paused, texts that the user approves would wait for good.
        pausedAt: null,
        // While the original rests, it is slowed down: the copy gets its usual pace.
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
      // Campaigns showed that they wait for automation to resume: have them read again.
      host.emit('outreach-email-updated', {});
      return { ok: true };
    },
  };
}
