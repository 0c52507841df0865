// Schedules of agents as the pages get them.

import type {
  AutomationSchedule,
  CatalogItem,
  LiveAgent,
  ScheduleCatalog,
  TemporaryWindow,
} from '../../src/shared/shared.ts';

/**
 * `fields` is spread last, so a test can replace any default, `id` and `type` included. A key
 * given as `undefined` also wins over its default, because spread copies it.
 */
export function rule(fields: Partial<AutomationSchedule> = {}): AutomationSchedule {
  return {
    id: 'recurring-maya',
    type: 'recurring',
    enabled: true,
    frequencyMinutes: 120,
    daysOfWeek: [1, 2, 3, 4, 5],
    startTime: '09:00',
    endTime: '17:30',
    revision: 3,
    updatedAt: 0,
    ...fields,
  };
}

/**
 * By default the window opens at 0, the very moment that `catalogOf` gives as `now`, and closes 90
 * minutes later, at 5,400,000 ms.
 */
export function window(id: string, fields: Partial<TemporaryWindow> = {}): TemporaryWindow {
  return {
    id,
    type: 'temporary',
    enabled: true,
    startsAt: 0,
    endsAt: 90 * 60_000,
    frequencyMinutes: 20,
    revision: 1,
    updatedAt: 0,
    futureRunIds: [],
    occurrences: [],
    nextRunAt: null,
    ...fields,
  };
}

/** The answer of the main process about these agents. `windows` are by agent id. */
export function catalogOf(
  agents: LiveAgent[],
  windows: Record<string, TemporaryWindow[]> = {},
): { ok: true; catalog: ScheduleCatalog } {
  // The agent's `nextRunAt` goes onto a copy of its rule, so the agent itself stays unchanged.
  // Without a rule, `recurring` is null and that time is dropped; an id missing in `windows` gets
  // an empty list.
  const items = agents.map(
    ({ id, platform, schedulerOn, nextRunAt, automationSchedule }): CatalogItem => ({
      agentId: id,
      agentName: id,
      platform,
      mode: 'publish',
      schedulerOn,
      recurring: automationSchedule ? { ...automationSchedule, nextRunAt } : null,
      temporary: windows[id] ?? [],
    }),
  );
  return { ok: true, catalog: { timezone: 'UTC', now: 0, items, revision: '' } };
}
