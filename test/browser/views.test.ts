// Who gets which page, and which page the window shows.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  type AgentBrowser,
  safeGoto,
  type UserBrowserSession,
  type UserSessions,
} from '../../src/browser/browser.ts';
import type { Site } from '../doubles/sites.ts';
import { colorAt } from '../platform/color-at.ts';
import { type Application, BOUNDS, openApplication } from './harness.ts';

/**
 * Both sites answer alike, so the address alone tells where a page went. The large link sits in
 * the top left corner, where a click 20 pixels in from the edges of the view hits it.
 */
const site: Site = ({ url }) => {
  const page = `<title>${url.pathname}</title>
    <a href="/opened" target="_blank" style="position:absolute;left:0;top:0;font-size:40px">open</a>`;
  if (url.pathname === '/red') return '<body style="background:red">';
  if (url.pathname === '/file') return { headers: { 'content-type': 'application/zip' }, body: 'PK' };
  if (url.pathname === '/framing')
    return `${page}<iframe src="https://www.reddit.com/framed" style="margin:100px"></iframe>`;
  return page;
};

/** A run queue in which the test decides whose turn it is. */
const queue = {
  session: null as (UserBrowserSession & { label?: string; giveTurn(): void }) | null,
  ended: [] as string[],
};
/**
 * A turn comes only when a test calls giveTurn, which resolves ready. Beginning a session marks
 * the one before it as done, and ending one records the reason, so tests can check both the order
 * and the cause.
 */
const sessions: UserSessions = {
  beginUserBrowserSession({ label }) {
    const { promise: ready, resolve: giveTurn } = Promise.withResolvers<void>();
    if (queue.session) queue.session.done = true;
    queue.session = { ready, done: false, label, giveTurn };
    return queue.session;
  },
  endUserBrowserSession(reason) {
    queue.ended.push(reason);
    if (queue.session) queue.session.done = true;
    queue.session = null;
    return true;
  },
};

/**
 * Shared by the whole file and not cleared between tests. Counts are therefore totals, unless a
 * test calls mockClear first.
 */
const onWriting = vi.fn();
let app: Application;
let browser: AgentBrowser;
let agentPage: Page;
beforeAll(async () => {
  app = await openApplication({ 'x.com': site, 'reddit.com': site });
  // Stubbed before the browser starts, so that a download into the home folder would land in the
  // test's own directory, where the download test looks for it.
  vi.stubEnv('HOME', app.userDataDir);
  browser = app.start({ ...sessions, onWriting });
});
afterAll(async () => {
  await browser?.shutDown();
  await app?.close();
});
// One browser serves all tests, and some of them replace its view, so the page is fetched again
// each time. The events are emptied last, because the navigation just before reports an address
// too.
beforeEach(async () => {
  browser.hideBrowserOverlay();
  agentPage = await browser.getAgentPage();
  await agentPage.goto('https://x.com/agent');
  app.events.length = 0;
});

const setBounds = (bounds: typeof BOUNDS | null) =>
  browser.handlers['set-browser-bounds']?.(bounds, { via: 'app' });
const setTrial = (on: boolean) => browser.handlers['set-trial-browser']?.(on, { via: 'app' });
/**
 * The tests log in by setting the site's cookie; no form is sent. The cookie context is shared, so
 * a test that needs the site logged out later has to delete it again.
 */
const logIn = (name: string, domain: string) =>
  agentPage.browserContext().setCookie({ name, value: 'a', domain, path: '/' });
const width = (page: Page) => page.evaluate(() => innerWidth);
/**
 * The inner width tells where a page is: as wide as the bounds when the window shows it, 1280 when
 * it is parked out of sight. This works only while the two numbers differ.
 */
const [SHOWN, PARKED] = [BOUNDS.width, 1280];

