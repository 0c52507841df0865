// Collects what a run reports while it works, and describes its result in words.

import { type LlmError, UNUSABLE_TEXT, USELESS_MODEL } from '../generation/generation.ts';
import {
  type Agent,
  type AgentEvent,
  type AgentEvents,
  type AgentStatus,
  deriveRunOutcome,
  type EmitAgentEvent,
  type EventName,
  type EventPayload,
  friendlyRunError,
  messageOf,
  type PlatformKey,
  platformFacts,
  type RunOutcome,
  type RunResult,
  several,
  siteName,
  type WayOut,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

export interface RunReport {
  /** The name of the site where the agent works. */
  site: string;
  /** Whether the agent looks for people, to write to them. */
  findsPeople: boolean;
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
  /** The page that shows more about it. */
  lookAt?: string;
  /** The site showed something else than its usual pages in the end: an error of its server, or something unknown. */
  strangePage?: 'error' | 'unknown';
  /** The run only kept a pause. This says nothing about the agent, so its card stays as it is. */
  isSkipped?: true;
}

export const emptyReport = (platform: PlatformKey): RunReport => ({
  site: siteName(platform),
  findsPeople: platformFacts(platform)?.purpose === 'message',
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

const statusIn = (data: AgentEvents['status']): AgentStatus =>
  typeof data === 'string' ? data : data.status;

/** Adds what an agent has just told. */
function record(report: RunReport, { event, data }: AgentEvent): void {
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
    const isToldAgain = data.reason === report.blockReason;
    report.blockReason = data.reason;
    report.wayOut = data.wayOut;
    report.lookAt = data.lookAt ?? (isToldAgain ? report.lookAt : undefined);
  } else if (event === 'strange-page') {
    report.strangePage = data.isError ? 'error' : 'unknown';
  } else if (event === 'status') {
    const status = statusIn(data);
    if (status !== 'idle') report.loggedOut = status === 'needs-login';
  } else if (event === 'action') {
    if (data.type === 'post' || data.type === 'github-post') report.posts++;
    if (data.type === 'reply' || data.type === 'comment') report.replies++;
    // Counted here, since the agent's number of drafts for today only includes first e-mails.
    if (data.type === 'email-followup-draft') report.drafts++;
  }
}

/** Follows work that the user has asked for outside of runs, to tell them what kept the agent from it. */
export function follow(platform: PlatformKey, pass: EmitAgentEvent) {
  const report = emptyReport(platform);
  const emit: EmitAgentEvent = (event, data) => {
    record(report, { event, data } as AgentEvent);
    pass(event, data);
  };
  return {
    emit,
    onModelCall: (failure?: unknown) => recordModelCall(report, failure),
    isLoggedOut: () => report.loggedOut,
    /** Whether only another model or key helps. */
    needsModel: () => causeOf(report)?.wayOut === 'model',
    /** Undefined if the agent has searched, and nothing fits. */
    obstacle: (): string | undefined =>
      report.loggedOut
        ? `You are not logged in to ${report.site}. Log in, then try again.`
        : obstacleOf(report)?.note,
  };
}

/** Counts what the run reports, and passes it on to the log and the window. */
export function createEmit(
  host: Host,
  { agentId, runId, report, onProgress, onLogin }: Reporting,
): EmitAgentEvent {
  let wasLoggedOut = false;
  const send = (event: EventName, data: object) =>
    host.emit(event, { ...data, agentId } as EventPayload<EventName>);

  function pass({ event, data }: AgentEvent): void {
    if (event === 'log') {
      host.sendLog({ ...data, agentId, runId });
    } else if (event === 'status') {
      const status = statusIn(data);
      if (status === 'needs-login') onLogin(false);
      else if (status === 'running' && wasLoggedOut) onLogin(true);
      wasLoggedOut = report.loggedOut;
      send('status', { status });
    } else if (event === 'action') {
      send('action', data);
      // Updates an open calendar.
      host.broadcastCalendarUpdate({ agentId });
    } else if (event !== 'yield' && event !== 'held-back' && event !== 'strange-page' && event !== 'alive') {
      send(event, data);
    }
  }

  return (event, data) => {
    if (!(data as { stall?: true }).stall) onProgress();
    record(report, { event, data } as AgentEvent);
    pass({ event, data } as AgentEvent);
  };
}

/** The result for `health.ts`, which ignores drafts. */
export function resultOf(report: RunReport): RunResult {
  const { found, strangePage } = report;
  return deriveRunOutcome({
    runError: report.failure,
    rateLimited: report.rateLimited,
    sawLoginWall: report.loggedOut,
    posts: report.posts,
    replies: report.replies,
    // While a site is down, nobody can tell whether the agent could read it.
    yieldState: found && (hasRead(report) || strangePage !== 'error') ? { sawYield: true, ...found } : {},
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
  const note = WHY[outcome] ?? whyNothing(report).note;
  return note === NOTHING_NEW ? undefined : { summary: found ? 'Wrote nothing' : 'Did not look', note };
}

export const NOTHING_NEW = 'Nothing new that fits turned up. The next run looks again.';

interface Reason {
  note: string;
  /** Where the user ends this, if only they can. */
  wayOut?: WayOut;
  lookAt?: string;
}

/** Why a run that ended normally has no result. All kinds of agents leave this sentence to this function. */
export function whyNothing(report: RunReport): Reason {
  const obstacle = obstacleOf(report);
  if (obstacle) return obstacle;
  const { found, answers, site, findsPeople } = report;
  if (hasRead(report)) return { note: answers > 0 ? NOTHING_NEW : ALL_KNOWN };
  if (findsPeople) return { note: NOBODY_NEW };
  if (found) return { note: `${site} showed nothing that the agent could read.` };
  return { note: answers > 0 ? UNUSABLE_TEXT : UNEXPLAINED };
}

/** What kept the agent from its work; undefined if it told nothing of the kind. */
function obstacleOf(report: RunReport): Reason | undefined {
  const { blockReason, lookAt, modelFailure } = report;
  const cause = causeOf(report);
  if (cause) return cause;
  if (modelFailure !== undefined) {
    return { note: `The language model gave no answer: ${messageOf(modelFailure)}` };
  }
  return blockReason ? { note: blockReason, lookAt } : undefined;
}

/** What certainly kept the agent from its work, whatever else went wrong. With `wayOut`, it needs the user. */
function causeOf(report: RunReport): Reason | undefined {
  const { blockReason, wayOut, modelFailure, strangePage, site } = report;
  const page = hasRead(report) ? undefined : strangePage;
  // What was missing on the site comes back with it.
  const isNeed = wayOut && !(wayOut === 'site' && page === 'error');
  if (blockReason && isNeed) return { note: blockReason, wayOut };
  const { advice } = (modelFailure ?? {}) as Partial<LlmError>;
  if (advice) return { note: advice, wayOut: 'model' };
  if (page === 'error') return { note: `${site} ${FAILS}` };
  return page && { note: `${site} ${ASKS}`, wayOut: 'site' };
}

const hasRead = ({ found }: RunReport): boolean => found !== null && found.scraped > 0;

const FAILS = 'does not work at the moment: its server answers with an error.';
const ASKS =
  'shows a page that agents do not know. It may want something from you first, such as new terms accepted.';
const NOBODY_NEW = 'Nobody new turned up. The next run looks in other places.';
const ALL_KNOWN = 'Whatever it read was known already, or is ruled out by its settings.';
const UNEXPLAINED = 'The run ended without a result. Its log tells what it did.';

/** What the agent's card says about its last run. */
export type CardReasons = Pick<Agent, 'idleReason' | 'breakReason' | 'wayOut' | 'lookAt'>;

const reasonsOnCard = ({ idleReason, breakReason, wayOut, lookAt }: CardReasons = {}): CardReasons => ({
  idleReason,
  breakReason,
  wayOut,
  lookAt,
});

/**
 * Why the run was interrupted, or had no result, for the agent's card. A missing login is shown in a banner
 * instead.
 */
export function reasonsOf(report: RunReport, end: { killed: boolean; stopped: boolean }): CardReasons {
  const { posts, replies, drafts, loggedOut } = report;
  const outcome = outcomeOf(report, end);
  const hasResult = posts + replies + drafts > 0;
  const reason =
    outcome === 'no_action'
      ? whyNothing(report)
      : outcome === 'failed' && !hasResult
        ? causeOf(report)
        : undefined;
  if (reason) {
    const { note: idleReason, wayOut, lookAt } = reason;
    return reasonsOnCard({ idleReason, wayOut, lookAt });
  }
  const note = wordsFor(report, end)?.note;
  if (outcome === 'failed' || outcome === 'watchdog_killed') return reasonsOnCard({ breakReason: note });
  return reasonsOnCard({ idleReason: loggedOut || hasResult ? undefined : note });
}

/**
 * What the card says after this run. If the agent did not get to its work, what the user has to end is still there,
 * and after a pause nothing new is known at all. A model that writes nothing usable twice in a row needs the user.
 */
export function reasonsAfter(before: CardReasons, report: RunReport, told: CardReasons): CardReasons {
  const { isSkipped, found, answers } = report;
  const hasBegun = found !== null || answers > 0;
  const isKept = isSkipped || (before.wayOut && told.idleReason && !told.wayOut && !hasBegun);
  if (isKept) return reasonsOnCard(before);
  const isUselessAgain =
    told.idleReason === UNUSABLE_TEXT && (before.idleReason === UNUSABLE_TEXT || before.wayOut === 'model');
  return isUselessAgain ? reasonsOnCard({ idleReason: `${USELESS_MODEL}.`, wayOut: 'model' }) : told;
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
