// Runs the agents: on request and by schedule, one at a time on the shared browser, supervised by a watchdog,
// and with a record of every run.

import { type AgentBrowser, navAbortStreak, type UserSessions } from '../browser/browser.ts';
import type { FirstReader, LlmClient, LlmError } from '../generation/generation.ts';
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
  messageOf,
  tryOrLog,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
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
import type { NewDraft } from './contract/work.ts';
import type { RunDraftCycle } from './cycle.ts';
import { type CapOptions, type CapServices, dailyCapFor } from './daily-cap.ts';
import {
  adoptStates,
  blockReasonAt,
  claimTarget,
  createGate,
  createOpenTexts,
  type OpenTexts,
  type Planned,
  type RestNow,
  siteRestFor,
} from './publishing/publishing.ts';
import { type BusyReason, createQueue, QUEUE_LIMITS, type QueueLimits, type RunQueue } from './queue.ts';
import { createRateLimits } from './rate-limit.ts';
import { restoreSchedulers } from './restore.ts';
import { createRun, RUN_LIMITS, type RunLimits, type RunServices } from './run.ts';
import { type RunState, runStateOf } from './run-state.ts';
import { searchNow } from './search-now.ts';
import { createTextSpacing, TEXT_SPACING_MS, type TextTurn } from './text-spacing.ts';
import { createUserSessions, SESSION_LIMITS, type SessionLimits } from './user-session.ts';
import { settlesWithin } from './watchdog.ts';
import { createWorkDesk, type Desk } from './work-desk.ts';

export {
  type Activity,
  type ActivityOptions,
  createActivity,
  type RunContext,
  type RunEnd,
  type RunStart,
  type SentEmail,
} from './activity/activity.ts';
export type { RunSummary } from './at-work.ts';
export { recurringRule, withFrequency } from './automations/automations.ts';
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
export { createPacedQueue, type InTurn, type PacedQueue } from './paced-queue.ts';
export {
  ACCOUNT_RESTS,
  ALREADY_ANSWERED,
  type Answered,
  assertNoRest,
  confirmAccount,
  confirmedAccountOf,
  type Gate,
  isObjection,
  isSiteLimit,
  LEFT_TO_USER,
  limitReached,
  MAY_BE_PUBLISHED,
  NO_ROOM,
  ownTexts,
  PAUSED,
  PAUSED_SINCE,
  type Publisher,
  placeOfUnseen,
  publishText,
  recordIfSiteLimit,
  restFor,
  type SendTrigger,
  type Sent,
  SIGNED_OUT,
  siteRestFor,
  TEXT_OPEN,
} from './publishing/publishing.ts';
export type { BusyReason, Deferred, JobFailure, JobOptions, RunAnswer, RunQueue } from './queue.ts';
export { usedUpQuota } from './quota.ts';
export { follow } from './run-report.ts';
export { peopleWanted } from './search-now.ts';
export type { SharedPage } from './turn.ts';

/** How long to wait before schedules that could not be started are tried again. */
const RETRY_MS = 60_000;
/** A browser that has crashed may never answer. */
const REPLACE_PAGE_MS = 60_000;

export interface EngineLimits extends RunLimits, QueueLimits, SessionLimits {
  /** The time between texts that the user sends all at once. */
  spacingMs: number;
}

export interface EngineOptions {
  /** Modules are looked up each time they are needed, so agents can be added after the engine was created. */
  modules: AgentModules;
  browser: AgentBrowser;
  outreach: Pick<Outreach, 'xRelationships' | 'accountBook'>;
  /** The user has paused automation. */
  isPaused(): boolean;
  /** The user is signed out. They could neither see nor stop what agents do. */
  isSignedOut?(): boolean;
  activity: RunServices['activity'];
  /** The model that checks texts which no person reads before they are published. */
  firstReader: FirstReader;
  /** See `LlmClient`. */
  findTrouble?: LlmClient['findTrouble'];
  sleepBlocker?: AutomationServices['sleepBlocker'];
  runDraftCycle: RunDraftCycle;
  /** False when the draft was not stored. */
  persistDraft?(agentId: string, draft: NewDraft, options: { cap: number }): boolean;
  /** How many texts the user has planned for the rest of today. */
  plannedToday?: CapServices['plannedToday'];
  /** Copies what agents did into the user's own database, if there is one. */
  syncSoon?(): void;
  testHang?: string;
  limits?: Partial<EngineLimits>;
}

