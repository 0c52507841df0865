// Runs of agents: on demand and by the clock, one at a time on the shared browser, under a watchdog, and
// all on record.

import { type AgentBrowser, navAbortStreak, type UserSessions } from '../browser/browser.ts';
import type { FirstReader } from '../generation/generation.ts';
import type { Outreach } from '../outreach/outreach.ts';
import {
  type Agent,
  type AgentState,
  accountOf,
  type DraftContext,
  type DraftType,
  draftsCap,
  type Handlers,
  type IpcResult,
  type Ms,
  messageOf,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { RunContext } from './activity/activity.ts';
import { createRunNowHandler } from './admission.ts';
import { createAlarms } from './alarm.ts';
import { createAtWork, type RunSummary } from './at-work.ts';
import { type AutomationServices, type Automations, createAutomations } from './automations/automations.ts';
import { type BuildAgentContext, createContextBuilder } from './context.ts';
import { continueLater } from './continuation.ts';
import type { DailyCap } from './contract/agent-services.ts';
import { type AgentModules, giveUpTask, moduleFor, readState, rememberTarget } from './contract/module.ts';
import type { RunOptions } from './contract/run-options.ts';
import type { NewDraft, WorkDesk } from './contract/work.ts';
import type { RunDraftCycle } from './cycle.ts';
import { type CapOptions, type CapServices, dailyCapFor } from './daily-cap.ts';
import { APART_MS, createOneByOne, type Delay } from './one-by-one.ts';
import { type BusyReason, createQueue, QUEUE_LIMITS, type QueueLimits, type RunQueue } from './queue.ts';
import { createRateLimits } from './rate-limit.ts';
import { restoreSchedulers } from './restore.ts';
import { createRun, RUN_LIMITS, type RunLimits, type RunServices } from './run.ts';
import { type RunState, runStateOf } from './run-state.ts';
import { searchNow } from './search-now.ts';
import { createUserSessions, SESSION_LIMITS, type SessionLimits } from './user-session.ts';
import { settlesWithin } from './watchdog.ts';
import {
  adoptStates,
  claimTarget,
  createGate,
  createOpenTexts,
  heldThen,
  type OpenTexts,
  type RestNow,
  siteRestFor,
} from './way-out/way-out.ts';
import { createWorkDesk } from './work-desk.ts';

export {
  type Activity,
  type ActivityOptions,
  type ChooseSavePath,
  createActivity,
  type RunContext,
  type RunEnd,
  type RunStart,
  type SentEmail,
} from './activity/activity.ts';
export type { RunSummary } from './at-work.ts';
export type { BuildAgentContext } from './context.ts';
export type * from './contract/agent-services.ts';
export type * from './contract/messenger.ts';
export type * from './contract/module.ts';
export { moduleFor } from './contract/module.ts';
export type * from './contract/publication.ts';
export type * from './contract/run-options.ts';
export type * from './contract/work.ts';
export type { RunDraftCycle } from './cycle.ts';
export { dailyLimitOf, textsPerRun } from './daily-cap.ts';
export { createPacedQueue, type PacedQueue } from './paced-queue.ts';
export type { BusyReason, Deferred, JobFailure, JobOptions, RunAnswer, RunQueue } from './queue.ts';
export { usedUpQuota } from './quota.ts';
export { peopleWanted } from './search-now.ts';
export type { SharedPage } from './turn.ts';
export {
  ACCOUNT_RESTS,
  AGENT_PAUSED,
  ALREADY_ANSWERED,
  type Answered,
  askForRest,
  bringOut,
  confirmAccount,
  type Gate,
  heedSite,
  LEFT_TO_USER,
  limitReached,
  MAY_BE_OUT,
  type Outlet,
  ownTexts,
  PAUSED,
  restFor,
  type Sent,
  SIGNED_OUT,
  siteRestFor,
  TEXT_OPEN,
  type Way,
} from './way-out/way-out.ts';

/** How long until schedules that could not be started are tried again. */
const RETRY_MS = 60_000;
/** A browser that is gone may never answer. */
const REPLACE_PAGE_MS = 60_000;

export interface EngineLimits extends RunLimits, QueueLimits, SessionLimits {
  /** How far apart texts leave that the user sends all at once. */
  apartMs: number;
}

export interface EngineOptions {
  /** Looked up each time an agent is dealt with, so agents can be added after the engine was made. */
  modules: AgentModules;
  browser: AgentBrowser;
  outreach: Pick<Outreach, 'xRelationships' | 'accountBook'>;
  /** The user has paused automation. */
  isPaused(): boolean;
  /** The user is signed out, and could neither see nor stop what agents do. */
  isSignedOut?(): boolean;
  activity: RunServices['activity'];
  /** Reads texts that no person reads before they are public. */
  firstReader: FirstReader;
  sleepBlocker?: AutomationServices['sleepBlocker'];
  runDraftCycle: RunDraftCycle;
  /** False when the draft was not kept. */
  persistDraft?(agentId: string, draft: NewDraft, options: { cap: number }): boolean;
  /** Texts of the user that are still to go out today. */
  plannedToday?: CapServices['plannedToday'];
  /** Copies what agents did to the user's own database, if there is one. */
  syncSoon?(): void;
  testHang?: string;
  limits?: Partial<EngineLimits>;
}

export interface Engine
  extends RunQueue,
    UserSessions,
    WorkDesk,
    Pick<
      Automations,
      | 'missedBySleep'
      | 'holdForEditing'
      | 'live'
      | 'holdPlannedRun'
      | 'forgetAgent'
      | 'getCatalog'
      | 'validateOperations'
      | 'jobs'
    > {
  /** The texts that the user is editing right now: they are not sent meanwhile. */
  openTexts: OpenTexts;
  /** The user writes on the agents' page, so runs wait. */
  noteWriting(): void;
  buildAgentContext: BuildAgentContext;
  loadAgentState(agent: Pick<Agent, 'id' | 'platform'>): AgentState;
  /** Keeps a post out of the agent's later searches. Never fails. */
  rememberTarget(agent: Pick<Agent, 'id' | 'platform'>, target: DraftContext): void;

  /** Undefined where nothing limits the agent, or the limit cannot be told. */
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
  /** The rest that the agent's site asked for; no planned text of the agent goes out until it ends. */
  siteRestOf(agent: Agent): RestNow | undefined;
  /** What will keep an approved text back at its time, as a sentence; undefined when nothing is known to. */
  heldThen(agent: Agent, item: { type: DraftType; scheduledAt: Ms }): string | undefined;
  /** Keeps other agents of the account away from what a draft answers; false when another one was first. */
  claimTarget(agent: Agent, draft: NewDraft): boolean;
  /** These drafts will not be sent any more: other agents may answer the same posts. */
  giveBack(draftIds: string[]): void;
  /** Claims the agent for work beside its runs; returns a function that releases it. */
  holdAgent(agentId: string): () => void;
  /** How long a text that the user sends now waits behind others of its account; undefined if it need not. */
  delayOf(agent: Pick<Agent, 'platform'>): Delay | undefined;
  /** A run that the user asked for, at once or after what is going on. */
  searchNow(agentId: string, options: RunOptions): IpcResult;
  /** Why a run of the agent would be refused now. */
  busyReason(agentId: string): BusyReason | undefined;
  /** A run or other work holds the agent, or any agent when none is named. */
  isAtWork(agentId?: string): boolean;
  /**
   * Drops the agent's waiting runs; a running one publishes nothing more and ends. Between two runs the agent
   * gives up what it had not finished.
   */
  stopRun(agentId: string): { wasRunning: boolean };
  /** Stops every agent as `stopRun` does, but they take up what they had not finished some other day. */
  cutOffRuns(): void;
  /** True only while the agent is at work: a stop that came too late does not affect what it does next. */
  isStopRequested(agentId: string): boolean;
  /** How the agent's last run ended. */
  lastRun(agentId: string): RunSummary | undefined;
  /** How far the run is that the user or a program asked for last. */
  runStateOf(agent: Agent): RunState;
  /** The run that owns the agent now. */
  activeRun(agentId: string): RunContext | undefined;

  queue(): { running: boolean; queued: number };
  /** Nothing runs or waits: the application may end. */
  isIdle(): boolean;
  /** The computer sleeps or woke up: what was cut off no longer holds its agent. */
  releaseRuns(): void;

  startAgentScheduler: Automations['start'];
  stopAgentScheduler: Automations['pause'];
  /**
   * Takes automation up again, unless it is paused for the session. Returns a function that runs the agents
   * whose time passed meanwhile, once each: call it when the user can watch them.
   */
  startSchedulersAfterInit(): () => void;
  /** Tells a page that has just loaded who is at work and who waits. */
  tellRuns(): void;
  handlers: Handlers;
}

export function createEngine(host: Host, options: EngineOptions): Engine {
  const { modules, browser, isPaused, activity } = options;
  const { accountBook: book } = options.outreach;
  const limits = {
    ...RUN_LIMITS,
    ...QUEUE_LIMITS,
    ...SESSION_LIMITS,
    apartMs: APART_MS,
    ...options.limits,
  };
  const atWork = createAtWork();
  const continuations = createAlarms();
  const restoring = createAlarms();
  const buildAgentContext = createContextBuilder(host, options);

  async function replacePage(reason: 'stalled' | 'hard-cap'): Promise<void> {
    if (!browser.legacy) await settlesWithin(browser.recycleView(reason), REPLACE_PAGE_MS);
  }

  // The queue runs agents, and runs stop schedules that offer runs to the queue.
  const queue = createQueue(
    host,
    {
      atWork,
      isPaused,
      browser,
      run: (agentId, runOptions) => run(agentId, runOptions),
      replacePage: () => replacePage('hard-cap'),
      onWaiting: () => sessions.broadcast(),
      isHeldByUser: () => sessions.isActive(),
    },
    limits,
  );
  /** Returns whether the agent was at work. */
  function stopRun(agentId: string): boolean {
    const wasRunning = atWork.isHeld(agentId);
    atWork.requestStop(agentId);
    if (atWork.running().includes(agentId)) {
      host.emit('agent-status', { agentId, running: true, stopping: true });
    }
    queue.withdraw(agentId);
    continuations.cancel(agentId);
    return wasRunning;
  }
  const isStopRequested = (agentId: string) => atWork.isHeld(agentId) && atWork.isStopRequested(agentId);
  const capServices: CapServices = {
    store: host.store,
    modules,
    book,
    plannedToday: options.plannedToday ?? (() => 0),
  };
  const capOf: Engine['dailyCapFor'] = (...asked) => dailyCapFor(capServices, ...asked);
  const siteRestOf: Engine['siteRestOf'] = (agent) =>
    siteRestFor(book, 'planned', { platform: agent.platform, ownAccount: accountOf(agent) });
  const isSignedOut = options.isSignedOut ?? (() => false);
  const { handlers: textRequests, ...openTexts } = createOpenTexts();
  const desk = createWorkDesk(host, {
    buildAgentContext,
    browser,
    keepForReview(agent, draft) {
      rememberTarget(host.store, modules, agent, draft.context);
      return options.persistDraft?.(agent.id, draft, { cap: draftsCap(agent) }) ?? false;
    },
    accountBook: book,
    firstReader: options.firstReader,
    adoptStates: adoptStates(host.store, modules, book),
    openGate: createGate(host, {
      book,
      isPaused,
      isSignedOut,
      isStopRequested,
      dailyCapFor: capOf,
      openTexts,
    }),
  });

  const sessions = createUserSessions(host, queue, limits);
  const automations = createAutomations(host, {
    enqueueAgentRun: queue.enqueueAgentRun,
    withdraw: queue.withdraw,
    stopRun,
    lastRun: atWork.lastRun,
    isPaused,
    sleepBlocker: options.sleepBlocker,
  });
  const rateLimits = createRateLimits(host, automations, book);
  const run = createRun(
    host,
    {
      atWork,
      modules,
      activity,
      automations,
      browser,
      workFor: desk.workFor,
      runDraftCycle: options.runDraftCycle,
      handleRateLimit: rateLimits.handleRateLimit,
      continueLater: (agentId, task) =>
        continueLater(host, continuations, agentId, task, () =>
          queue.enqueueAgentRun(agentId, { triggerType: 'continuation' }),
        ),
      pageAborts: navAbortStreak.create({
        async recycle(reason) {
          host.trackEvent('agent_browser_recycled', { reason });
          await browser.recycleView(reason);
        },
        log: (level, msg) => host.sendLog({ level, msg }),
      }),
      replacePage,
      syncSoon: options.syncSoon ?? (() => {}),
      testHang: options.testHang,
    },
    limits,
  );

  return {
    enqueueAgentRun: queue.enqueueAgentRun,
    enqueueBrowserJob: queue.enqueueBrowserJob,
    beginUserBrowserSession: sessions.beginUserBrowserSession,
    endUserBrowserSession: sessions.endUserBrowserSession,
    noteWriting: sessions.noteWriting,
    ...desk,
    openTexts,
    dailyCapFor: capOf,
    siteRestOf,
    heldThen: (...planned) => heldThen({ isSignedOut, isPaused, siteRestOf, dailyCapFor: capOf }, ...planned),
    claimTarget: (agent, draft) => claimTarget(book, moduleFor(modules, agent.platform), agent, draft),
    giveBack: book.giveBack,
    buildAgentContext,
    loadAgentState: (agent) => readState(host.store, modules, agent),
    rememberTarget: (agent, target) => rememberTarget(host.store, modules, agent, target),

    holdAgent(agentId) {
      const letGo = atWork.hold(agentId);
      return () => {
        letGo();
        // A stop was meant for this work, and not for what the agent does next.
        if (!atWork.isHeld(agentId) && !atWork.activeRun(agentId)) atWork.forgetStop(agentId);
      };
    },
    delayOf: createOneByOne(limits.apartMs),
    searchNow: (agentId, options) =>
      searchNow(host, { queue, isAtWork: atWork.isHeld, isPaused }, agentId, options),
    busyReason: queue.busyReason,
    isAtWork: atWork.isHeld,
    stopRun(agentId) {
      // The task is given up first, because the run looks at it when it ends.
      giveUpTask(host.store, modules, agentId);
      return { wasRunning: stopRun(agentId) };
    },
    cutOffRuns() {
      for (const { id } of host.store.loadAgents()) if (queue.busyReason(id)) stopRun(id);
    },
    isStopRequested,
    lastRun: atWork.lastRun,
    runStateOf: (agent) =>
      runStateOf({ atWork, busyReason: queue.busyReason, isHeldByUser: sessions.isActive }, agent),
    activeRun: atWork.activeRun,

    queue: queue.state,
    isIdle() {
      const { running, queued } = queue.state();
      return !running && queued === 0 && !atWork.isHeld();
    },
    releaseRuns: atWork.letAllGo,

    missedBySleep: automations.missedBySleep,
    holdForEditing: automations.holdForEditing,
    live: automations.live,
    holdPlannedRun: automations.holdPlannedRun,
    forgetAgent: automations.forgetAgent,
    startAgentScheduler: automations.start,
    stopAgentScheduler: automations.pause,
    startSchedulersAfterInit() {
      const restore = () => (isPaused() ? () => {} : restoreSchedulers(host, automations, rateLimits));
      try {
        return restore();
      } catch (error) {
        // Tried again later, so that agents come back on once the disk has room again.
        restoring.set('all', Date.now() + RETRY_MS, () => restore()());
        throw new Error(`${messageOf(error)} Until that is mended, no agent runs by itself.`, {
          cause: error,
        });
      }
    },
    tellRuns() {
      queue.tellWaiting();
      for (const agentId of atWork.running()) {
        host.emit('agent-status', { agentId, running: true, stopping: isStopRequested(agentId) });
      }
    },
    getCatalog: automations.getCatalog,
    validateOperations: automations.validateOperations,
    jobs: [...automations.jobs, { name: 'rests', at: '* * * * *', run: rateLimits.followAccounts }],
    handlers: {
      ...automations.handlers,
      ...sessions.handlers,
      ...textRequests,
      'run-now': createRunNowHandler(host, {
        modules,
        isPaused,
        busyReason: queue.busyReason,
        enqueueAgentRun: queue.enqueueAgentRun,
      }),
    },
  };
}
