/*
 * Drives the main page in a browser by sending it events and reading back what it shows and which
 * calls it makes. One launch serves all tests; `open` makes a fresh page, keeps it in the shared
 * `main` and sends it `init`, so every test starts with `open`, and the helpers act on whichever
 * page is in `main`. The replies the page gets are set in `answers`, which a test may replace
 * midway to turn a failure into a success. Tests that depend on time pass a `clock` and move it on
 * with `pass`.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import news from '../../src/pages/main/whats-new/whats-new.json' with { type: 'json' };
import type { BrowserBounds } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { launchPages, type OpenOptions, type OpenPage } from './harness.ts';

/**
 * This await runs while vitest collects the file, so a launch that fails makes the whole file fail
 * rather than a single test.
 */
const pages = await launchPages();
afterAll(() => pages.close());

/**
 * The tests rely on the first entry being the newest one: a page whose storage holds this version
 * has nothing to announce.
 */
const LATEST = news[0].version;
const maya = agent('maya', { personaName: 'Maya', schedulerOn: true });
/**
 * The tags in the name prove that names are shown as text. If they were parsed as HTML, the
 * expected strings that contain `<i>` would no longer match. The health reason is what makes this
 * row say "Needs you".
 */
const scout = agent('scout', {
  personaName: '<i>Scout</i>',
  platform: 'twitter-reply',
  healthReason: 'No posts',
});
/**
 * A draft gets a row in the sidebar but is not counted: three agents are sent, and the summary
 * says "2 agents".
 */
const half = agent('half', { personaName: 'Half done', platform: 'facebook', isDraft: true });

let main: OpenPage;
/**
 * The options are spread after the default storage, so a test that passes `storage` replaces the
 * default as a whole and has to set `whatsNewSeen` itself if it needs it.
 */
async function open(options: OpenOptions = {}) {
  main = await pages.open('main', { storage: { local: { whatsNewSeen: LATEST } }, ...options });
  // The draft is sent first, yet the sidebar is expected to list it last, so the order of the rows
  // is covered as well.
  await main.send('init', initial([half, maya, scout]));
  return main;
}
afterEach(() => main.close());

/**
 * `::-p-text()` is a selector of Puppeteer that matches elements containing the text, so a label
 * has to be distinctive among the buttons.
 */
const navigate = (label: string) => main.click(`nav button::-p-text(${label})`);
const openFromMenu = async (label: string) => {
  await main.click('#btn-profile');
  await main.click(`.menu [role=menuitem]::-p-text(${label})`);
};

describe('the sidebar', () => {
  test('lists the agents in their current state and shows which ones are running', async () => {
    await open();
    // Each string is a whole row without separators: the sign of the platform, the name, then the
    // state if there is one.
    expect(await main.texts('.agent-row')).toEqual(['r Maya', 'X <i>Scout</i>Needs you', 'f Half doneDraft']);
    expect(
      await main.page.$eval('.agent-row:nth-of-type(2)', (row) => (row as HTMLElement).dataset.tip),
    ).toBe('Needs you');
    await main.reads('#agents-summary', '2 agents · 1 scheduled');
    await main.reads('#btn-profile', 'ALAda Lind');

    await main.send('agent-status', { agentId: 'scout', running: true });
    await main.reads('#sb-live .line', '<i>Scout</i> is running');
    expect(await main.has('#sb-nav-live')).toBe(true);
    await main.send('agent-status', { agentId: 'scout', running: false });
    // The selector is a list, so the check fails if either the live line or the mark in the
    // navigation remains after the run.
    expect(await main.has('#sb-live, #sb-nav-live')).toBe(false);
  });

  test('has rows that lead to the agent, or to the rest of its set-up', async () => {
    await open();
    // The page starts on the dashboard. Without leaving it first, the check below would pass even
    // if the click on the row did nothing.
    await navigate('Analytics');
    await main.click('.agent-row:nth-of-type(1)');
    expect(await main.has('#tab-dashboard:not([hidden])')).toBe(true);
    await main.click('.agent-row.draft');
    expect(await main.called('openOnboarding')).toEqual(['half']);
  });

  test("shows the user's initials if the picture cannot be loaded", async () => {
    await open();
    // This second `init` replaces the agents and the user from `open`. The picture data is too
    // short to be an image, so the initials have to come from the e-mail address: sales.team gives
    // ST, followed by the label "Account".
    await main.send(
      'init',
      initial([], { user: { email: 'sales.team@acme.example', avatarUrl: 'data:image/png;base64,AAAA' } }),
    );
    await main.reads('#btn-profile', 'STAccount');
    expect(await main.texts('#sb-agents')).toEqual(['No agents yet']);
  });
});