test('while a task is visible everybody gets the agent page, otherwise a page of their own', async () => {
  const handle = await browser.launchOrConnectBrowser();
  const hidden = await handle.newPage();
  expect(hidden).not.toBe(agentPage);
  // A hidden page must still believe that it has the focus, since sites may behave differently
  // without it.
  expect([await width(hidden), await hidden.evaluate(() => document.hasFocus())]).toEqual([PARKED, true]);
  await hidden.close();
  expect(hidden.isClosed()).toBe(true);

  browser.setTaskVisible(true);
  const [first, second] = [await handle.newPage(), await handle.newPage()];
  expect([first, second]).toEqual([agentPage, agentPage]);
  // Both handles are the agent page itself, so closing one must not really close it. The title
  // read through the other proves that the page survived.
  await first.close();
  expect(await second.title()).toBe('/agent');
});

test('the agent page is still drawn after a hidden page was closed', async () => {
  const { close } = await browser.newHiddenPage();
  await close();
  const log = vi.fn();
  await browser.getPaintingAgentPage({ log });
  expect(log).not.toHaveBeenCalled();
});

test('a page that the user opened is shown again after a dialog, while the agent page continues hidden', async () => {
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  // The user's view is still empty here, so the agent page stays in place. Only when the view has
  // an address do the two swap, and from then on one is shown while the other is parked.
  const userPage = await browser.showUserView();
  await setBounds(BOUNDS);
  expect(await width(userPage), 'an empty view covers nothing').toBe(PARKED);
  await userPage.goto('https://x.com/user');
  expect(app.events).toContainEqual(['browser-meta', { url: 'https://x.com/user' }]);
  await expect.poll(() => width(userPage)).toBe(SHOWN);
  await expect.poll(() => width(agentPage)).toBe(PARKED);

  // Null bounds hide whatever is shown, as when a dialog covers the area. The choice between user
  // page and agent page has to outlive that, so the next bounds bring back the user's page.
  await setBounds(null);
  await expect.poll(() => width(userPage)).toBe(PARKED);
  await setBounds(BOUNDS);
  await expect.poll(() => width(userPage)).toBe(SHOWN);

  // The navigation itself rejects, which is expected and swallowed. What counts is that the
  // address still reaches the window.
  await userPage.goto('https://nowhere.example/page').catch(() => {});
  await expect
    .poll(() => app.events.at(-1), { message: 'an address that cannot be reached is shown all the same' })
    .toEqual(['browser-meta', { url: 'https://nowhere.example/page' }]);

  // Emptied so that the exact list below holds just the one event that switching back causes.
  app.events.length = 0;
  browser.showAgentView();
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  expect(app.events).toEqual([['browser-meta', { url: 'https://x.com/agent' }]]);
});

test('a link from a draft opens in the window, unless it leads to this computer', async () => {
  await setBounds(BOUNDS);
  const follow = (url: string) => browser.handlers['open-in-app-browser']?.({ url }, { via: 'app' });
  expect(await follow('https://reddit.com/post')).toEqual({ ok: true });
  const page = await browser.showUserView();
  expect(page.url()).toBe('https://reddit.com/post');
  expect(await width(page)).toBe(SHOWN);
  expect(agentPage.url()).toBe('https://x.com/agent');
  // These must be refused without touching the page that is already open, which the address check
  // after the loop confirms.
  for (const url of ['', 'file:///etc/passwd', 'javascript:alert(1)']) {
    expect(await follow(url)).toMatchObject({ ok: false });
  }
  expect(page.url()).toBe('https://reddit.com/post');
});

test('a link to a new window opens where it was clicked, and nowhere if the page is hidden', async () => {
  await agentPage.click('a');
  await expect.poll(() => agentPage.url()).toBe('https://x.com/opened');
  await agentPage.goto('https://x.com/agent');
  await setBounds(BOUNDS);

  const { page, close } = await browser.newHiddenPage();
  await page.goto('https://x.com/hidden');
  const visited: string[] = [];
  // Listens from before the first hidden click to the end of the test. The final list has exactly
  // one entry, so none of the three hidden clicks may have moved the agent page in between.
  agentPage.on('framenavigated', (frame) => visited.push(frame.url()));
  const clicks = [
    () => page.click('a'),
    () => page.click('a', { button: 'middle' }),
    () => page.$eval('a', (link) => void link.dispatchEvent(new MouseEvent('click', { ctrlKey: true }))),
  ];
  // A different address from the agent page's link, so a window that wrongly escaped from the
  // hidden page could be told apart from the click that is meant to work.
  await page.$eval('a', (link) => link.setAttribute('href', '/unseen'));
  for (const click of clicks) {
    // Registered before the click, because the new window may be gone again before the click has
    // returned. Waiting for its end keeps one click from being mistaken for the next.
    const closed = new Promise((resolve) => page.browser().once('targetdestroyed', resolve));
    await click();
    await closed;
  }
  expect(page.url()).toBe('https://x.com/hidden');
  await close();

  // The user's clicks reach the agent page only when it rests. Without this call the middle click
  // below would have no effect.
  browser.restAgentPage();
  await app.windowPage.mouse.click(BOUNDS.x + 20, BOUNDS.y + 20, { button: 'middle' });
  await expect.poll(() => visited).toEqual(['https://x.com/opened']);
});

