// When agents run without being asked, as the rest of the application sees it. Kept in `automations/`.

import type {
  Agent,
  AutomationOperation,
  Handlers,
  IpcResult,
  Ms,
  ScheduleCatalog,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { RunSummary } from './at-work.ts';
import type { RunQueue } from './queue.ts';

export interface Scheduler {
  /**
   * Switches the agent's automation on, or takes it up again after a change. A stored next time that lies
   * ahead stays.
   */
  start(agentId: string, options?: StartOptions): IpcResult<{ nextRunAt: Ms | null }>;
  /** The same for many agents with one write; those that cannot run say so in the log. */
  startAll(agentIds: string[], options?: StartOptions): void;
  /** Switches it off; with `persist: false` only until the next `start`, and the agent still counts as on. */
  stop(agentId: string, options?: { persist?: boolean }): void;
  /**
   * For agents whose time passed while the computer slept: their next time counts from now. What this
   * gives runs each of them once, however often it would have run.
   */
  catchUp(agentIds: string[]): () => void;
  /** The next time strictly after `after`, which is now when absent. */
  nextForAgent(agent: Agent, after?: Ms): Ms | null;
  /** What this process knows: on only while the clock is really watched. */
  live(agentId: string): { schedulerOn: boolean; nextRunAt: Ms | null };

  /** Every agent's schedules, or those of one. */
  getCatalog(agentId?: string | null): ScheduleCatalog;
  /** Changes nothing; throws what is wrong with a proposal, as a sentence for the user. */
  validateOperations(operations: AutomationOperation[]): ScheduleCatalog;

  jobs: ClockJob[];
  handlers: Handlers;
}

export interface StartOptions {
  /** Runs the agent now and counts its next time from here. */
  runImmediately?: boolean;
  /**
   * The user's own start forgives an agent that was paused because it found nothing; `false` is for the
   * starts that the system makes.
   */
  clearHealth?: boolean;
  /** What the stored next time was worked out from has changed. */
  anew?: boolean;
}

/** Looks at the clock and returns at once. */
export interface ClockJob {
  name: string;
  /** As for cron, in local time. */
  at: string;
  run(): void;
}

export interface SchedulerServices {
  enqueueAgentRun: RunQueue['enqueueAgentRun'];
  /** Takes the agent's waiting runs out of the queue. */
  withdraw(agentId: string): void;
  lastRun(agentId: string): RunSummary | undefined;
  /** Automation waits until the user resumes it. */
  isPaused(): boolean;
  /** Keeps the computer awake while somebody is to run. */
  sleepBlocker?: { start(): void; stop(): void };
}

export type CreateScheduler = (host: Host, services: SchedulerServices) => Scheduler;