describe('the state of the agents', () => {
  test('is loaded for an agent that the page does not know', async () => {
    await open({ answers: { getAgents: [maya, agent('new', { personaName: 'New one' })] } });
    // The id is unknown to the page. It has to fetch the list to get a name for the row, as the
    // event itself carries none.
    await main.send('agent-status', { agentId: 'new', schedulerOn: true, nextRunAt: 1 });
    await main.reads('#sb-agents', /New one/);
    // The second half repeats this with another kind of event, to show that loading does not
    // depend on `agent-status` alone.
    main.answers.getAgents = [maya, agent('newer', { personaName: 'Newer one' })];
    await main.send('reddit-post-nurture-updated', {
      agentId: 'newer',
      postUrl: 'https://www.reddit.com/r/SaaS/comments/1/',
      active: false,
      reason: 'manual',
    });
    await main.reads('#sb-agents', /Newer one/);
  });

  test('does not change at the end of a run whose agent was deleted meanwhile', async () => {
    await open({ answers: { getAgents: [maya] } });
    await main.send('agent-status', { agentId: 'scout', running: true });
    // The order matters: the run starts, the list is loaded again without Scout, and only then
    // does the end of the run arrive. That late event must not bring the row back.
    await main.send('mcp-mutated', { path: '/v1/agents' });
    await main.reads('#agents-summary', '1 agent · 1 scheduled');
    await main.send('agent-status', { agentId: 'scout', running: false });
    expect(await main.texts('.agent-row')).toEqual(['r Maya']);
  });

  test('is loaded once after many changes from outside', async () => {
    await open({ answers: { getAgents: [maya] }, clock: 0 });
    // Each change restarts a wait of 200 ms. The changes come at 199, 398, 597, 796 and 995 ms,
    // always 1 ms before the wait would be over, so nothing is loaded until 1195 ms. A wait
    // counted from the first change would already have loaded the list at 399 ms.
    for (let change = 0; change < 5; change++) {
      await main.pass(199);
      await main.send('mcp-mutated', { path: '/v1/agents' });
    }
    expect(main.count('getAgents')).toBe(0);
    await main.pass(200);
    await main.reads('#agents-summary', '1 agent · 1 scheduled');
    expect(main.count('getAgents')).toBe(1);
  });

  test('shows a rate limit in full, until it is over', async () => {
    await open();
    await navigate('Actions');
    const until = Date.now() + 60_000;
    // Removes what differs from run to run: everything before "Rate", and the time after "at ",
    // which becomes T. Both patterns are lazy and stop at the first match, so a following sentence
    // about the frequency stays intact.
    const line = () =>
      main.texts('.log-line').then((lines) =>
        lines
          .at(-1)
          ?.replace(/^.*?(Rate)/, '$1')
          .replace(/at .*?\./, 'at T.'),
      );
    // A 0 means that there is nothing to say: [8, 4] names the reduced and the restored frequency,
    // [8, 0] only the reduced one, and [0, 0] neither. `as const` keeps the rows as tuples, so the
    // first two values are typed as numbers instead of a mix with strings.
    for (const [newFreqHrs, restoresToFreqHrs, slower] of [
      [0, 0, ''],
      [8, 0, ' Frequency temporarily reduced to every 8h.'],
      [8, 4, ' Frequency temporarily reduced to every 8h, back to every 4h when the pause lifts.'],
    ] as const) {
      await main.send('rate-limited', { agentId: 'maya', until, newFreqHrs, restoresToFreqHrs });
      expect(await line()).toBe(`Rate limited — paused 24h, retries at T.${slower}`);
    }
    const dot = '.agent-row:nth-of-type(1) .dot';
    expect(await main.has(`${dot}[aria-label="Resting"]`)).toBe(true);
    // `until` is still ahead at this point, so it is the event that ends the pause and not the
    // time.
    await main.send('rate-limit-cleared', { agentId: 'maya', restoredFreqHrs: 4 });
    expect(await main.has(`${dot}[aria-label="Scheduled"]`)).toBe(true);
  });
});

