// The one queue for everything that works on the agents' shared page: runs of agents, other jobs of the
// browser, and a person who holds the page. One item at a time; there is no second lock.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser } from '../browser/browser.ts';
import type { Host } from '../store/store.ts';
import type { AtWork } from './at-work.ts';
import type { RunOptions } from './contract/run-options.ts';
import { pageWhile, type SharedPage } from './turn.ts';
import { settlesWithin } from './watchdog.ts';

/** The one job that the user can start while automation is paused for the session. */
const ALLOWED_WHILE_PAUSED = 'x-relationship-once';

export interface QueueLimits {
  /** A job that sets no limit of its own is given up after this. */
  jobMs: number;
  /** Between two items: the browser may still be finishing what the last one submitted. */
  gapMs: number;
}

export const QUEUE_LIMITS: QueueLimits = { jobMs: 5 * 60_000, gapMs: 5_000 };

export interface RunQueue {
  /**
   * Settles when the run has ended, whatever it did; a refusal at once. When this returns, the run waits
   * here or, if nothing else was going on, holds its agent already. Forced runs go to the front.
   */
  enqueueAgentRun(agentId: string, options?: RunOptions): Promise<RunAnswer>;
  /**
   * Runs the job when its turn comes, and gives it the agents' page to ask for. A job that takes too long is
   * given up, not stopped.
   */
  enqueueBrowserJob<T extends object>(
    label: string,
    job: (browser: SharedPage) => Promise<T>,
    options?: JobOptions,
  ): Promise<T | JobFailure | Deferred>;
}

export interface JobOptions {
  /** `Infinity` for a job that watches over itself. */
  capMs?: number;
  /** A job given up leaves its page to the next item; else that one gets a new page. */
  keepPage?: boolean;
}

/** The job was not run and is offered again later: a schedule must not count it as a run. */
export interface Deferred {
  ok: false;
  deferred: true;
  reason: 'session_automation_paused' | BusyReason;
}

export type BusyReason = 'running' | 'queued';

export interface JobFailure {
  ok: false;
  error: string;
  deferred?: undefined;
}

/** Undefined when the user stopped the agent while the run waited. */
export type RunAnswer = { ok: true } | JobFailure | Deferred | undefined;

interface WaitingRun {
  kind: 'run';
  agentId: string;
  options: RunOptions;
  settle(answer: RunAnswer): void;
}

interface WaitingJob extends JobOptions {
  kind: 'job';
  agentId: string;
  job(browser: SharedPage): Promise<object>;
  settle(result: object): void;
}

export interface QueueServices {
  atWork: AtWork;
  isPaused(): boolean;
  browser: SharedPage & Pick<AgentBrowser, 'restAgentPage'>;
  /** One run under the watchdog. Never rejects. */
  run(agentId: string, options: RunOptions): Promise<void>;
  /** Takes the page away from work that was given up. Never rejects. */
  replacePage(): Promise<void>;
  /** The number of waiting runs changed. */
  onWaiting(): void;
  isHeldByUser(): boolean;
}

