// Requests of the pages about schedules.

import { type Handlers, messageOf, orRefusal, runMode } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { AgentClock } from './clock.ts';
import { cadenceHours, recurringRule } from './next-run.ts';
import { applyOperations, type ReadCatalog } from './proposals.ts';
import type { Schedules } from './schedules.ts';

export interface ScheduleRequestOptions {
  clock: Pick<AgentClock, 'start' | 'startAll' | 'makeUp'>;
  /** Switches the agent's automation off and stops its run. */
  pause(agentId: string): void;
  schedules: Schedules;
  getCatalog: ReadCatalog;
  /** Removes the agent's waiting runs from the queue. */
  withdraw(agentId: string): void;
  /** Also stops the agent's current run. */
  stopRun(agentId: string): unknown;
}

export function scheduleRequests(
  { store, trackEvent }: Host,
  { clock, pause, schedules, getCatalog, withdraw, stopRun }: ScheduleRequestOptions,
): Handlers {
  return {
    'get-automation-catalog': (agentId) => ({ ok: true, catalog: getCatalog(agentId) }),

    'start-scheduler'(agentId) {
      // For an unknown agent, the event and the resuming are skipped, and the answer comes from
      // `clock.start`.
      const agent = findAgent(store, agentId);
      if (agent) {
        trackEvent('scheduler_enabled', {
          agent_id: agentId,
          platform: agent.platform,
          freq_hrs: cadenceHours(agent),
          mode: runMode(agent),
        });
      }
      // If the rule stayed paused, the agent would be shown as on but never run.
      const rule = agent && recurringRule(agent);
      // Has to come before the start below, because a disabled rule yields no next run. Resuming
      // also calls the clock's start, but returns nothing, so the answer for the page comes from
      // the second call.
      if (rule && !rule.enabled) schedules.mutateSchedule(agentId, rule.id, 'resume');
      const answer = clock.start(agentId);
      // A success is reduced to `ok`, while a refusal is passed on whole with its message.
      return answer.ok ? { ok: true } : answer;
    },

    'stop-scheduler'(agentId) {
      const platform = findAgent(store, agentId)?.platform;
      trackEvent('scheduler_disabled', { agent_id: agentId, platform });
      pause(agentId);
      return { ok: true };
    },

    'start-automation-now': orRefusal((agentId) => {
      if (findAgent(store, agentId)) {
        trackEvent('scheduler_enabled', { mode: 'continuous', run_immediately: true });
      }
      // No frequency is given, so the agent keeps its pace. A recurring rule is replaced by
      // continuous automation.
      return schedules.startContinuous(agentId);
    }),

    /**
     * With `runNow: true`, runs that have started in the meantime continue; with `false` they are stopped.
     */
    'wake-reset'({ agentIds, runNow }) {
      // There are three cases: without `runNow` the clock only makes up for missed runs, while
      // `true` and `false` both start the agents anew, with or without an immediate run.
      if (runNow === undefined) {
        clock.makeUp(agentIds);
        return { ok: true };
      }
      // Comes before `startAll`, so that it cannot remove or stop a run which that call has just
      // started.
      for (const agentId of agentIds) (runNow ? withdraw : stopRun)(agentId);
      clock.startAll(agentIds, { anew: true, runImmediately: runNow });
      return { ok: true };
    },

    'save-recurring-automation': orRefusal(({ agentId, schedule = {}, expectedRevision }) => {
      // A missing `schedule` becomes an empty object, so the user gets the message about the
      // frequency instead of a type error. The event follows the save, so refused schedules are
      // not counted.
      const saved = schedules.saveRecurring(agentId, schedule, expectedRevision);
      trackEvent('automation_schedule_saved', { type: 'recurring' });
      return { ok: true, schedule: saved, catalog: getCatalog(agentId) };
    }),

    'save-temporary-automation': orRefusal(({ agentId, schedule = {}, scheduleId, expectedRevision }) => {
      // Without a `scheduleId` this creates a window; with one it replaces the remaining runs of
      // that window.
      const saved = schedules.saveTemporary(agentId, schedule, scheduleId, expectedRevision);
      trackEvent('automation_schedule_saved', { type: 'temporary' });
      return { ok: true, schedule: saved, catalog: getCatalog(agentId) };
    }),

    'mutate-automation-schedule': orRefusal(({ agentId, scheduleId, action, expectedRevision }) => {
      // The action comes from a page, so its type is not guaranteed. Further on, anything but
      // `resume` switches a schedule off, so an unknown word would act as a pause.
      if (!['pause', 'resume', 'cancel'].includes(action)) throw new Error('Invalid schedule action');
      schedules.mutateSchedule(agentId, scheduleId, action, expectedRevision);
      return { ok: true, catalog: getCatalog(agentId) };
    }),

    'apply-automation-changes'({ operations }) {
      // When a change fails, earlier ones stay applied. The refusal therefore carries the current
      // catalog, for all agents, since a proposal may concern several.
      try {
        const answer = applyOperations(operations, schedules, getCatalog);
        trackEvent('automation_ai_applied', { operation_count: operations.length });
        return answer;
      } catch (error) {
        return { ok: false, error: messageOf(error), catalog: getCatalog() };
      }
    },
  };
}