describe('the live browser', () => {
  // The last report wins. `null` is how the page says that the browser has to be hidden.
  const bounds = async () => (await main.called('setBrowserBounds')).at(-1) as BrowserBounds | null;
  /** The view changes a moment after each action, so only the last report counts. */
  const settles = (shown: boolean) => expect.poll(async () => (await bounds()) !== null).toBe(shown);

  test('is inside its frame on the Actions tab, and nowhere else', async () => {
    await open();
    expect(await main.called('setTrialBrowser')).toEqual([false]);
    await settles(false);
    await navigate('Actions');
    const frame = await main.page.$eval('#browser-host', (host) => host.getBoundingClientRect().toJSON());
    // The view keeps 10 pixels of distance on each side, hence 20 less in width and height. A
    // frame of 800 by 600 at (100, 50) gives a view of 780 by 580 at (110, 60).
    const inside = { x: frame.x + 10, y: frame.y + 10, width: frame.width - 20, height: frame.height - 20 };
    await expect.poll(bounds).toEqual({ ...inside, vw: 1500, vh: 960 });

    await main.page.setViewport({ width: 900, height: 720 });
    await expect.poll(async () => (await bounds())?.vw).toBe(900);
    // A new window size changes the bounds but is not a departure, so nothing is released. Leaving
    // for another tab does release the browser, exactly once.
    expect(main.count('releaseUserBrowser')).toBe(0);
    await navigate('Schedule');
    await settles(false);
    expect(main.count('releaseUserBrowser')).toBe(1);
  });

  test('is hidden behind every dialog, also from another tab, and comes back after the last', async () => {
    await open();
    // Counted before the dialog opens, so that `before + 1` refers to the report that the dialog
    // causes. Otherwise the `null` that was already reported for this tab could satisfy the check.
    const before = main.count('setBrowserBounds');
    await openFromMenu('Give feedback');
    expect((await main.called('setBrowserBounds', before + 1)).at(-1)).toBe(null);
    await main.page.keyboard.press('Escape');

    await navigate('Actions');
    await settles(true);
    await openFromMenu('Give feedback');
    await main.page.type('#feedback-modal textarea', 'Hi');
    await settles(false);
    // A request to report the bounds again must not bring the browser back in front of the open
    // dialog.
    await main.send('browser-bounds-resync', undefined);
    await settles(false);
    await main.page.keyboard.press('Escape');
    await settles(true);
    // Being hidden by a dialog is temporary and the user is still on the Actions tab, so the
    // browser must not be released as it is on a change of tab.
    expect(main.count('releaseUserBrowser')).toBe(0);
  });

  test('is shown by a run only if it is told to', async () => {
    await open();
    await main.send('show-agent-browser', { agentId: 'maya', label: null, switchTab: false });
    expect(await main.has('#tab-dashboard:not([hidden])')).toBe(true);
    await main.send('show-agent-browser', { agentId: 'maya', label: null, switchTab: true });
    await main.reads('#browser-agent', 'Running: Maya');
    // A `data:` address does not count as a page to show, so the placeholder stays. The https
    // address further down replaces it.
    await main.send('browser-meta', { url: 'data:text/html,x' });
    await main.reads('#browser-host-empty', 'The live browser appears here while an agent runs.');
    await main.send('agent-status', { agentId: 'maya', running: true });
    await main.reads('#browser-host-empty', 'Maya is running. Pages appear here as they open.');
    await main.send('browser-meta', { url: 'https://www.reddit.com/r/SaaS' });
    await main.reads('#browser-url', 'https://www.reddit.com/r/SaaS');
    expect(await main.has('#browser-host-empty')).toBe(false);

    await main.send('agent-status', { agentId: 'maya', running: false });
    await main.reads('#browser-agent', 'Idle — no agent running');

    // During the run of one agent, another one may publish something.
    const hellos = agent('hellos', { personaName: 'Hellos', platform: 'twitter-dm' });
    await main.send('init', initial([maya, hellos]));
    await main.send('agent-status', { agentId: 'hellos', running: true });
    // Maya is not reported as running here: being shown is enough for the label to name her,
    // although Hellos has started a run.
    await main.send('show-agent-browser', { agentId: 'maya', label: null, switchTab: false });
    await main.reads('#browser-agent', 'Running: Maya');
    // The label has to fall back to Hellos, whose run goes on. Going straight to "Idle" would hide
    // a running agent.
    await main.send('agent-status', { agentId: 'maya', running: false });
    await main.reads('#browser-agent', 'Running: Hellos');
    await main.send('agent-status', { agentId: 'hellos', running: false });
    await main.send('show-agent-browser', { agentId: null, label: 'Log in to Reddit', switchTab: true });
    // News about the schedule of an agent must not remove the label of a session that belongs to
    // the user. Only the end of that session does.
    await main.send('agent-status', { agentId: 'maya', schedulerOn: false });
    await main.reads('#browser-agent', 'Log in to Reddit');
    await main.send('user-browser-session', { active: false, waiting: 0 });
    await main.reads('#browser-agent', 'Idle — no agent running');
  });
});