export function createQueue(host: Host, services: QueueServices, limits: QueueLimits = QUEUE_LIMITS) {
  const { atWork } = services;
  const items: (WaitingRun | WaitingJob)[] = [];
  let working = false;

  const waitingRuns = () => items.filter((item) => item.kind === 'run');
  const waits = (agentId: string) => waitingRuns().some((run) => run.agentId === agentId);

  /** Why a run of this agent would be refused now. A run that is being stopped refuses no other. */
  const busyReason = (agentId: string): BusyReason | undefined =>
    atWork.isTaken(agentId) && !atWork.isStopRequested(agentId)
      ? 'running'
      : waits(agentId)
        ? 'queued'
        : undefined;

  const tellWaits = (agentId: string) =>
    host.emit('agent-status', { agentId, queued: true, waitingForUser: services.isHeldByUser() });

  /** Asked again when the item's turn comes: the user may have signed out meanwhile. */
  const isHeldBack = (label: string) => services.isPaused() && label !== ALLOWED_WHILE_PAUSED;

  async function work(): Promise<void> {
    if (working) return;
    working = true;
    try {
      for (let item = items.shift(); item; item = items.shift()) {
        await handle(item);
        if (items.length > 0) await pause(limits.gapMs);
      }
    } finally {
      working = false;
    }
  }

  async function handle(item: WaitingRun | WaitingJob): Promise<void> {
    try {
      switch (item.kind) {
        case 'job':
          item.settle(
            isHeldBack(item.agentId) ? await deferred('session_automation_paused') : await finish(item),
          );
          break;
        case 'run':
          host.emit('agent-status', { agentId: item.agentId, queued: false });
          services.onWaiting();
          await services.run(item.agentId, item.options);
          item.settle({ ok: true });
          break;
        default:
          item satisfies never;
      }
    } catch (error) {
      const failure = failed(error);
      host.sendLog({
        level: 'error',
        msg: `Run queue item failed: ${failure.error}`,
        agentId: item.agentId,
      });
      item.settle(failure);
    }
    services.browser.restAgentPage();
  }

  async function finish({ job, capMs, keepPage }: WaitingJob): Promise<object> {
    let isGivenUp = false;
    const result = job(pageWhile(() => !isGivenUp, services.browser)).catch(failed);
    if (await settlesWithin(result, capMs && capMs > 0 ? capMs : limits.jobMs)) return result;
    isGivenUp = true;
    // A job that was given up may go on in the background, and must not type into the page of the next item.
    if (!keepPage) await services.replacePage();
    return { ok: false, error: 'Browser job timed out.' };
  }

  const queue: RunQueue = {
    enqueueAgentRun(agentId, options = {}) {
      if (services.isPaused()) return deferred('session_automation_paused');
      const reason = busyReason(agentId);
      if (reason) {
        const msg =
          reason === 'running'
            ? 'Already running — skipping enqueue.'
            : 'Already queued — skipping duplicate.';
        host.sendLog({ level: 'warn', msg, agentId });
        return deferred(reason);
      }
      const { promise, resolve } = Promise.withResolvers<RunAnswer>();
      const item: WaitingRun = { kind: 'run', agentId, options, settle: resolve };
      if (options.force) items.unshift(item);
      else items.push(item);
      tellWaits(agentId);
      services.onWaiting();
      void work();
      return promise;
    },

    enqueueBrowserJob<T extends object>(
      label: string,
      job: (browser: SharedPage) => Promise<T>,
      options: JobOptions = {},
    ) {
      if (isHeldBack(label)) return deferred('session_automation_paused');
      const { promise, resolve } = Promise.withResolvers<T | JobFailure>();
      const item: WaitingJob = {
        ...options,
        kind: 'job',
        agentId: label,
        job,
        settle: (result) => resolve(result as T),
      };
      items.push(item);
      void work();
      return promise;
    },
  };

  return {
    ...queue,
    busyReason,
    /** Takes the agent's waiting runs out; its other jobs stay. */
    withdraw(agentId: string): void {
      const withdrawn = waitingRuns().filter((run) => run.agentId === agentId);
      if (withdrawn.length > 0) {
        atWork.setLastRun(agentId, { posts: 0, replies: 0, at: Date.now(), words: NEVER_BEGAN });
      }
      for (const run of withdrawn) {
        items.splice(items.indexOf(run), 1);
        host.emit('agent-status', { agentId, queued: false });
        run.settle(undefined);
      }
      if (withdrawn.length > 0) services.onWaiting();
    },
    waitingRuns: (): number => waitingRuns().length,
    tellWaiting: () => waitingRuns().forEach(({ agentId }) => void tellWaits(agentId)),
    /** `running` from the first item until the queue is empty, pauses included. */
    state: () => ({ running: working, queued: items.length }),
  };
}

const NEVER_BEGAN = { summary: 'Did not run', note: 'The run was stopped before it began.' };

async function deferred(reason: Deferred['reason']): Promise<Deferred> {
  return { ok: false, deferred: true, reason };
}

function failed(error: unknown): JobFailure {
  return { ok: false, error: (error as Error | undefined)?.message || 'job error' };
}
