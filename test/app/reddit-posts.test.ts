/*
 * Follows one posting agent through drafting, publishing, a restart, a removal by a moderator, an
 * answer to a commenter and the next draft. The model double derives its texts from the prompts
 * and keeps these in `asked`, so the drafts show what the application requested. Between the two
 * launches the test edits the state file and the account book on disk, to make days pass.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { type Agent, DAY, type PendingDraft, type RedditPostState } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import type { ModelRequest } from '../doubles/llm.ts';
import { startOnReddit } from './on-reddit.ts';

const PRODUCT = 'https://northwind.example.com';
const ANSWER = 'From the second invoice on.';
const NOTICE = 'Your post was removed because a relevant link is required.';

/**
 * The next run is half a day ahead, so the runs that draft posts are those the test asks for.
 */
const AGENT: Partial<Agent> = {
  platform: 'reddit-post',
  approvalMode: 'manual',
  subreddits: ['SaaS', 'startups'],
  productUrl: PRODUCT,
  schedulerOn: true,
  postFreqHrs: 24,
  nextRunAt: Date.now() + DAY / 2,
};

test('posts are published where they are allowed, the agent learns from a removed one, and commenters get an answer', async () => {
  const asked: string[] = [];
  const write = ({ user }: ModelRequest) => {
    asked.push(user);
    if (user.includes('Write the reply.')) return ANSWER;
    // A prompt with `for r/SaaS` leads to the title `Late invoices in SaaS`, which shows later
    // that each draft went to its own subreddit.
    const place = /for r\/(\w+)/.exec(user)?.[1];
    // The link is written only on demand, so a draft that contains it proves that the prompt asked
    // for it.
    const link = user.includes('Include this exact product URL once') ? ` I built ${PRODUCT} for that.` : '';
    const body = `I waited for most of my invoices.${link}\n\nWhat worked for you?`;
    return JSON.stringify({
      title: `Late invoices in ${place}`,
      body,
      flair: 'Question',
      rationale: 'Common',
    });
  };
  const app = await startOnReddit(write, AGENT);
  const { reddit, userDataDir } = app;
  reddit.write('## Two founders, one of us wants to quit\nr/startups by otto, 9d ago, 50 points\n');
  const own = () => reddit.posts.filter(({ author }) => author === 'ada');

  await app.ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const drafts: PendingDraft[] = await app.ask('getPendingBacklog', 'a');
  expect(drafts.map(({ context }) => [context.subreddit, context.linkPolicy?.mode])).toEqual([
    ['SaaS', 'allowed'],
    ['startups', 'prohibited'],
  ]);
  for (const item of drafts) {
    expect(await app.ask('executeBacklogItem', { agentId: 'a', item })).toMatchObject({ ok: true });
  }
  expect(own()).toMatchObject([
    { subreddit: 'SaaS', flair: 'Question', title: 'Late invoices in SaaS' },
    { subreddit: 'startups', flair: 'Question', title: 'Late invoices in startups' },
  ]);

  // Days later, and after a restart.
  await app.kill();
  // The order is that of publishing: the SaaS post gets the removal notice, the one in startups
  // gets a real question.
  const [removed, discussed] = own();
  const comment = { created: Date.now(), score: 1 };
  removed.comments.push({ ...comment, id: 'mod', author: 'AutoModerator', text: NOTICE });
  discussed.comments.push({
    ...comment,
    id: 'bea',
    author: 'bea',
    text: 'Do you charge a fee from the first day?',
  });
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  const file = store.getStateFile('a', 'reddit-post');
  const state: RedditPostState = JSON.parse(readFileSync(file, 'utf8'));
  // After this, SaaS was last used 8 days ago and startups just now, which is why the last draft
  // is expected for SaaS.
  state.redditPostCount = 0;
  state.lastPublishedBySubreddit = { saas: Date.now() - 8 * DAY, startups: Date.now() };
  // Makes the check for new comments due as soon as the application is back.
  for (const post of state.publishedPosts ?? []) post.nextNurtureCheckAt = Date.now();
  writeFileSync(file, JSON.stringify(state));
  const book = new DatabaseSync(join(userDataDir, 'outreach.db'));
  // The account book keeps times of its own, so its entry for SaaS has to move back by the same 8
  // days as the state file.
  book.prepare(`UPDATE account_book SET at = at - ? WHERE target = 'r/saas'`).run(8 * DAY);
  book.close();

  const { ask } = await app.start();
  const waiting = (): Promise<PendingDraft[]> => ask('getPendingBacklog', 'a');
  // Nothing here asks for a run: the application has to find the comment by itself, hence the long
  // timeout. One item means that the removal notice got no answer.
  await vi.waitFor(async () => expect(await waiting()).toHaveLength(1), { timeout: 280_000, interval: 200 });
  const [reply] = await waiting();
  expect(reply).toMatchObject({ type: 'reply', content: ANSWER, context: { targetCommentAuthor: 'bea' } });
  expect(await ask('executeBacklogItem', { agentId: 'a', item: reply })).toMatchObject({ ok: true });
  // The lengths must match too, so ada has answered once, below bea's comment.
  expect(discussed.comments).toMatchObject([{ id: 'bea' }, { author: 'ada', parent: 'bea', text: ANSWER }]);
  const [{ state: now }] = await ask('getAgents');
  expect(now.publishedPosts).toMatchObject([
    { moderationStatus: 'removed', nurtureStopReason: 'relevant_url_required' },
    { moderationStatus: 'active', nurtureStatus: 'active' },
  ]);

  // The removal has taught the agent that this subreddit wants a link, so the new draft must
  // contain one and its prompt must name the requirement.
  await ask('runNow', { agentId: 'a', waitUntilComplete: true });
  const [next] = await waiting();
  expect(next).toMatchObject({ context: { subreddit: 'SaaS' }, content: expect.stringContaining(PRODUCT) });
  expect(asked.at(-1)).toContain('Observed AutoModerator requirement');
});
