// Puts agents into the run queue when their time has come. One check each minute covers all of them: the next
// runs are kept in memory, and files are only read when an agent is due.

import {
  type Agent,
  HOUR,
  type IpcResult,
  MINUTE,
  type Ms,
  RUNNABLE_PLATFORMS,
} from '../../shared/shared.ts';
import { changeAgent, changeAgents, findAgent, type Host } from '../../store/store.ts';
import type { RunQueue } from '../queue.ts';
import { type Due, dueAt } from './due.ts';
import { dateAndTime } from './local-time.ts';
import { nextAfterRest, nextRunOf, recurringRule, rests } from './next-run.ts';
import { readRuns } from './runs-file.ts';

/** How long to wait before a busy agent is tried again. */
const DEFER_RETRY_MS = 5 * MINUTE;
/** How often in a row a busy agent is tried again. After that it waits for its next regular run. */
const MAX_DEFERRALS = 6;

/**
 * After the computer has slept, the user is asked about missed runs. If they do not answer in this time, the
 * agents run.
 */
const ANSWER_MS = 30 * MINUTE;

interface Job {
  next: Ms | null;
  deferrals: number;
  offeredAt: Ms;
  /** When the user was asked whether to make up for a missed run. */
  askedAt?: Ms;
}

export interface ClockServices {
  enqueueAgentRun: RunQueue['enqueueAgentRun'];
  /** The user has paused automation. When it resumes, overdue agents are handled as after a start. */
  isPaused(): boolean;
  /** The number of agents with an active schedule has changed. */
  onJobsChanged(): void;
}

export interface StartOptions {
  /** Runs the agent now, and plans the next run from now on. */
  runImmediately?: boolean;
  /**
   * When the user starts an agent that was paused because it found nothing, its earlier failures are
   * forgotten. `false` is for automatic starts.
   */
  clearHealth?: boolean;
  /** The settings have changed, so the stored next run has to be calculated again. */
  anew?: boolean;
  /**
   * Schedules were not watched until now. An agent without fixed hours that missed its time runs once, even
   * if it missed several runs.
   */
  runLate?: boolean;
}

export type AgentClock = ReturnType<typeof createClock>;

