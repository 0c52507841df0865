import { expect, test } from 'vitest';
import { campaignOutlook } from '../../../src/email/campaigns/outlook.ts';
import { campaignResearch } from '../../../src/email/campaigns/research.ts';
import { searchHours } from '../../../src/email/campaigns/search-hours.ts';
import type { BusyReason, RunOptions } from '../../../src/engine/engine.ts';
import { DAY, MINUTE, type ResearchSchedule } from '../../../src/shared/shared.ts';
import { agent } from '../sending/setup.ts';
import { at } from '../store/temporary.ts';
import { campaignsAt } from './setup.ts';

/**
 * Creates a campaign whose clock advances minute by minute. Each run keeps the agent busy for `runMinutes`.
 */
function night(runMinutes = 0) {
  const { db, host, campaignId, draft, send, store } = campaignsAt();
  const runs: (RunOptions & { time: string })[] = [];
  const user = { isPaused: false };
  let busyUntil = 0;
  // With runs of 0 minutes the engine is free again at once, because the comparison is strict.
  const busyReason = (): BusyReason | undefined => (Date.now() < busyUntil ? 'running' : undefined);
  const job = campaignResearch(host, {
    db,
    busyReason,
    isPaused: () => user.isPaused,
    async enqueueAgentRun(_agentId, options = {}) {
      // A job that does not ask `busyReason` first is rejected here, and its run is not recorded.
      if (busyReason()) throw new Error('The engine refuses a second run.');
      // This is local time as hours and minutes, which is also how the windows are written.
      runs.push({ ...options, time: new Date().toTimeString().slice(0, 5) });
      busyUntil = Date.now() + runMinutes * MINUTE;
      return { ok: true };
    },
  });
  return {
    db,
    store,
    campaignId,
    draft,
    send,
    runs,
    user,
    // The end is exclusive: a pass from 02:00 to 07:00 has its last tick at 06:59. Without an
    // offset, the times are read as local.
    pass(from: string, to: string, day = '2026-03-02') {
      const end = Date.parse(`${day}T${to}:00`);
      for (let now = Date.parse(`${day}T${from}:00`); now < end; now += MINUTE) {
        at(now);
        // Nothing is awaited, so a run counts for this pass only if the job asks for it within the
        // same tick.
        job.run();
      }
      // Handing over the runs also empties the list, so the next pass starts from zero.
      return runs.splice(0);
    },
  };
}

/**
 * Interval and batch size are left out on purpose, so that the defaults of half an hour and three
 * people apply unless a test sets them.
 */
const schedule = (more: Partial<ResearchSchedule> = {}) => ({
  sourceMode: 'organic' as const,
  researchSchedule: {
    enabled: true,
    windowStart: '02:00',
    windowEnd: '07:00',
    timezone: 'local' as const,
    ...more,
  },
});

test('people are searched for at night, every half hour, until there are enough drafts', () => {
  const { pass, campaignId, draft, db } = night();
  const runs = pass('00:00', '23:00');
  // Five hours with a run every 30 minutes make ten, the last at 06:30.
  expect(runs).toHaveLength(10);
  expect(runs[0]).toEqual({ campaignId, prospectsOverride: 3, time: '02:00' });
  expect(runs.at(-1)?.time).toBe('06:30');
  // The campaign had no settings. Now all of them are stored, and shown to the user.
  expect(db.getCampaign(campaignId)?.settings).toMatchObject({
    emailTone: 'warm and direct',
    discoverySources: { length: 4 },
    researchLastAttemptAt: expect.any(String),
  });
  // The clock goes back to before the window, so that the ten drafts fall on the same day as the
  // pass that follows.
  at('2026-03-02T01:00:00');
  for (let person = 0; person < 10; person++) draft(`p${person}@pots.example`);
  expect(pass('02:00', '07:00')).toEqual([]);
});

