// When agents run: schedules, single planned runs, and automation on or off for this session.

import type { AutomationSchedule, ScheduledRun } from '../records/records.ts';
import { id, number, oneOf, optional } from './needs.ts';
import { answers, answersBare } from './request.ts';
import type {
  AutomationOperation,
  RecurringInput,
  SavedWindow,
  ScheduleCatalog,
  TemporaryInput,
} from './schedules.ts';

/**
 * Describes the requests that control when agents run, from recurring and temporary schedules to
 * single planned runs and the session's pause. Requests that save or change schedules answer with
 * the whole catalog, so a caller can replace its copy without asking for it again;
 * `apply-automation-changes` includes it in its other outcome too. `expectedRevision` may be left
 * out wherever it appears. The `needs` checks are values and separate from the payload types: a
 * fourth action for `mutate-automation-schedule` must be added both to the type and to `oneOf`.
 * The session state's empty answer reads as not paused, not running and nothing queued.
 */
export const automationRequests = {
  'start-scheduler': answers<string>().needs(id).as('startScheduler'),
  'stop-scheduler': answers<string>().needs(id).as('stopScheduler'),
  'start-automation-now': answers<string, { nextRunAt: number | null }>().as('startAutomationNow'),
  /** Schedules of the given agent, or of all agents. */
  'get-automation-catalog': answers<string | undefined, { catalog: ScheduleCatalog }>()
    .needs(optional(id))
    .as('getAutomationCatalog'),
  'save-recurring-automation': answers<
    { agentId: string; schedule: RecurringInput; expectedRevision?: number },
    { schedule: AutomationSchedule; catalog: ScheduleCatalog }
  >().as('saveRecurringAutomation'),
  'save-temporary-automation': answers<
    { agentId: string; schedule: TemporaryInput; scheduleId?: string; expectedRevision?: number },
    { schedule: SavedWindow; catalog: ScheduleCatalog }
  >().as('saveTemporaryAutomation'),
  'mutate-automation-schedule': answers<
    { agentId: string; scheduleId: string; action: 'pause' | 'resume' | 'cancel'; expectedRevision?: number },
    { catalog: ScheduleCatalog }
  >()
    .needs({
      agentId: id,
      scheduleId: id,
      action: oneOf('pause', 'resume', 'cancel'),
      expectedRevision: optional(number()),
    })
    .as('mutateAutomationSchedule'),
  'apply-automation-changes': answers<
    { operations: AutomationOperation[] },
    { results: unknown[]; catalog: ScheduleCatalog },
    { catalog: ScheduleCatalog }
  >().as('applyAutomationChanges'),
  'schedule-agent-run': answers<{ agentId: string; runAt: number }, { run: ScheduledRun }>().as(
    'scheduleAgentRun',
  ),
  /** `converted`: the run had already become a scheduled item. */
  'cancel-scheduled-run': answers<{ agentId: string; id: string; reason?: 'converted' }>().as(
    'cancelScheduledRun',
  ),
  'reschedule-scheduled-run': answers<{ agentId: string; id: string; runAt: number }>().as(
    'rescheduleScheduledRun',
  ),
  'run-scheduled-run-now': answers<{ agentId: string; id: string }>().unsentAs('runScheduledRunNow'),
  'get-automation-session-state': answersBare<
    undefined,
    { paused: boolean; running: boolean; queued: number }
  >({ paused: false, running: false, queued: 0 }).as('getAutomationSessionState'),
  'resume-automation-session': answers<undefined>().as('resumeAutomationSession'),
  /**
   * The user's answer when agents missed runs because the computer slept. Without `runNow`, they continue on
   * their normal schedule.
   */
  'wake-reset': answers<{ agentIds: string[]; runNow?: boolean }>().as('wakeReset'),
};