test("a link in another site's frame, and a window that gets its address later, open in the view", async () => {
  await agentPage.click('a');
  await expect.poll(() => agentPage.url()).toBe('https://x.com/opened');
  await agentPage.goto('https://x.com/framing');
  const frame = await agentPage.waitForFrame('https://www.reddit.com/framed');
  const link = await frame.waitForSelector('a');
  // A click into a frame of another site is lost until the frame has been drawn.
  const click = async () => {
    // Clicks are repeated once a second until one arrives. After that the frame is gone and the
    // leftover link throws, which must not end the polling.
    await link?.click().catch(() => {}); // the page has already changed
    return agentPage.url();
  };
  await expect.poll(click, { interval: 1_000 }).toBe('https://www.reddit.com/opened');

  await agentPage.evaluate(() => {
    const opened = open('');
    setTimeout(() => opened?.location.assign('/late'), 200);
  });
  await expect.poll(() => agentPage.url()).toBe('https://www.reddit.com/late');
});

test('files are not downloaded, and this is reported from a page that cannot be left', async () => {
  await expect(safeGoto(agentPage, 'https://x.com/file', {}, 'twitter')).rejects.toThrow(
    'https://x.com/file is a file to download, not a page.',
  );
  // Exactly one request: a file is recognized from the first answer, and trying again would not
  // change it.
  expect(app.sites.requests.filter(({ url }) => url.pathname === '/file')).toHaveLength(1);
  const follow = browser.handlers['open-in-app-browser'];
  expect(await follow?.({ url: 'https://x.com/file' }, { via: 'app' })).toMatchObject({
    error: expect.stringContaining('This link leads to a file.'),
  });
  // HOME points to this directory, so a download to the usual place would have created the folder.
  expect(existsSync(join(app.userDataDir, 'Downloads'))).toBe(false);
});

test('a question of a page that nobody answered counts as refused', async () => {
  await setBounds(BOUNDS);
  const userPage = await browser.showUserView();
  await userPage.goto('https://x.com/user');
  await expect.poll(() => width(userPage)).toBe(SHOWN);
  const asked = new Promise((resolve) => userPage.once('dialog', resolve));
  // Not awaited, because confirm blocks the page's script until somebody answers. The listener
  // above has to exist first, or the dialog could be missed.
  const answer = userPage.evaluate(() => confirm('Delete this post for good?'));
  await asked;
  // Lets the other listeners of the same dialog run before the view is hidden, so that the
  // question is truly open when the bounds become null.
  await new Promise(setImmediate);
  await setBounds(null);
  expect(await answer).toBe(false);
  // The page is hidden by now, so nobody could see the question. It has to be refused at once
  // instead of leaving the script blocked.
  expect(await userPage.evaluate(() => confirm('And now, unseen?'))).toBe(false);
});

