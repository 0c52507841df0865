/*
 * Opens the main page in a browser with a fixed clock and checks how an agent's automation appears
 * in its row and is changed in the editor. `open` fills `known` and starts a page whose agent and
 * catalog requests are answered from it, so a test changes `known` when the page should find
 * another state at its next load. Tests then act through selectors or keys and compare visible
 * text and request payloads. `main` is the current page and is closed after each test, so `open`
 * has to come before any other helper.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import news from '../../src/pages/main/whats-new/whats-new.json' with { type: 'json' };
import { type LiveAgent, MINUTE, type TemporaryWindow } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';
import { catalogOf, rule, window } from './schedules.ts';

const pages = await launchPages();
afterAll(() => pages.close());

/** A Tuesday. */
const NOW = new Date(2026, 2, 3, 14, 0).getTime();
/**
 * The answer to a change that is refused. The row shows this error text itself, whereas the editor
 * shows its own sentence and a "Reload latest" button.
 */
const REVISED = { ok: false, error: 'It has another revision.', isStale: true } as const;
const card = '#agent-card-maya';
const modal = '#automation-modal';

let main: OpenPage;
afterEach(() => main.close());

/** The state of the main process. Tests change it like requests would. */
let known: { agent: LiveAgent; windows: TemporaryWindow[] };

/**
 * `fields` override those of the agent "maya", and `answers` are spread last, so they replace the
 * successful defaults.
 */
async function open(fields: Partial<LiveAgent> = {}, windows: TemporaryWindow[] = [], answers: Answers = {}) {
  known = { agent: agent('maya', fields), windows };
  const ok = { ok: true } as never;
  main = await pages.open('main', {
    storage: { local: { whatsNewSeen: news[0].version } },
    clock: NOW,
    answers: {
      // A function is evaluated for each request, so a later assignment to `known.agent` or
      // `known.windows` appears with the next load. A fixed value would freeze the state of the
      // start.
      getAgents: () => [known.agent],
      getAutomationCatalog: () => catalogOf([known.agent], { maya: known.windows }),
      stopScheduler: ok,
      startScheduler: ok,
      startAutomationNow: ok,
      mutateAutomationSchedule: ok,
      saveRecurringAutomation: ok,
      saveTemporaryAutomation: ok,
      ...answers,
    },
  });
  await main.send('init', initial([known.agent]));
  // After this call, the answer about the one-time windows has arrived.
  await main.called('getAutomationCatalog');
}

const row = (state: string | RegExp) => main.reads('#auto-state-maya', state);
const openEditor = async () => {
  await main.click('[data-auto-manage="maya"]');
  await main.page.waitForSelector(modal);
};
const press = (label: string) => main.click(`${modal} button::-p-text(${label})`);
/** In the visible form. */
const field = (name: string) => `${modal} form:not([hidden]) [name="${name}"]`;
/**
 * Replaces the value in one step, also in a select. The callback runs in the browser and cannot
 * see the variables of this file, so `value` is passed as an argument. An assignment from script
 * fires no event, so the page would not notice the new value without the `input` event below.
 */
const fill = (name: string, value: string) =>
  main.page.$eval(
    field(name),
    (element, value) => {
      (element as HTMLInputElement).value = value;
      element.dispatchEvent(new Event('input', { bubbles: true }));
    },
    value,
  );
const preview = (text: string | RegExp) => main.reads(`${modal} .preview`, text);
const submit = `${modal} footer .primary`;

