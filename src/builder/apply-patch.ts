// Changes single settings of an agent.

import { type Agent, type Handler, runMode } from '../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../store/store.ts';

/**
 * Settings from which nothing else is worked out. All others change more than themselves, such as the
 * agent's voice, and are refused as long as nobody does that.
 */
const PLAIN_SETTINGS: ReadonlySet<string> = new Set([
  'approvalMode',
  'healthPausedAt',
  'healthReason',
  'zeroYieldStreak',
] satisfies (keyof Agent)[]);

export function applyAgentPatch(host: Host): Handler<'apply-agent-patch'> {
  return ({ agentId, patch, expectedRevision }) => {
    if (typeof patch !== 'object' || patch === null || Array.isArray(patch)) {
      return { ok: false, error: 'Invalid patch' };
    }
    const before = findAgent(host.store, agentId);
    if (!before) return { ok: false, error: 'Agent not found' };
    const { approvalMode } = before;
    const fields = Object.keys(patch);
    if (expectedRevision || !fields.every((field) => PLAIN_SETTINGS.has(field))) {
      return { ok: false, error: 'Not available yet.' };
    }
    // The mode decides what a run produces, not when it runs: the schedule stays as it is.
    const agent = changeAgent(host.store, agentId, () => patch) as Agent;
    host.trackEvent('agent_ai_edited', {
      agent_id: agentId,
      fields,
      ...(agent.approvalMode !== approvalMode && { mode_changed: runMode(agent) }),
      voice_profile_regenerated: false,
    });
    host.broadcastCalendarUpdate({ agentsChanged: true });
    return { ok: true, agent, warning: null };
  };
}