describe('automatic events do not disturb the user', () => {
  const NOW = Date.UTC(2026, 2, 5, 9);
  // Stands for a run that wants to show its browser. With `askedAt` it is the result of something
  // that the user requested at that time, without it the event is automatic.
  const due = (askedAt?: number) =>
    main.send('show-agent-browser', { agentId: 'maya', label: 'Posting…', switchTab: true, askedAt });
  const tab = () => main.page.$eval('.tab:not([hidden])', ({ id }) => id);

  test('for a minute after the last movement, and as long as they write or have a dialog open', async () => {
    await open({ clock: NOW });
    await navigate('Analytics');
    const leaves = () => due().then(tab);
    await main.page.mouse.move(700, 500);
    // One second short of the minute, so the automatic event must still leave the user where they
    // are. The Analytics tab has the id `tab-runs`.
    await main.pass(59_000);
    expect(await leaves()).toBe('tab-runs');

    await openFromMenu('Give feedback');
    await main.page.type('#feedback-modal textarea', 'The agent');
    // An hour without input would be long enough, but a dialog with a text in it is open, and this
    // alone keeps the page from switching.
    await main.pass(3_600_000);
    expect(await leaves()).toBe('tab-runs');
    // The welcome dialog has to wait as well. If it opened now, it would take the keys of the
    // user, and " sleeps" would not arrive complete in the feedback text. It appears once the
    // feedback dialog is closed.
    await main.send('system-resume', { pastDue: [{ id: 'maya', personaName: 'Maya' }] } as never);
    await main.page.keyboard.type(' sleeps');
    await main.pass(5000);
    expect(await main.value('#feedback-modal textarea')).toBe('The agent sleeps');
    await main.click('#feedback-modal .modal-close-btn');
    await main.pass(5000);
    await main.reads('#wake-modal-title', 'Welcome back');
    await main.click('#wake-modal button::-p-text(Dismiss)');

    // The click on "Dismiss" is an activity too, so a full minute has to pass again before the tab
    // may change.
    await main.pass(60_000);
    expect(await leaves()).toBe('tab-browser');
  });

  test('and neither do events that they asked for, once they have continued with something else', async () => {
    await open({ clock: NOW });
    await main.page.mouse.click(700, 950);
    // The clock has not moved since the click, so the user has done nothing since their request
    // and the switch is welcome.
    await due(NOW);
    expect(await tab()).toBe('tab-browser');
    await navigate('Agents');
    await main.pass(2000);
    // This key comes two seconds after NOW. The next event still carries NOW as the time of the
    // request, so it is out of date and must change neither the tab nor the view.
    await main.page.keyboard.press('Tab');
    const shown = main.count('showAgentView');
    expect(shown).toBeGreaterThan(0);
    await due(NOW);
    expect(await tab()).toBe('tab-dashboard');
    expect(main.count('showAgentView'), 'they may be reading a page of their own').toBe(shown);
  });
});

