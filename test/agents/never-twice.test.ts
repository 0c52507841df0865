// A text was sent, but its arrival was not confirmed. On every site, the user may try again at any time, and
// the text must still appear only once.

import { expect, test, vi } from 'vitest';
import { loginPlatform } from '../../src/browser/browser.ts';
import { DAY, HOUR } from '../../src/shared/shared.ts';
import { hurry, setTimeout as later } from '../doubles/hurry.ts';
import { openThreads } from '../sites/threads-setup.ts';
import { openX } from '../sites/x-setup.ts';
import { type Answerer, as, SITES, type SiteWithPost } from './six-sites.ts';
import { threadsAgent } from './threads-setup.ts';
import { xAgent } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const CONGRATULATIONS = 'Congratulations!';

/**
 * Brings the book into the state after a send without confirmation: the sending is recorded first
 * and then settled as unknown. The draft id "i" has to equal the id of the item that the tests
 * publish later, because that is how the new attempt is linked to this one. The text is recorded
 * separately and may differ from the item's content.
 */
function sendUnseen({ agent, book }: Answerer, text: string): void {
  const site = loginPlatform(agent.platform) ?? '';
  const claim = { site, account: '', agentId: agent.id, draftId: 'i', kind: 'reply' } as const;
  book.settle(book.recordSending(claim, text) ?? 0, 'unknown');
}

test.each(SITES)('on %s a text is found a week later, below 150 others', async (_name, open) => {
  await using site = await open();
  const { page, context, answerer, answers, answer, answerElsewhere } = site;
  hurry(page);
  const agent = answerer();
  sendUnseen(agent, CONGRATULATIONS);
  answer('ada', CONGRATULATIONS);
  for (const place of Array(150).keys()) answer('otto', `Answer ${place}`);
  for (const place of Array(12).keys()) answerElsewhere(`Word ${place}`);
  // This wait comes from the double, so a week passes for the code under test without the test
  // taking that long.
  await later(7 * DAY);
  // The user has edited the draft since it was sent. The search therefore has to look for the text
  // recorded at sending, "Congratulations!", and not for the current content.
  const item = { id: 'i', type: 'reply', content: 'Congratulations to you!', context } as const;
  expect(await agent.publish(item)).toMatchObject({ ok: true, alreadyPosted: true });
  expect(answers().filter(({ author }) => author === 'ada')).toHaveLength(1);
});

test.each(SITES)("on %s somebody else's text is not taken for the agent's own", async (_name, open) => {
  await using site = await open();
  const { page, context, answerer, answers, answer, answerElsewhere } = site;
  hurry(page);
  answerElsewhere('An earlier word');
  await later(DAY);
  const agent = answerer();
  sendUnseen(agent, CONGRATULATIONS);
  // Two texts match word for word, but neither counts: this one has the right place and the wrong
  // author, and the next one stands in another place.
  answer('otto', CONGRATULATIONS);
  answerElsewhere(CONGRATULATIONS);
  await later(DAY);
  const item = { id: 'i', type: 'reply', content: CONGRATULATIONS, context } as const;
  // A planned attempt may not risk a second copy. As the first one is not found, it only reports
  // that the text may be out, and otto's answer remains the only one.
  expect(await agent.publish(item, 'planned')).toMatchObject({ ok: false, mayBeOut: true });
  expect(answers()).toHaveLength(1);
  // Without a trigger the same call does publish, since here the user asks again and accepts the
  // uncertainty.
  expect(await agent.publish(item)).toMatchObject({ ok: true });
  expect(answers().map(({ author }) => author)).toEqual(['otto', 'ada']);
});

test.each(SITES)(
  'on %s an answer that the user wrote is found among hundreds of others',
  async (_name, open) => {
    await using site = await open();
    const { page, context, answerer, answers, answer, answerElsewhere } = site;
    hurry(page);
    // The user's answer ends up in place 76 of 301, far from both ends, so reading only the oldest
    // or the newest answers would miss it. The book cannot help either, because nothing was
    // recorded as sent.
    for (const place of Array(75).keys()) answer('otto', `Answer ${place}`);
    answer('ada', 'By hand.');
    for (const place of Array(225).keys()) answer('otto', `Another answer ${place}`);
    await later(DAY);
    answerElsewhere('A later word');
    const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
    expect(await answerer().publish(item, 'run')).toMatchObject({ reason: 'already-answered' });
    expect(answers()).toHaveLength(301);
  },
);

test.each(SITES.filter(([name]) => ['X', 'Threads', 'Reddit'].includes(name)))(
  'on %s an account that has never answered anybody can answer below a busy post, once',
  async (_name, open) => {
    await using site = await open();
    const { page, context, answerer, answers, answer } = site;
    hurry(page);
    // Some networks block advertisements.
    await page.evaluateOnNewDocument(() => void fetch('https://ads.example/').catch(() => {}));
    for (const place of Array(150).keys()) answer('otto', `Answer ${place}`);
    const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
    expect(await answerer().publish(item, 'run')).toMatchObject({ ok: true });
    // This call goes to a newly made agent, so the refusal may not depend on what the first agent
    // object remembers.
    expect(await answerer().publish(item, 'run')).toMatchObject({ reason: 'already-answered' });
    expect(answers().filter(({ author }) => author === 'ada')).toHaveLength(1);
  },
);

