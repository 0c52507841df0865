// Decides what an agent may still do on LinkedIn, based on what the account has already done. Pure functions.

import type { Iso, LinkedInCaps, LinkedInSafetyStatus } from '../shared/shared.ts';
import {
  capsOn,
  type LinkedInAgent,
  limitsFor,
  PAGE_WINDOW_MS,
  warmupDay,
  warmupNote,
} from './linkedin-limits.ts';
import {
  type LinkedInCounters,
  type LinkedInSafetyState,
  NOBODY,
  type SendEvent,
} from './linkedin-safety-file.ts';

/** An invitation, or a message to an existing connection. */
export type LinkedInAction = SendEvent['actionType'];

export interface SendCheck {
  ok: boolean;
  caps: LinkedInCaps;
  /** The reason for a refusal, as a message for the user. */
  reason?: string;
  /** What must not be sent: only invitations, or anything (`total`). Default: anything. */
  gate?: 'total' | 'invitations';
}

/** What the current batch has sent. A single number is used for both values. */
export type BatchCounts = number | { total?: number; invitations?: number };

interface Counts {
  sends: number;
  invitations: number;
}

export const agentKey = ({ agentId, id }: LinkedInAgent = {}) => String(agentId || id || NOBODY);

export function accountFirstOutreachAt({ firstOutreachAt }: LinkedInSafetyState): Iso | null {
  return Number.isNaN(Date.parse(firstOutreachAt ?? '')) ? null : (firstOutreachAt ?? null);
}

/**
 * The agent's counters. An agent that has not sent anything yet starts at the stage of the warm-up that its
 * account has reached.
 */
export function countersFor(state: LinkedInSafetyState, agent: LinkedInAgent = {}): LinkedInCounters {
  const key = agentKey(agent);
  const own = Object.hasOwn(state.agents, key) ? state.agents[key] : undefined;
  if (own) return { ...own };
  const firstOutreachAt = accountFirstOutreachAt(state);
  const { sendsToday, invitationsToday } = key === NOBODY ? state : { sendsToday: 0, invitationsToday: 0 };
  return { firstOutreachAt, sendsToday, invitationsToday };
}

export function warmupCaps(state: LinkedInSafetyState, agent: LinkedInAgent = {}): LinkedInCaps {
  return capsOn(warmupDay(countersFor(state, agent).firstOutreachAt), agent);
}

/**
 * Counts the last 7 days. Today's counters are fully included, even if their individual times are missing.
 */
export function weeklyCounts(
  state: LinkedInSafetyState,
  agent: LinkedInAgent = {},
): { account: Counts; agent: Counts } {
  const key = agentKey(agent);
  const count = (events: SendEvent[], today: LinkedInCounters | LinkedInSafetyState): Counts => ({
    sends: Math.max(events.length, today.sendsToday),
    invitations: Math.max(
      events.filter(({ actionType }) => actionType === 'connection_request').length,
      today.invitationsToday,
    ),
  });
  const own = state.sendEvents.filter(({ agentId }) => agentId === key);
  return { account: count(state.sendEvents, state), agent: count(own, countersFor(state, agent)) };
}

/**
 * Whether one more may be sent. The account's limits are checked first, since its risk does not depend on the
 * number of agents.
 */