describe('the log', () => {
  const say = (msg: string, agentId?: string) => main.send('log', { level: 'info', msg, agentId, ts: 0 });

  test('groups lines by agent and shows texts as they are', async () => {
    await open();
    await say('earlier', 'maya');
    // The history contains a line that has already arrived live, only with another level. One line
    // has to remain, not two.
    await main.send('log-history', [{ level: 'warn', msg: 'earlier', agentId: 'maya', ts: 0 }]);
    await navigate('Actions');
    expect(await main.texts('.log-line')).toHaveLength(1);
    for (const [msg, by] of [
      ['1', 'maya'],
      ['2', 'scout'],
      ['3', 'maya'],
      ['4'],
      ['<b>5</b>', 'maya'],
      ['6', 'deleted'],
    ])
      await say(msg, by);
    expect(await main.texts('.log-agent')).toEqual([
      'r Maya',
      'X <i>Scout</i>',
      'r Maya',
      'r Maya',
      'deleted',
    ]);
    expect((await main.texts('.log-line')).at(-2)).toMatch(/<b>5<\/b>$/);
  });

  test('highlights the frame of the browser for a while', async () => {
    await open({ clock: 0 });
    await navigate('Actions');
    const glows = () => main.has('#browser-host.ai-active');
    await say('without an agent');
    expect(await glows()).toBe(false);
    await say('1', 'maya');
    // Each line of an agent restarts a period of 9 seconds. The second line comes at 8000 ms, so
    // the frame glows until 17000 ms; without the restart it would already have stopped at 9000
    // ms.
    await main.pass(8000);
    await say('2', 'maya');
    await main.pass(8999);
    expect(await glows()).toBe(true);
    await main.pass(1);
    expect(await glows()).toBe(false);
    await main.send('status', { agentId: 'maya', status: 'running' });
    // The end of the work switches the highlight off at once, without waiting for the 9 seconds.
    await main.send('status', { agentId: 'maya', status: 'idle' });
    expect(await glows()).toBe(false);
  });

  test('has a maximum length, and stays scrolled to its end', async () => {
    await open();
    await navigate('Actions');
    const many = Array.from({ length: 1005 }, (_, index) => ({
      level: 'info' as const,
      msg: `line ${index}`,
      agentId: 'maya',
      ts: 0,
    }));
    await main.send('log-history', many);
    // Five lines more than the limit were sent. The lines that remain still need their one
    // heading, which the next check covers.
    expect((await main.texts('.log-line')).length).toBe(1000);
    expect(await main.texts('.log-agent')).toEqual(['r Maya']);
    // Compares the last line with the lower edge of the panel, so it tells what a reader can see.
    // A feed without lines counts as being at its end.
    const isAtEnd = () =>
      main.page.$eval('#browser-log-feed', (feed) => {
        const [panel, last] = [feed, feed.querySelector('.log-line:last-child')];
        return (last?.getBoundingClientRect().bottom ?? 0) <= panel.getBoundingClientRect().bottom;
      });
    expect(await isAtEnd()).toBe(true);
    await main.page.$eval('#browser-log-feed', (feed) => feed.scrollBy(0, -500));
    expect(await isAtEnd()).toBe(false);
    await say('A line that breaks when the panel becomes narrow again. '.repeat(9), 'maya');
    expect(await isAtEnd()).toBe(true);
    // A change of width wraps the long line differently and changes its height. The feed has to
    // follow this without a new line coming in.
    for (const _ of ['wide', 'narrow']) {
      await main.click('[aria-label="Widen / narrow this panel"]');
      expect(await isAtEnd()).toBe(true);
    }
  });

  test('remembers the width of its panel', async () => {
    await open();
    await navigate('Actions');
    await main.click('[aria-label="Widen / narrow this panel"]');
    await main.reload();
    // A reload drops the state of the page, so the agents and the tab have to be given again. The
    // width is not, and can only come from what the page has stored.
    await main.send('init', initial([maya]));
    await navigate('Actions');
    await main.page.waitForSelector('.browser-panes.wide');
  });
});

