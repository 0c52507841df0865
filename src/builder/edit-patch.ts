// The changes to an agent that the model proposes. Only those that can be stored are offered to the user. The
// others are named, since the model believes that they are made.

import {
  type Agent,
  type AgentPatch,
  type AutomationOperation,
  isNotGiven,
  isRecord,
  nameInWords,
  platformFacts,
  readProposed,
  readsSetting,
} from '../shared/shared.ts';
import { mayPatch, normalizeAgentChatPatch } from './agent-rules.ts';
import { snapshotOf } from './edit-prompt.ts';

interface ReadPatch {
  /** Empty when none of the changes can be stored. */
  patch: AgentPatch | null;
  /** What was left out, as a sentence for the user. */
  leftOut?: string;
}

export function readPatch(agent: Agent, proposed: unknown): ReadPatch {
  if (!proposed || typeof proposed !== 'object' || Array.isArray(proposed)) return { patch: null };
  const reasons = new Map<string, string>();
  const open = Object.entries(proposed).filter(([name]) => {
    if (name === 'postFreqHrs' && cadenceAsSchedule(agent, proposed)) return false;
    const objection = objectionTo(agent, name);
    if (objection) reasons.set(name, objection);
    return !objection;
  });
  const { values, refused } = readProposed(agent.platform, Object.fromEntries(open), { agent });
  for (const [name, { reason }] of Object.entries(refused)) reasons.set(name, reason);
  for (const name of Object.keys(values).filter((name) => !readsSetting(agent, name))) {
    reasons.set(name, NOT_USED);
    delete values[name];
  }
  const patch = normalizeAgentChatPatch(agent, values) ?? {};
  for (const [name, value] of Object.entries(values)) {
    if (name in patch) continue;
    if (!isNotGiven(agent.platform, name, value)) reasons.set(name, FIXED);
    else if (agent[name]) reasons.set(name, 'cannot be empty');
  }
  const why = [...reasons].map(([name, reason]) => `${nameInWords(name)} (${reason})`);
  return {
    patch,
    ...(why.length > 0 && { leftOut: `Not changed: ${why.join(', ')}.` }),
  };
}

/** For an agent with a schedule, a new cadence must be a change of the schedule. */
export function cadenceAsSchedule(agent: Agent, proposed: unknown): AutomationOperation | undefined {
  const { id: agentId, platform, automationSchedule: rule } = agent;
  const hours = isRecord(proposed) ? Number.parseFloat(String(proposed.postFreqHrs)) : NaN;
  if (platform === 'reddit-post' || rule?.type !== 'recurring' || !(hours > 0)) return undefined;
  const { id: scheduleId, revision: expectedRevision, enabled, daysOfWeek, startTime, endTime } = rule;
  const schedule = { frequencyMinutes: Math.round(hours * 60), enabled, daysOfWeek, startTime, endTime };
  return { type: 'update_recurring', agentId, scheduleId, expectedRevision, schedule };
}

const FIXED = 'is fixed for this kind of agent';
const NOT_USED = 'is not used by this agent';

function objectionTo(agent: Agent, name: string): string | undefined {
  if (!mayPatch(agent, name)) return 'cannot be changed in this chat';
  if (name === 'approvalMode' && platformFacts(agent.platform)?.reviewOnly) return FIXED;
  // The stored list is kept: the model writes a new one without knowing the old entries.
  const stored = agent[name];
  const isUnseen = Array.isArray(stored) && stored.length > 0 && !(name in snapshotOf(agent));
  return isUnseen ? 'is changed under "Edit manually"' : undefined;
}
