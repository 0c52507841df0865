/*
 * Tests lists of changes to automation that are proposed together and applied with a single
 * request. A list is first checked as a whole, and a fault found there leaves the stored agents
 * untouched; then the operations run one after another, and a failure at this stage keeps what was
 * done before. Revisions tie a proposal to the state for which it was made, so a schedule that has
 * changed since is refused. The tests start from the same three agents, from which the expected
 * numbers follow.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type AutomationOperation, HOUR } from '../../../src/shared/shared.ts';
import { agent, at, automations, rule } from './setup.ts';

afterEach(() => void vi.useRealTimers());

const NOW = '2027-01-08T10:10';
const weekly = { frequencyMinutes: 60, daysOfWeek: [5], startTime: '09:00', endTime: '17:00' };
const today = {
  frequencyMinutes: 60,
  startsAt: at('2027-01-08T20:00'),
  endsAt: at('2027-01-08T21:00'),
};
const CHANGED = 'This schedule changed since it was proposed. Refresh and try again.';
const REDDIT =
  'Reddit Post supports daily or weekly automation only. Use Run now for an extra research and draft cycle.';

/** `a` has a paused schedule, `b` runs at a constant interval, `r` posts on Reddit. */
function three() {
  const service = automations(NOW, [
    agent({ automationSchedule: rule({ enabled: false, revision: 4 }) }),
    agent({ id: 'b', postFreqHrs: 2, schedulerOn: true }),
    agent({ id: 'r', platform: 'reddit-post', postFreqHrs: 24 }),
  ]);
  // Makes b active in the scheduler, so that pause_all has something to switch off.
  service.scheduler.start('b');
  return {
    ...service,
    apply: (...operations: object[]) =>
      service.ask('apply-automation-changes', { operations: operations as AutomationOperation[] }),
  };
}

/**
 * Valid as it stands, since 4 is the current revision of the schedule; several cases below spoil
 * it.
 */
const pause = { type: 'pause_schedule', agentId: 'a', scheduleId: 'recurring-a', expectedRevision: 4 };

// A proposal must state the revision it expects, and leaving it out counts as a change. Settings
// may stand in the operation itself or under schedule. Where two things are wrong, as with the
// frequency of 0 for an agent that has a schedule, the message shows which is checked first.
test.each<[string, object[]]>([
  ['No automation changes supplied', []],
  ['Automation operation targets an unknown agent', [null as never]],
  ['Automation operation targets an unknown agent', [{ type: 'pause_all' }]],
  ['A proposal cannot modify the same schedule more than once', [pause, pause]],
  ['A proposed schedule no longer exists', [{ ...pause, agentId: 'b', expectedRevision: 1 }]],
  [CHANGED, [{ ...pause, expectedRevision: 3 }]],
  [CHANGED, [{ ...pause, expectedRevision: undefined }]],
  [
    'This agent already has a recurring schedule; update it instead',
    [{ type: 'create_recurring', agentId: 'a', frequencyMinutes: 0 }],
  ],
  ['Select at least one day', [{ type: 'create_recurring', agentId: 'b', ...weekly, daysOfWeek: [] }]],
  [REDDIT, [{ type: 'create_recurring', agentId: 'r', schedule: weekly }]],
  [
    'The end of a one-time window must be after its start',
    [{ type: 'create_temporary_window', agentId: 'r', schedule: { ...today, endsAt: 0 } }],
  ],
  [REDDIT, [{ type: 'create_temporary_window', agentId: 'r', schedule: today }]],
  // Its current interval would be allowed, but the proposal does not contain it.
  [REDDIT, [{ type: 'start_continuous', agentId: 'r' }]],
  ['A proposed occurrence no longer exists', [{ type: 'cancel_occurrence', agentId: 'a', runId: 'none' }]],
])('a proposal is refused as a whole: %s', async (error, operations) => {
  const { apply, scheduler, store } = three();
  const before = store.loadAgents();
  const first = { type: 'pause_all', agentId: 'b' };
  // The valid first operation proves that nothing is applied, since it would switch off b. The
  // empty proposal has to stay empty, or it would no longer be the case that is tested.
  const proposal = operations.length > 0 ? [first, ...operations] : operations;
  expect(() => scheduler.validateOperations(proposal as AutomationOperation[])).toThrow(error);
  expect(await apply(...proposal)).toEqual({ ok: false, error, catalog: scheduler.getCatalog() });
  expect(store.loadAgents()).toEqual(before);
});

// These operations pass the check of the whole list and fail only when their turn comes. Nothing
// is rolled back then, so b stays switched off.
test.each<[string, object]>([
  ['cancel_schedule requires a scheduleId', { type: 'cancel_schedule', agentId: 'a' }],
  ['update_recurring requires a scheduleId', { type: 'update_recurring', agentId: 'a', ...weekly }],
  ['Unsupported automation operation: delete_agent', { type: 'delete_agent', agentId: 'a' }],
])(
  'if a change fails only when it is applied, the changes before it are kept: %s',
  async (error, operation) => {
    const { apply, scheduler } = three();
    const answer = await apply({ type: 'pause_all', agentId: 'b' }, operation);
    expect(answer).toMatchObject({ ok: false, error, catalog: { items: { length: 3 } } });
    expect(scheduler.live('b').schedulerOn).toBe(false);
  },
);

