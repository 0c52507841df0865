/*
 * Lets simulated days pass for one agent and looks at when its texts leave. `life` sets the clock,
 * and `pass` advances it in steps of ten minutes, running the engine's jobs and the backlog's tick
 * at each. Each text sent is noted with the simulated time in `left`, from which the tests read
 * hours, order and totals.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type Agent, DAY, HOUR, MINUTE, type Ms, todayKey } from '../../src/shared/shared.ts';
import { at } from '../engine/automations/setup.ts';
import { backlogOf, replier } from './setup.ts';

afterEach(() => void vi.useRealTimers());

const MONDAY = at('2027-01-04T00:00');
const STEP = 10 * MINUTE;

/** An agent that publishes without review and always has something to say, from Monday on. */
function life(agent: Agent, perRun: number) {
  // Just `Date` is replaced; timers stay real, so asynchronous work goes on while the clock stands
  // still between two steps.
  vi.useFakeTimers({ toFake: ['Date'], now: MONDAY + STEP });
  // Without this, runs would wait for a random time.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  const its = backlogOf([{ schedulerOn: true, ...agent }]);
  const { site, engine, tick } = its;
  const left: { at: Ms; text: string }[] = [];
  site.perRun = perRun;
  site.afterSending = () => left.push({ at: Date.now(), text: site.texts.at(-1) ?? '' });
  engine.startSchedulersAfterInit();
  return {
    ...its,
    /** The hours at which texts were published, day by day. */
    hours: () =>
      [...Map.groupBy(left, ({ at }) => todayKey(at)).values()].map((day) =>
        day.map(({ at }) => new Date(at).getHours()),
      ),
    left,
    /** Lets time pass, and runs everything that is due. */
    async pass(ms: Ms): Promise<void> {
      for (let passed = 0; passed < ms; passed += STEP) {
        vi.setSystemTime(Date.now() + STEP);
        for (const { run } of engine.jobs) run();
        // The runs must be over before the clock moves on, or their texts would be noted with a
        // later time.
        await vi.waitUntil(engine.isIdle, { interval: 1 });
        await tick();
      }
    },
  };
}

test('an agent that runs every two hours publishes during the day, and reaches its limit every day', async () => {
  const { pass, hours } = life(replier('a', { postFreqHrs: 2, commentLimitPerDay: 20 }), 3);
  await pass(7 * DAY);
  const days = hours();
  expect(days).toHaveLength(7);
  // Runs at 8, 10, 12, 14, 16 and 18 o'clock publish three each, 18 in all, and the one at 20
  // stops after two. Index 10 is thus in the fourth run, at 14.
  for (const day of days) {
    expect(day).toHaveLength(20);
    expect([day[0], day[10], day[19]]).toEqual([8, 14, 20]);
  }
});

test('texts that the user planned are published on time, although an agent posts automatically too', async () => {
  const poster = replier('a', { platform: 'linkedin-post', postFreqHrs: 4, postLimitPerDay: 2 });
  const { pass, left, ask } = life(poster, 1);
  for (const day of [1, 2, 3]) {
    const item = { id: `own-${day}`, type: 'post', content: `My day ${day}.`, context: {} } as const;
    const scheduledAt = MONDAY + day * DAY + 15 * HOUR;
    await ask('save-scheduled-item', { agentId: 'a', item: { ...item, scheduledAt } });
  }
  await pass(5 * DAY);
  const own = left.filter(({ text }) => text.startsWith('My day'));
  expect(own.map(({ at }) => new Date(at).toTimeString().slice(0, 5))).toEqual(['15:00', '15:00', '15:00']);
  // Two a day for five days: the planned texts take places within the limit and do not come on top
  // of it.
  expect(left).toHaveLength(2 * 5);
});

test('if more texts are planned than the daily limit allows, those planned first are published first', async () => {
  const { pass, left, ask } = life(
    replier('a', { platform: 'linkedin-post', schedulerOn: false, postLimitPerDay: 2 }),
    1,
  );
  for (const day of [0, 1, 2]) {
    for (const hour of [9, 12, 15]) {
      const item = {
        id: `${day}-${hour}`,
        type: 'post',
        content: `Day ${day} at ${hour}.`,
        context: {},
      } as const;
      await ask('save-scheduled-item', {
        agentId: 'a',
        item: { ...item, scheduledAt: MONDAY + day * DAY + hour * HOUR },
      });
    }
  }
  // Nine texts at two a day need five days. What exceeds the limit is put off, not dropped: 'Day 0
  // at 15.' leaves after 'Day 1 at 9.'.
  await pass(5 * DAY);
  expect(left.map(({ text }) => text)).toEqual([
    'Day 0 at 9.',
    'Day 0 at 12.',
    'Day 1 at 9.',
    'Day 0 at 15.',
    'Day 1 at 12.',
    'Day 1 at 15.',
    'Day 2 at 9.',
    'Day 2 at 12.',
    'Day 2 at 15.',
  ]);
});
