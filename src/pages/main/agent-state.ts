// Decides what an agent is doing. The sidebar, the agent's card and its banners all ask here, so that they
// agree.

import type { AgentStatus, AutomationSchedule, LiveAgent, TemporaryWindow } from '../../shared/shared.ts';
import { type Run, state } from './state.ts';

export type Condition =
  | 'stopping'
  | 'working'
  | 'waiting'
  | 'held'
  | 'logged-out'
  | 'finds-nothing'
  | 'blocked'
  | 'resting'
  | 'scheduled'
  | 'paused'
  | 'off';

/** Each condition as a text and a `dot`. */
export const CONDITIONS: Record<Condition, { word: string; look: string; needsUser?: true }> = {
  stopping: { word: 'Stopping…', look: 'good live' },
  working: { word: 'Working…', look: 'good live' },
  waiting: { word: 'Waiting', look: 'queued live' },
  held: { word: 'Waiting', look: 'queued live' },
  'logged-out': { word: 'Needs you', look: 'bad', needsUser: true },
  'finds-nothing': { word: 'Needs you', look: 'bad', needsUser: true },
  blocked: { word: 'Needs you', look: 'bad', needsUser: true },
  resting: { word: 'Resting', look: 'waiting' },
  scheduled: { word: 'Scheduled', look: 'good' },
  paused: { word: 'Paused', look: '' },
  off: { word: 'Off', look: '' },
};

/** What is known about an agent in addition to its stored settings. */
export interface LiveStatus {
  run?: Run;
  /** The latest status that a run reported. */
  status?: AgentStatus;
  /** One-time windows with remaining runs. */
  windows?: TemporaryWindow[];
}

type Planned = Pick<LiveAgent, 'schedulerOn' | 'automationSchedule'>;
type Recorded = Planned &
  Pick<
    LiveAgent,
    'pausedAt' | 'loggedIn' | 'rateLimitedUntil' | 'healthPausedAt' | 'healthReason' | 'wayOut'
  >;

export function conditionOf(
  agent: Recorded,
  { run, status, windows = [] }: LiveStatus,
  now = Date.now(),
): Condition {
  if (run === 'stopping') return run;
  // The run has been interrupted and is waiting for the user.
  if (run === 'running') return status === 'needs-login' ? 'logged-out' : 'working';
  if (run) return run === 'held' ? run : 'waiting';
  if ((agent.rateLimitedUntil ?? 0) > now) return 'resting';

  const isOn = keepsSchedule(agent);
  // A paused agent needs no login, unless its last run has asked for one.
  if (status === 'needs-login' || (isOn && agent.loggedIn === false)) return 'logged-out';
  // The stored end of a rest may be in the future although the user has ended the rest.
  if ((agent.healthPausedAt || agent.healthReason) && !agent.schedulerOn) return 'finds-nothing';
  // Pausing the agent ends this.
  if (agent.wayOut) return 'blocked';
  if (isOn || (isOneTimeOnly(agent, windows) && windows.some(({ enabled }) => enabled))) return 'scheduled';
  return agent.pausedAt || recurringRule(agent) || windows.length > 0 ? 'paused' : 'off';
}

/** The current condition of an agent. */
export function condition(agent: LiveAgent): Condition {
  const { runs, agentStatuses, windows } = state;
  const { id } = agent;
  return conditionOf(agent, { run: runs.get(id), status: agentStatuses.get(id), windows: windows.get(id) });
}

export function recurringRule({
  automationSchedule: rule,
}: Pick<LiveAgent, 'automationSchedule'>): AutomationSchedule | null {
  return rule?.type === 'recurring' ? rule : null;
}

/** Whether the agent follows its schedule. A rule can be paused alone, or together with its agent. */
export function keepsSchedule(agent: Planned): boolean {
  return agent.schedulerOn && recurringRule(agent)?.enabled !== false;
}

/** True for an agent that only runs in one-time windows. Its buttons then apply to those. */
export function isOneTimeOnly(agent: Planned, windows: TemporaryWindow[]): boolean {
  return windows.length > 0 && !agent.schedulerOn && !recurringRule(agent);
}