test('follow-ups are drafted whenever the computer is awake, even if nobody new is searched for', () => {
  const { pass, db, store, campaignId, draft, send } = night();
  at('2026-03-02T12:00:00');
  // The first follow-up waits three days, so this one is due at noon on the 5th: not yet on the
  // 3rd, but on the 6th and later.
  const { id: parentMessageId, prospectId } = send('bo@pots.example');
  const isDay = (day: string) => pass('09:00', '10:00', `2026-03-0${day}`);
  expect(isDay('3')).toEqual([]);
  // With the search off, any run from here on can only be for follow-ups, which is why it asks for
  // 0 new people.
  db.updateCampaign(campaignId, { settings: schedule({ enabled: false }) });
  store.saveAgents([{ ...agent, followUpEnabled: false }]);
  expect(isDay('6')).toEqual([]);
  store.saveAgents([agent]);
  // When the model does not answer, it is asked again, but not every minute.
  expect(isDay('7')).toEqual([
    { campaignId, prospectsOverride: 0, time: '09:00' },
    { campaignId, prospectsOverride: 0, time: '09:30' },
  ]);
  // Once the follow-up exists as a draft, nothing is due and the runs stop.
  draft('bo@pots.example', { prospectId, parentMessageId, sequenceStep: 1 });
  expect(isDay('8')).toEqual([]);
});

test('a schedule stays within its limits, and does not run while paused or off', () => {
  const { pass, db, campaignId, user, store } = night();
  // Both values lie outside the limits. An interval of 1 minute becomes 5, which gives twelve runs
  // an hour, and a batch of 100 becomes 25.
  db.updateCampaign(campaignId, { settings: schedule({ intervalMinutes: 1, batchSize: 100 }) });
  const runs = pass('02:00', '03:00');
  expect(runs).toHaveLength(12);
  expect(runs[0].prospectsOverride).toBe(25);
  // Each stretch from here to 07:00 lies within the window, so it is empty because of the one
  // thing that was switched off before it: the app, the campaign, the schedule or the profile.
  user.isPaused = true;
  expect(pass('03:00', '04:00')).toEqual([]);
  user.isPaused = false;
  db.updateCampaign(campaignId, { status: 'paused' });
  expect(pass('04:00', '05:00')).toEqual([]);
  db.updateCampaign(campaignId, { status: 'active', settings: schedule({ enabled: false }) });
  expect(pass('05:00', '06:00')).toEqual([]);
  db.updateCampaign(campaignId, { settings: schedule() });
  store.saveAgents([]);
  expect(pass('06:00', '07:00')).toEqual([]);
  store.saveAgents([agent]);
  // Two ticks, 06:59 and 07:00. The first one runs, which shows that nothing is blocked any more,
  // and the second is already outside the window.
  expect(pass('06:59', '07:01')).toHaveLength(1);
});

test.each([1, 7, 45])('campaigns of one profile share the night, with runs of %i minutes', (minutes) => {
  const { pass, db, campaignId } = night(minutes);
  const eager = { settings: schedule({ intervalMinutes: 5 }) };
  const others = ['Cups', 'Plates'].map((name) =>
    db.createCampaign({ agentId: 'a', name, settings: schedule() }),
  );
  const count = (runs: RunOptions[]) =>
    [campaignId, ...others].map((id) => runs.filter((run) => run.campaignId === id).length);
  const counts = count(pass('02:00', '07:00'));
  // Runs of 45 minutes leave room for seven starts, from 02:00 to 06:30, which three campaigns can
  // share as 3, 2 and 2. Hence a difference of one is allowed.
  expect(Math.max(...counts) - Math.min(...counts)).toBeLessThanOrEqual(1);
  // A campaign that wants to run all the time does not block the others.
  db.updateCampaign(campaignId, eager);
  const [, cups, plates] = count(pass('02:00', '07:00', '2026-03-03'));
  // A third of the 300 minutes is the fair share, but no more than seven runs are demanded. For 1
  // and 7 minutes that gives 7, for 45 minutes 2.
  expect(Math.min(cups, plates)).toBeGreaterThanOrEqual(Math.min(7, Math.floor(300 / minutes / 3)));
});

