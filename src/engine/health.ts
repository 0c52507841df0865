// If an agent could not read a single post in several runs, its schedule is stopped, and the user gets a
// reason that helps them. Otherwise it would only look busy.

import { type Agent, nextHealthState, type RunResult } from '../shared/shared.ts';
import { changeAgent, type Host } from '../store/store.ts';
import type { Automations } from './automations/automations.ts';

/** `agent` is the agent as it was when the run began. */
export function applyRunHealth(
  host: Host,
  automations: Pick<Automations, 'stop'>,
  agent: Agent,
  outcome: RunResult,
): void {
  const health = nextHealthState(agent, outcome);
  if (!health) return;
  const { patch, shouldPause, streak } = health;
  const stored = changeAgent(host.store, agent.id, () => patch);
  if (!stored || !shouldPause) return;

  const reason = patch.healthReason ?? '';
  automations.stop(agent.id);
  host.sendLog({ level: 'error', msg: reason, agentId: agent.id });
  host.emit('agent-health-paused', { agentId: agent.id, platform: agent.platform, reason, streak });
  host.trackEvent('agent_health_paused', {
    agent_id: agent.id,
    platform: agent.platform,
    zero_yield_streak: streak,
  });
}