export function sendCheck(
  state: LinkedInSafetyState,
  { action, agent, batch }: { action: LinkedInAction; agent: LinkedInAgent; batch: BatchCounts },
): SendCheck {
  const isInvitation = action === 'connection_request';
  const limits = limitsFor(agent);
  const caps = warmupCaps(state, agent);
  const own = countersFor(state, agent);
  const week = weeklyCounts(state, agent);
  const { pausedReason, pausedClass } = state;
  const isHalfPaused = pausedClass === 'volume';
  const sent = typeof batch === 'number' ? { total: batch, invitations: batch } : batch;
  const [inBatch, batchCap] = isInvitation
    ? [sent.invitations, limits.connectionRequestsPerSession]
    : [sent.total, limits.messagesPerSession];

  type Gate = [isClosed: boolean, reason: () => string, gate?: SendCheck['gate']];
  const ceiling = (text: string) => () => `Tarvo safety ceiling: ${text} across your agents`;
  const forAll: Gate[] = [
    [
      pausedReason !== null && (isInvitation || !isHalfPaused),
      () => pausedReason ?? '',
      isHalfPaused ? 'invitations' : undefined,
    ],
    [(Number(inBatch) || 0) >= batchCap, () => `Tarvo batch limit reached (${batchCap} per batch)`],
    [
      state.sendsToday >= limits.totalOutreachPerDay,
      ceiling(`${limits.totalOutreachPerDay} LinkedIn first touches a day`),
    ],
    [
      week.account.sends >= limits.totalOutreachPerWeek,
      ceiling(`${limits.totalOutreachPerWeek} LinkedIn first touches per rolling 7 days`),
    ],
    [own.sendsToday >= caps.total, () => warmupNote(caps, 'total'), 'total'],
    [
      week.agent.sends >= caps.totalWeek,
      () => `This agent's rolling outreach limit reached (${caps.totalWeek}/7 days)`,
    ],
  ];
  const forInvitations: Gate[] = [
    [
      state.invitationsToday >= limits.invitationsPerDay,
      ceiling(`${limits.invitationsPerDay} LinkedIn invitations a day`),
      'invitations',
    ],
    [
      week.account.invitations >= limits.invitationsPerWeek,
      ceiling(`${limits.invitationsPerWeek} LinkedIn invitations per rolling 7 days`),
      'invitations',
    ],
    [own.invitationsToday >= caps.invitations, () => warmupNote(caps, 'invitations'), 'invitations'],
    [
      week.agent.invitations >= caps.invitationWeek,
      () => `This agent's rolling invitation limit reached (${caps.invitationWeek}/7 days)`,
      'invitations',
    ],
  ];
  const closed = [...forAll, ...(isInvitation ? forInvitations : [])].find(([isClosed]) => isClosed);
  if (!closed) return { ok: true, caps };
  const [, reason, gate] = closed;
  return { ok: false, caps, reason: reason(), ...(gate && { gate }) };
}

/** How many first messages and invitations may still be sent today, by the lowest limit. */
function sendsLeft(state: LinkedInSafetyState, agent: LinkedInAgent): number {
  const limits = limitsFor(agent);
  const caps = warmupCaps(state, agent);
  const week = weeklyCounts(state, agent);
  const left = [
    limits.totalOutreachPerDay - state.sendsToday,
    limits.totalOutreachPerWeek - week.account.sends,
    caps.total - countersFor(state, agent).sendsToday,
    caps.totalWeek - week.agent.sends,
  ];
  return Math.min(...left);
}

/** The numbers for the agent's card and the message queue. */
export function statusOf(state: LinkedInSafetyState, agent: LinkedInAgent = {}): LinkedInSafetyStatus {
  const { agents: _, longerPause: __, ...shown } = state;
  const limits = limitsFor(agent);
  const week = weeklyCounts(state, agent);
  const { ok, reason = null } = sendCheck(state, { action: 'direct_message', agent, batch: 0 });
  const since = Date.now() - PAGE_WINDOW_MS;
  return {
    ...shown,
    ...countersFor(state, agent),
    accountSendsToday: state.sendsToday,
    accountInvitationsToday: state.invitationsToday,
    caps: warmupCaps(state, agent),
    sendsLeft: ok ? sendsLeft(state, agent) : 0,
    heldBack: reason,
    sendsThisWeek: week.agent.sends,
    invitationsThisWeek: week.agent.invitations,
    accountSendsThisWeek: week.account.sends,
    accountInvitationsThisWeek: week.account.invitations,
    pagesInWindow: state.pageVisits.filter((at) => Date.parse(at) > since).length,
    pagesToday: state.pageVisits.length,
    pageCap: limits.pagesPerWindow,
    pageDailyCap: limits.pagesPerDay,
    sessionCap: limits.sendsPerSession,
    invitationSessionCap: limits.connectionRequestsPerSession,
    messageSessionCap: limits.messagesPerSession,
  };
}
