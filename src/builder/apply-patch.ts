// Changes single settings of an agent.

import { type Agent, type Handler, type PlatformKey, runMode } from '../shared/shared.ts';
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

/** These always ask first: the mode on their record is not the user's to change. */
const KEEPS_MODE: ReadonlySet<string> = new Set(['reddit-post', 'instagram-dm'] satisfies PlatformKey[]);

export function applyAgentPatch(host: Host): Handler<'apply-agent-patch'> {
  return ({ agentId, patch, expectedRevision }) => {
    if (typeof patch !== 'object' || patch === null || Array.isArray(patch)) {
      return { ok: false, error: 'Invalid patch' };
    }
    const before = findAgent(host.store, agentId);
    if (!before) return { ok: false, error: 'Agent not found' };
    const { approvalMode, platform } = before;
    const changes = { ...patch };
    if (KEEPS_MODE.has(platform)) delete changes.approvalMode;
    const fields = Object.keys(changes);
    if (expectedRevision || !fields.every((field) => PLAIN_SETTINGS.has(field))) {
      return { ok: false, error: 'Not available yet.' };
    }
    // The mode decides what a run produces, not when it runs: the schedule stays as it is.
    const agent = changeAgent(host.store, agentId, () => changes) as Agent;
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
