// Saves, pauses, resumes and cancels schedules. If a change is not possible, this throws a message for the
// user before anything is stored.

import type {
  Agent,
  AutomationSchedule,
  IpcResult,
  Ms,
  RecurringInput,
  SavedWindow,
  ScheduledRun,
  TemporaryInput,
  TemporaryWindow,
} from '../../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../../store/store.ts';
import { REFUSALS } from '../refusals.ts';
import { continuousId } from './catalog.ts';
import type { AgentClock } from './clock.ts';
import { cadenceMinutes, recurringRule } from './next-run.ts';
import {
  expectRevision,
  nextRevision,
  normalizeRecurring,
  normalizeTemporary,
  validatePlatformFrequency,
} from './rules.ts';
import { changeRuns, runsOf } from './runs-file.ts';
import { isPending, runsOfWindow, temporaryGroups } from './windows.ts';

export type ScheduleAction = 'pause' | 'resume' | 'cancel';
/**
 * Derived from the returned object, so a function added there becomes available to proposals and
 * requests without a second declaration.
 */
export type Schedules = ReturnType<typeof createSchedules>;

export interface SchedulesOptions extends Pick<AgentClock, 'start'> {
  /** Switches the agent's automation off and stops its run. */
  pause(agentId: string): void;
  stopRun(agentId: string): void;
  /** The user has paused automation. */
  isPaused(): boolean;
  /** One-off runs were added or removed. */
  onRunsChanged(): void;
}

/**
 * Keeps no state of its own: agents and runs are read from the store on each call. The functions
 * share it through this closure rather than `this`, so callers may detach them.
 */