test('while an agent works the user can only scroll its page, and later what they write is reported', async () => {
  // The tall body gives the wheel something to scroll. The field is fixed, so after scrolling by
  // 300 it is still under a click 110 pixels below the top of the view.
  await agentPage.evaluate(() => {
    document.body.style.height = '3000px';
    document.body.insertAdjacentHTML('beforeend', '<input style="position:fixed;left:0;top:100px">');
  });
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  const { mouse, keyboard } = app.windowPage;
  const written = () => agentPage.$eval('input', (field) => field.value);
  const write = async () => {
    await mouse.click(BOUNDS.x + 20, BOUNDS.y + 110);
    await keyboard.type('mine');
  };
  // Written while the agent still has the page: the click and the keys must be dropped, yet the
  // wheel goes through. The click also leaves the mouse over the view, where the wheel needs it.
  await write();
  await mouse.wheel({ deltaY: 300 });
  await expect.poll(() => agentPage.evaluate(() => scrollY)).toBe(300);
  expect([await written(), onWriting.mock.calls.length]).toEqual(['', 0]);

  browser.restAgentPage();
  await write();
  await expect.poll(written).toBe('mine');
  // Four calls for the four keys of "mine". The click into the field is not counted as writing,
  // nor is anything from the first attempt.
  expect(onWriting).toHaveBeenCalledTimes(4);
});

// Unlike in the test before, restAgentPage is not called. The login address alone opens the page
// to the user's keys, and they are not reported as writing.
test('a run that waits for a login lets the user write on the login page', async () => {
  onWriting.mockClear();
  await agentPage.goto('https://x.com/i/flow/login');
  await agentPage.evaluate(() => {
    document.body.innerHTML = '<input style="position:fixed;left:0;top:100px">';
  });
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  const { mouse, keyboard } = app.windowPage;
  await mouse.click(BOUNDS.x + 20, BOUNDS.y + 110);
  await keyboard.type('maya');
  await expect.poll(() => agentPage.$eval('input', (field) => field.value)).toBe('maya');
  expect(onWriting, 'no later run has to wait').not.toHaveBeenCalled();
});

test("a site's question is answered automatically for an agent, and otherwise shown to the user", async () => {
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  const ask = () => agentPage.evaluate(() => confirm('Delete this post for good?'));
  // No user is involved while an agent works, so the question is accepted at once and the script
  // goes on.
  expect(await ask()).toBe(true);
  browser.restAgentPage();
  const asked = new Promise((resolve) => agentPage.once('dialog', resolve));
  const answer = ask();
  await asked;
  await new Promise(setImmediate);
  // After restAgentPage the question waits for the user. Fetching the page for the next run has to
  // settle it, and it counts as refused, not accepted as it would be for an agent.
  await browser.getAgentPage(); // the next run does not wait for the user's answer
  expect(await answer).toBe(false);
});

test('Alt+Left goes back one page, but never to the empty one before the first', async () => {
  // A new view has a history of its own: the empty page, then first, then second. Pages visited by
  // earlier tests would otherwise give the second step back somewhere to go.
  await browser.recycleView('stalled');
  const page = await browser.getAgentPage();
  await setBounds(BOUNDS);
  await page.goto('https://x.com/first');
  await page.goto('https://x.com/second');
  await expect.poll(() => width(page)).toBe(SHOWN);
  browser.restAgentPage();
  const { mouse, keyboard } = app.windowPage;
  // Puts the keyboard focus into the view, at a point well away from the link in the corner.
  await mouse.click(BOUNDS.x + 500, BOUNDS.y + 300);
  await keyboard.down('Alt');
  await keyboard.press('ArrowLeft');
  await expect.poll(() => page.url()).toBe('https://x.com/first');
  // This press must do nothing. Had it reached the empty page, the step forward after it would end
  // at /first and the last expectation would fail.
  await keyboard.press('ArrowLeft');
  await keyboard.press('ArrowRight');
  await keyboard.up('Alt');
  await expect.poll(() => page.url()).toBe('https://x.com/second');
});

test('if the page stops being drawn while the user is looking, this is repaired automatically', async () => {
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  browser.restAgentPage();
  // After such a tab has closed, no page is drawn any more.
  const client = await agentPage.browser().target().createCDPSession();
  const url = 'data:,stops-pictures';
  const { targetId } = await client.send('Target.createTarget', { url, background: true });
  const tab = await agentPage.browser().waitForTarget((target) => target.url() === url);
  const session = await tab.createCDPSession();
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
  await client.send('Target.closeTarget', { targetId });

  // Nothing here asks for a repair. The red can appear in the window only if the browser notices
  // by itself that drawing has stopped.
  await agentPage.goto('https://x.com/red');
  await expect.poll(() => colorAt(app.windowPage, BOUNDS.x + 500, BOUNDS.y + 300)).toEqual([8, 0, 0]);
});

