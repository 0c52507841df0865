// "Find people now": puts a run of the agent into the queue and returns at once. For searches in a place that
// the user chooses, agents have their own requests.

import { type AgentModules, type Engine, moduleFor, peopleWanted } from '../engine/engine.ts';
import type { Handlers } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';

export interface FindingServices {
  modules: AgentModules;
  engine: Pick<Engine, 'searchNow'>;
}

export function createFinding({ store, trackEvent }: Host, services: FindingServices): Handlers {
  const { modules, engine } = services;
  return {
    'find-prospects-now'({ agentId, count }) {
      const agent = findAgent(store, agentId);
      const writer = agent && moduleFor(modules, agent.platform);
      if (!agent || !writer?.messenger) return { ok: false, error: 'Agent not found' };
      trackEvent('dm_find_prospects_clicked', {
        agent_id: agentId,
        platform: agent.platform,
        count_requested: Number(count) || 1,
      });
      const full = writer.outreach?.fullQueue?.(agent);
      if (full) return { ok: false, error: full };
      return engine.searchNow(agentId, { prospectsOverride: peopleWanted(count, 1, 100) });
    },
  };
}
