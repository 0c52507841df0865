// The one queue for everything that uses the agents' shared page: runs, other browser jobs, and the user. It
// handles one item at a time, so no other lock is needed.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser } from '../browser/browser.ts';
import { clockIsSet } from '../platform/platform.ts';
import { isClockPossible, MINUTE } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { AtWork } from './at-work.ts';
import type { RunOptions } from './contract/run-options.ts';
import { pageWhile, type SharedPage } from './turn.ts';
import { settlesWithin } from './watchdog.ts';

/** The only job that can start while automation is paused for the session. */
const ALLOWED_WHILE_PAUSED = 'x-relationship-once';

export interface QueueLimits {
  /** The time limit for jobs without a limit of their own. After it, the queue continues without them. */
  jobMs: number;
  /** The pause between two items, since the browser may still be sending a form of the last one. */
  gapMs: number;
}

export const QUEUE_LIMITS: QueueLimits = { jobMs: 5 * MINUTE, gapMs: 5_000 };

export interface RunQueue {
  /**
   * Resolves when the run has ended, whatever the result; if it is refused, at once. As soon as this function
   * returns, the run is in the queue or has already started. Runs with `force` go to the front.
   */
  enqueueAgentRun(agentId: string, options?: RunOptions): Promise<RunAnswer>;
  /**
   * Runs the job when its turn comes. The job can ask for the agents' page. If it takes too long, the queue
   * continues without it, but does not stop it.
   */
  enqueueBrowserJob<T extends object>(
    label: string,
    job: (browser: SharedPage) => Promise<T>,
    options?: JobOptions,
  ): Promise<T | JobFailure | Deferred>;
}

export interface JobOptions {
  /** `Infinity` for a job with a watchdog of its own. */
  capMs?: number;
  /** If the job runs into its time limit, the next item keeps the same page. Otherwise it gets a new one. */
  keepPage?: boolean;
  /** The job runs before all others that are waiting. */
  isNext?: boolean;
  /** The job waits for this. It keeps its place, and other items go first meanwhile. */
  after?: Promise<unknown>;
}

/** The job was refused and can be tried again later. A schedule must not count this as a run. */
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

/** Undefined when the user stopped the agent before the run started. */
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
  /** One supervised run. Never rejects. */
  run(agentId: string, options: RunOptions): Promise<void>;
  /** Takes the page away from a job that ran into its time limit. Never rejects. */
  replacePage(): Promise<void>;
  /** Called when the number of waiting runs changes. */
  onWaiting(): void;
  isHeldByUser(): boolean;
}

export function createQueue(host: Host, services: QueueServices, limits: QueueLimits = QUEUE_LIMITS) {
  const { atWork } = services;
  const items: (WaitingRun | WaitingJob)[] = [];
  let working = false;

  const waitingRuns = () => items.filter((item) => item.kind === 'run');
  const waits = (agentId: string) => waitingRuns().some((run) => run.agentId === agentId);

  /**
   * Why a run of this agent would be refused now. A run that is just being stopped does not prevent the next
   * one.
   */
  const busyReason = (agentId: string): BusyReason | undefined =>
    atWork.isTaken(agentId) && !atWork.isStopRequested(agentId)
      ? 'running'
      : waits(agentId)
        ? 'queued'
        : undefined;

  const tellWaits = (agentId: string) =>
    host.emit('agent-status', { agentId, queued: true, waitingForUser: services.isHeldByUser() });

  /** Checked again when the item's turn comes, since the user may have signed out. */
  const isBlocked = (label: string) => services.isPaused() && label !== ALLOWED_WHILE_PAUSED;

  /** Takes the first item that need not wait. */
  function takeNext(): WaitingRun | WaitingJob | undefined {
    const index = items.findIndex((item) => item.kind === 'run' || !item.after);
    return index < 0 ? undefined : items.splice(index, 1)[0];
  }

  async function work(): Promise<void> {
    if (working) return;
    working = true;
    try {
      if (!isClockPossible()) await clockIsSet();
      for (let item = takeNext(); item; item = takeNext()) {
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
            isBlocked(item.agentId) ? await deferred('session_automation_paused') : await finish(item),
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
    // The job may still be running in the background, and must not type into the page of the next item.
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
      if (isBlocked(label)) return deferred('session_automation_paused');
      const { promise, resolve } = Promise.withResolvers<T | JobFailure>();
      const item: WaitingJob = {
        ...options,
        kind: 'job',
        agentId: label,
        job,
        settle: (result) => resolve(result as T),
      };
      if (options.isNext) items.unshift(item);
      else items.push(item);
      void options.after?.then(() => {
        item.after = undefined;
        void work();
      });
      void work();
      return promise;
    },
  };

  return {
    ...queue,
    busyReason,
    /** Removes the agent's waiting runs, but not its other jobs. */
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
    /** `running` is true from the first item until the queue is empty, including pauses. */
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
