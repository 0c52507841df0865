// What a run may do, how it ended, and when an agent that finds nothing is paused.

import { platformFacts } from './platforms.ts';
import type { Agent, RunMode } from './records/records.ts';

/**
 * Whether an agent's runs publish texts. Read the approval mode only here: review-only agents ignore it. Agents
 * of early versions have none, and publish. Any other value but "auto" means that the user reads first.
 */
export function runMode(agent: Pick<Agent, 'platform' | 'approvalMode'> | null | undefined): RunMode {
  const { platform, approvalMode = 'auto' } = agent ?? {};
  return platformFacts(platform)?.reviewOnly || approvalMode !== 'auto' ? 'review' : 'publish';
}

const DEFAULT_REVIEW_DRAFT_CAP = 10;

/** Number of unreviewed drafts at which runs stop writing more: 1 to 50. */
export function draftsCap(agent: Pick<Agent, 'reviewDraftCap'>): number {
  const stored: unknown = agent.reviewDraftCap ?? '';
  const cap = stored === '' ? NaN : Math.round(Number(stored));
  return Number.isFinite(cap) ? Math.min(Math.max(cap, 1), 50) : DEFAULT_REVIEW_DRAFT_CAP;
}

export type RunResult =
  | 'error'
  | 'rate_limited'
  | 'login_wall'
  | 'posted'
  | 'nothing_scraped'
  | 'nothing_selected'
  | 'no_discovery';

export interface RunFacts {
  runError?: unknown;
  rateLimited?: boolean;
  sawLoginWall?: boolean;
  posts?: number;
  replies?: number;
  yieldState?: { sawYield?: boolean; scraped?: number };
}

/**
 * The result of a run in one word. A login page or a limit explains why nothing was found, so they are
 * checked first.
 */
export function deriveRunOutcome(run: RunFacts): RunResult {
  const { posts = 0, replies = 0, yieldState = {} } = run;
  if (run.runError) return 'error';
  if (run.rateLimited) return 'rate_limited';
  if (run.sawLoginWall) return 'login_wall';
  if (posts + replies > 0) return 'posted';
  if (!yieldState.sawYield) return 'no_discovery';
  return Number(yieldState.scraped ?? 0) === 0 ? 'nothing_scraped' : 'nothing_selected';
}

/** After so many runs in a row that could not read a single post, the schedule is paused. */
const ZERO_YIELD_PAUSE_AFTER = 6;

export interface HealthChange {
  patch: Pick<Agent, 'zeroYieldStreak' | 'healthPausedAt' | 'healthReason'>;
  shouldPause: boolean;
  streak: number;
}

/** Undefined when the run does not show whether the agent can still read posts. */
export function nextHealthState(
  agent: Pick<Agent, 'platform' | 'zeroYieldStreak' | 'healthPausedAt'>,
  outcome: RunResult,
  limit: number = ZERO_YIELD_PAUSE_AFTER,
): HealthChange | undefined {
  if (outcome === 'posted' || outcome === 'nothing_selected') {
    const recovery = agent.healthPausedAt ? { healthPausedAt: null, healthReason: null } : {};
    return { patch: { zeroYieldStreak: 0, ...recovery }, shouldPause: false, streak: 0 };
  }
  if (outcome !== 'nothing_scraped') return undefined;

  const streak = (Number(agent.zeroYieldStreak) || 0) + 1;
  const shouldPause = streak >= limit && !agent.healthPausedAt;
  const pause = shouldPause
    ? { healthPausedAt: Date.now(), healthReason: unreadable(agent.platform, streak) }
    : {};
  return { patch: { zeroYieldStreak: streak, ...pause }, shouldPause, streak };
}

function unreadable(platform: string | undefined, streak: number): string {
  const name = platform ? platform[0].toUpperCase() + platform.slice(1) : 'Platform';
  return `${name} could not read any posts in ${streak} discovery runs. Check the ${name} session or retry.`;
}
