// Changes an agent's settings, and updates what is derived from them: its voice, its ideal customer, what it
// learned, and its next run.

import { recurringRule, withFrequency } from '../engine/engine.ts';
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
  type AgentPatch,
  type Handler,
  isRecord,
  messageOf,
  runMode,
  type VoiceProfile,
} from '../shared/shared.ts';
import { changeAgent, configRevision, findAgent, type Host } from '../store/store.ts';
import {
  isDecidedElsewhere,
  isOtherServer,
  mayPatch,
  NO_EARLIER_INTERVAL,
  normalizeAgentChatPatch,
} from './agent-rules.ts';

/**
 * Pick narrows the writer to two methods: newVoice awaits the first, and the same object is handed
 * on to refreshIcpInBackground. A caller can therefore pass any object with these two methods.
 */
export interface PatchServices {
  company: Pick<CompanyWriter, 'generateVoiceProfile' | 'generateIcpProfile'>;
  startAgentScheduler(agentId: string): unknown;
}

/**
 * Compared with the frequency in minutes. 24 hours give 1440 and pass; 48 hours give 2880 and are
 * refused if the agent has a recurring schedule.
 */
const MAX_MINUTES = 24 * 60;
const RARE_RUNS =
  'This agent has a schedule, which has a run at least every 24 hours. For rarer runs, change the days of its schedule.';

/**
 * The work falls into two halves around one slow step, the voice generation. The first half checks
 * the patch against the agent as first read and collects the changes. The second reads the agent
 * again, repeats the revision check, and only then stores everything in a single change. A refusal
 * in either half stores nothing.
 */
export function applyAgentPatch(host: Host, services: PatchServices): Handler<'apply-agent-patch'> {
  const { store } = host;
  const { company, startAgentScheduler } = services;

  return async ({ agentId, patch: proposed, expectedRevision }, { via }) => {
    if (!isRecord(proposed)) return { ok: false, error: 'Invalid patch' };
    const before = findAgent(store, agentId);
    if (!before) return { ok: false, error: 'Agent not found' };
    const patch = normalizeAgentChatPatch(before, proposed) ?? {};
    // Called once before and once after the voice is generated. A request without an expected
    // revision is never stale, so such a caller overwrites whatever is there.
    const stale = (agent: Agent) => {
      const currentRevision = configRevision(agent);
      if (!expectedRevision || String(expectedRevision) === currentRevision) return undefined;
      const error = 'Agent configuration changed since it was inspected. Inspect it again before editing.';
      return { ok: false as const, code: 'stale_revision' as const, currentRevision, error };
    };
    const refusal = stale(before);
    if (refusal) return refusal;

    const changes: AgentPatch = Object.fromEntries(
      Object.entries(patch).filter(([name]) => mayPatch(before, name)),
    );
    // Compares as text, so null, undefined and an empty string are equal, and so are 5 and "5".
    // Clearing an empty bio thus starts no generation.
    const differs = (...names: (keyof Agent)[]) =>
      names.some((name) => name in changes && textOf(changes[name]) !== textOf(before[name]));
    // A program has set the address of a new server, which must not get the key. In other cases the key
    // stays: an agent without a key accepts any address, which would then get the next key that the user
    // enters.
    if (via === 'mcp-api' && isOtherServer(changes.customBaseUrl, before.customBaseUrl)) changes.apiKey = '';
    const icpProfile = profileAfter(before, { ...before, ...changes });
    // Set only on a difference, because the mere presence of this key later decides whether the
    // profile is refreshed.
    if (icpProfile !== before.icpProfile) changes.icpProfile = icpProfile;
    // The `in` test is needed: without the setting, Number(undefined) is NaN, which differs from
    // every number and would look like a new frequency.
    const hasNewCadence =
      'postFreqHrs' in changes && Number(changes.postFreqHrs) !== Number(before.postFreqHrs);
    const minutes = 60 * Number(changes.postFreqHrs);
    if (hasNewCadence && recurringRule(before) && minutes > MAX_MINUTES) {
      return { ok: false, error: RARE_RUNS };
    }
    if (hasNewCadence) Object.assign(changes, { nextRunAt: null }, NO_EARLIER_INTERVAL);

    const voice = differs('personaBio', 'productDesc') ? await newVoice({ ...before, ...changes }) : {};
    // Other requests may have edited or deleted the agent during the wait, so the first copy must
    // not be written back.
    const latest = findAgent(store, agentId);
    if (!latest) return { ok: false, error: 'Agent not found' };
    const lateRefusal = stale(latest);
    if (lateRefusal) return lateRefusal;
    const rule = recurringRule(latest);
    if (hasNewCadence && rule) changes.automationSchedule = withFrequency(rule, minutes);
    const changed = { ...latest, ...changes } as Agent;
    Object.assign(changes, linkedSince(latest, changed), endedByModel(latest, changed));
    // The patch is spread last, so topics that it names win over generated ones.
    const agent = changeAgent(store, agentId, () => ({ ...voice.changes, ...changes })) as Agent;

    if ('icpProfile' in changes && awaitsProfile(agent)) refreshIcpInBackground(host, company, agent);
    if (textOf(agent.generatedPersona) !== textOf(before.generatedPersona)) forget(agentId);
    // Plans the next run again. A running one continues.
    if (hasNewCadence && agent.schedulerOn) startAgentScheduler(agentId);
    host.trackEvent('agent_ai_edited', {
      agent_id: agentId,
      fields: Object.keys(patch).filter((name) => !isDecidedElsewhere(name)),
      ...('approvalMode' in patch &&
        patch.approvalMode !== before.approvalMode && { mode_changed: runMode(agent) }),
      voice_profile_regenerated: Boolean(voice.changes),
    });
    host.broadcastCalendarUpdate({ agentsChanged: true });
    return { ok: true, agent, warning: voice.warning ?? null };
  };

  // Never rejects: a failed generation becomes a warning, and the user's edit is still saved.
  async function newVoice(agent: Agent): Promise<{ changes?: AgentPatch; warning?: string }> {
    const { personaName: name = '', personaBio: bio = '', productDesc: product = '', platform } = agent;
    try {
      const voice = await company.generateVoiceProfile({ name, bio, product, platform });
      return { changes: voiceChanges(voice) };
    } catch (error) {
      const reason = messageOf(error);
      return {
        warning: `Saved your changes, but the voice profile could not be regenerated (${reason}). It still reflects the old bio — regenerate from the agent editor when you want to refresh it.`,
      };
    }
  }

  /** Deletes old examples, which would override the new voice. */
  function forget(agentId: string): void {
    try {
      clearLearning(store.getMemoryFile(agentId));
    } catch (error) {
      host.sendLog({ level: 'warn', msg: `Failed to reset learning: ${messageOf(error)}`, agentId });
    }
  }
}

const textOf = (value: unknown) => String(value ?? '');

/**
 * Empty lists are left out, so the agent keeps its present topics or keywords; the persona is
 * always replaced.
 */
function voiceChanges({ persona, topics, keywords }: VoiceProfile): AgentPatch {
  return {
    generatedPersona: persona,
    ...(topics.length > 0 && { topics }),
    ...(keywords.length > 0 && { keywords }),
  };
}