export function createClock(host: Host, { enqueueAgentRun, isPaused, onJobsChanged }: ClockServices) {
  const { store } = host;
  /** The agents whose schedules are watched by this process. */
  const jobs = new Map<string, Job>();
  const busy: string[] = [];
  /** The latest time from which next runs were calculated. If it is ahead of the clock, the clock was set back. */
  let lookedAt = 0;
  const timeOfPlan = (): Ms => {
    const now = Date.now();
    lookedAt = Math.max(lookedAt, now);
    return now;
  };

  function start(agentId: string, options?: StartOptions): IpcResult<{ nextRunAt: Ms | null }> {
    startAll([agentId], options)();
    const job = jobs.get(agentId);
    if (job) return { ok: true, nextRunAt: job.next };
    return { ok: false, error: findAgent(store, agentId) ? 'Unsupported platform' : 'Agent not found' };
  }

  /** With `runLate`, the returned function runs the overdue agents. */
  function startAll(
    agentIds: string[],
    { runImmediately = false, clearHealth = true, anew = false, runLate = false }: StartOptions = {},
  ): () => void {
    const now = timeOfPlan();
    const wanted = new Set(agentIds);
    const runsOf = readRuns(store);
    const unsupported: Agent[] = [];
    const missed = new Map<string, Ms>();
    const late: string[] = [];
    const atOnce: string[] = [];
    const started = changeAgents(store, (agent) => {
      if (!wanted.has(agent.id)) return undefined;
      if (!RUNNABLE_PLATFORMS.has(agent.platform)) {
        unsupported.push(agent);
        return undefined;
      }
      const forgiven = { healthPausedAt: null, healthReason: null, zeroYieldStreak: 0 };
      const on = { schedulerOn: true, pausedAt: null, ...(clearHealth && forgiven) };
      const runs = runsOf(agent.id);
      // The account rests. Even a start by the user has to wait for its end.
      if (rests(agent, now)) return { ...on, nextRunAt: nextAfterRest(agent, runs) };

      const stored = agent.nextRunAt ?? 0;
      const isMissed = stored > 0 && stored <= now && !runImmediately;
      const isLate = isMissed && runLate && !recurringRule(agent);
      const next = () => nextRunOf(agent, runImmediately || isLate ? now : now - 1, runs);
      if (runImmediately) atOnce.push(agent.id);
      else if (isLate) late.push(agent.id);
      else if (isMissed) missed.set(agent.id, stored);
      const isAhead = stored > now && !runImmediately && !anew;
      return { ...on, nextRunAt: isAhead ? sooner(stored, next()) : next() };
    });

    for (const id of agentIds) jobs.delete(id);
    for (const { id, nextRunAt = null } of started) {
      jobs.set(id, { next: nextRunAt, deferrals: 0, offeredAt: 0 });
      tell(id, nextRunAt);
      logMissed(id, missed.get(id), nextRunAt);
    }
    for (const { id, platform } of unsupported) {
      const msg = `This app version can't run platform "${platform}" — scheduler not started.`;
      host.sendLog({ level: 'error', msg, agentId: id });
      stop(id);
    }
    onJobsChanged();
    for (const id of atOnce) void enqueueAgentRun(id, { force: true, askedAt: now });
    return () => {
      for (const id of late) void offer(id);
    };
  }

  function stop(agentId: string, { persist = true } = {}): void {
    jobs.delete(agentId);
    if (persist) changeAgent(store, agentId, () => ({ schedulerOn: false, nextRunAt: null }));
    host.emit('agent-status', { agentId, schedulerOn: false });
    onJobsChanged();
  }

  /** Starts the agents that are due, without waiting for them: a run can take longer than a minute. */
  function tick(): void {
    const now = Date.now();
    const isDue = ({ next }: Job) => next === null || next <= now;
    if (now < lookedAt - MINUTE) afterSettingBack();
    lookedAt = now;
    if (isPaused()) return;
    makeUp([...jobs].flatMap(([id, { askedAt = now }]) => (now - askedAt >= ANSWER_MS ? id : [])));
    if (!jobs.values().some(isDue)) return;
    const runsOf = readRuns(store);
    const due = new Map<string, Due>();
    // The next run is stored first, so that the following checks do not start the same run again.
    moveNext((agent, job) => {
      if (!isDue(job) || !agent.schedulerOn || rests(agent, now)) return undefined;
      const found = dueAt(agent, job.next ?? agent.nextRunAt ?? null, now, runsOf(agent.id));
      if (found) due.set(agent.id, found);
      return found?.next;
    });
    for (const [id, { run, missed }] of due) {
      logMissed(id, missed?.at, missed?.instead);
      if (run) void offer(id);
    }
  }

  /**
   * The clock had been ahead and was set back. Next runs that were calculated before would be just as far
   * away, so they are calculated again.
   */
  function afterSettingBack(): void {
    const now = Date.now();
    const runsOf = readRuns(store);
    moveNext((agent, { next }) => {
      const regular = rests(agent, now) ? null : nextRunOf(agent, now, runsOf(agent.id));
      return next && sooner(next, regular) !== next ? regular : undefined;
    });
  }

  function missedBySleep(agentIds: string[]): void {
    const now = timeOfPlan();
    const runsOf = readRuns(store);
    const late = moveNext((agent) =>
      agentIds.includes(agent.id) && !rests(agent, now) ? nextRunOf(agent, now, runsOf(agent.id)) : undefined,
    );
    for (const { id } of late) {
      const job = jobs.get(id) as Job;
      // The agent may have been started right before the sleep was noticed.
      if (now - job.offeredAt > MINUTE / 2) job.askedAt = now;
    }
  }

  function makeUp(agentIds: string[]): void {
    for (const id of agentIds) if (jobs.get(id)?.askedAt) void offer(id);
  }

  /** Resolves when the run ends, which may take several minutes. */
  async function offer(agentId: string): Promise<void> {
    const job = jobs.get(agentId);
    // The agent was switched off in the meantime.
    if (!job) return;
    const planned = job.next;
    job.offeredAt = Date.now();
    job.askedAt = undefined;
    const answer = await enqueueAgentRun(agentId);
    if (jobs.get(agentId) !== job) return;
    const refused = answer?.ok === false && answer.deferred === true;
    if (!refused || job.next !== planned) {
      job.deferrals = 0;
    } else if (++job.deferrals <= MAX_DEFERRALS && busy.push(agentId) === 1) {
      // Refusals come at once and often for many agents together, so they are stored with one write.
      setImmediate(retryBusy);
    }
  }

  function retryBusy(): void {
    const refused = new Set(busy.splice(0));
    // The start of a minute, since the clock is checked then.
    const retryAt = Math.floor(Date.now() / MINUTE) * MINUTE + DEFER_RETRY_MS;
    const moved = moveNext(({ id }, { next }) =>
      refused.has(id) ? Math.min(retryAt, next ?? retryAt) : undefined,
    );
    for (const { id } of moved) {
      host.sendLog({ level: 'info', msg: 'Agent was busy — retrying in 5 min.', agentId: id });
    }
  }

  /** Stores the next runs before anything is started. If that fails, the agents stay due. */
  function moveNext(nextOf: (agent: Agent, job: Job) => Ms | null | undefined): Agent[] {
    const moved = changeAgents(store, (agent) => {
      const job = jobs.get(agent.id);
      const nextRunAt = job && nextOf(agent, job);
      return nextRunAt === undefined ? undefined : { nextRunAt };
    });
    for (const { id, nextRunAt = null } of moved) {
      (jobs.get(id) as Job).next = nextRunAt;
      tell(id, nextRunAt);
    }
    return moved;
  }

  const tell = (agentId: string, nextRunAt: Ms | null) =>
    host.emit('agent-status', { agentId, schedulerOn: true, nextRunAt });

  function logMissed(agentId: string, missed?: Ms, next?: Ms | null): void {
    if (!missed || !next) return;
    const msg = `Missed the run of ${dateAndTime(missed)}. Next run: ${dateAndTime(next)}.`;
    host.sendLog({ level: 'info', msg, agentId });
  }

  return {
    start,
    startAll,
    stop,
    tick,
    missedBySleep,
    makeUp,
    runLate(agentId: string): void {
      const agent = findAgent(store, agentId);
      if (agent?.schedulerOn && !recurringRule(agent) && !rests(agent, Date.now())) void offer(agentId);
    },
    isWatched: () => jobs.size > 0,
    live(agentId: string): { schedulerOn: boolean; nextRunAt: Ms | null } {
      const job = jobs.get(agentId);
      return { schedulerOn: job !== undefined, nextRunAt: job?.next ?? null };
    },
  };
}

/**
 * A stored time more than an hour after the next regular one comes from a clock that was ahead. One hour is
 * allowed, so that no agent runs twice when summer time ends.
 */
const sooner = (stored: Ms, regular: Ms | null): Ms =>
  regular !== null && stored - regular > HOUR ? regular : stored;
