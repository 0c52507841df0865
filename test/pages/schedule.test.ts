/*
 * These tests drive the schedule page and the agent cards in a real browser page, and check both
 * what the user sees and which requests the page makes. A test hands an array of events to the
 * open helper, which answers the page's requests from that array and changes it in place when the
 * page moves, cancels, publishes or adds something. The test then acts with mouse and keyboard,
 * waits for the calendar or a toast to show the result, and compares the recorded requests. The
 * opened page sits in one shared variable that the small helpers use, so open has to run before
 * them, and a test that opens a second page must close the first one itself. The clock is set to a
 * fixed Wednesday, so that past and future do not depend on the day on which the tests run.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { type CalendarEvent, HOUR, type LiveAgent, SENDING_STOPPED } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';
import { catalogOf, rule, window } from './schedules.ts';

/**
 * One launch serves the whole file, while each call of open makes a new page from it. The tests
 * share the variable main, so they must run one after the other.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// Only the page that main holds at the end of a test is closed here. A page that was replaced by a
// second open would be lost, so such a test closes it before.
afterEach(() => main.close());

/** A time in the week that is shown. Day 0 is Monday. */
const at = (day: number, hour: number, minute = 0) => new Date(2026, 8, 14 + day, hour, minute).getTime();
/**
 * Wednesday, September 16, 11:35 AM. Slots of days 0 and 1 are therefore in the past, days 3 and 4
 * are in the future, and the next full hour is 12:00 of day 2. Many expected values below follow
 * from this.
 */
const NOW = at(2, 11, 35);
/**
 * Counts whole days since 1970. It uses Date.UTC and not the local time, because a local midnight
 * is generally no whole multiple of 24 hours. Day 0 gives 20710, so slot(3, 9) is #slot-20713-9.
 */
const dayNumber = (day: number) => Date.UTC(2026, 8, 14 + day) / (24 * HOUR);
const slot = (day: number, hour: number) => `#slot-${dayNumber(day)}-${hour}`;

const poster = agent('poster', { personaName: 'Poster', platform: 'twitter-post' });
const maya = agent('maya', { personaName: 'Maya' });

/**
 * Loosens the context to a plain object, so that a test can give just the parts it needs. The
 * price is that the compiler does not check these parts, and planned has to cast its result.
 */
type Fields = Partial<Omit<CalendarEvent, 'context'>> & { context?: object };

/**
 * Builds a scheduled post of the poster, over which the given fields are laid last. The spread is
 * shallow: a given context replaces the default one as a whole and is not merged with it. The
 * content contains the id, so that a text can be traced to its event.
 */
function planned(id: string, ts: number, fields: Fields = {}): CalendarEvent {
  return {
    id,
    ts,
    kind: 'scheduled-post',
    status: 'scheduled',
    title: 'Scheduled post',
    content: `Text of ${id}`,
    agentId: 'poster',
    agentName: 'Poster',
    platform: 'twitter-post',
    context: { type: 'post', topic: 'late payers' },
    ...fields,
  } as CalendarEvent;
}

/** Opens the page with the calendar, whose events change as they would in the main process. */
async function open(
  events: CalendarEvent[],
  { agents = [poster, maya], answers = {} as Answers, clock = NOW } = {},
) {
  // Changes the event itself, so the next reading of the calendar returns the new time. An id that
  // is not in the list changes nothing and still gets a positive answer. A test that wants a
  // refusal passes its own answer, and then the event keeps its time.
  const move = (id: string, ts: number) => {
    for (const event of events) if (event.id === id) event.ts = ts;
    return { ok: true } as const;
  };
  const remove = (id: string) => {
    // Empties and refills the same array instead of making a new one, because the test and the
    // other answers hold a reference to it.
    events.splice(0, events.length, ...events.filter((event) => event.id !== id));
    return { ok: true } as const;
  };
  // The answers of a test are spread after the defaults and replace them one by one. A replaced
  // answer also loses the default's effect on the events, so a test that needs this effect must
  // bring it along.
  main = await pages.open('main', {
    clock,
    answers: {
      getAgents: agents,
      // Both ends of the span belong to it, and without a span all events from 1970 on are
      // returned. Because the filter runs at each request, changes that a test makes to the array
      // show up at the next reading.
      getCalendarEvents: (span) =>
        events.filter(({ ts }) => ts >= (span?.from ?? 0) && ts <= (span?.to ?? Infinity)),
      getAutomationCatalog: () => catalogOf(agents),
      getLearningMode: { ok: true, mode: 'adaptive' },
      rescheduleScheduledItem: ({ id, scheduledAt }) => move(id, scheduledAt),
      rescheduleScheduledRun: ({ id, runAt }) => move(id, runAt),
      cancelScheduledItem: ({ itemId }) => remove(itemId),
      cancelScheduledRun: ({ id }) => remove(id),
      executeScheduledItemNow: ({ itemId }) => remove(itemId),
      // Confirms the run without adding an event, so a test can check the toast and the request,
      // but will not find a new run in the calendar.
      scheduleAgentRun: ({ runAt }) => ({
        ok: true,
        run: { id: 'new', runAt, createdAt: NOW, status: 'scheduled', note: '' },
      }),
      updateScheduledItem({ id, content }) {
        for (const event of events) if (event.id === id) event.content = content;
        return { ok: true };
      },
      // Plans the text under the id that the page chose, which lets a test find the new event by
      // the id in the recorded request. Only time, agent and content are taken over; the rest
      // comes from the defaults of planned.
      saveScheduledItem({ agentId, item }) {
        events.push(planned(item.id, item.scheduledAt, { agentId, content: item.content }));
        return { ok: true };
      },
      ...answers,
    },
  });
  // The page gets its agents first, then the tab is opened, and the wait for the first hour of
  // Monday makes sure that the grid is drawn. Without this wait a test could click before there
  // are any slots.
  await main.send('init', initial(agents));
  await main.click('nav button::-p-text(Schedule)');
  await main.page.waitForSelector(slot(0, 0));
}

const mark = (id: string) => `[data-event="${id}"]`;
/** Waits until the event is shown on this day at this time. */
const stands = (id: string, day: number, time: string) =>
  main.reads(`[data-day="${dayNumber(day)}"] ${mark(id)} b`, time);
const toast = (text: string | RegExp) => main.reads('.calendar-toasts .toast:last-child span', text);
/**
 * Clicks the link of the newest toast, whatever that link does. If another toast has appeared
 * meanwhile, its link is the one that is hit, so tests wait for the expected toast first where
 * that matters.
 */
const undo = () => main.click('.calendar-toasts .toast:last-child .link');
const press = (label: string) => main.click(`#post-detail-modal button::-p-text(${label})`);