// A window may cross midnight, includes its start and excludes its end. Equal limits mean the
// whole day. When both limits are missing, the night ends at 07:00.
test.each([
  ['22:00', '06:00', '23:30', true],
  ['22:00', '06:00', '05:59', true],
  ['22:00', '06:00', '06:00', false],
  ['03:00', '03:00', '12:00', true],
  ['03:00', '7', '12:00', true],
  [undefined, '', '06:59', true],
  [undefined, undefined, '07:00', false],
])('between %s and %s, %s is a time for research: %s', (windowStart, windowEnd, time, expected) => {
  const researchSchedule = { windowStart, windowEnd } as ResearchSchedule;
  const now = Date.parse(`2026-03-02T${time}:00`);
  // The launch is at the very minute that is tested, so there is no missed night to make up for
  // and the window alone decides.
  const campaign = {
    settings: { sourceMode: 'organic' as const, researchSchedule },
    launched_at: `2026-03-02T${time}`,
  };
  expect(searchHours(campaign, now, () => false).isOpen).toBe(expected);
});

test('a night in which the computer was off is made up for the next day, but not earlier ones', () => {
  const { pass, db, campaignId, draft } = night();
  const times = (runs: { time: string }[]) => [runs.length, runs[0]?.time, runs.at(-1)?.time];
  // Launch times are written straight into the table, and for every campaign in it, because a
  // missed night counts only if the campaign had already begun.
  const launched = (day: string) =>
    db.getDb().run('UPDATE campaigns SET launched_at = ?', `2026-03-0${day}T12:00:00.000Z`);
  // A campaign that began in the morning has not missed a night.
  launched('2');
  expect(pass('13:00', '23:59')).toEqual([]);
  // The night of the 3rd passed without a tick. The day makes up for its full length, ten runs in
  // five hours, starting when the computer wakes.
  expect(times(pass('08:30', '18:00', '2026-03-03'))).toEqual([10, '08:30', '13:00']);
  expect(pass('18:00', '23:59', '2026-03-03')).toEqual([]);
  // A night that was used in full leaves nothing for the day, so the last run is at 06:30 although
  // the pass goes on until 18:00.
  expect(times(pass('00:00', '18:00', '2026-03-04'))).toEqual([10, '02:00', '06:30']);
  // A laptop that only wakes up for a moment now and then does not search that night, and makes up for it.
  for (const [from, to] of [
    ['02:10', '02:12'],
    ['03:10', '03:11'],
    ['05:40', '05:41'],
  ]) {
    // Each waking lasts a minute or two and fits one run. Those three runs do not count as a
    // night, so the morning still gets its full ten.
    expect(pass(from, to, '2026-03-06')).toHaveLength(1);
  }
  expect(times(pass('09:00', '18:00', '2026-03-06'))).toEqual([10, '09:00', '13:30']);
  // A laptop that is closed in between continues when it is opened again.
  expect(pass('09:00', '10:00', '2026-03-09')).toHaveLength(2);
  // The two runs before the break are not deducted, and the nights of the 7th and 8th add nothing:
  // it is ten again.
  expect(times(pass('14:00', '23:00', '2026-03-09'))).toEqual([10, '14:00', '18:30']);
  // When there are enough drafts for the day, the search ends, as it does at night.
  at('2026-03-05T08:00:00');
  for (let person = 0; person < 10; person++) draft(`p${person}@pots.example`);
  expect(pass('08:30', '18:00', '2026-03-05')).toEqual([]);
  // Enough drafts end the search for that day, but do not change the campaign itself.
  expect(db.getCampaign(campaignId)?.status).toBe('active');
});