export function createSchedules(
  host: Host,
  { start, pause, stopRun, isPaused, onRunsChanged }: SchedulesOptions,
) {
  const { store } = host;

  function knownAgent(agentId: string): Agent {
    const agent = findAgent(store, agentId);
    if (!agent) throw new Error('Agent not found');
    return agent;
  }

  const announce = (agentId: string) =>
    host.broadcastCalendarUpdate({ agentId, automationChanged: true, agentsChanged: true });

  function saveRecurring(
    agentId: string,
    input: Partial<RecurringInput>,
    expectedRevision?: number,
  ): AutomationSchedule {
    const agent = knownAgent(agentId);
    // `normalizeRecurring` checks the range of the frequency but knows nothing of the platform,
    // whose limit is therefore checked here.
    validatePlatformFrequency(agent.platform, input.frequencyMinutes);
    const previous = recurringRule(agent);
    // An agent without a rule counts as revision 0. With a rule at revision 3, only 3 or no
    // expectation is accepted, and the saved rule keeps its id and gets revision 4.
    expectRevision(previous?.revision ?? 0, expectedRevision);
    const rule = normalizeRecurring(input, agentId, previous);
    // Stored before the start, which receives only the agent's id and so has to find the new rule
    // in the store. `nextRunAt` is cleared because it was calculated for the previous schedule.
    changeAgent(store, agentId, () => ({
      automationSchedule: rule,
      ...newCadence(rule.frequencyMinutes),
      nextRunAt: null,
    }));
    if (rule.enabled) start(agentId);
    else pause(agentId);
    announce(agentId);
    return rule;
  }

  /** Starts continuous automation with a run now. Keeps the agent's pace unless another one is given. */
  function startContinuous(agentId: string, frequencyMinutes?: number): IpcResult<{ nextRunAt: Ms | null }> {
    const agent = knownAgent(agentId);
    // Refused before anything is stored; otherwise the agent would lose its recurring rule without
    // being started.
    if (isPaused()) throw new Error(REFUSALS.session_automation_paused);
    // A kept pace is rounded to whole minutes between one minute and a week; an agent without a
    // pace gets 240 / 60 = 4 hours. Only a given frequency goes through `newCadence` and so
    // forgets the pace from before a rest.
    const cadence =
      frequencyMinutes === undefined || frequencyMinutes === null
        ? { postFreqHrs: cadenceMinutes(agent) / 60 }
        : newCadence(validatePlatformFrequency(agent.platform, frequencyMinutes));
    // Continuous automation has no rule that could carry a revision, so the current time serves as
    // one. `mutateSchedule` compares it with the expected revision.
    changeAgent(store, agentId, () => ({
      automationSchedule: null,
      ...cadence,
      automationRevision: Date.now(),
      nextRunAt: null,
    }));
    const answer = start(agentId, { runImmediately: true });
    announce(agentId);
    return answer;
  }

  function saveTemporary(
    agentId: string,
    input: Partial<TemporaryInput>,
    scheduleId?: string | null,
    expectedRevision?: number,
  ): SavedWindow {
    const { platform } = knownAgent(agentId);
    validatePlatformFrequency(platform, input.frequencyMinutes);
    // An unknown id is an error rather than a new window, so that an update cannot bring back a
    // window that was removed in the meantime.
    const previous = scheduleId ? findWindow(agentId, scheduleId) : undefined;
    if (scheduleId && !previous) throw new Error('Temporary schedule not found');
    expectRevision(previous?.revision ?? 0, expectedRevision);
    const now = unusedTime(agentId);
    const window = normalizeTemporary(input, agentId, previous, now);
    const runs = runsOfWindow(agentId, window, now);
    // The empty list drops the window's remaining runs, and the new ones are added in the same
    // save. For a new window there is nothing to drop.
    changeWindow(agentId, window.id, () => [], runs);
    return { ...window, occurrences: runs.map(({ id, runAt }) => ({ id, runAt })) };
  }

  function mutateSchedule(
    agentId: string,
    scheduleId: string,
    action: ScheduleAction,
    expectedRevision?: number,
  ): void {
    const agent = knownAgent(agentId);
    const rule = recurringRule(agent);
    // An agent without a rule is addressed by its continuous id. That id is also accepted when
    // there is a rule, and then the rule is changed.
    if ((rule && scheduleId === rule.id) || scheduleId === continuousId(agentId)) {
      // The rule's revision comes first, then the one of continuous automation. An agent that has
      // neither counts as revision 1.
      expectRevision(rule?.revision ?? (agent.automationRevision || 1), expectedRevision);
      mutateRecurring(agentId, action, rule);
    } else {
      const window = findWindow(agentId, scheduleId);
      if (!window) throw new Error('Schedule not found');
      expectRevision(window.revision, expectedRevision);
      mutateWindow(agentId, action, window);
    }
  }

  // Continuous automation has no stored rule to switch, so pausing and resuming it only stops or
  // starts the agent.
  function mutateRecurring(agentId: string, action: ScheduleAction, rule?: AutomationSchedule): void {
    const enabled = action === 'resume';
    // Has to be read before `pause` is called, because cancelling writes this earlier value back.
    const { pausedAt } = knownAgent(agentId);
    // Cancelling skips this step, since the rule is removed altogether further down.
    if (rule && action !== 'cancel') {
      const automationSchedule = { ...rule, enabled, ...nextRevision(rule) };
      changeAgent(store, agentId, () => ({ automationSchedule }));
    }
    // Comes after the rule is stored: a rule that is still disabled has no next run.
    if (enabled) start(agentId);
    else pause(agentId);
    if (action === 'cancel') {
      // Restores `pausedAt` from before: an agent without a schedule is not paused, so its approved texts are
      // still published.
      const automationRevision = Date.now();
      changeAgent(store, agentId, () => ({ automationSchedule: null, automationRevision, pausedAt }));
    }
    announce(agentId);
  }

  function mutateWindow(agentId: string, action: ScheduleAction, window: TemporaryWindow): void {
    const enabled = action === 'resume';
    // Taken once for the whole window. Its settings are repeated on each of its runs, which
    // therefore all get the same revision and time.
    const { revision, updatedAt } = nextRevision(window);
    const settings: Partial<ScheduledRun> = {
      status: enabled ? 'scheduled' : 'paused',
      seriesEnabled: enabled,
      seriesRevision: revision,
      seriesUpdatedAt: updatedAt,
    };
    // For each remaining run, an empty list deletes it and a list of one replaces it.
    changeWindow(agentId, window.id, (run) => (action === 'cancel' ? [] : [{ ...run, ...settings }]));
    const isInProgress = ({ seriesId, status }: ScheduledRun) => seriesId === window.id && status === 'fired';
    // A run in progress is stopped when its window is paused or cancelled, but not when it is
    // resumed. Other agents' runs are not affected.
    if (!enabled && runsOf(store, agentId).some(isInProgress)) stopRun(agentId);
  }

  /**
   * A window's id contains this time, and a proposal can create several windows at once, so it must be
   * unique.
   */
  function unusedTime(agentId: string): Ms {
    // If runs created at 1000 and 1001 exist and the clock shows 1000, the result is 1002. This
    // works only because each window is saved before the next one asks for a time.
    const times = new Set(runsOf(store, agentId).map(({ createdAt }) => createdAt));
    let now = Date.now();
    while (times.has(now)) now++;
    return now;
  }

  // A window has no record of its own but is put together from its runs. Once all of them are
  // gone, it is no longer found.
  const findWindow = (agentId: string, scheduleId: string) =>
    temporaryGroups(runsOf(store, agentId), 0).find(({ id }) => id === scheduleId);

  /** Changes the remaining runs of a window. Past ones stay as they are. */
  function changeWindow(
    agentId: string,
    windowId: string,
    change: (run: ScheduledRun) => ScheduledRun[],
    more: ScheduledRun[] = [],
  ): void {
    // Both conditions are needed: other windows and single runs must stay untouched, and so must
    // this window's finished runs, which serve as its history.
    const isAhead = (run: ScheduledRun) => run.seriesId === windowId && isPending(run);
    changeRuns(store, agentId, (runs) => [
      ...runs.flatMap((run) => (isAhead(run) ? change(run) : [run])),
      ...more,
    ]);
    // Follows the save, because the next regular run is calculated around the stored windows.
    // Agents without a rule are left alone, since their continuous pace takes no account of
    // windows.
    const agent = knownAgent(agentId);
    // The change may affect the agent's next regular run, which is skipped during a window.
    if (agent.schedulerOn && recurringRule(agent)) start(agentId, { anew: true });
    onRunsChanged();
    announce(agentId);
  }

  function cancelOccurrence(agentId: string, runId: string): void {
    // Runs that are paused, have started or are finished do not match, so cancelling them is
    // refused.
    const isMeant = ({ id, status }: ScheduledRun) => id === runId && status === 'scheduled';
    if (!runsOf(store, agentId).some(isMeant)) throw new Error('Scheduled occurrence not found');
    // The run is removed without raising its window's revision, so other changes based on that
    // revision can still be applied.
    changeRuns(store, agentId, (runs) => runs.filter((run) => !isMeant(run)));
    onRunsChanged();
    announce(agentId);
  }

  return {
    saveRecurring,
    startContinuous,
    saveTemporary,
    mutateSchedule,
    cancelOccurrence,
  };
}

/** Also forgets the pace from before a rest, which would replace the new one at the end of the rest. */
function newCadence(minutes: number): Partial<Agent> {
  // The pace is stored in hours, so 90 minutes become 1.5. Fractions such as 20 / 60 do no harm,
  // because `cadenceMinutes` rounds to whole minutes when it converts them back.
  return { postFreqHrs: minutes / 60, preRateLimitFreqHrs: undefined, preRateLimitFreqMinutes: undefined };
}