export interface Engine
  extends RunQueue,
    UserSessions,
    Desk,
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
  /** The texts that the user is editing at the moment. They are not sent until the user has finished. */
  openTexts: OpenTexts;
  /** The user is typing on the agents' page, so runs have to wait. */
  noteWriting(): void;
  buildAgentContext: BuildAgentContext;
  loadAgentState(agent: Pick<Agent, 'id' | 'platform'>): AgentState;
  /** Excludes a post from the agent's later searches. Never fails: at worst the post is found again. */
  rememberTarget(agent: Pick<Agent, 'id' | 'platform'>, target: DraftContext): void;

  /** What the user has to do before the agent's model can answer; undefined if it may answer now. */
  modelAdvice(agent: Agent): Promise<string | undefined>;

  /** Undefined when the agent has no limit, or when the limit is unknown. */
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
  /**
   * The rest that the agent's site has asked for. No planned text of the agent is published until it ends.
   */
  siteRestOf(agent: Agent): RestNow | undefined;
  /**
   * What will prevent an approved text from being published at its time, as a message; undefined if nothing
   * is known.
   */
  blockReasonAt(agent: Agent, item: Planned): string | undefined;
  /**
   * Reserves the post that a draft answers, so that no other agent of the account answers it. False when
   * another one was first.
   */
  claimTarget(agent: Agent, draft: NewDraft): boolean;
  /** Frees the posts that these drafts reserved, since they will not be sent any more. */
  dropReservations(draftIds: string[]): void;
  /**
   * Call this when the text of a draft was written again: the draft then belongs to the agent's current
   * account.
   */
  writtenAnew(agentId: string, draftId: string): void;
  /** Marks the agent as working, for work outside of runs. The returned function ends that. */
  holdAgent(agentId: string): () => void;
  /** When a text can leave that the user sends now, at a distance to the others of the same account. */
  turnOf(agent: Pick<Agent, 'platform'>): TextTurn;
  /** Starts a run that the user asked for, now or after the current work. */
  searchNow(agentId: string, options: RunOptions): IpcResult;
  /** Why a run of the agent would be refused now. */
  busyReason(agentId: string): BusyReason | undefined;
  /** Whether this agent is working; without an id, whether any is. */
  isAtWork(agentId?: string): boolean;
  /**
   * Removes the agent's waiting runs. A current run publishes nothing more and ends. The agent also gives up
   * an unfinished task.
   */
  stopRun(agentId: string): { wasRunning: boolean };
  /** Stops all agents, but unlike `stopRun` they continue unfinished tasks another time. */
  cutOffRuns(): void;
  /** Only true while the agent is working. A request that came too late does not affect its next work. */
  isStopRequested(agentId: string): boolean;
  /** How the agent's last run ended. */
  lastRun(agentId: string): RunSummary | undefined;
  /** The progress of the last run that the user or a program asked for. */
  runStateOf(agent: Agent): RunState;
  /** The agent's current run. */
  activeRun(agentId: string): RunContext | undefined;

  queue(): { running: boolean; queued: number };
  /** True when nothing is running or waiting, so that the application may end. */
  isIdle(): boolean;
  /** Call this when the computer goes to sleep or wakes up. Interrupted work no longer blocks its agent. */
  releaseRuns(): void;

  startAgentScheduler: Automations['start'];
  stopAgentScheduler: Automations['pause'];
  /**
   * Starts all schedules, unless automation is paused for this session. The returned function runs each agent
   * once that missed its time; call it when the user can watch.
   */
  startSchedulersAfterInit(): () => void;
  /** Tells a newly loaded page which agents are working or waiting. */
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
    spacingMs: TEXT_SPACING_MS,
    ...options.limits,
  };
  const atWork = createAtWork();
  const continuations = createAlarms();
  const offline: RunServices['offline'] = new Map();
  const restoring = createAlarms();
  const buildAgentContext = createContextBuilder(host, options);

  async function replacePage(reason: 'stalled' | 'hard-cap'): Promise<void> {
    if (!browser.legacy) await settlesWithin(browser.recycleView(reason), REPLACE_PAGE_MS);
  }

  // The queue and the schedules need each other, so one of them has to be created first.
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
  /** Returns whether the agent was working. */
  function stopRun(agentId: string): boolean {
    const wasRunning = atWork.isWorking(agentId);
    atWork.requestStop(agentId);
    if (atWork.running().includes(agentId)) {
      host.emit('agent-status', { agentId, running: true, stopping: true });
    }
    queue.withdraw(agentId);
    continuations.cancel(agentId);
    offline.delete(agentId);
    return wasRunning;
  }
  const isStopRequested = (agentId: string) => atWork.isWorking(agentId) && atWork.isStopRequested(agentId);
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
      const isKept = options.persistDraft?.(agent.id, draft, { cap: draftsCap(agent) }) ?? false;
      if (isKept) rememberTarget(host.store, modules, agent, draft.context);
      return isKept;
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

  const findModelTrouble = async (agent: Agent) =>
    options.findTrouble?.(buildAgentContext(agent).config, agent.wayOut === 'model');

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
      findModelTrouble,
      handleRateLimit: rateLimits.handleRateLimit,
      continueLater: (agentId, task) =>
        continueLater(host, continuations, agentId, task, () =>
          queue.enqueueAgentRun(agentId, { triggerType: 'continuation' }),
        ),
      offline,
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

  /** Makes up for runs that met no network, one at a time, so that planned texts can leave between them. */
  async function goOnOnline(): Promise<void> {
    const [late] = offline;
    if (!late || isPaused() || queue.state().queued > 0 || !(await host.hasNetwork())) return;
    const [agentId, triggerType] = late;
    offline.delete(agentId);
    // The user had planned this one run, whatever else the agent does.
    if (triggerType === 'calendar_schedule') void queue.enqueueAgentRun(agentId, { triggerType });
    else automations.runLate(agentId);
  }

  return {
    enqueueAgentRun: queue.enqueueAgentRun,
    enqueueBrowserJob: queue.enqueueBrowserJob,
    beginUserBrowserSession: sessions.beginUserBrowserSession,
    endUserBrowserSession: sessions.endUserBrowserSession,
    noteWriting: sessions.noteWriting,
    ...desk,
    openTexts,
    modelAdvice: async (agent) => ((await findModelTrouble(agent)) as LlmError | undefined)?.advice,
    dailyCapFor: capOf,
    siteRestOf,
    blockReasonAt: (...planned) => blockReasonAt({ isSignedOut, isPaused, siteRestOf }, ...planned),
    claimTarget: (agent, draft) => claimTarget(book, moduleFor(modules, agent.platform), agent, draft),
    dropReservations: book.dropReservations,
    writtenAnew(agentId, draftId) {
      const agent = findAgent(host.store, agentId);
      if (agent) tryOrLog('the account of a draft', () => book.writtenAnew(draftId, accountOf(agent)));
    },
    buildAgentContext,
    loadAgentState: (agent) => readState(host.store, modules, agent),
    rememberTarget: (agent, target) => rememberTarget(host.store, modules, agent, target),

    holdAgent(agentId) {
      const letGo = atWork.hold(agentId);
      return () => {
        letGo();
        // The request to stop was for this work. It must not affect the agent's next one.
        if (!atWork.isWorking(agentId) && !atWork.activeRun(agentId)) atWork.forgetStop(agentId);
      };
    },
    turnOf: createTextSpacing(limits.spacingMs),
    searchNow: (agentId, options) =>
      searchNow(host, { queue, isAtWork: atWork.isWorking, isPaused }, agentId, options),
    busyReason: queue.busyReason,
    isAtWork: atWork.isWorking,
    stopRun(agentId) {
      // The task must be given up first, because the run checks it when it ends.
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
      return !running && queued === 0 && !atWork.isWorking();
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
        // Repeated later, so that agents are switched on again once the disk has space.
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
    jobs: [
      ...automations.jobs,
      { name: 'rests', at: '* * * * *', run: rateLimits.followAccounts },
      { name: 'network', at: '* * * * *', run: goOnOnline },
    ],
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