test("on Reddit no run answers below a busy post while the user's profile cannot be read", async () => {
  // SITES is a list of pairs of name and opener. Turning it into an object allows picking one site
  // by name, and the cast restores the opener's type, which is lost on the way.
  const site = await (Object.fromEntries(SITES).Reddit as () => Promise<SiteWithPost>)();
  // The binding is there only for its disposal at the end of the test, which happens even when an
  // expectation fails.
  await using _closed = site;
  const { page, context, answerer, answers, answer } = site;
  hurry(page);
  for (const place of Array(150).keys()) answer('otto', `Answer ${place}`);
  // With 150 answers below the post, the profile is what could show whether ada has answered.
  // Blocking it leaves the question open, and a run then has to hold back instead of assuming that
  // there is no answer.
  Object.assign(site.trouble, { blocks: '/user/ada/comments' });
  const item = { id: 'i', type: 'reply', content: 'Ask for money first.', context } as const;
  expect(await answerer().publish(item, 'run')).toMatchObject({ reason: 'unverified' });
  expect(answers()).toHaveLength(150);
});

test("below a busy post, the newest post on the user's profile is not taken for an answer", async () => {
  const site = await openX();
  await using _closed = site;
  const { x, page } = site;
  hurry(page);
  const [{ id }] = x.write('- mila, 1h ago: How did you find your first customers?');
  for (const place of Array(150).keys()) x.post('otto', `Answer ${place}`, id);
  // This is a post of its own and no answer to mila. If it were taken for one, the first send
  // below would be refused or reported as done.
  x.post('ada', 'We have a new bell.');
  // Makes a new agent for each call, so the second call has to find the first answer on the site.
  const send = () => {
    const context = { tweetUrl: `https://x.com/i/web/status/${id}`, author: 'mila' };
    return xAgent(site).publish({ id: 'i', type: 'reply', content: 'Ask for money first.', context });
  };
  expect(await send()).toMatchObject({ ok: true });
  expect(await send()).toMatchObject({ reason: 'already-answered' });
});

// Both openers return the same shape, so that one test body can post to the feed and publish
// through the agent on either site.
test.each([
  ['X', () => openX().then((site) => ({ site, feed: site.x, agent: xAgent(site) }))],
  ['Threads', () => openThreads().then((site) => ({ site, feed: site.threads, agent: threadsAgent(site) }))],
] as const)('on %s a post is found after a long weekend, below 30 newer ones', async (_name, open) => {
  const { site, feed, agent } = await open();
  await using _closed = site;
  hurry(site.page);
  // Sites such as X display long links in shortened form, so the text on the page need not equal
  // the text that was sent.
  const content = 'See https://www.example.com/how-we-count-our-invoices for how we count.';
  const { id } = feed.post('ada', content);
  // The computer's clock is two hours ahead of the site's.
  await later(2 * HOUR);
  // The book now dates the sending two hours after the time at which the site dates the post. A
  // search that gave up at the first post older than the sending would stop too early.
  sendUnseen(agent, content);
  for (const place of Array(30).keys()) feed.post('ada', `Post ${place}`);
  await later(4 * DAY);
  const found = await agent.publish({ id: 'i', type: 'post', content, context: {} });
  expect(found).toMatchObject({ alreadyPosted: true, postUrl: expect.stringContaining(id) });
  // Thirty later posts and the original make 31. A second copy would make it 32.
  expect(feed.by('ada')).toHaveLength(31);
});

test.each(SITES.filter(([name]) => ['Instagram', 'Facebook', 'LinkedIn'].includes(name)))(
  'on %s a text is found by the name in the settings when no page shows who is logged in',
  async (name, open) => {
    await using site = await open();
    const { page, context, answerer, answers, answer } = site;
    // The script is installed before any navigation and runs in each new document. It removes the
    // parts from which the logged-in account could be read, which leaves the name in the settings
    // as the clue.
    await page.evaluateOnNewDocument(() => {
      addEventListener('DOMContentLoaded', () => {
        const telling = 'header, nav, aside, script[type="application/json"]';
        for (const part of document.querySelectorAll(telling)) part.remove();
      });
    });
    hurry(page);
    const { agent } = answerer();
    // The first answerer only supplies an agent from which the settings are built. Instagram gets
    // a handle with "@" and a capital letter, the other two a display name, and each has to match
    // the author "ada" on the page.
    const written = answerer(as(name === 'Instagram' ? '@Ada' : 'Ada L.', agent));
    sendUnseen(written, CONGRATULATIONS);
    answer('ada', CONGRATULATIONS);
    await later(DAY);
    const item = { id: 'i', type: 'reply', content: CONGRATULATIONS, context } as const;
    expect(await written.publish(item)).toMatchObject({ alreadyPosted: true });
    expect(answers()).toHaveLength(1);
  },
);