describe('the button of the row', () => {
  const enabled = window('one', { nextRunAt: NOW + 1 });
  const paused = window('two', { nextRunAt: NOW + 2, enabled: false, revision: 4 });
  const mutate = (scheduleId: string, action: string, expectedRevision: number) => ({
    agentId: 'maya',
    scheduleId,
    action,
    expectedRevision,
  });

  // Each row ends with the one method that the same button must call, and its payloads. A payload
  // names the revision that the page last saw, such as 4 for "two". In the last row, the payloads
  // follow the order of the array, although "one" would run sooner.
  test.each([
    ['starts an agent without a schedule at its cadence', {}, [], 'startAutomationNow', ['maya']],
    ['stops a running agent', { schedulerOn: true }, [], 'stopScheduler', ['maya']],
    ['starts an agent that was stopped', { automationSchedule: rule() }, [], 'startScheduler', ['maya']],
    [
      'resumes a rule that was paused',
      { automationSchedule: rule({ enabled: false }) },
      [],
      'mutateAutomationSchedule',
      [mutate('recurring-maya', 'resume', 3)],
    ],
    [
      'pauses the windows that are active',
      {},
      [paused, enabled],
      'mutateAutomationSchedule',
      [mutate('one', 'pause', 1)],
    ],
    [
      'resumes all windows when none is active',
      {},
      [paused, { ...enabled, enabled: false }],
      'mutateAutomationSchedule',
      [mutate('two', 'resume', 4), mutate('one', 'resume', 1)],
    ],
  ] as const)('%s', async (_, fields, windows, method, payloads) => {
    await open(fields, [...windows]);
    // The `init` message is built from the agent alone; the windows come with the catalog. Without
    // this wait, the click could be handled as for an agent that has no windows.
    if (windows.length > 0) await row(/Scheduled|Paused/);
    await main.click('#btn-sched-maya');
    expect(await main.called(method, payloads.length)).toEqual(payloads);
    // The page then loads the agents again for the card.
    await main.called('getAgents');
  });

  test('says why a change was refused, and uses the latest schedule the next time', async () => {
    const refused = REVISED;
    await open({ automationSchedule: rule({ enabled: false }) }, [], { mutateAutomationSchedule: refused });
    // Changed after the page has loaded, so the page still holds revision 3 and learns of 8 only
    // by loading the agents again after the refusal.
    known.agent.automationSchedule = rule({ enabled: false, revision: 8 });
    await main.click('#btn-sched-maya');
    await main.reads('.question .modal-body', REVISED.error);
    await main.click('.question button');
    await main.page.waitForSelector('#btn-sched-maya:enabled');
    await main.click('#btn-sched-maya');
    expect((await main.called('mutateAutomationSchedule', 2))[1].expectedRevision).toBe(8);
    await main.click('.question button');
  });
});

test('the row is updated when one-time runs are over', async () => {
  await open({}, [window('one', { nextRunAt: NOW + 20 * MINUTE })]);
  await row('Scheduled');
  await main.reads('#next-run-maya', /one-time run in 20 min$/);
  // This changes only the next answer; the message below makes the page ask for it. Without a
  // window, a rule or a running scheduler, the state is "Off".
  known.windows = [];
  await main.send('calendar-updated', { fired: true });
  await row('Off');
});

test('the menu runs an agent once, and says when that is not possible', async () => {
  await open({}, [], { runNow: { ok: false, reason: 'session_automation_paused' } as never });
  await main.click('#auto-menu-maya button');
  await main.click('#auto-menu-maya [role=menuitem]::-p-text(Run once now)');
  expect(await main.called('runNow')).toEqual(['maya']);
  await main.reads('.question .modal-body', 'Could not update automation');
  await main.click('.question button');
});

