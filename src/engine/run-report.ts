// Collects what a run reports while it works, and describes its result in words.

import {
  type Agent,
  type AgentEvent,
  deriveRunOutcome,
  type EmitAgentEvent,
  type EventName,
  type EventPayload,
  friendlyRunError,
  messageOf,
  type RunOutcome,
  type RunResult,
  several,
  type WayOut,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

export interface RunReport {
  posts: number;
  replies: number;
  drafts: number;
  /** Null until the run has searched for posts. */
  found: { scraped: number; filtered: number } | null;
  loggedOut: boolean;
  rateLimited: boolean;
  /** The daily allowance of the hosted model is used up. */
  modelUsedUp: boolean;
  failure?: { error: unknown; message: string };
  /** How many questions the agent's language model has answered. */
  answers: number;
  /** Why the last question got no answer; undefined if it got one. */
  modelFailure?: unknown;
  /** Why the agent did not search at all, or wrote nothing for what it found. */
  blockReason?: string;
  /** Where the user ends that, if nobody else can. */
  wayOut?: WayOut;
  /** The run only kept a pause. This says nothing about the agent, so its card stays as it is. */
  isSkipped?: true;
}

export const emptyReport = (): RunReport => ({
  posts: 0,
  replies: 0,
  drafts: 0,
  found: null,
  loggedOut: false,
  rateLimited: false,
  modelUsedUp: false,
  answers: 0,
});

/** Counts a question to the agent's language model; `failure` is the error if it was not answered. */
export function recordModelCall(report: RunReport, failure?: unknown): void {
  if (failure === undefined) report.answers++;
  report.modelFailure = failure;
}

export interface Reporting {
  agentId: string;
  runId: string;
  report: RunReport;
  /**
   * Called for every report, except complaints about a slow browser, as a sign that the run is not hanging.
   */
  onProgress(): void;
  /** Called when the site shows that the user is logged out, or has logged in again. */
  onLogin(isLoggedIn: boolean): void;
}

/** Counts what the run reports, and passes it on to the log and the window. */
export function createEmit(
  host: Host,
  { agentId, runId, report, onProgress, onLogin }: Reporting,
): EmitAgentEvent {
  const send = (event: EventName, data: object) =>
    host.emit(event, { ...data, agentId } as EventPayload<EventName>);

  function receive({ event, data }: AgentEvent): void {
    if (event === 'yield') {
      // The agent is searching now, so reasons to wait that were reported before no longer apply.
      if (!report.found && !report.wayOut) report.blockReason = undefined;
      report.found = {
        scraped: (report.found?.scraped ?? 0) + (Number(data.scraped) || 0),
        filtered: (report.found?.filtered ?? 0) + (Number(data.filtered) || 0),
      };
    } else if (event === 'held-back') {
      // What the user has to end matters more than what it leads to.
      if (report.wayOut && !data.wayOut) return;
      report.blockReason = data.reason;
      report.wayOut = data.wayOut;
    } else if (event === 'log') {
      host.sendLog({ ...data, agentId, runId });
    } else if (event === 'status') {
      const { status } = typeof data === 'string' ? { status: data } : data;
      if (status === 'needs-login') {
        report.loggedOut = true;
        onLogin(false);
      } else if (status === 'running' && report.loggedOut) {
        report.loggedOut = false;
        onLogin(true);
      }
      send('status', { status });
    } else if (event === 'action') {
      if (data.type === 'post' || data.type === 'github-post') report.posts++;
      if (data.type === 'reply' || data.type === 'comment') report.replies++;
      // Counted here, since the agent's number of drafts for today only includes first e-mails.
      if (data.type === 'email-followup-draft') report.drafts++;
      send('action', data);
      // Updates an open calendar.
      host.broadcastCalendarUpdate({ agentId });
    } else {
      send(event, data);
    }
  }

  return (event, data) => {
    if (!(data as { stall?: true }).stall) onProgress();
    receive({ event, data } as AgentEvent);
  };
}

/** The result for `health.ts`, which ignores drafts. */
export function resultOf(report: RunReport): RunResult {
  return deriveRunOutcome({
    runError: report.failure,
    rateLimited: report.rateLimited,
    sawLoginWall: report.loggedOut,
    posts: report.posts,
    replies: report.replies,
    yieldState: { sawYield: report.found !== null, scraped: report.found?.scraped },
  });
}

/** The result of a run for the user: in a few words, and as a sentence. */
export interface RunWords {
  summary: string;
  note: string;
}

/** Undefined when the agent searched, and its model found nothing that fits. */
export function wordsFor(
  report: RunReport,
  end: { killed: boolean; stopped: boolean },
): RunWords | undefined {
  const { drafts, found, failure } = report;
  const outcome = outcomeOf(report, end);
  if (outcome === 'failed') return { summary: 'Run failed', note: friendlyRunError(failure?.message ?? '') };
  if (outcome === 'completed') {
    const what = several(drafts, 'draft');
    return drafts > 0
      ? { summary: `Wrote ${what}`, note: `The agent wrote ${what} for you to review.` }
      : undefined;
  }
  const note = WHY[outcome] ?? whyNothing(report);
  return note === NOTHING_NEW ? undefined : { summary: found ? 'Wrote nothing' : 'Did not look', note };
}

export const NOTHING_NEW = 'Nothing new that fits turned up. The next run looks again.';
export const QUEUE_FULL = 'Its review queue was full. Review some drafts first.';

/** Why a run that ended normally has no result. All agents leave this sentence to this function. */
function whyNothing({ blockReason, modelFailure, found, answers }: RunReport): string {
  if (blockReason) return blockReason;
  if (modelFailure !== undefined) return `The language model gave no answer: ${messageOf(modelFailure)}`;
  if (!found) return answers > 0 ? 'The language model wrote nothing that can be used.' : UNEXPLAINED;
  if (found.scraped === 0) return 'The site showed nothing that the agent could read.';
  return answers > 0 ? NOTHING_NEW : 'Whatever it read was known already, or is ruled out by its settings.';
}

const UNEXPLAINED = 'The run ended without a result. Its log tells what it did.';

/** What the agent's card says about its last run. */
export type CardReasons = Pick<Agent, 'idleReason' | 'breakReason' | 'wayOut'>;

export const reasonsOnCard = ({ idleReason, breakReason, wayOut }: CardReasons = {}): CardReasons => ({
  idleReason,
  breakReason,
  wayOut,
});

/**
 * Why the run was interrupted, or had no result, for the agent's card. A missing login is shown in a banner
 * instead.
 */
export function reasonsOf(report: RunReport, end: { killed: boolean; stopped: boolean }): CardReasons {
  const { posts, replies, drafts, loggedOut } = report;
  const outcome = outcomeOf(report, end);
  const note = wordsFor(report, end)?.note;
  const hasBroken = outcome === 'failed' || outcome === 'watchdog_killed';
  const isIdle = !hasBroken && !loggedOut && posts + replies + drafts === 0;
  return {
    idleReason: isIdle ? (note ?? NOTHING_NEW) : undefined,
    breakReason: hasBroken ? note : undefined,
    wayOut: isIdle && outcome === 'no_action' ? report.wayOut : undefined,
  };
}

export const TOOK_TOO_LONG = 'The run took too long and was ended.';

const WHY: Partial<Record<RunOutcome, string>> = {
  llm_limited: 'Tarvo AI had nothing left for that day.',
  watchdog_killed: TOOK_TOO_LONG,
  cancelled: 'The run was stopped.',
  rate_limited: 'The site asked the agent to slow down.',
  login_required: 'Nobody was logged in on the site.',
};

/** The outcome for the activity log. If several apply, the first one counts. */
export function outcomeOf(report: RunReport, end: { killed: boolean; stopped: boolean }): RunOutcome {
  if (report.modelUsedUp) return 'llm_limited';
  if (end.killed) return 'watchdog_killed';
  if (end.stopped) return 'cancelled';
  if (report.rateLimited) return 'rate_limited';
  if (report.loggedOut) return 'login_required';
  if (report.failure) return 'failed';
  return report.posts + report.replies + report.drafts > 0 ? 'completed' : 'no_action';
}