test('feedback can be sent once it has words, and an error is shown', async () => {
  await open({ answers: { submitFeedback: { ok: false, error: 'not_logged_in' } } });
  const send = '#feedback-modal .primary';
  await openFromMenu('Give feedback');
  // Without words nothing is submitted: this click does not appear among the two calls that are
  // checked at the end.
  await main.click(send);
  await main.reads('#feedback-modal .error', 'Please write a message before sending.');
  await main.page.type('#feedback-modal textarea', '  Good.  ');
  await main.click(send);
  await main.reads('#feedback-modal .error', 'Failed to send — please try again. (not_logged_in)');
  await main.reads(`${send}:enabled`, 'Send Feedback');
  // The text stays in the dialog after the error, so only the rating is new in the second call.
  // The first one has `null` because no rating was chosen.
  await main.click('.rating label:nth-child(4) input');
  main.answers.submitFeedback = { ok: true };
  await main.click(send);
  await main.reads(`${send}:disabled`, 'Sent ✓');
  await main.gone('#feedback-modal');
  expect(await main.called('submitFeedback')).toEqual([
    { rating: null, message: 'Good.' },
    { rating: 4, message: 'Good.' },
  ]);
  // Only the submission that succeeded is tracked, not the failed one before it.
  expect(await main.called('trackEvent')).toEqual([
    { event: 'feedback_submitted', properties: { rating: 4 } },
  ]);
});

test('a long text can be read to its end with the keyboard', async () => {
  await open({ viewport: { width: 860, height: 500 } });
  await openFromMenu('Terms and conditions');
  // No click into the text comes first: the key scrolls only if the dialog has put the focus in
  // the right place by itself.
  await main.page.keyboard.press('End');
  await main.page.waitForFunction(() => {
    const last = document.querySelector('#terms-modal li:last-child');
    return last && last.getBoundingClientRect().bottom < innerHeight;
  });
});

describe("what's new", () => {
  const NEWS = '[aria-label="New in Tarvo AI"]';

  test('is empty after a new installation', async () => {
    // Without a stored version there was no update, so nothing is announced. The latest version is
    // stored right away, which makes the next update recognizable.
    await open({ storage: {} });
    expect(await main.has(NEWS)).toBe(false);
    expect(await main.page.evaluate(() => localStorage.getItem('whatsNewSeen'))).toBe(LATEST);
  });

  test('opens automatically after an update, and only once', async () => {
    await open({ storage: { local: { whatsNewSeen: '0.0.9' } }, clock: 0 });
    expect(await main.has(NEWS)).toBe(true);
    // The mark is visible before the dialog opens and gone afterwards, as the news then count as
    // seen.
    await main.pass(900);
    expect(await main.has('#whats-new-modal')).toBe(true);
    expect(await main.has(NEWS)).toBe(false);
    expect(await main.called('trackEvent')).toEqual([
      { event: 'whats_new_opened', properties: { version: LATEST } },
    ]);
  });

  test('does not open above another dialog, and stays marked', async () => {
    await open({ storage: { local: { whatsNewSeen: '0.0.9' } }, clock: 0 });
    await openFromMenu('Give feedback');
    // The moment for opening passes while another dialog is there. The mark stays, so the news are
    // still within reach.
    await main.pass(900);
    expect(await main.has('#whats-new-modal')).toBe(false);
    expect(await main.has(NEWS)).toBe(true);
  });
});

