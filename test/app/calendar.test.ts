/*
 * Works through the week view with the mouse: a planned reply is moved, edited and posted, a new
 * post is composed, and a weekly schedule is drawn. Most steps are undone once, and the results
 * are checked in the stored data, on the page, or both. The same draft passes through the first
 * half, so its steps depend on their order. All times are derived from the current day, which is
 * why the time zone is set before anything else.
 */
import { expect, test, vi } from 'vitest';
import { DAY, type PendingDraft, type ScheduledItem, todayKey } from '../../src/shared/shared.ts';
import { createStore, writeJson } from '../../src/store/store.ts';
import { TIMEOUT } from './application.ts';
import { startOnReddit } from './on-reddit.ts';

const WRITTEN = 'Ask for the date, not for the money.';
const POST = 'Invoices are letters.';

test('a week is planned by hand, and then shows what was really posted', async () => {
  // On a Sunday, tomorrow is in the next week. So use a time zone in which it is another day.
  const isSunday = (zone: number) => new Date(Date.now() + zone * 3_600_000).getUTCDay() === 0;
  // The signs in these names are reversed: Etc/GMT+12 is 12 hours behind UTC. On Monday at 05:00
  // UTC it is still Sunday there, so the zone 14 hours ahead is taken, where it is Monday 19:00.
  // The program inherits the variable, so set it before the start.
  vi.stubEnv('TZ', isSunday(-12) ? 'Etc/GMT-14' : 'Etc/GMT+12');
  const poster = { id: 'p', platform: 'twitter-post', personaName: 'Posts', twitterHandle: 'ada' } as const;
  const app = await startOnReddit(undefined, { approvalMode: 'manual' }, [poster]);
  const { page, ask, replies, userDataDir } = app;
  const secrets = { available: false, seal: String, open: String };
  const state = createStore({ userDataDir, secrets }).getStateFile('a', 'reddit-reply');
  const lastWeek = {
    type: 'reply',
    subreddit: 'SaaS',
    reply: 'Call ten people.',
    url: 'https://www.reddit.com/1',
  };
  // Gives the agent a reply from seven days ago, which the last step looks up in the previous
  // week.
  writeJson(state, {
    date: todayKey(),
    log: [{ ...lastWeek, at: new Date(Date.now() - 7 * DAY).toISOString() }],
  });
  await ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const [draft]: PendingDraft[] = await ask('getPendingBacklog', 'a');
  // As late as possible today, so that the reply does not become due during the test.
  const tonight = new Date().setHours(23, 59, 0, 0);
  const planned = { ...draft, status: undefined, scheduledAt: tonight };
  await ask('saveScheduledItem', { agentId: 'a', item: planned });

  const click = (selector: string) => page.locator(selector).click();
  const toast = (text: string) => page.locator(`.calendar-toasts .toast ::-p-text(${text})`).wait();
  const undo = () => click('.calendar-toasts .toast:last-child .link');
  // Counts days since 1970 by the local calendar. Using Date.UTC keeps the result whole in every
  // zone and across clock changes, and a day beyond the month rolls over: 31 January 1970 plus 1
  // gives 31, which is 1 February.
  const dayNumber = (after: number) => {
    const date = new Date();
    return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate() + after) / DAY;
  };
  const slot = (after: number, hour: number) => `#slot-${dayNumber(after)}-${hour}`;
  const mark = (id: string) => `[data-event="${id}"]`;
  const middle = async (selector: string) => {
    const element = await page.waitForSelector(selector);
    const { x, y, width, height } = (await element?.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
    return { x: x + width / 2, y: y + height / 2 };
  };
  const drag = async (from: string, to: string) => {
    // Scroll before measuring, since the mouse needs positions within the visible part of the
    // page.
    await page.$eval(from, (element) => element.scrollIntoView({ block: 'center' }));
    const [start, end] = [await middle(from), await middle(to)];
    await page.mouse.move(start.x, start.y);
    await page.mouse.down();
    // Moves in several steps, so that the page sees the pointer travel and not only arrive.
    await page.mouse.move(end.x, end.y, { steps: 4 });
    await page.mouse.up();
  };
  const items = (agentId: string): Promise<ScheduledItem[]> => ask('getScheduledItems', agentId);

  await click('nav button::-p-text(Schedule)');

  // Move it to tomorrow, undo that, and move it again.
  await page.locator(mark(draft.id)).wait();
  // Hour 44 rolls over into the next day, so this is 20:59 tomorrow. The slot sets the hour, and
  // the 59 minutes of the old time are kept.
  const tomorrow = new Date(tonight).setHours(24 + 20, 59);
  for (const isUndone of [true, false]) {
    await drag(mark(draft.id), slot(1, 20));
    await vi.waitFor(
      async () => expect(await items('a')).toMatchObject([{ scheduledAt: tomorrow }]),
      TIMEOUT,
    );
    await toast('Moved to');
    if (!isUndone) break;
    await undo();
    await vi.waitFor(async () => expect(await items('a')).toMatchObject([{ scheduledAt: tonight }]), TIMEOUT);
    // The mark has to be back in today's column before the next round drags it from there.
    await page.locator(`[data-day="${dayNumber(0)}"] ${mark(draft.id)}`).wait();
  }

  // Change the text, send it, undo that, and send it after all.
  await click(mark(draft.id));
  await page.locator('#scheduled-text').fill(WRITTEN);
  await page.locator('.save-hint ::-p-text(Saved ✓)').wait();
  await click('#post-detail-modal button::-p-text(Post now)');
  await toast('Posting…');
  await undo();
  // Waits until the mark counts as planned again, which shows that the undo has stopped the
  // posting.
  await click(`${mark(draft.id)}.planned`);
  await click('#post-detail-modal button::-p-text(Post now)');
  await vi.waitFor(() => expect(replies()).toMatchObject([{ text: WRITTEN }]), TIMEOUT);
  await toast('Posted.');
  await click('nav button::-p-text(Schedule)');
  // It was planned for tomorrow but posted today, so it now belongs in today's column.
  await page.locator(`[data-day="${dayNumber(0)}"] .cal-event.done`).wait();

  // Click on an empty slot to create a post.
  await page.$eval(slot(1, 16), (element) => element.scrollIntoView({ block: 'center' }));
  await click(slot(1, 16));
  await click('.menu ::-p-text(Create post…)');
  await page.locator('#compose-text').fill(POST);
  await click('#post-detail-modal button::-p-text(Schedule)');
  await toast('Scheduled for');
  expect(await items('p')).toMatchObject([
    { content: POST, scheduledAt: new Date(tonight).setHours(24 + 16, 0) },
  ]);
  await undo();
  await vi.waitFor(async () => expect(await items('p')).toEqual([]), TIMEOUT);

  // Drag over some hours to create a schedule for them, every week.
  const schedule = async () => (await ask('getAutomationCatalog', 'a')).catalog.items[0].recurring;
  // The slot at which the drag ends is included, so going from 8 to 11 gives a schedule until
  // 12:00.
  await drag(slot(1, 8), slot(1, 11));
  await click('#block-modal .primary');
  await page.locator('.cal-band').wait();
  expect(await schedule()).toMatchObject({
    daysOfWeek: [new Date(tomorrow).getDay()],
    startTime: '08:00',
    endTime: '12:00',
  });
  await toast('Ada runs');
  await undo();
  // Undoing must leave the agent without a schedule, with its interval of 4 hours and with its
  // scheduler off, so all three are compared together.
  await vi.waitFor(async () => {
    const [{ postFreqHrs, schedulerOn }] = await ask('getAgents');
    expect([await schedule(), postFreqHrs, schedulerOn]).toEqual([null, 4, false]);
  }, TIMEOUT);

  await click('[aria-label="Previous week"]');
  await click(`[data-day="${dayNumber(-7)}"] .cal-event.done`);
  await page.locator('#post-detail-modal ::-p-text(Call ten people.)').wait();
});