test('an evening that brought enough people is not repeated the next morning', () => {
  const { pass, db, campaignId, draft } = night();
  db.updateCampaign(campaignId, {
    settings: schedule({ windowStart: '20:00', windowEnd: '23:00' }),
  });
  db.getDb().run('UPDATE campaigns SET launched_at = ?', '2026-03-01T12:00:00.000Z');
  expect(pass('20:00', '20:30')).toHaveLength(1);
  for (let person = 0; person < 10; person++) draft(`p${person}@pots.example`);
  // One run was enough to fill the day, so the rest of the evening counts as done and not as
  // missed, and the next morning stays quiet.
  expect(pass('20:30', '23:59')).toEqual([]);
  expect(pass('00:00', '20:00', '2026-03-03')).toEqual([]);
  expect(pass('20:00', '20:30', '2026-03-03')).toHaveLength(1);
  // The evening of the 3rd was cut off after half an hour and brought no drafts, so this time the
  // morning does make up for it.
  expect(pass('08:00', '08:30', '2026-03-04')).toHaveLength(1);
});

test('each campaign says what it does next, or what it waits for', () => {
  const { db, campaignId, draft, send } = night();
  const day = (time: string) => Date.parse(`2026-03-02T${time}:00`);
  let isPaused = false;
  let isListBusy = false;
  // The clock is set before the campaign is read afresh, so each call sees the changes made since
  // the last one.
  const outlook = (time: string, profile = {}, id = campaignId) => {
    at(day(time));
    const campaign = db.getCampaign(id);
    return (
      campaign &&
      campaignOutlook(campaign, profile, {
        db,
        isPaused: () => isPaused,
        isListBusy: () => isListBusy,
      })
    );
  };
  const tonight = Date.parse('2026-03-03T02:00:00');
  db.getDb().run('UPDATE campaigns SET launched_at = ?', new Date(day('12:00')).toISOString());
  db.updateCampaign(campaignId, { settings: schedule() });
  db.recordSearch(campaignId, 'No language model answers.');
  expect(outlook('13:00')).toEqual({ kind: 'search', at: tonight, trouble: 'No language model answers.' });
  // A search without trouble clears the earlier message.
  db.recordSearch(campaignId, null);
  expect(outlook('13:00')).toEqual({ kind: 'search', at: tonight });
  expect(outlook('13:00', { pausedAt: 1 })).toEqual({ kind: 'paused' });
  isPaused = true;
  expect(outlook('13:00')).toEqual({ kind: 'paused' });
  isPaused = false;
  const { prospectId } = send('bo@pots.example');
  for (let person = 0; person < 9; person++) draft(`p${person}@pots.example`);
  // The e-mail sent to Bo counts towards the ten of the day, together with nine drafts.
  expect(outlook('13:00')).toEqual({ kind: 'full', count: 10, at: tonight });
  for (let person = 9; person < 30; person++) draft(`p${person}@pots.example`);
  // Now 30 drafts wait for the user. The sent e-mail is not among them, and the review comes
  // before the daily limit.
  expect(outlook('13:00')).toEqual({ kind: 'review', count: 30 });
  // The user has started to process a whole list, which ignores the schedule and the daily limit.
  isListBusy = true;
  expect(outlook('13:00')).toEqual({ kind: 'searching' });
  isListBusy = false;
  db.updateCampaign(campaignId, { settings: schedule({ enabled: false }) });
  // Bo was written to at 13:00, as the last outlook had set the clock, and the first follow-up is
  // due three days later.
  expect(outlook('13:00')).toEqual({ kind: 'follow-up', at: day('13:00') + 3 * DAY });
  db.markReplied('a', prospectId);
  // Bo has answered, so no follow-up is due, and with the search off the campaign waits for the
  // user.
  expect(outlook('13:00')).toEqual({ kind: 'manual' });
  db.updateCampaign(campaignId, { status: 'paused' });
  // A paused campaign has no outlook at all, unlike an active one whose profile or app is paused.
  expect(outlook('13:00')).toBeUndefined();
  const list = db.createCampaign({ agentId: 'a', name: 'Fair', source: 'csv' });
  const rows = (['no_domain', 'drafted', 'suppressed'] as const).map((status, rowIndex) => ({
    rowIndex,
    status,
  }));
  db.insertListRows(list, 'a', rows);
  // Only the row without a domain counts as an issue; drafted and suppressed rows are settled.
  expect(outlook('13:00', {}, list)).toEqual({ kind: 'done', issues: 1 });
});