test('an update is installed on a click, or waits until the agents have finished', async () => {
  await open({
    answers: {
      getUpdateStatus: { state: 'ready', version: '1.8.0' },
      installUpdateNow: { ok: true, deferred: true },
    },
  });
  await main.reads('.update-pill', 'New version availableClick to update · v1.8.0');
  await main.click('.update-pill');
  await main.reads('.toast', /install automatically as soon as they finish/);
  await main.send('update-status', { state: 'waiting-idle' });
  await main.reads('.update-pill', 'Update queuedInstalls when agents finish');
  // The update is already queued, so this click must not request it again: the count at the end is
  // still 1.
  await main.click('.update-pill');
  await main.send('update-status', { state: 'error' });
  expect(await main.has('.update-pill')).toBe(false);
  expect(main.count('installUpdateNow')).toBe(1);
});

test('paused automation stays visible until it could be resumed', async () => {
  await open({
    answers: {
      getAutomationSessionState: { paused: true, running: true, queued: 0 },
      resumeAutomationSession: { ok: false, error: 'Wait for the current work to finish' },
    },
  });
  await main.reads('.outlook', 'Every 4 hours · when you resume automatic runs');
  await main.click('.session-paused button');
  await main.reads('.toast', 'Wait for the current work to finish');
  // A call can fail with an answer or by rejecting. Both have to end in a toast and a button that
  // works again, which `:enabled` in the next selector requires.
  main.answers.resumeAutomationSession = () => Promise.reject(new Error('The disk is full.'));
  await main.click('.session-paused button:enabled');
  await main.reads('.toast', /The disk is full\./);
  main.answers.resumeAutomationSession = { ok: true };
  await main.click('.session-paused button:enabled');
  await main.gone('.session-paused');
});

test('an expired session hides the browser and says what to do', async () => {
  await open();
  // The dashboard has already reported a hidden browser, so the count makes sure that a new report
  // follows the event.
  const before = main.count('setBrowserBounds');
  await main.send('session-expired', undefined);
  await main.reads('.session-expired', 'Your session has expired. Please sign out and sign back in.');
  expect((await main.called('setBrowserBounds', before + 1)).at(-1)).toBe(null);
  await openFromMenu('Sign out');
  await main.called('logout');
});

// Messengers have their queue on the Actions tab, while e-mail belongs to the outreach tab. An
// agent that is gone or has no queue leaves the user on the dashboard.
test.each([
  ['a messenger', { openOutreachAgentId: 'dm', openActionsAgentId: 'maya' }, 'tab-browser'],
  ['the business profile', { openOutreachAgentId: 'mail' }, 'tab-outreach'],
  ['e-mail campaigns', { openOutreachAgentId: '' }, 'tab-outreach'],
  ['drafts to review', { openActionsAgentId: 'maya' }, 'tab-browser'],
  ['an agent that is gone', { openActionsAgentId: 'gone' }, 'tab-dashboard'],
  ['an agent without a queue', { openOutreachAgentId: 'maya' }, 'tab-dashboard'],
])('the user is led to %s', async (_name, wish, tab) => {
  await open();
  const agents = [
    maya,
    agent('dm', { platform: 'twitter-dm' }),
    agent('mail', { platform: 'email-outreach', isOutreachProfile: true }),
  ];
  await main.send('init', initial(agents, wish));
  // Collects the ids of all visible tabs, so a second tab that was left open would fail the test
  // too.
  expect(await main.page.$$eval('.tab:not([hidden])', (shown) => shown.map(({ id }) => id))).toEqual([tab]);
});