test('a trial shows the agent page once it has its turn, and not longer than that', async () => {
  setTrial(true);
  await setBounds(BOUNDS);
  const handle = await browser.launchOrConnectBrowser();
  const before = await handle.newPage();
  expect(before).not.toBe(agentPage);
  await before.close();
  expect(await width(agentPage)).toBe(PARKED);

  expect(queue.session?.label).toBe('Trial run');
  queue.session?.giveTurn();
  await new Promise(setImmediate);
  // Having the turn is not enough. The page is shown only once the trial itself has asked for it
  // in the next step, so the user does not see what an earlier run left there.
  expect(await width(agentPage), 'what others did there is none of its work').toBe(PARKED);
  expect(await handle.newPage()).toBe(agentPage);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);

  setTrial(false);
  await expect.poll(() => width(agentPage)).toBe(PARKED);
  expect(queue.ended.at(-1)).toBe('trial-ended');
  // With the trial over, a new page is separate and hidden again, just as before its turn.
  const after = await handle.newPage();
  expect(after).not.toBe(agentPage);
  await after.close();

  setTrial(true);
  await setBounds(BOUNDS);
  // Both flags are set before the turn is given. Done alone would mean cancelled, but together
  // with refused it means that no turn is needed, so the trial goes ahead and is shown.
  Object.assign(queue.session ?? {}, { done: true, refused: true });
  queue.session?.giveTurn();
  await new Promise(setImmediate);
  expect(await handle.newPage(), 'while automation is paused').toBe(agentPage);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  setTrial(false);
});

test('a trial that the user left keeps its turn until its work has ended', async () => {
  setTrial(true);
  queue.session?.giveTurn();
  await new Promise(setImmediate);
  const { promise, resolve: finish } = Promise.withResolvers<void>();
  let isLeft = () => false;
  // duringTrial hands its work a function that tells whether the user has left. It is kept here to
  // be asked from outside, while the promise decides when the work ends.
  const work = browser.duringTrial((hasLeft) => {
    isLeft = hasLeft;
    return promise;
  });
  queue.ended.length = 0;
  expect(isLeft()).toBe(false);
  // Both calls end the trial, one after the other. The exact list at the end of the test allows
  // only one entry, so the turn must not be given back twice.
  browser.hideBrowserOverlay(); // called when the window loads another page, which then ends the trial
  setTrial(false);
  expect(isLeft()).toBe(true);
  await new Promise(setImmediate);
  expect(queue.ended, 'the next run would drive the same page').toEqual([]);
  finish();
  await work;
  await expect.poll(() => queue.ended).toEqual(['trial-ended']);
});

test('a user who comes back to a trial before its work has ended still has the turn', async () => {
  // Leaving and coming back while work is pending has to keep the same session object. A new one
  // would mean queueing again, and the finished work must not end the turn that the user has taken
  // up again.
  setTrial(true);
  const { session } = queue;
  session?.giveTurn();
  const { promise, resolve: finish } = Promise.withResolvers<void>();
  const work = browser.duringTrial(() => promise);
  queue.ended.length = 0;
  setTrial(false);
  setTrial(true);
  finish();
  await work;
  await new Promise(setImmediate);
  expect(queue.session).toBe(session);
  expect(queue.ended).toEqual([]);
  setTrial(false);
  // Checked without waiting: with no work left, switching the trial off gives the turn back
  // immediately.
  expect(queue.ended).toEqual(['trial-ended']);
});