describe('the editor', () => {
  test('creates a schedule for weekday mornings, with the keyboard only', async () => {
    // Without a rule, the editor starts with default days and times but takes its interval from
    // `postFreqHrs`: 4 gives "every 4 hours".
    await open({ postFreqHrs: 4 });
    const { keyboard } = main.page;
    const press = async (...keys: Parameters<typeof keyboard.press>[0][]) => {
      for (const key of keys) await keyboard.press(key);
    };
    await main.page.focus('[data-auto-manage="maya"]');
    await press('Enter');
    await main.page.waitForSelector(modal);
    // `\s` also matches the narrow no-break space that newer locale data puts before AM and PM.
    await preview(/^Daily 2\sAM–5\sAM · every 4 hours$/);

    await main.page.focus(field('day'));
    // The first Space unticks the first day, six Tabs lead to the seventh, and the second Space
    // unticks that one. Days 0 and 6 are gone and 1 to 5 remain, which reads as "Weekdays". The
    // last Tab moves on to the start time for the typing below.
    await press('Space', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Space', 'Tab');
    await keyboard.type('0830AM');
    await main.page.focus(field('endTime'));
    await keyboard.type('1200PM');
    await preview(/^Weekdays 8:30\sAM–12\sPM · every 4 hours$/);

    await main.page.focus(field('frequency'));
    await keyboard.type('Every hour');
    await preview(/hourly$/);
    // Prepares the state that the page loads after saving, since the payload is not applied to
    // `known`. The payload has `expectedRevision` 0 because the agent had no rule when the editor
    // opened.
    known.agent = agent('maya', { schedulerOn: true, automationSchedule: rule(), nextRunAt: NOW + MINUTE });
    await press('Tab', 'Enter');
    expect(await main.called('saveRecurringAutomation')).toEqual([
      {
        agentId: 'maya',
        expectedRevision: 0,
        schedule: {
          daysOfWeek: [1, 2, 3, 4, 5],
          startTime: '08:30',
          endTime: '12:00',
          frequencyMinutes: 60,
          enabled: true,
        },
      },
    ]);
    await main.gone(modal);
    await row('Scheduled');
    expect(await main.page.evaluate(() => document.activeElement?.ariaLabel)).toBe(
      'Schedule automation of maya',
    );
  });

  test('does not accept an incomplete time or interval', async () => {
    await open();
    await openEditor();
    await fill('endTime', '');
    await preview('Daily Complete the schedule');
    await fill('endTime', '06:00');
    await fill('frequency', 'custom');
    await fill('frequencycustom', '');
    await preview('Daily Complete the schedule');
  });

  test('loads a schedule that changed elsewhere again before it is saved', async () => {
    await open({ schedulerOn: true, automationSchedule: rule() });
    await openEditor();
    main.answers.saveRecurringAutomation = REVISED;
    await main.click(submit);
    await main.reads('footer > .error', 'This schedule changed elsewhere. Reload latest');

    known.agent.automationSchedule = rule({ daysOfWeek: [0, 6], revision: 9 });
    await press('Reload latest');
    await preview(/^Weekends/);
    main.answers.saveRecurringAutomation = { ok: true } as never;
    await main.click(submit);
    const saved = (await main.called('saveRecurringAutomation', 2))[1];
    expect([saved.expectedRevision, saved.schedule.daysOfWeek]).toEqual([9, [0, 6]]);
    await main.gone(modal);
  });

  test('shows the number of one-time runs, and only intervals that fit can be chosen', async () => {
    await open();
    await openEditor();
    await press('One-time run');
    // The window starts now and lasts 90 minutes, with a run every 20: 2:00, 2:20, 2:40, 3:00 and
    // 3:20. Intervals of 2 and 5 hours are longer than the window and therefore disabled.
    await preview(/^5 runs Tue, Mar 3, 2:00\sPM · 2:00\sPM, 2:20\sPM, 2:40\sPM \+2 more$/);
    const greyed = () => main.texts(`${field('frequency')} option:disabled`);
    expect(await greyed()).toEqual(['Every 2 hours', 'Every 5 hours']);

    await fill('frequency', '60');
    // An hour no longer fits into 30 minutes, so the interval falls back to 20, with runs at
    // minutes 0 and 20.
    await fill('duration', '30');
    await preview(/^2 runs/);
    expect(await main.value(field('frequency'))).toBe('20');

    await fill('frequency', 'custom');
    await fill('frequencycustom', '45');
    await preview(
      'That only fits one run Your window is 30 min but the frequency is every 45 min. Shorten the frequency or lengthen the window.',
    );
    await main.page.waitForSelector(`${submit}:disabled`);

    await fill('end', 'at');
    // This end lies an hour before the fixed clock, so there are no runs to list. The button is
    // enabled again nonetheless.
    await fill('endsAt', '2026-03-03T13:00');
    await preview('Complete the schedule The runs will be listed here.');
    await main.reads(submit, 'Schedule run');
    await main.page.waitForSelector(`${submit}:enabled`);
  });

  test('refuses a window in the past', async () => {
    await open();
    await openEditor();
    await press('One-time run');
    await main.page.select(field('start'), 'later');
    await fill('startsAt', '2026-02-01T10:00');
    await main.click(submit);
    await main.reads('footer > .error', 'This time has passed, so nobody would run.');
    expect(main.count('saveTemporaryAutomation')).toBe(0);
  });

  test('creates only one window after a double click, which starts when it is saved', async () => {
    // A Promise runs its executor at once, so `answer` is the resolver before the page opens. The
    // save stays pending until it is called, and the second submit arrives meanwhile.
    let answer = () => {};
    const held = new Promise<void>((resolve) => (answer = resolve));
    const save = () => held.then(() => ({ ok: true }) as never);
    await open({}, [], { saveTemporaryAutomation: save });
    await openEditor();
    await press('One-time run');
    await main.pass(5 * MINUTE);
    for (const _ of [1, 2]) {
      await main.page.$eval(`${modal} form:not([hidden])`, (form) =>
        (form as HTMLFormElement).requestSubmit(),
      );
    }
    answer();
    await main.gone(modal);
    // The clock has moved 5 minutes since the page opened, and the default window lasts 90, hence
    // 5 to 95. A start taken when the form opened would be `NOW`.
    const [startsAt, endsAt] = [NOW + 5 * MINUTE, NOW + 95 * MINUTE];
    expect(await main.called('saveTemporaryAutomation')).toEqual([
      { agentId: 'maya', schedule: { startsAt, endsAt, frequencyMinutes: 20, enabled: true } },
    ]);
  });

  test('keeps the id of an edited window, and the input after a refusal', async () => {
    const [startsAt, endsAt] = [NOW + 60 * MINUTE, NOW + 150 * MINUTE];
    // A run at the very end counts: in these 90 minutes, every 45 gives three runs (0, 45 and 90),
    // every 30 gives four, and every 60 gives two.
    const one = window('one', { startsAt, endsAt, frequencyMinutes: 45, revision: 2, nextRunAt: startsAt });
    const error = 'This window would create more than 500 runs; shorten it or reduce the frequency';
    await open({}, [one], { saveTemporaryAutomation: { ok: false, error } });
    await openEditor();
    await press('Edit');
    await preview(/^3 runs Tue, Mar 3, 3:00\sPM/);
    await fill('frequencycustom', '30');
    await main.click(submit);
    await main.reads('footer > .error', error);
    await preview(/^4 runs/);
    expect(await main.called('saveTemporaryAutomation')).toEqual([
      {
        agentId: 'maya',
        scheduleId: 'one',
        expectedRevision: 2,
        schedule: { startsAt, endsAt, frequencyMinutes: 30, enabled: true },
      },
    ]);

    await fill('frequencycustom', '45');
    await main.gone('footer > .error');

    // Unlike the first refusal, this one is stale, so a reload is offered. It also answers the
    // third save, of which only the payload matters.
    main.answers.saveTemporaryAutomation = REVISED;
    known.windows = [{ ...one, frequencyMinutes: 60, revision: 5 }];
    await main.click(submit);
    await press('Reload latest');
    await preview(/^2 runs/);
    await main.click(submit);
    const [, , { scheduleId, expectedRevision }] = await main.called('saveTemporaryAutomation', 3);
    expect([scheduleId, expectedRevision]).toEqual(['one', 5]);
  });

  test('can pause a schedule, and cancel it after a question', async () => {
    const one = window('one', { nextRunAt: NOW + MINUTE });
    await open({ automationSchedule: rule() }, [one]);
    await openEditor();
    // The schedule was stopped together with its agent.
    await main.reads(`${modal} li:nth-of-type(1)`, /^Recurring Weekdays .* Edit Resume Cancel$/);
    await main.reads(`${modal} li:nth-of-type(2)`, /^One-time .* Edit Pause Cancel$/);

    await main.click(`${modal} li:nth-of-type(2) .danger`);
    await main.reads('.question .modal-body', /^Cancel this automation schedule\? \S/);
    await main.click('.question button::-p-text(Keep it)');
    await main.gone('.question');
    expect(main.count('mutateAutomationSchedule')).toBe(0);

    // The answer also removes the window from `known`, so the next load comes without it. The rule
    // of the stopped agent remains, which leaves the row "Paused".
    main.answers.mutateAutomationSchedule = () => {
      known.windows = [];
      return { ok: true } as never;
    };
    await main.click(`${modal} li:nth-of-type(2) .danger`);
    await main.click('.question .danger');
    await main.gone(`${modal} li:nth-of-type(2)`);
    await main.reads(`${card} #auto-state-maya`, 'Paused');
  });
});