test('agreed changes are applied in their order', async () => {
  const { apply, store, host, enqueueAgentRun } = three();
  // Updating also enables the paused schedule and raises its revision from 4 to 5. The hourly
  // window from 20:00 to 21:00 has two runs, as both ends count. The Reddit agent may have a
  // window with a daily frequency, which leaves a single run.
  const answer = await apply(
    { ...pause, type: 'update_recurring', schedule: weekly },
    { type: 'create_recurring', agentId: 'b', ...weekly },
    { type: 'create_temporary_window', agentId: 'b', ...today },
    { type: 'create_temporary_window', agentId: 'r', schedule: { ...today, frequencyMinutes: 1440 } },
  );
  expect(answer).toMatchObject({
    ok: true,
    results: [
      { id: 'recurring-a', revision: 5, enabled: true },
      { id: 'recurring-b', revision: 1 },
      { occurrences: [{ runAt: today.startsAt }, { runAt: today.endsAt }] },
      { occurrences: [{ runAt: today.startsAt }] },
    ],
    catalog: { items: [{ schedulerOn: true }, { schedulerOn: true }, { schedulerOn: false }] },
  });
  expect(host.trackEvent).toHaveBeenCalledWith('automation_ai_applied', { operation_count: 4 });

  const [run, last] = store.loadScheduledRuns().b;
  // Revision 1 is still right after the first operation, because cancelling a single run does not
  // raise the number of its window.
  const window = { agentId: 'b', scheduleId: run.seriesId, expectedRevision: 1 };
  await apply(
    { type: 'cancel_occurrence', agentId: 'b', runId: run.id },
    { ...window, type: 'pause_schedule' },
    { type: 'start_continuous', agentId: 'a', frequencyMinutes: 90 },
  );
  expect(store.loadScheduledRuns().b).toMatchObject([{ id: last.id, status: 'paused' }]);
  expect(store.loadAgents()[0]).toMatchObject({
    automationSchedule: null,
    postFreqHrs: 1.5,
    nextRunAt: at(NOW) + 1.5 * HOUR,
  });
  // Only the agent that is changed to a constant interval runs at once. Its next run follows after
  // 90 minutes, stored as 1.5 hours.
  expect(enqueueAgentRun.mock.calls).toEqual([['a', { force: true, askedAt: expect.any(Number) }]]);

  await apply(
    { ...window, type: 'resume_schedule', expectedRevision: 2 },
    { type: 'pause_all', agentId: 'b' },
  );
  // The window gets revision 2 when it is paused, 3 when it is resumed and 4 through pause_all,
  // which covers windows and the recurring schedule alike. It may follow a change to one of them
  // in the same proposal.
  expect(store.loadScheduledRuns().b).toMatchObject([{ status: 'paused', seriesRevision: 4 }]);
  expect(store.loadAgents()[1]).toMatchObject({ schedulerOn: false, automationSchedule: { enabled: false } });
});

test('one-time windows that are planned together have separate runs', async () => {
  const { apply, store } = three();
  const tomorrow = { ...today, startsAt: today.startsAt + 24 * HOUR, endsAt: today.endsAt + 24 * HOUR };
  const create = { type: 'create_temporary_window', agentId: 'b' };
  await apply({ ...create, schedule: today }, { ...create, schedule: tomorrow });
  const runs = store.loadScheduledRuns().b;
  expect(runs).toHaveLength(4);
  // The clock stands still here, and the id of a run contains the time and its position in the
  // window, so two windows could easily end up with the same ids.
  expect(new Set(runs.map(({ id }) => id)).size).toBe(4);
});

test('a continuous agent keeps its interval if none is proposed, and a doubled one until the rest is over', async () => {
  const { apply, store } = three();
  const [a, b, r] = store.loadAgents();
  // b now has a doubled interval of 2 hours, and remembers the 1 hour to which it returns after
  // the rest.
  store.saveAgents([a, { ...b, preRateLimitFreqHrs: 1 }, r]);
  await apply({ type: 'start_continuous', agentId: 'b', frequencyMinutes: null });
  expect(store.loadAgents()[1]).toMatchObject({ postFreqHrs: 2, preRateLimitFreqHrs: 1 });
  await apply({ type: 'start_continuous', agentId: 'b', frequencyMinutes: 30 });
  // A proposed interval replaces the remembered one as well; otherwise the end of the rest would
  // bring the old one back.
  expect(store.loadAgents()[1]).not.toHaveProperty('preRateLimitFreqHrs');
});
