// When agents run without being asked, as the rest of the engine sees it. Kept in `automations/`.

import type { Agent, Handlers, IpcResult, Ms } from '../shared/shared.ts';
import type { RunQueue } from './queue.ts';

export interface Scheduler {
  /**
   * Switches the agent's automation on, or takes it up again after a change. A stored next time that lies
   * ahead stays. The user's own start forgives an agent that was paused because it found nothing;
   * `clearHealth: false` is for the starts that the system makes.
   */
  start(
    agentId: string,
    options?: { runImmediately?: boolean; clearHealth?: boolean },
  ): IpcResult<{ nextRunAt: Ms | null }>;
  /** Switches it off; with `persist: false` only until the next `start`, and the agent still counts as on. */
  stop(agentId: string, options?: { persist?: boolean }): void;
  /** The next time strictly after `after`, which is now when absent. */
  nextForAgent(agent: Agent, after?: Ms): Ms | null;
  /** What this process knows: on only while the clock is really watched. */
  live(agentId: string): { schedulerOn: boolean; nextRunAt: Ms | null };
  handlers: Handlers;
}

export type CreateScheduler = (queue: Pick<RunQueue, 'enqueueAgentRun'>) => Scheduler;

/** Agents run only when they are asked to. */
export const noScheduler: CreateScheduler = () => ({
  start: () => ({ ok: false, error: 'Not available yet.' }),
  stop: () => {},
  nextForAgent: () => null,
  live: () => ({ schedulerOn: false, nextRunAt: null }),
  handlers: {},
});