test('the last picture stays when the browser is free again, and accepts no input', async () => {
  const surface = () =>
    app.windowPage.evaluate(() => {
      // The view's surface is the last child of the root element, and its data attributes carry
      // the state. The width is a text such as "800px", from which parseInt takes the number.
      const { dataset, style } = document.documentElement.lastElementChild as HTMLElement;
      return {
        shown: 'shown' in dataset,
        rests: 'rests' in dataset,
        width: Number.parseInt(style.width, 10),
      };
    });
  const color = () => colorAt(app.windowPage, BOUNDS.x + 500, BOUNDS.y + 300);
  await agentPage.goto('https://x.com/red');
  await setBounds(BOUNDS);
  await expect.poll(color).toEqual([8, 0, 0]);

  // The page is parked and free for others while its last picture stays in the window. The color
  // halves from 8 to 4, which shows that it is darkened and not drawn anew.
  await setBounds({ ...BOUNDS, rests: true });
  expect(await surface()).toEqual({ shown: true, rests: true, width: BOUNDS.width });
  await expect.poll(color, { message: 'the same picture, darkened' }).toEqual([4, 0, 0]);
  expect(await width(agentPage)).toBe(PARKED);
  await agentPage.goto('https://x.com/next');
  expect(await surface(), 'whoever works there now').toMatchObject({ rests: true });
  await setBounds(null);
  expect(await surface()).toMatchObject({ shown: false, rests: false });
});

test('two replacements at the same time give one new view, which later callers get too', async () => {
  await setBounds(BOUNDS);
  // Neither call is awaited before the next, so the second replacement and the request for the
  // page all arrive while the first is under way. Everybody must end up with the same page, not
  // one that is closed again at once.
  const rebuilding = [browser.recycleView('stalled'), browser.recycleView('hard-cap')];
  const asked = browser.getAgentPage();
  await Promise.all(rebuilding);
  const page = await browser.getAgentPage();
  expect(await asked).toBe(page);
  expect(agentPage.isClosed()).toBe(true);
  await page.goto('https://x.com/next');
  // The bounds were set before the replacement and are not sent again, so the new view has to take
  // them over.
  await expect.poll(() => width(page)).toBe(SHOWN);
  const addresses = (await page.browser().pages()).map((other) => other.url());
  // No helper page with a data: address may remain from the replacement.
  expect(addresses.filter((url) => url.startsWith('data:,'))).toEqual([]);
});

test('the view can be replaced while the window loads other pages', async () => {
  await setBounds(BOUNDS);
  // An object, so that the loop in the other function sees the change. Reloading runs alongside
  // ten replacements, which makes them meet at different moments of a page load.
  const loading = { over: false };
  const changes = (async () => {
    while (!loading.over) await app.windowPage.reload();
  })();
  for (let time = 0; time < 10; time++) await browser.recycleView('stalled');
  loading.over = true;
  // Waits for the last reload, so that its failure counts in this test and it cannot disturb the
  // next one.
  await changes;
});

test("when the window's page is reloaded, the view is hidden", async () => {
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  await app.windowPage.reload();
  await expect.poll(() => width(agentPage)).toBe(PARKED);
  await browser.showUserView();
  // Switching between the views must not bring one back by itself. After a reload the window has
  // to send its bounds first.
  browser.showAgentView();
  await agentPage.goto('https://x.com/next');
  expect(await width(agentPage), 'it would cover the next page').toBe(PARKED);
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
});

test('after the computer has slept, nothing of the old view is left', async () => {
  await setBounds(BOUNDS);
  await expect.poll(() => width(agentPage)).toBe(SHOWN);
  await browser.forgetConnection();
  expect(agentPage.isClosed(), 'for whoever still works with it').toBe(true);
  // The new view starts empty. Although the bounds were set earlier, it stays parked until it has
  // an address.
  await browser.recycleView('resume');
  const page = await browser.getAgentPage();
  expect(app.events.at(-1), 'an empty view has no address').toEqual(['browser-meta', { url: '' }]);
  expect(await width(page), 'and covers nothing').toBe(PARKED);
  expect((await page.browser().pages()).map((other) => other.url())).not.toContain('https://x.com/agent');
});

