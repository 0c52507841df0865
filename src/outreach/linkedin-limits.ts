// The limits for a LinkedIn account, for all its agents together and for each one. They are the application's
// own, far below the point at which the site becomes suspicious. New agents start lower.

import {
  type Agent,
  DAY,
  HOUR,
  type Iso,
  LINKEDIN_LIMITS,
  type LinkedInCaps,
  type Ms,
} from '../shared/shared.ts';

export const PAGE_WINDOW_MS = 3 * HOUR;
export const DAY_WINDOW_MS = DAY;
export const WEEK_WINDOW_MS = 7 * DAY;

/** With Premium, an agent may read more, but not send more. */
export const PREMIUM_DEFAULTS: typeof LINKEDIN_LIMITS = { ...LINKEDIN_LIMITS, pagesPerDay: 75 };

/** The last day of each stage of the warm-up. */
const STAGE_ENDS = [7];
const RAMP_DAYS = 7;

/** An agent's record, or its settings in a run. */
export interface LinkedInAgent
  extends Partial<Pick<Agent, 'id' | 'linkedinPremium' | 'connectionRequestDailyCap' | 'dailyOutreachGoal'>> {
  agentId?: string;
}

export function limitsFor(agent: LinkedInAgent = {}): typeof LINKEDIN_LIMITS {
  return agent.linkedinPremium === true ? PREMIUM_DEFAULTS : LINKEDIN_LIMITS;
}

/** The day of the warm-up. Day 1 is the calendar day of the first message or invitation. */
export function warmupDay(firstOutreachAt: Iso | null | undefined, now: Ms = Date.now()): number {
  const began = Date.parse(firstOutreachAt ?? '');
  if (Number.isNaN(began)) return 1;
  const midnight = (time: Ms) => new Date(time).setHours(0, 0, 0, 0);
  // Rounded, since a day on which the clocks change has 23 or 25 hours.
  return Math.max(1, Math.round((midnight(now) - midnight(began)) / DAY) + 1);
}

/** What the agent may send today, and when its limits will increase. */
export function capsOn(day: number, agent: LinkedInAgent = {}): LinkedInCaps {
  const limits = limitsFor(agent);
  const chosen = (own: unknown, max: number) => Math.min(Number(own) || max, max);
  const userInvitations = chosen(agent.connectionRequestDailyCap, limits.invitationsPerDay);
  const userTotal = chosen(agent.dailyOutreachGoal, limits.totalOutreachPerDay);
  const own = {
    invitations: userInvitations,
    invitationWeek: Math.min(userInvitations * 5, limits.invitationsPerWeek),
    total: userTotal,
    totalWeek: Math.min(userTotal * 5, limits.totalOutreachPerWeek),
  };
  const stageOf = (day: number) => STAGE_ENDS.findIndex((end) => day <= end);
  const capsIn = (stage: number): typeof own =>
    stage < 0
      ? own
      : {
          invitations: Math.min(limits.rampInvitations[stage], own.invitations),
          invitationWeek: Math.min(limits.rampInvitationsWeekly[stage], own.invitationWeek),
          total: Math.min(limits.rampTotal[stage], own.total),
          totalWeek: Math.min(limits.rampTotalWeekly[stage], own.totalWeek),
        };

  const stage = stageOf(day);
  const ramping = stage >= 0;
  const caps = capsIn(stage);
  const nextStepDay = ramping ? STAGE_ENDS[stage] + 1 : null;
  const next = nextStepDay === null ? undefined : capsIn(stageOf(nextStepDay));
  return {
    day,
    ...caps,
    premium: limits === PREMIUM_DEFAULTS,
    inviteCeiling: limits.invitationsPerDay,
    inviteWeeklyCeiling: limits.invitationsPerWeek,
    totalCeiling: limits.totalOutreachPerDay,
    totalWeeklyCeiling: limits.totalOutreachPerWeek,
    ramping,
    rampDays: RAMP_DAYS,
    nextStepDay,
    binding: bindingOf(),
    nextInvitations: next?.invitations ?? null,
    nextTotal: next?.total ?? null,
    userInvitations,
    userTotal,
  };

  function bindingOf(): LinkedInCaps['binding'] {
    if (ramping && caps.invitations < userInvitations) return 'warmup-invitations';
    if (ramping && caps.total < userTotal) return 'warmup-total';
    return caps.invitations < caps.total ? 'invitations' : 'total';
  }
}

/** Why an agent has sent enough for today, as a message for the user. */
export function warmupNote(caps: LinkedInCaps, kind: 'invitations' | 'total'): string {
  const { day, ramping, rampDays, nextStepDay } = caps;
  const [noun, cap, own, next] =
    kind === 'invitations'
      ? (['invitation', caps.invitations, caps.userInvitations, caps.nextInvitations] as const)
      : (['outreach', caps.total, caps.userTotal, caps.nextTotal] as const);
  if (!ramping || cap >= own) {
    return `This agent's daily ${noun} limit reached (${cap}) — that is your own setting.`;
  }
  const rises = next !== null && next > cap && nextStepDay !== null;
  const rise = rises
    ? ` It rises to ${next}${next >= own ? ' (your own setting)' : ''} on day ${nextStepDay}.`
    : '';
  const settles = next !== null && next < own;
  const settle = settles ? ` It reaches your setting of ${own} on day ${rampDays + 1}.` : '';
  return `This agent's daily ${noun} limit is ${cap} while it warms up (safety day ${day} of ${rampDays}).${rise}${settle}`;
}
