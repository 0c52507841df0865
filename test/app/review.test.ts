/*
 * Walks through the review in the application's window: the user edits, approves and rejects
 * drafts, manages the rules learned from this, and plans a post. Clicks and keys go to the page,
 * while `ask` and the Reddit double confirm the effects behind it. It is one long test whose steps
 * build on each other, so the numbers of the drafts and the order of the lessons matter until the
 * end.
 */
import { expect, test, vi } from 'vitest';
import { type LearnedRule, todayKey } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../doubles/llm.ts';
import { TIMEOUT } from './application.ts';
import { RULE, startOnReddit, threadAbout } from './on-reddit.ts';

/**
 * At least eleven months ahead on any day, which the application refuses as a date for the post.
 * `NEXT_WEEK` is the date it accepts.
 */
const NEXT_YEAR = `${new Date().getFullYear() + 1}-12-01T09:30`;
const NEXT_WEEK = `${todayKey(Date.now() + 7 * 24 * 3_600_000)}T09:30`;
const POST = { title: 'Late invoices', body: 'What worked for you?', flair: '', rationale: 'Common' };

test('the user reviews what agents wrote, and exactly the approved texts are published', async () => {
  // Numbers the replies in the order of writing, so with three drafts the newest one is number 3.
  let written = 0;
  const write = ({ user }: ModelRequest) =>
    user.includes('Write the reply.') ? `Answer number ${++written}.` : JSON.stringify(POST);
  const poster = { id: 'p', platform: 'reddit-post', personaName: 'Posts', approvalMode: 'manual' } as const;
  const app = await startOnReddit(write, { approvalMode: 'manual' }, [poster]);
  const { reddit, page, replies, prompts } = app;
  for (const kind of ['paying', 'loyal', 'early']) reddit.write(threadAbout(kind));

  const click = (selector: string) => page.locator(selector).click();
  // The cast only satisfies the type of the key names, as plain letters such as `e` and `x` are
  // passed too.
  const press = (key: string) => page.keyboard.press(key as 'Enter');
  const pressMainButton = async () => {
    await page.keyboard.down('Control');
    await press('Enter');
    await page.keyboard.up('Control');
  };
  // A `locator` misses texts that change while it waits for them.
  const reads = (selector: string, text: string) =>
    vi.waitFor(async () => {
      // Reads all matches anew at each attempt. The comparison with a list of one also fails if
      // the selector matches several elements or none.
      const texts = await page.$$eval(selector, (all) => all.map((one) => one.textContent));
      expect(texts).toEqual([expect.stringContaining(text)]);
    }, TIMEOUT);
  const shows = (text: string) => reads('.queue-row.current', text);
  const hasGenerated = () => reads('.generate-controls > .button', 'Find posts');
  const generate = async (agent: string, count: number) => {
    await click('nav button::-p-text(Agents)');
    await click(`#agent-card-${agent} .actions .button`);
    await page.locator('#generate-count-val').wait();
    await press('Home');
    await page.focus('#generate-count-val');
    // Starts from the lowest value, which the loop takes to be 1: a count of 3 needs two steps up,
    // a count of 1 none.
    await press('Home');
    for (let more = 1; more < count; more++) await press('ArrowUp');
    await click('#generate-modal .primary');
  };

  const learnings = async () => (await app.ask('getLearnings', { agentId: 'a' })).agents[0];
  const sources = async () => (await learnings()).rules.map(({ source }: LearnedRule) => source);
  // On a busy machine, a notice would disappear before it is clicked.
  await page.evaluate(() => {
    // Keeps the original function, since the replacement would otherwise call itself.
    const later = setTimeout;
    // Only delays of five seconds or more are stretched, so 5000 becomes 500,000 while 300 stays
    // as it is and the page remains quick.
    const patient = (run: () => void, ms = 0) => later(run, ms >= 5000 ? ms * 100 : ms);
    window.setTimeout = patient as typeof setTimeout;
  });

  // The newest draft is first.
  await generate('a', 3);
  // Waits for all three drafts before choosing the first row, as a newer draft would push another
  // one into its place.
  await page.locator('.queue-row:nth-of-type(3)').wait();
  await hasGenerated();
  await click('.queue-row:nth-of-type(1)');
  await shows('Answer number 3.');

  await press('e');
  await page.locator('#draft-text').fill('What I would ask first.');
  // Pressed twice in all: the first time keeps the edited text, the second time approves it, and
  // the queue moves on to number 2.
  await pressMainButton();
  await shows('What I would ask first.');
  await pressMainButton();
  await shows('Answer number 2.');
  await vi.waitFor(() => expect(replies()).toMatchObject([{ text: 'What I would ask first.' }]), TIMEOUT);
  // Wait until the agent has learned from this, so that the lessons have a certain order.
  await vi.waitFor(async () => expect((await learnings()).feedbackCount).toBe(2), TIMEOUT);

  // A reason becomes a rule, which can be undone.
  const rejectWithReason = async () => {
    // Used twice, and both times it must start with the lesson from the edit alone, or the
    // expected list would not fit.
    await press('x');
    await click('.skip-panel ::-p-text(Tell Tarvo why)');
    await click('.skip-panel .chip::-p-text(Dead thread)');
    await click('.skip-panel ::-p-text(Skip and learn from this)');
    await vi.waitFor(async () => expect(await sources()).toEqual(['edit', 'reject']), TIMEOUT);
  };
  await rejectWithReason();
  // This takes back the rule but not the rejection: the queue goes on to number 1 and does not
  // return to number 2.
  await click('.learning-toast ::-p-text(Undo)');
  await vi.waitFor(async () => expect(await sources()).toEqual(['edit']), TIMEOUT);

  // The next draft follows the rule once the user has applied it.
  await shows('Answer number 1.');
  await rejectWithReason();
  await click('.learning-toast ::-p-text(See what it learned)');
  const rule = '.learned-rule:nth-of-type(2)';
  await page.locator(`${rule} ::-p-text(from your rejections)`).wait();
  // Maps each button to the badge it should lead to. The order counts, because a rule has to be
  // muted before `Unmute` can be clicked.
  const marks = { Mute: 'Muted', Unmute: 'Watching', 'Apply now': 'Applied' };
  for (const [button, mark] of Object.entries(marks)) {
    await click(`${rule} button::-p-text(${button})`);
    if (mark === 'Applied') break; // and is first in the list from now on
    await page.locator(`${rule} .badge::-p-text(${mark})`).wait();
  }
  await page.locator('.learned-rule:nth-of-type(1) .badge::-p-text(Applied)').wait();
  await click('#learnings-modal .modal-close-btn');
  // Only prompts after this point are searched, so that an earlier one cannot satisfy the check.
  const askedBefore = prompts().length;
  await generate('a', 1);
  const hasRule = (prompt: string) => prompt.includes(`- ${RULE}`);
  await vi.waitFor(() => expect(prompts().slice(askedBefore).some(hasRule)).toBe(true), TIMEOUT);

  // A planned post is published after a restart.
  await hasGenerated();
  await generate('p', 1);
  await shows(POST.body);
  await press('s');
  // The panel stays open after the refusal, so the second date is filled into the same field.
  await page.locator('.schedule-panel input').fill(NEXT_YEAR);
  await click('.schedule-panel ::-p-text(Schedule post)');
  await page.locator('.toast ::-p-text(holds until)').wait(); // too early for the subreddit
  await page.locator('.schedule-panel input').fill(NEXT_WEEK);
  await click('.schedule-panel ::-p-text(Schedule post)');
  // Returns the items as soon as there is exactly one, whose id is needed after the restart.
  const [item] = await vi.waitFor(async () => {
    const items = await app.ask('getScheduledItems', 'p');
    expect(items).toHaveLength(1);
    return items;
  }, TIMEOUT);
  await app.kill();
  const { ask } = await app.start();
  const own = () => reddit.posts.filter(({ author }) => author === 'ada');
  // The planned post has survived the restart without being published ahead of its time.
  expect(own()).toEqual([]);
  // Moves the date to the present instead of waiting for a week.
  await ask('rescheduleScheduledItem', { agentId: 'p', id: item.id, scheduledAt: Date.now() });
  await vi.waitFor(() => expect(own()).toMatchObject([{ title: POST.title, text: POST.body }]), TIMEOUT);
  // Still only the edited reply: neither the rejected drafts nor the one generated later have
  // reached Reddit.
  expect(replies()).toHaveLength(1);
});