test('a login that was cancelled before its turn leaves the page to the agent; without agents it needs no turn', async () => {
  // The session is changed before its turn is given, so the waiting login finds the flags already
  // set when it wakes up.
  const start = (end: Partial<UserBrowserSession>) => {
    const login = browser.openLoginPage('reddit');
    Object.assign(queue.session ?? {}, end);
    queue.session?.giveTurn();
    return login;
  };
  expect(await start({ done: true })).toBe(false);
  expect(agentPage.url()).toBe('https://x.com/agent');

  // The same flag that cancelled the login above does not do so together with refused: no agent
  // can be using the page, so the login page opens.
  const login = start({ done: true, refused: true });
  await expect.poll(() => agentPage.url()).toBe('https://www.reddit.com/login/');
  await logIn('reddit_session', '.reddit.com');
  expect(await login).toBe(true);
  // Left in place, the cookie would make the following tests start logged in to this site.
  await agentPage.browserContext().deleteMatchingCookies({ name: 'reddit_session', domain: '.reddit.com' });
});

test('once an agent works again, nothing is left of a cancelled login', async () => {
  const login = browser.openLoginPage('reddit');
  queue.session?.giveTurn();
  await expect.poll(() => agentPage.url()).toBe('https://www.reddit.com/login/');
  const open = async () => (await agentPage.browser().pages()).map((other) => other.url());
  await agentPage.click('a');
  await expect.poll(open).toContain('https://www.reddit.com/opened');

  // Ends the turn while the login is still waiting. The pop-up stays until an agent fetches the
  // page; from then on links open in the agent page again, and not in windows of their own.
  sessions.endUserBrowserSession('user-released');
  await browser.getAgentPage();
  await expect.poll(open).not.toContain('https://www.reddit.com/opened');
  await agentPage.click('a');
  await expect.poll(() => agentPage.url()).toBe('https://www.reddit.com/opened');
  await logIn('reddit_session', '.reddit.com');
  // The cancelled login is still watching, so a cookie that arrives later makes it succeed after
  // all.
  expect(await login).toBe(true);
  await agentPage.browserContext().deleteMatchingCookies({ name: 'reddit_session', domain: '.reddit.com' });
});

test('a login waits for its turn and says so, and pop-ups of the site still open', async () => {
  const earlier = browser.openLoginPage('reddit');
  queue.session?.giveTurn();
  await expect.poll(() => agentPage.url()).toBe('https://www.reddit.com/login/');
  await agentPage.goto('https://x.com/agent');
  // The first login's messages are dropped, so the list below holds only what the second one says
  // while it waits.
  vi.mocked(app.host.sendLog).mockClear();
  // The promise is awaited much later. The catch keeps an early failure from being an unhandled
  // rejection and turns it into false, which the last expectations would notice.
  const login = browser.openLoginPage('twitter').catch(() => false);
  await expect
    .poll(() => vi.mocked(app.host.sendLog).mock.calls.map(([line]) => line.msg))
    .toEqual(['An agent is finishing up — your login page opens as soon as it does.']);
  expect(agentPage.url()).toBe('https://x.com/agent');
  queue.session?.giveTurn();
  await expect.poll(() => agentPage.url()).toBe('https://x.com/i/flow/login');
  await browser.recycleView('resume');
  // The page is searched for by its address and not fetched with getAgentPage, since that call
  // would count as an agent starting work and would end the state of the login. It also proves
  // that the new view returned to the login page by itself.
  agentPage = await vi.waitUntil(async () => {
    const pages = await agentPage.browser().pages();
    return pages.find((page) => page.url() === 'https://x.com/i/flow/login');
  }, 60_000);
  // The first login was overtaken by the second and its page is long gone, yet its own cookie
  // still settles it, and the second keeps waiting.
  await logIn('reddit_session', '.reddit.com');
  expect(await earlier).toBe(true);
  await agentPage.click('a');
  const open = async () => (await agentPage.browser().pages()).map((other) => other.url());
  await expect.poll(open).toContain('https://x.com/opened');
  // During a login a pop-up gets its own page, as sign-in windows need, so the login page must
  // stay where it is.
  expect(agentPage.url()).toBe('https://x.com/i/flow/login');
  await logIn('auth_token', '.x.com');
  expect(await login).toBe(true);
  expect(queue.ended.at(-1)).toBe('login-settled');
});
