// People have several accounts, and switch between them in the browser. An agent must never write with the
// wrong one.

import { expect, test, vi } from 'vitest';
import type { SiteAccount } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import { as, SITES } from './six-sites.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

// Goes through the ways in which agent and login can disagree: settings for someone else, a switch
// before publishing, and a switch in the middle of it. Only when both agree again may a single
// answer appear.
test.each(SITES)('on %s an agent for another account publishes nothing', async (_name, open) => {
  await using site = await open();
  const { page, context, answerer, answers, logIn } = site;
  // On a small screen, few pages show which account is logged in.
  await page.setViewport({ width: 600, height: 800 });
  hurry(page);
  const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
  const own = answerer();
  Object.assign(own.agent, as('ada', own.agent));
  const stranger = answerer(as('bob', own.agent));
  for (const trigger of ['asked', 'planned', 'trial', 'run'] as const) {
    // Leaving the site first means that each trigger has to find out the account anew, and not
    // from a page that the previous round left open.
    await page.goto('about:blank');
    expect(await stranger.publish(item, trigger)).toMatchObject({ reason: 'other-account' });
  }
  // Whether the run fails or ends quietly does not matter here. What counts is the empty list of
  // answers further down.
  await stranger.run().catch(() => {});

  // The page still shows the account that was logged in before.
  await logIn('bob');
  expect(await own.publish(item)).toMatchObject({ reason: 'other-account' });
  await logIn();
  let switching: Promise<void> | undefined;
  // This hook is called while publishing is under way, so an account check made only at the start
  // would miss the switch. The assignment with ??= logs in once even if the hook is called
  // repeatedly, and returning false lets publishing continue.
  own.user.reviews = () => {
    switching ??= logIn('bob');
    return false;
  };
  expect(await own.publish(item)).toMatchObject({ reason: 'other-account' });
  // The login has to be finished before the test logs in as ada again, or the two could overtake
  // each other.
  await switching;
  expect(answers()).toEqual([]);

  await logIn();
  // The same draft goes out now, which shows that the refusals have not marked it as sent or used
  // up.
  expect(await own.publish(item)).toMatchObject({ ok: true });
  expect(answers()).toMatchObject([{ author: 'ada' }]);
});

test.each(SITES.filter(([name]) => ['Facebook', 'LinkedIn'].includes(name)))(
  'on %s a similar name is not enough, and an account that the user has confirmed is known by its id',
  async (name, open) => {
    await using site = await open();
    const { page, context, answerer, answers, logIn } = site;
    hurry(page);
    const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
    const { agent, publish, events } = answerer();
    const own = 'Eva Weber Fotografie';
    Object.assign(agent, as(own, agent));
    // The two ids differ only in the separator, so a comparison that ignores punctuation would
    // confuse them.
    const [eva, namesake] = name === 'Facebook' ? ['eva.weber', 'eva_weber'] : ['eva-weber', 'eva--weber'];
    await logIn(eva);
    expect(await publish(item)).toMatchObject({ reason: 'other-account' });
    const wayOut = events['held-back']?.at(-1)?.wayOut;
    expect(wayOut).toMatchObject({ writeAs: { name: 'Eva Weber' } });
    const { writeAs } = wayOut as { writeAs: SiteAccount };
    // The confirmation keeps the account that was found together with the name that the settings
    // had at that moment. It holds only while the settings still say the same, as the steps with
    // "Luna Bakery" show, and it applies again once the old name is back.
    agent.confirmedAccount = { ...writeAs, own };
    await logIn(namesake);
    expect(await publish(item)).toMatchObject({ reason: 'other-account' });
    await logIn(eva);
    // Another name in the settings means that the user has changed their mind.
    Object.assign(agent, as('Luna Bakery', agent));
    expect(await publish(item)).toMatchObject({ reason: 'other-account' });
    expect(answers()).toEqual([]);
    Object.assign(agent, as(own, agent));
    expect(await publish(item)).toMatchObject({ ok: true });
    expect(answers()).toMatchObject([{ author: eva }]);
  },
);

test.each(SITES)(
  'on %s agents recognise their account even if only the front page shows it',
  async (_name, open) => {
    await using site = await open();
    const { page, context, answerer, answers, answer } = site;
    await page.evaluateOnNewDocument(() => {
      addEventListener('DOMContentLoaded', () => {
        const telling = 'header, nav, aside, script[type="application/json"]';
        // Matches "/", "/home", "/feed" and "/feed/", but not the page of a post. To learn who is
        // logged in, an agent therefore has to visit the front page.
        const isFront = /^\/(home|feed\/?)?$/.test(location.pathname);
        if (!isFront) for (const part of document.querySelectorAll(telling)) part.remove();
      });
    });
    hurry(page);
    const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
    answer('otto', 'Me too!');
    expect(await answerer().publish(item, 'run')).toMatchObject({ ok: true });
    // Another agent does not know about the answer, but finds it on the page.
    expect(await answerer().publish(item, 'run')).toMatchObject({ reason: 'already-answered' });
    expect(answers().map(({ author }) => author)).toEqual(['otto', 'ada']);
  },
);