async function middle(selector: string) {
  const element = await main.page.waitForSelector(selector);
  // The mouse works with coordinates, so the centre is computed from the box. An element without a
  // box gives the point 0, 0.
  const { x, y, width, height } = (await element?.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  return { x: x + width / 2, y: y + height / 2 };
}

/**
 * Presses on one element and moves to the other. The last step can be replaced, which lets a test
 * do something while the button is still down; such a step must release the button itself.
 */
async function drag(from: string, to: string, finish: () => Promise<void> = () => main.page.mouse.up()) {
  const { mouse } = main.page;
  // Both points are measured before the button goes down, because the page may draw the dragged
  // event elsewhere as soon as the pointer moves.
  const [start, end] = [await middle(from), await middle(to)];
  await mouse.move(start.x, start.y);
  await mouse.down();
  // The stop halfway gives the page more than one movement to follow, as a hand would, instead of
  // a single jump to the target.
  await mouse.move((start.x + end.x) / 2, (start.y + end.y) / 2);
  await mouse.move(end.x, end.y);
  await finish();
  await main.pass(0);
}

describe('a planned event is moved', () => {
  test('by dragging, keeps its minute, and can be moved back', async () => {
    await open([planned('p', at(3, 9, 25))]);
    await stands('p', 3, '9:25');
    // The slot names only the hour, and the minute comes from the event: 9:25 dropped on the slot
    // of 14 becomes 14:25. A drop that took over the slot alone would give 2:00 here.
    await drag(mark('p'), slot(4, 14));
    await stands('p', 4, '2:25');
    await toast('Moved to Fri, Sep 18, 2:25 PM, as Poster on X.');
    expect(await main.called('rescheduleScheduledItem')).toEqual([
      { agentId: 'poster', id: 'p', scheduledAt: at(4, 14, 25) },
    ]);
    // Dragging must not open the event like a click.
    expect(await main.has('#post-detail-modal')).toBe(false);
    // Undo goes through the same request as the move, whose answer writes the old time back into
    // the event.
    await undo();
    await stands('p', 3, '9:25');
  });

  test('by dragging, until Escape cancels it; a finished event stays where it is', async () => {
    const done = planned('d', at(1, 10), {
      kind: 'completed',
      status: 'completed',
      context: { type: 'post' },
    });
    await open([planned('p', at(3, 9)), done]);
    await drag(mark('p'), slot(4, 14), async () => {
      // The event already stands at the new place while the button is held, which shows that there
      // was something to cancel. The release after Escape must then no longer count as a drop.
      await stands('p', 4, '2:00');
      await main.page.keyboard.press('Escape');
      await main.page.mouse.up();
    });
    await stands('p', 3, '9:00');
    await drag(mark('d'), slot(4, 15));
    await stands('d', 1, '10:00');
    // Checked once for both drags: neither the cancelled one nor the one of the finished event may
    // have asked for a new time.
    expect(main.count('rescheduleScheduledItem')).toBe(0);
  });

  test('from the keyboard', async () => {
    const run = planned('r', at(3, 9, 5), { kind: 'scheduled-run', title: 'Run agent', content: '' });
    await open([run]);
    await main.page.focus(mark('r'));
    const { keyboard } = main.page;
    // While Shift is held, the arrows carry the event: right by a day, down by an hour. From
    // Thursday 9:05 this leads to Friday 11:05.
    await keyboard.down('Shift');
    for (const key of ['ArrowRight', 'ArrowDown', 'ArrowDown'] as const) await keyboard.press(key);
    await stands('r', 4, '11:05');
    await keyboard.up('Shift');
    await toast('Moved to Fri, Sep 18, 11:05 AM, as Poster on X.');
    // Three key presses make a single request, because the comparison also checks the length of
    // the list. A run goes through its own request, with runAt in place of scheduledAt.
    expect(await main.called('rescheduleScheduledRun')).toMatchObject([{ id: 'r', runAt: at(4, 11, 5) }]);
    // The event keeps the focus, so that it can be moved again.
    await main.page.waitForSelector(`[data-day="${dayNumber(4)}"] ${mark('r')}:focus`);
    await keyboard.down('Shift');
    await keyboard.press('ArrowLeft');
    await keyboard.up('Shift');
    await main.page.waitForSelector(`[data-day="${dayNumber(3)}"] ${mark('r')}:focus`);
  });

  test('from the keyboard, and stays in view, below the names of the days', async () => {
    await open([planned('p', at(3, 9))]);
    await main.page.focus(mark('p'));
    const { keyboard } = main.page;
    // Collects the keys after which the event was out of view, so that a failure names the steps
    // and does not stop at the first one.
    const hidden: string[] = [];
    await keyboard.down('Shift');
    // From 9:00 the event goes six hours up to 3:00 and then twenty down to 23:00, the last hour
    // of the day. So the grid has to scroll in both directions.
    for (const key of ['ArrowRight', ...Array(6).fill('ArrowUp'), ...Array(20).fill('ArrowDown')]) {
      await keyboard.press(key);
      const isSeen = await main.page.evaluate(() => {
        const [head, grid, carried] = ['.cal-head', '.cal-grid', '.cal-carried > .cal-event'].map(
          (place) => document.querySelector(place)?.getBoundingClientRect() as DOMRect,
        );
        // One pixel of tolerance on each side absorbs fractions in the measured boxes. The upper
        // limit is the bottom of the head and not the top of the grid, since an event behind the
        // names of the days would be hidden.
        return carried.top > head.bottom - 1 && carried.bottom < grid.bottom + 1;
      });
      if (!isSeen) hidden.push(key);
    }
    await keyboard.press('Escape');
    await keyboard.up('Shift');
    expect(hidden).toEqual([]);
  });

  test('into the past only if the user confirms it, and a refusal is shown', async () => {
    const refused = {
      ok: false,
      error: 'This item is currently posting and cannot be rescheduled.',
    } as const;
    await open([planned('p', at(3, 9))], { answers: { rescheduleScheduledItem: refused } });
    await drag(mark('p'), slot(1, 14));
    // Tuesday 2 PM lies before the set clock, so a question appears. Its first button declines,
    // and nothing may have been requested by then.
    await main.click('.question button:first-child');
    await stands('p', 3, '9:00');
    expect(main.count('rescheduleScheduledItem')).toBe(0);
    await drag(mark('p'), slot(4, 14));
    await toast(refused.error);
    await stands('p', 3, '9:00');
  });
});

test('an agent whose planned text failed says so on its card, and offers a solution', async () => {
  const failed = (id: string, reason: string) => ({
    id,
    type: 'post' as const,
    content: `Text of ${id}`,
    context: {},
    scheduledAt: at(1, 9),
    status: 'failed' as const,
    error: 'Not logged in to X.',
    reason,
  });
  // Both texts failed, but for different reasons, and the card deals with them in this order. The
  // answers below return this very array, so removing its first entry brings the second one to the
  // card.
  const items = [failed('a', 'login_required'), failed('b', 'withheld')];
  // Only b is in the calendar, because it is the text that is opened from the card at the end.
  const event = planned('b', at(1, 9), { status: 'failed', title: 'Failed post' });
  await open([event], {
    answers: {
      getScheduledItems: (id) => (id === 'poster' ? items : []),
      openBrowserForLogin() {
        // Replaces the answer for later requests, as if the login had succeeded. The card can then
        // offer something else for the same text, although the item still carries its old reason.
        main.answers.getAgents = [{ ...poster, loggedIn: true }, maya];
        return { ok: true, error: null };
      },
      cancelScheduledItem() {
        items.shift();
        return { ok: true };
      },
    },
  });
  await main.click('nav button::-p-text(Agents)');
  await main.reads('#tab-dashboard .banner.bad .reason', 'Tue, Sep 15, 9:00 AM: Not logged in to X.');
  await main.click('#tab-dashboard .banner.bad button::-p-text(Log in to Twitter)');
  // Its time has passed, so it is not published automatically.
  await main.reads('#tab-dashboard .banner.bad .reason', 'Planned for Tue, Sep 15, 9:00 AM: “Text of a”');
  await main.click('#tab-dashboard .banner.bad button::-p-text(Delete)');
  await main.click('.question button::-p-text(Delete)');
  // The card learns from this message that the items have changed. By now only b is left, which
  // was withheld and is offered for removal instead of a login.
  await main.send('calendar-updated', { agentId: 'poster' });
  await main.page.waitForSelector('#tab-dashboard .banner.bad button::-p-text(Remove)');
  await main.click('#tab-dashboard .banner.bad button::-p-text(Open)');
  await main.page.waitForSelector('#post-detail-modal');
});

test('card and calendar say which planned texts wait, and who plans one hears what would keep it', async () => {
  const paused = { ...poster, schedulerOn: false, pausedAt: 5 };
  const item = (id: string, more: object = {}) => ({
    id,
    type: 'post' as const,
    content: 'Text',
    context: {},
    scheduledAt: at(4, 9),
    ...more,
  });
  const context = { type: 'post', isHeld: true as const, note: 'It waits until you start the agent.' };
  await open([planned('a', at(4, 9), { context })], {
    agents: [paused],
    answers: {
      getScheduledItems: [item('a'), item('b'), item('c', { _askedAt: 6 }), item('d', { status: 'failed' })],
      rescheduleScheduledItem: { ok: true, heldBack: 'The account rests.' },
    },
  });
  await main.page.waitForSelector('[data-event=a].paused[aria-label*="waits: agent paused"]');
  await main.page.focus(mark('a'));
  await main.page.keyboard.down('Shift');
  await main.page.keyboard.press('ArrowDown');
  await main.page.keyboard.up('Shift');
  await toast(/ As things are, it will wait: The account rests.$/);
  await main.click('nav button::-p-text(Agents)');
  await main.reads('#auto-state-poster', 'Paused');
  await main.reads('#next-run-poster', '· 2 planned posts wait');
});

test('texts whose time has passed are planned again, at the same time of day and with the same gaps', async () => {
  // Day -1 is the Sunday before the week that is shown. Both texts are late by the clock of
  // Wednesday, and they lie one day and eight hours apart.
  const late = (id: string, day: number, hour: number) => ({
    id,
    type: 'post' as const,
    content: `Text of ${id}`,
    context: {},
    scheduledAt: at(day, hour),
    status: 'failed' as const,
    reason: 'too-late',
  });
  // The answer to the retry moves no event. The calendar therefore contains a from the start, so
  // that the dialog at the end has something to show.
  await open([planned('a', at(2, 17))], {
    answers: {
      getScheduledItems: (id) => (id === 'poster' ? [late('a', -1, 9), late('b', 0, 17)] : []),
      retryScheduledItem: { ok: true },
    },
  });
  await main.click('nav button::-p-text(Agents)');
  await main.reads('#tab-dashboard .banner.bad b', 'A planned post waits for your word, and 1 more');
  await main.click('#tab-dashboard .banner.bad button::-p-text(Plan anew)');
  // Both move by four whole days: Sunday 9:00 to Thursday 9:00, and Monday 17:00 to Friday 17:00.
  // Three days would not do, since Wednesday 9:00 has passed at 11:35. One common shift keeps the
  // gap between them.
  expect(await main.called('retryScheduledItem', 2)).toEqual([
    { agentId: 'poster', itemId: 'a', scheduledAt: at(3, 9) },
    { agentId: 'poster', itemId: 'b', scheduledAt: at(4, 17) },
  ]);
  await main.reads('#post-detail-modal h2', 'Scheduled post');
});

// Each row gives the reason of the refusal, the label of the button, the request it must cause and
// its payload. As constants, the names of the requests keep their literal types, which called can
// then be given.
test.each([
  ['other-language', 'Open LinkedIn', 'openInAppBrowser', { url: 'https://www.linkedin.com/feed/' }],
  ['other-account', 'Try again', 'retryScheduledItem', { agentId: 'poster', itemId: 'a' }],
] as const)(
  'the card of a planned text refused for "%s" offers "%s"',
  async (reason, way, asked, payload) => {
    const refused = {
      id: 'a',
      type: 'post' as const,
      content: 'Ask for money first.',
      context: {},
      scheduledAt: at(2, 9),
      status: 'failed' as const,
      reason,
      error: 'LinkedIn refused it.',
    };
    await open([], {
      agents: [agent('poster', { platform: 'linkedin-post' })],
      answers: { getScheduledItems: [refused] },
    });
    await main.click('nav button::-p-text(Agents)');
    await main.click(`#tab-dashboard .banner.bad button::-p-text(${way})`);
    expect(await main.called(asked)).toEqual([payload]);
  },
);

describe('empty hours', () => {
  test('become a post, which can be taken back without losing its text', async () => {
    await open([]);
    await main.page.click(slot(3, 16));
    await main.click('.menu button::-p-text(Create post…)');
    await main.page.type('#compose-text', 'Half of it');
    // However the form was closed, the text is kept.
    await main.page.keyboard.press('Escape');
    await main.gone('#post-detail-modal');
    await main.page.click(slot(3, 16));
    await main.click('.menu button::-p-text(Create post…)');
    await main.page.waitForSelector('#compose-text');
    await main.page.type('#compose-text', ' and the rest.');
    await press('Schedule');
    await toast('Scheduled for Thu, Sep 17, 4:00 PM, as Poster on X.');
    // The page makes up the id of the new post, so it is taken from the request to find the event
    // in the calendar.
    const [{ item }] = await main.called('saveScheduledItem');
    expect(item).toMatchObject({ type: 'post', context: {}, scheduledAt: at(3, 16) });
    // Looks only for the first piece of the text, because it leaves open where in the kept text
    // the second piece was typed.
    expect(item.content).toContain('Half of it');
    await stands(item.id, 3, '4:00');
    await undo();
    await main.gone(mark(item.id));
  });

  test('become a post of the account that it was written for, however the form was left', async () => {
    const client = (id: string) =>
      agent(id, { personaName: id, platform: 'twitter-post', twitterHandle: `${id}_vienna` });
    await open([], { agents: [client('bakery'), client('gym')] });
    const write = () => main.click('.cal-toolbar button::-p-text(Write a post)');
    // Reads the form as agent, text and time. With a single possible account there is no field to
    // choose it, so the failed reading is turned into a fixed word that can be compared.
    const form = async () => [
      await main.value('#compose-agent').catch(() => 'only one'),
      await main.value('#compose-text'),
      await main.value('#compose-when'),
    ];
    const leave = async () => {
      await main.page.keyboard.press('Escape');
      await main.gone('#post-detail-modal');
    };
    await write();
    expect(await form()).toEqual(['', '', '2026-09-16T12:00']);
    await main.page.select('#compose-agent', 'gym');
    await main.page.type('#compose-text', 'New routes!');
    // A value set by a script fires no event, so the input event is sent by hand. It bubbles, so
    // that listeners further up in the page hear it as well.
    await main.page.$eval('#compose-when', (field) => {
      (field as HTMLInputElement).value = '2026-09-18T17:00';
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
    await leave();

    // The first click on an account hides it, so only the bakery is left and the form has no
    // choice of account. The text for the gym must not appear there, or it could be published
    // under the wrong name. The time is also back at the next full hour.
    await main.click('#cal-agent-gym');
    await write();
    await main.reads('#post-detail-modal .detail-meta b', 'bakery');
    expect(await form()).toEqual(['only one', '', '2026-09-16T12:00']);
    await main.page.type('#compose-text', 'Rolls!');
    await leave();

    // Now the gym is shown again and the bakery is hidden. The draft returns with both its text
    // and its time, and the text begun for the bakery stays out of it.
    await main.click('#cal-agent-gym');
    await main.click('#cal-agent-bakery');
    await write();
    expect(await form()).toEqual(['only one', 'New routes!', '2026-09-18T17:00']);
    await press('Schedule');
    await toast('Scheduled for Fri, Sep 18, 5:00 PM, as @gym_vienna on X.');
    expect(await main.called('saveScheduledItem')).toMatchObject([
      { agentId: 'gym', item: { content: 'New routes!', scheduledAt: at(4, 17) } },
    ]);
  });

  test('have a menu that does not open under the pointer, with posts first', async () => {
    await open([]);
    await main.page.click(slot(3, 16));
    await main.page.waitForSelector('.menu');
    expect((await main.texts('.menu button'))[0]).toBe('Create post…');
    // A click lands in the middle of the slot, so this is the point where the pointer is. If the
    // menu covered it, the topmost element there would be part of the menu, and a second click
    // would choose an entry unseen.
    const hit = await main.page.$eval(slot(3, 16), (cell) => {
      const { left, top, width, height } = cell.getBoundingClientRect();
      return document.elementFromPoint(left + width / 2, top + height / 2) === cell;
    });
    expect(hit).toBe(true);
  });

  test('offer no text for an agent that could not publish it', async () => {
    await open([], { agents: [agent('posts', { platform: 'reddit-post' })] });
    await main.page.click(slot(3, 16));
    await main.click('.menu button::-p-text(Create post…)');
    await main.reads('#post-detail-modal .save-hint', 'This agent cannot publish a written post.');
    await main.page.waitForSelector('#post-detail-modal button:disabled::-p-text(Generate)');
  });

  test('in the past offer to start a run at once, after a question', async () => {
    await open([]);
    await main.click(slot(1, 14));
    await main.click('.menu button::-p-text(Run Maya)');
    await main.click('.question button::-p-text(Start now)');
    await toast('Maya starts now.');
  });

  test('plan nothing on a double click, but show the menu', async () => {
    // Thirty agents make the menu long, which makes it harder to place beside the pointer. The
    // second click must still not hit an entry and plan a run.
    const many = Array.from({ length: 30 }, (_, index) => agent(`a${index}`, { personaName: `A${index}` }));
    await open([], { agents: many });
    await main.page.click(slot(3, 14), { count: 2 });
    await main.page.waitForSelector('.menu');
    expect(main.count('scheduleAgentRun')).toBe(0);
  });

  test('become a schedule for Thursday mornings, and the user sees what it replaces', async () => {
    // The agent already has a schedule with revision 7, and the server's answer to the new one
    // carries 8. The requests below must name the revision they build on: 7 for saving and 8 for
    // undoing.
    const busy = { ...poster, automationSchedule: rule({ id: 'old', revision: 7 }), schedulerOn: true };
    const schedule = { ...rule({ revision: 8 }) };
    const answer = { ok: true, schedule, catalog: catalogOf([busy]).catalog } as const;
    await open([], { agents: [busy], answers: { saveRecurringAutomation: answer } });
    // Dragged upwards on purpose: the selection starts at 11 and ends at 9, and must still give 9
    // to 12. The lower slot counts up to its end.
    await drag(slot(3, 11), slot(3, 9));
    await main.reads('#block-modal-title', 'Thursday · 9:00 AM – 12:00 PM');
    // Three hours are 180 minutes, which makes nine steps of 20 minutes, and the run at the start
    // counts too: 9 + 1 = 10.
    await main.reads('#block-modal .well', '10 runs per Thursday');
    await main.reads('#block-modal .banner', /^Replaces: Weekdays · 9 AM–5:30 PM/);
    await main.click('#block-modal .primary');
    await main.click('.question .primary');
    const saved = { daysOfWeek: [4], startTime: '09:00', endTime: '12:00', frequencyMinutes: 20 };
    expect(await main.called('saveRecurringAutomation')).toMatchObject([
      { schedule: saved, expectedRevision: 7 },
    ]);
    await toast(/^Poster runs Thursday/);
    await undo();
    // Where a schedule was replaced, undo is a second saving, this time with the old hours up to
    // 17:30.
    const [, back] = await main.called('saveRecurringAutomation', 2);
    expect(back).toMatchObject({ expectedRevision: 8, schedule: { startTime: '09:00', endTime: '17:30' } });
  });

  test('become a schedule, and undoing it restores the interval of an agent that ran all day', async () => {
    const steady = { ...poster, postFreqHrs: 5, schedulerOn: true, nextRunAt: at(2, 13) };
    const answer = {
      ok: true,
      schedule: rule({ revision: 1 }),
      catalog: catalogOf([steady]).catalog,
    } as const;
    await open([], { agents: [steady], answers: { saveRecurringAutomation: answer } });
    await drag(slot(3, 9), slot(3, 10));
    await main.click('#block-modal .primary');
    await toast(/^Poster runs Thursday/);
    await undo();
    // There was no earlier schedule to save again. Undo therefore takes three requests: it cancels
    // the new schedule, starts the agent again and gives it back its interval of five hours.
    expect(await main.called('startScheduler')).toEqual(['poster']);
    expect(await main.called('mutateAutomationSchedule')).toMatchObject([{ action: 'cancel' }]);
    expect(await main.called('applyAgentPatch')).toEqual([{ agentId: 'poster', patch: { postFreqHrs: 5 } }]);
  });

  // The number at the end of a row says how often undo must stop the agent: once if it had been
  // paused before, and not at all if it merely had no schedule.
  test.each([
    ['paused', { pausedAt: at(1, 9) }, 1],
    ['without a schedule', {}, 0],
  ])(
    'offer an agent that posts on Reddit only what it may do; undo restores one that was %s',
    async (_was, more, stops) => {
      const posts = { ...poster, platform: 'reddit-post' as const, ...more };
      const schedule = rule({ revision: 1 });
      const answer = { ok: true, schedule, catalog: catalogOf([posts]).catalog } as const;
      await open([], { agents: [posts], answers: { saveRecurringAutomation: answer } });
      await drag(slot(3, 9), slot(3, 10));
      await main.reads('#block-modal [name="minutes"]', 'Once a day');
      await main.reads('#block-modal .well', '1 run per Thursday');
      await main.click('#block-modal .primary');
      const [saved] = await main.called('saveRecurringAutomation');
      // 1440 minutes are a whole day, so two selected hours still give one run per Thursday.
      expect(saved.schedule).toMatchObject({ frequencyMinutes: 1440, daysOfWeek: [4] });
      await undo();
      expect(await main.called('mutateAutomationSchedule')).toMatchObject([{ action: 'cancel' }]);
      expect(main.count('stopScheduler')).toBe(stops);
    },
  );

  test('in the past cannot be planned for this week only, and the user sees why', async () => {
    await open([]);
    // Tuesday from 9 to 11 is over by Wednesday. The dialog opens nevertheless, and only saving it
    // for this week is refused, before any request is made.
    await drag(slot(1, 9), slot(1, 10));
    await main.click('#block-modal label::-p-text(Just this week)');
    await main.click('#block-modal .primary');
    await main.reads('#block-modal .error', 'This time has passed, so nobody would run.');
    expect(main.count('saveTemporaryAutomation')).toBe(0);
  });

  test('can also be selected from the keyboard', async () => {
    await open([]);
    await main.page.focus(slot(3, 9));
    const { keyboard } = main.page;
    // Without Shift the arrow only moves the focus, from 9 to 10. With Shift it extends the
    // selection to the slot of 11, which ends at 12. The dialog is expected once Shift is
    // released.
    await keyboard.press('ArrowDown');
    await keyboard.down('Shift');
    await keyboard.press('ArrowDown');
    await main.reads('.cal-block', '10:00 – 12:00');
    await keyboard.up('Shift');
    await main.reads('#block-modal-title', 'Thursday · 10:00 AM – 12:00 PM');
  });
});

describe('a planned text', () => {
  const openPost = async (fields: Fields = {}, answers: Answers = {}) => {
    await open([planned('p', at(3, 9), fields)], { answers });
    await main.click(mark('p'));
    await main.page.waitForSelector('#scheduled-text');
  };
  // Replaces the whole text, unlike typing, which adds to what is there.
  const write = (text: string) => main.page.locator('#scheduled-text').fill(text);
  const hint = (text: string) => main.reads('.save-hint', text);

  test('is saved by itself; a text that cannot be saved stays in the field and is never published', async () => {
    await openPost();
    await write('Good');
    // Leaving the page must save at once what is still waiting for its delay. The test lets no
    // time pass before it expects the request.
    await main.page.evaluate(() => dispatchEvent(new Event('beforeunload')));
    await main.called('updateScheduledItem');
    await write('Better');
    await main.pass(600);
    await hint('Saved ✓');
    // One character above the limit of 280. The list of saved texts below therefore ends with the
    // one before it, and the post cannot be published, since the stored text differs from what the
    // user sees.
    await write('x'.repeat(281));
    await main.pass(600);
    await hint('Too long for Twitter Post — trim to 280 to save');
    expect(await main.has('#post-detail-modal button:disabled::-p-text(Post now)')).toBe(true);
    expect((await main.called('updateScheduledItem')).map(({ content }) => content)).toEqual([
      'Good',
      'Better',
    ]);
    await main.page.focus('#scheduled-text');
    await write('Best');
    await main.page.focus('#post-detail-modal [aria-label="Date and time"]');
    // Leaving the field ends the editing and reports it. The original is the text before the first
    // change, not one of the versions that were saved in between.
    const [{ entry }] = await main.called('saveFeedback');
    expect(entry).toMatchObject({ action: 'edited', original: 'Text of p', final: 'Best', teach: true });
  });

  test('teaches the agent what the user writes, and not what it has written anew itself', async () => {
    await openPost(
      {},
      {
        regenBacklogItem: { ok: true, content: 'Another text' },
        improvePost: { ok: true, improved: 'A better text' },
      },
    );
    // The new text arrives some time after the click, so the test waits for the field to hold it.
    // Leaving the field earlier would test the old text.
    const text = (now: string) =>
      main.page.waitForFunction(
        (wanted) => document.querySelector<HTMLTextAreaElement>('#scheduled-text')?.value === wanted,
        {},
        now,
      );
    const leave = () => main.page.focus('#post-detail-modal [aria-label="Date and time"]');
    await press('Regenerate');
    await text('Another text');
    await main.page.focus('#scheduled-text');
    await leave();
    await main.click('#post-detail-modal .improve');
    await text('A better text');
    await main.page.focus('#scheduled-text');
    await leave();
    await write('My text');
    await leave();
    const taught = await main.called('saveFeedback');
    // Three times the field is left, but only the last time follows an edit by the user. The pair
    // starts from the latest text of the agent, not from the one that was planned at first.
    expect(taught.map(({ entry }) => [entry.original, entry.final])).toEqual([['A better text', 'My text']]);
  });

  test('can be restored after it was deleted, also at the second attempt', async () => {
    // The stored item has a title in its context, which the calendar event lacks. So the
    // comparison at the end shows that the stored item is brought back, and not one rebuilt from
    // the event.
    const item = {
      id: 'p',
      type: 'post' as const,
      content: 'Text of p',
      context: { title: 'Late payers' },
      scheduledAt: at(3, 9),
    };
    const events = [planned('p', at(3, 9))];
    let isFull = true;
    await open(events, {
      answers: {
        getScheduledItems: [item],
        saveScheduledItem() {
          // The first attempt changes no event. The variable is read at each call, so setting it
          // to false makes the next attempt succeed without replacing the answer.
          if (isFull) return { ok: false, error: 'The disk is full.' };
          events.push(planned('p', at(3, 9)));
          return { ok: true };
        },
      },
    });
    await main.click(mark('p'));
    await press('Delete');
    await main.gone(mark('p'));
    await undo();
    await toast('The disk is full.');
    isFull = false;
    await undo();
    await stands('p', 3, '9:00');
    const back = { agentId: 'poster', item, isBack: true };
    // The second attempt sends exactly what the first one sent, so a failure must not use up the
    // deleted item.
    expect(await main.called('saveScheduledItem', 2)).toEqual([back, back]);
  });

  test('is published now, unless the user takes it back or it is refused', async () => {
    const refusal = { ok: false, error: 'Daily limit reached.' } as const;
    await openPost({}, { executeScheduledItemNow: refusal });
    await press('Post now');
    await toast('Posting…');
    await main.click(`${mark('p')}.running`);
    await main.page.waitForSelector('#post-detail-modal button:disabled::-p-text(Posting…)');
    await main.click('.modal-close-btn');
    await undo();
    await main.page.waitForSelector(`${mark('p')}.planned`);
    // Publishing waits five seconds for a change of mind. Six seconds go by here, so a timer that
    // undo had left running would have fired.
    await main.pass(6000);
    expect(main.count('executeScheduledItemNow')).toBe(0);

    await main.click(mark('p'));
    await press('Post now');
    await toast('Posting…');
    await main.pass(5000);
    await toast('Daily limit reached.');
    // After a refusal the event is planned again and no longer looks as if it were being posted.
    await main.page.waitForSelector(`${mark('p')}.planned`);

    await main.click(mark('p'));
    await press('Post now');
    await toast('Posting…');
    // The one request is that of the refused attempt above; the new one is still waiting. Leaving
    // the page sends it at once, since nobody would be there when the delay ends.
    expect(main.count('executeScheduledItemNow')).toBe(1);
    await main.page.evaluate(() => dispatchEvent(new Event('beforeunload')));
    await main.called('executeScheduledItemNow', 2);
  });

  test('moves with its date field; a half-typed date in the past publishes nothing', async () => {
    await openPost();
    const field = '#post-detail-modal [aria-label="Date and time"]';
    // Takes the focus first, because the question about a past date comes when the field is left.
    // The value is handed over as an argument, since the inner function runs in the page and
    // cannot see variables of the test.
    const enter = async (value: string) => {
      await main.page.focus(field);
      await main.page.$eval(
        field,
        (element, value) => {
          (element as HTMLInputElement).value = value;
          element.dispatchEvent(new Event('change', { bubbles: true }));
        },
        value,
      );
    };
    // Someone who types the 28th passes through the 2nd, which is in the past. As long as the
    // field has the focus, this must cause neither a question nor a request. Only the 28th, which
    // is day 14 here, is sent.
    await enter('2026-09-02T09:00');
    await enter('2026-09-28T09:00');
    expect(await main.called('rescheduleScheduledItem')).toMatchObject([{ scheduledAt: at(14, 9) }]);
    await enter('2026-09-02T09:00');
    // Leaving the field with the past date brings the question. Its first button declines, and the
    // field returns to the last date that was accepted.
    await main.page.focus('#scheduled-text');
    await main.click('.question button:first-child');
    await main.page.waitForFunction(
      (selector) => (document.querySelector(selector) as HTMLInputElement).value === '2026-09-28T09:00',
      {},
      field,
    );
    expect(main.count('rescheduleScheduledItem')).toBe(1);
  });

  test('is not published while it is open', async () => {
    let stored = () => {};
    // The saving stays unfinished until the test calls stored. Before the page has asked, stored
    // does nothing, so the test must wait for the request first.
    const updateScheduledItem = () =>
      new Promise<never>((next) => (stored = () => next({ ok: true } as never)));
    await openPost({ ts: NOW + 30_000 }, { updateScheduledItem });
    await main.reads('.scheduled-text > small', 'It does not go out while this is open.');
    const text = { agentId: 'poster', textId: 'p' };
    expect(await main.called('setTextOpen')).toEqual([{ ...text, isOpen: true }]);
    // The post was due in 30 seconds, so its time comes while the dialog is open.
    await main.pass(40_000);
    await main.reads('.scheduled-text > small', 'Its time has come. It goes out once you close this.');
    await write('Half of');
    await main.page.keyboard.press('Escape');
    await main.called('updateScheduledItem');
    // The dialog is closed, but the text is still being saved. If it were released now, the
    // version before the last edit could go out. The second message may therefore come only after
    // the saving has ended.
    expect(main.count('setTextOpen')).toBe(1);
    stored();
    expect((await main.called('setTextOpen', 2))[1]).toEqual({ ...text, isOpen: false });
  });

  test('is not sent while it is open if it is an e-mail', async () => {
    const context = {
      messageId: '7',
      campaignId: 'c',
      subject: 'Hi',
      toEmail: 'bea@example.org',
      toName: '',
      company: '',
    };
    const email = planned('sched-email-7', NOW + 30_000, { kind: 'scheduled-email', context });
    await open([email]);
    await main.click(mark('sched-email-7'));
    // An e-mail is held by the id of its message, 7, and not by the id of its event in the
    // calendar.
    expect(await main.called('setTextOpen')).toEqual([{ agentId: 'poster', textId: '7', isOpen: true }]);
    // The second open below replaces main, and afterEach would then close only the new page.
    await main.close();
    // Editing an e-mail whose sending was stopped does not plan it again.
    const stopped = planned('sched-email-7', NOW - 30_000, {
      kind: 'scheduled-email',
      context: { ...context, error: SENDING_STOPPED },
    });
    await open([stopped], { answers: { updateEmailDraft: { ok: true } } });
    await main.click(mark('sched-email-7'));
    await main.reads('#post-detail-modal .scheduled-text', /Waits: Sending was stopped\./);
    await main.page.locator('#post-detail-modal textarea').fill('Half of');
    await main.pass(1000);
    await main.called('updateEmailDraft');
    expect(main.count('rescheduleEmail')).toBe(0);
    // A double click sends it only once, with everything that was typed.
    let stored = () => {};
    // The saving is held open, so that both presses of the button fall into the time before it
    // ends. The e-mail is then sent once, and only after the dialog has stored the last text.
    main.answers.updateEmailDraft = () => new Promise((next) => (stored = () => next({ ok: true })));
    main.answers.sendEmailNow = { ok: true };
    await main.page.locator('#post-detail-modal textarea').fill('The whole text');
    await press('Send now');
    await press('Send now');
    // The first of these two requests is the one for the shorter text above.
    await main.called('updateEmailDraft', 2);
    stored();
    await main.gone('#post-detail-modal');
    await toast('Sending to bea@example.org — watch the Outreach tab for progress.');
    expect(await main.called('sendEmailNow')).toEqual([{ agentId: 'poster', messageId: '7' }]);
  });

  test('that failed for want of a login offers it, and makes room for the page where the user logs in', async () => {
    const context = { content: 'Hello', error: 'Not logged in to X.', reason: 'login_required' };
    await openPost(
      { status: 'failed', title: 'Failed post', context },
      { openBrowserForLogin: { ok: true, error: null } },
    );
    await press('Log in to Twitter');
    await main.called('openBrowserForLogin');
    await main.gone('#post-detail-modal');
  });

  test('that failed is tried again at the new time', async () => {
    await openPost({ status: 'failed', title: 'Failed post' }, { retryScheduledItem: { ok: true } });
    await main.page.$eval('#post-detail-modal [aria-label="Date and time"]', (field) => {
      (field as HTMLInputElement).value = '2026-09-19T09:00';
      field.dispatchEvent(new Event('change', { bubbles: true }));
    });
    // The event in the array is still marked as failed, because this answer changes nothing there.
    // The dialog itself must show that the text is planned again.
    await main.reads('#post-detail-modal .banner', 'It goes out at its new time.');
    await main.reads('#post-detail-modal-title', 'Scheduled post');
    // A failed text goes through the retry with the new time. Saturday the 19th is day 5.
    expect(await main.called('retryScheduledItem')).toEqual([
      { agentId: 'poster', itemId: 'p', scheduledAt: at(5, 9) },
    ]);
  });

  // Day 3 is still to come, so the approved text keeps its time. Day 1 is over, so the user is
  // asked and the text goes out at once.
  test.each([
    [3, 'Thu, Sep 17, 9:00 AM'],
    [1, 'now'],
  ])('that nobody has read waits for approval, and on day %i goes out %s', async (day, when) => {
    await openPost({
      ts: at(day, 9),
      context: {
        type: 'reply',
        awaitsApproval: true,
        targetCommentText: 'Who pays?',
        targetCommentAuthor: 'bea',
      },
    });
    await main.reads('.quoted', 'Replying to u/bea Who pays?');
    await press('Approve');
    if (when === 'now') await main.click('.question button::-p-text(Start now)');
    await toast(`Approved. It goes out ${when}, as Poster on X.`);
    expect(await main.called('updateScheduledItem')).toMatchObject([{ approved: true }]);
  });

  test('links to the post that it answers, and closes its dialog', async () => {
    const postUrl = 'https://reddit.com/post';
    await openPost({ context: { type: 'reply', postUrl, tweetText: 'Who pays?', author: 'Bea Lind' } });
    await main.reads('.quoted p', 'Who pays?');
    await main.reads('.detail-meta', /↳ Bea Lind/);
    await press('view target ↗');
    await main.page.waitForFunction(() => !document.querySelector('#post-detail-modal'));
    // The dialog may be gone before the page is opened, so the request is polled for and not read
    // once.
    await expect.poll(() => main.called('openInAppBrowser')).toEqual([{ url: postUrl }]);
  });
});

test('the buttons of a new post do not move when the pointer reaches them', async () => {
  await open([planned('r', at(3, 9), { kind: 'scheduled-run', content: '', context: { note: '' } })]);
  await main.click(mark('r'));
  await main.page.waitForSelector('.improve');
  /** Waits until nothing moves any more. */
  const place = () =>
    main.page.$eval('#post-detail-modal', async (modal) => {
      // Opening the dialog and hovering may both start animations. A position measured halfway
      // would differ even if the layout did not move.
      await Promise.all(modal.getAnimations({ subtree: true }).map(({ finished }) => finished));
      // A DOMRect would lose its numbers on the way from the page to the test, so it is turned
      // into a plain object first.
      return modal.querySelector('.primary')?.getBoundingClientRect().toJSON();
    });
  const before = await place();
  await main.page.hover('.improve');
  expect(await place()).toEqual(before);
});

test('a run becomes a reply, and the user gets time to read it', async () => {
  // The run is due one minute after the set clock. A reply planned for that time could hardly be
  // read before, which is why the request further down names a time 15 minutes from now.
  const run = planned('r', at(2, 11, 36), {
    kind: 'scheduled-run',
    title: 'Run agent',
    content: '',
    context: { note: '' },
    agentId: 'maya',
    agentName: 'Maya',
    platform: 'reddit-reply',
  });
  const draft = { id: 'd', type: 'reply', content: 'Ask first.', context: { postText: 'How?' } } as const;
  let answer: Awaited<ReturnType<typeof tarvo.generateRunDraft>> = { ok: false, error: 'Nobody asked.' };
  // The answer is a function that reads the variable anew, so assigning another value changes what
  // the next request gets.
  await open([run], { answers: { generateRunDraft: () => answer } });
  await main.click(mark('r'));
  await press('Find Target');
  await toast('Nobody asked.');
  answer = { ok: true, draft, item: { ...draft, scheduledAt: 0, awaitsApproval: true } };
  await press('Find Target');
  await main.page.waitForSelector('#scheduled-text');
  expect(await main.value('#scheduled-text')).toBe('Ask first.');
  const asked = await main.called('generateRunDraft', 2);
  expect(asked[1]).toEqual({ agentId: 'maya', runId: 'r', scheduledAt: NOW + HOUR / 4 });

  // If the user is doing something else by then, the dialog does not open.
  await main.page.keyboard.press('Escape');
  // Holds the second search open, so that the user can turn to another tab in the meantime.
  // Waiting for the third request makes sure that found is the real one before it is called.
  let found = () => {};
  main.answers.generateRunDraft = () => new Promise((next) => (found = () => next(answer)));
  await main.click(mark('r'));
  await press('Find Target');
  await main.called('generateRunDraft', 3);
  await main.click('nav button::-p-text(Analytics)');
  await main.pass(2000);
  await main.page.keyboard.press('Tab');
  found();
  await toast('Maya has written a reply for you to read.');
  expect(await main.has('#tab-calendar:not([hidden]), #scheduled-text')).toBe(false);
  // The link of this toast undoes nothing: it leads to the calendar and opens the text that was
  // held back from view.
  await undo();
  await main.page.waitForSelector('#tab-calendar:not([hidden])');
  expect(await main.value('#scheduled-text')).toBe('Ask first.');
});

test('other weeks are loaded when they are shown, and keys do not change the week while a dialog is open', async () => {
  // Day 49 is Monday, November 2, seven weeks on. The date is built from local parts, so it stays
  // at 10:00 even if the clocks change in between.
  await open([planned('far', at(49, 10)), planned('p', at(3, 9))]);
  const { keyboard } = main.page;
  for (let week = 0; week < 7; week++) await keyboard.press('ArrowRight');
  await stands('far', 49, '10:00');
  await main.click(mark('far'));
  await main.page.waitForSelector('#post-detail-modal');
  // The focus lies on a button, where an arrow key has no use of its own. In a text field it would
  // only move the caret, and the test would prove nothing.
  await main.page.focus('.modal-close-btn');
  await keyboard.press('ArrowRight');
  await keyboard.press('Escape');
  await main.reads('.cal-toolbar h2', 'Nov 2 – Nov 8, 2026');
  await main.click('.cal-toolbar button::-p-text(Today)');
  await stands('p', 3, '9:00');
  // Every run changes the agents. That must not change the week that is shown.
  await keyboard.press('ArrowLeft');
  await main.send('calendar-updated', { agentsChanged: true });
  // Waits until the agents have been read again, since before that the heading would be right in
  // any case.
  await main.called('getAgents');
  await main.reads('.cal-toolbar h2', 'Sep 7 – Sep 13, 2026');
});

test('an update does not replace the event under the pointer', async () => {
  const events = [planned('p', at(3, 9))];
  await open(events);
  await main.page.hover(mark('p'));
  // The old event is replaced in the data while the pointer rests on it. A reading now would take
  // it away just as the user is about to click.
  events[0] = planned('q', at(3, 9));
  const reads = main.count('getCalendarEvents');
  await main.send('calendar-updated', { agentId: 'poster' });
  await main.pass(5000);
  // The update is put off, not dropped: after the pointer has left, half a second is enough for
  // the new event to appear.
  expect(main.count('getCalendarEvents')).toBe(reads);
  await main.page.mouse.move(5, 5);
  await main.pass(500);
  await main.page.waitForSelector(mark('q'));
});

test('an e-mail that another program cancels disappears from the calendar', async () => {
  const events = [planned('mail', at(3, 9), { platform: 'email-outreach' })];
  await open(events);
  await stands('mail', 3, '9:00');
  // The array is changed in place, and the message names an agent other than the event's own. The
  // calendar must read its events again all the same.
  events.pop();
  await main.send('outreach-email-updated', { agentId: 'profile' });
  await main.gone(mark('mail'));
});

test('times are shown in the time zone and the format of the user', async () => {
  // The moment is given in UTC, because at uses the zone of the machine. Berlin is two hours ahead
  // in September, so 22:30 on Thursday becomes 0:30 on Friday, which is day 4.
  await open([planned('p', Date.UTC(2026, 8, 17, 22, 30))]);
  const session = await main.page.createCDPSession();
  await session.send('Emulation.setTimezoneOverride', { timezoneId: 'Europe/Berlin' });
  await session.send('Emulation.setLocaleOverride', { locale: 'de-DE' });
  // The page is loaded again after the overrides, so that it starts with the new zone and
  // language. It then needs its agents and the tab once more.
  await main.reload();
  await main.send('init', initial([poster, maya]));
  await main.click('nav button::-p-text(Schedule)');
  await stands('p', 4, '0:30');
  await main.reads('.cal-hours span:last-child', '23:00');
  await session.detach();
});

test('the calendar follows the user into another time zone', async () => {
  await open([planned('p', at(3, 20))]);
  await stands('p', 3, '8:00');
  const session = await main.page.createCDPSession();
  const timezoneId = 'Asia/Tokyo';
  const there = new Intl.DateTimeFormat('en-US', { timeZone: timezoneId, day: 'numeric', hour: 'numeric' });
  // The zone of the machine is not fixed, so the expected day and hour are computed. The parts
  // come as day, separator and hour, hence the gap. On a machine in UTC, 20:00 on the 17th is 5 AM
  // on the 18th, which is day 4.
  const [{ value: date }, , { value: hour }] = there.formatToParts(at(3, 20));
  await session.send('Emulation.setTimezoneOverride', { timezoneId });
  // Nothing is reloaded here. The page has to notice the new zone by itself within a minute.
  await main.pass(60_000);
  await stands('p', Number(date) - 14, `${hour}:00`);
  await main.page.waitForSelector(`${mark('p')}[data-tip^="${hour}:00"]`);
  await session.detach();
});

test('the calendar moves on to the new week on Monday if it showed the current one', async () => {
  // One minute before midnight on Sunday. The event belongs to the next week, so it can appear
  // only if the calendar moves on without any action by the user.
  await open([planned('p', at(7, 9))], { clock: at(6, 23, 59) });
  await main.reads('.cal-toolbar h2', 'Sep 14 – Sep 20, 2026');
  await main.pass(60_000);
  await stands('p', 7, '9:00');
});

test('the card of an agent links to its next free hour', async () => {
  await open([planned('p', at(3, 9)), planned('m', at(3, 12), { agentId: 'maya' })]);
  await main.click('nav button::-p-text(Agents)');
  await main.click('#auto-menu-maya button');
  await main.click('.menu button::-p-text(Open calendar…)');
  await main.pass(0);
  // At 11:35 the next full hour is 12:00 on Wednesday. The event of the other agent disappears,
  // because the link shows the calendar for Maya alone.
  await main.reads('.cal-day .menu-head', 'Wed 12:00 PM');
  await main.gone(mark('p'));
  await main.click('.menu button::-p-text(Run Maya)');
  await toast('Maya runs Wed, Sep 16, 12:00 PM.');
  expect(await main.called('scheduleAgentRun')).toEqual([{ agentId: 'maya', runAt: at(2, 12) }]);
});

test('the list next to the week shows when each agent runs next, or that it is paused', async () => {
  const resting = { ...poster, automationSchedule: rule({ enabled: false }) };
  const windows = {
    poster: [window('a', { enabled: false, nextRunAt: at(3, 8) }), window('b', { nextRunAt: at(3, 9) })],
    maya: [window('c', { enabled: false, nextRunAt: at(3, 8) })],
  };
  const agents = [resting, maya];
  await open([], { agents, answers: { getAutomationCatalog: catalogOf(agents, windows) } });
  await main.reads('.next-runs li:first-child small', 'Next: Thu 9:00 AM');
  await main.reads('.next-runs li:last-child small', 'Paused');
});

test('many e-mails at the same hour hide no post, and can be hidden themselves', async () => {
  const profile = agent('profile', { platform: 'email-outreach', isOutreachProfile: true });
  const context = { messageId: '7', campaignId: 'c', subject: 'Hi', toEmail: 'bea@example.org' };
  const email = (minute: number) =>
    planned(`email-${minute}`, at(3, 11, minute), { kind: 'scheduled-email', agentId: 'profile', context });
  // Five e-mails, from 11:00 to 11:04, come before the post at 11:10 and could crowd it out of the
  // same hour.
  const events = [0, 1, 2, 3, 4].map(email);
  await open([...events, planned('p', at(3, 11, 10))], { agents: [poster, profile] });
  await main.page.waitForSelector(mark('p'));
  await main.reads('#cal-filter-list li:last-child', 'Emails');
  await main.click('#cal-agent-profile');
  await main.gone(mark('email-0'));
  await stands('p', 3, '11:10');
});

test('agents can be hidden in the calendar and get another colour', async () => {
  const reply = planned('m', at(3, 12), { agentId: 'maya', agentName: 'Maya' });
  await open([planned('p', at(3, 9)), reply], { agents: [poster, maya] as LiveAgent[] });
  await main.click('#cal-agent-maya');
  await main.gone(mark('m'));
  // With this click the last agent is switched off too, which would leave an empty calendar.
  await main.click('#cal-agent-poster');
  // If no agent is selected, all are shown.
  await stands('m', 3, '12:00');
  await main.click('#cal-filter-list .color-dot');
  await main.click('.palette [aria-label="Light red"]');
  expect(await main.called('applyAgentPatch')).toEqual([
    { agentId: 'poster', patch: { calendarColor: '#f87171' } },
  ]);
  // The event gets the new colour from the page itself; the agents in the answers still have the
  // old one.
  expect(await main.page.$eval(mark('p'), (event) => event.getAttribute('style'))).toContain('#f87171');
});
