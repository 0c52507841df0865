/*
 * Opens the main page and plays two scenes on it: the question about runs missed during a sleep,
 * and the tour for new users. Tests push events in with `send` and then check both what is shown
 * and which calls went out. `main` is shared, but a test has to open it itself, directly or
 * through `start`, because `afterEach` closes whatever it holds.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { launchPages, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
afterEach(() => main.close());

const isOpen = async (id: string) => await main.has(`#${id}`);

describe('after a sleep', () => {
  // Ids follow the position in one report, so the first name is `a0` every time. Without names the
  // report is empty and must open nothing.
  const wake = (...names: string[]) =>
    main.send('system-resume', {
      pastDue: names.map((personaName, index) => ({
        id: `a${index}`,
        personaName,
        platform: 'reddit-reply',
      })),
    });

  test('the user must decide, about the agents that were reported last', async () => {
    main = await pages.open('main');
    await wake();
    expect(await isOpen('wake-modal')).toBe(false);
    await wake('Maya');
    await main.reads('#wake-modal p', /^1 agent missed their schedule while your laptop was asleep: Maya\./);
    // A new report replaces the open one: Maya is counted once, and the total is 2, not 3.
    await wake('Maya', '');
    await main.reads(
      '#wake-modal p',
      /^2 agents missed .* asleep: Maya, Unnamed Agent\. What would you like to do\?$/,
    );
    // Escape must not close the question, or the button clicked next would be gone.
    await main.page.keyboard.press('Escape');
    await main.click('#wake-modal button::-p-text(Run now)');
    expect(await isOpen('wake-modal')).toBe(false);
    await wake('Maya');
    await main.click('#wake-modal button::-p-text(Skip)');
    await wake('Maya');
    await main.click('#wake-modal button::-p-text(Dismiss)');
    expect(await isOpen('wake-modal')).toBe(false);
    // Dismissing also reports the agents, but leaves `runNow` undefined, which sets it apart from
    // the `false` of Skip.
    expect(await main.called('wakeReset', 3)).toEqual([
      { agentIds: ['a0', 'a1'], runNow: true },
      { agentIds: ['a0'], runNow: false },
      { agentIds: ['a0'], runNow: undefined },
    ]);
  });

  test('the user is not asked about an agent that has run in the meantime', async () => {
    main = await pages.open('main');
    await wake('Maya', 'Scout');
    await main.send('agent-status', { agentId: 'a0', running: true });
    await main.reads('#wake-modal p', /^1 agent missed .* asleep: Scout\./);
    // Once the last agent has run, the question disappears by itself and no answer is sent.
    await main.send('agent-status', { agentId: 'a1', running: true });
    await main.gone('#wake-modal');
    expect(main.count('wakeReset')).toBe(0);
  });
});

describe('the tour', () => {
  // With `clock` given, a test moves the page's time itself through `pass`.
  const start = async (clock?: number) => {
    main = await pages.open('main', { clock });
    await main.send('show-intro', undefined);
  };
  const at = (slide: number) => main.reads('.intro [role=status]', new RegExp(`^${slide} of 7: `));
  const click = (text: string) => main.click(`.intro button::-p-text(${text})`);

  test('leads by keyboard through all slides to the first agent', async () => {
    await start();
    await main.page.keyboard.press('Escape');
    await main.page.focus('.intro .next');
    // Six presses lead from slide 1 to 7, and the seventh, after the loop, finishes the tour. The
    // focus is set just once, so it must stay on a button that continues.
    for (let slide = 2; slide <= 7; slide++) {
      await main.page.keyboard.press('Enter');
      await at(slide);
      // The other slides are inert, which keeps the Tab key from reaching their hidden buttons.
      expect(await main.page.$$eval('.intro-slide:not([inert])', (all) => all.length)).toBe(1);
    }
    expect(main.count('markIntroSeen')).toBe(0);
    await main.page.keyboard.press('Enter');
    await main.called('markIntroSeen');
    await main.called('addAgent');
    expect(await isOpen('intro-overlay')).toBe(false);
    // Passing the question about the source without an answer records nothing.
    expect(main.count('markSourceAsked')).toBe(0);
  });

  test('skips no slide on a double click', async () => {
    await start();
    await main.page.click('.intro .next', { count: 2 });
    await at(2);
  });

  test('records the first answer, and continues by itself', async () => {
    await start(0);
    await click('Next');
    await click('Reddit');
    // An answer stays visible for 180 ms before the tour moves on: after 179 it is still slide 2,
    // one more makes it 3.
    await main.pass(179);
    await at(2);
    await main.pass(1);
    await at(3);
    await click('Back');
    await click('Google');
    // A click during the animation must not skip a slide.
    await click('Next');
    // The click on Next and the automatic step together may move the tour by one slide, to 3 and
    // not 4. Google, chosen second, is not recorded.
    await main.pass(180);
    await at(3);
    expect(await main.called('markSourceAsked')).toEqual(['reddit']);
  });

  // The text is trimmed, an empty one is replaced by a fixed phrase, and leaving by Skip records
  // it too.
  test.each([
    ['  a podcast  ', 'Next', 'a podcast'],
    ['', 'Next', 'something else'],
    ['a newsletter', 'Skip', 'a newsletter'],
  ])('records %j, typed as another source, on %s', async (typed, button, recorded) => {
    await start();
    await click('Next');
    await click('Somewhere else');
    // Keys go to whatever has the focus, so typing has to wait for the field.
    await main.page.waitForSelector('#intro-source-other:focus');
    await main.page.keyboard.type(typed);
    expect(main.count('markSourceAsked')).toBe(0);
    await click(button);
    expect(await main.called('markSourceAsked')).toEqual([recorded]);
    expect(await isOpen('intro-overlay')).toBe(button === 'Next');
  });
});
