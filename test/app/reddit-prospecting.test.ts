/*
 * Tests how people are found on Reddit and drafted to: from a thread that the user names, from
 * comments on the user's own post, and during the set-up. `prepare` creates the doubles, the data
 * folder and the agents once, and its `start` launches the application on them as often as a test
 * needs. Progress must therefore survive in the data folder, which the first test checks by
 * killing the application repeatedly. What was really sent is read from `reddit.letters`.
 */
import { writeFileSync } from 'node:fs';
import { setTimeout as later } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, OnboardingConfig, OutreachMessage, RedditDmState } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { postUrl } from '../doubles/reddit/content.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { serveSites } from '../doubles/sites.ts';
import { stateOf, temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';
import { messageIn } from './messages.ts';

/**
 * There are 14 people, more than the 11 that the first test asks for, so the requested count sets
 * the limit and not the supply.
 */
const PEOPLE = Array.from({ length: 14 }, (_, at) => `person_${at}`);
/**
 * The thread is by ada, the account that the agents use, so it can also serve as the user's own
 * post in the second test. Each comment differs in its number: person_3 has 3 points and is client
 * number 3.
 */
const THREAD = `
## Who else waits for the money of a client?
r/freelance by ada, 5h ago, 40 points

Mine is at sixty days.

${PEOPLE.map((name, at) => `- ${name}, 3h ago, ${at} points: Client number ${at} of mine has an invoice from last spring.`).join('\n')}
`;

const answer: Answerer = ({ system, user }) => {
  if (system.includes('You shortlist')) return '{"keep": []}';
  if (user.includes('Return the numbers')) return '0';
  if (user.endsWith('Score this prospect.')) return '{"score": 81, "reasoning": "Waits for money."}';
  // A prompt with `Prospect: u/person_4` gets a message that addresses person_4, so drafts differ
  // from person to person. Prompts without such a line get the fixed sentence, which the last test
  // expects as the second wording.
  const person = /Prospect: u\/(\w+)/.exec(user)?.[1];
  return person ? `Last spring is long ago, ${person}. Do they still answer?` : 'From the second invoice on.';
};

async function prepare(...others: Partial<Agent>[]) {
  const reddit = createReddit({ threads: THREAD, thinks: 30 });
  const sites = await serveSites({ 'reddit.com': reddit.site });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  // The next run is 1e9 milliseconds away, about eleven and a half days, so the regular runs of
  // these agents stay out of the tests.
  const common = {
    personaName: 'Ada',
    redditUsername: 'ada',
    onboardingComplete: true,
    schedulerOn: true,
    aiProvider: 'ollama',
    productDesc: 'Asks late clients for the money.',
    nextRunAt: Date.now() + 1e9,
  };
  const finder = {
    ...common,
    id: 'finder',
    platform: 'reddit-dm',
    keywords: ['money'],
    subreddits: ['freelance'],
    icpDescription: 'Freelancers with late clients.',
  };
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  // Other agents share the common fields, but their own come last and win.
  store.saveAgents([finder, ...others.map((other) => ({ ...common, ...other }))] as Agent[]);
  const port = String(await freePort());

  // Can be called again after a kill: folder, port and doubles are those of `prepare`, so the new
  // process goes on where the old one stopped.
  async function start() {
    const app = await startLoggedIn({
      userDataDir,
      port,
      sites,
      llm,
      cookies: [reddit.session('ada')],
      // The first of the jobs that go on with threads and posts may come before the browser is logged in.
      env: { TARVO_PACE: '0.02', TARVO_SOON: '*/5 * * * *,*/20 * * * *,17 */2 * * *' },
    });
    const drafts = async (): Promise<OutreachMessage[]> =>
      (await app.ask('getOutreachQueue', { agentId: 'finder' })).messages;
    return {
      ...app,
      drafts,
      // Asks for at least this many, because several drafts may be added between two looks at the
      // queue.
      drafted: (count: number) =>
        vi.waitFor(async () => expect((await drafts()).length).toBeGreaterThanOrEqual(count), {
          timeout: 280_000,
          interval: 100,
        }),
    };
  }
  return { reddit, store, finder, start, url: `https://www.reddit.com${postUrl(reddit.posts[0])}` };
}

test('a thread that the user names is processed completely, however often the application ends in between', async () => {
  const { reddit, url, start } = await prepare();
  let app = await start();
  const wish = { agentId: 'finder', url, count: 11 };
  // The wish is expressed only once. After each restart the application has to go on with it
  // unasked.
  expect(await app.ask('findProspectsFromThread', wish)).toEqual({ ok: true });
  // Ends the application after at least 2, 5 and 8 drafts, so that each launch has some work
  // behind it and some left.
  for (const count of [2, 5, 8]) {
    await app.drafted(count);
    // The random pause of up to half a second lets the end come at different stages of the work on
    // a person.
    await later(Math.random() * 500);
    await app.kill();
    app = await start();
  }
  // Taken from the last launch, since the functions of the earlier ones belong to processes that
  // have ended.
  const { ask, drafts, output, userDataDir } = app;
  const batch = () => (stateOf(userDataDir, { id: 'finder', platform: 'reddit-dm' }) as RedditDmState).batch;
  await vi.waitFor(() => expect(batch()).toMatchObject({ status: 'done', researched: 11 }), {
    timeout: 280_000,
    interval: 200,
  });
  const messages = await drafts();
  expect(messages).toHaveLength(11);
  // Eleven messages to eleven different people: the interruptions have neither lost anyone nor
  // caused a second draft for the same person.
  expect(new Set(messages.map(({ handle }) => handle)).size).toBe(11);

  const [one, other, left] = messages;
  await ask('approveOutreach', { agentId: 'finder', messageIds: [one.id, other.id] });
  await ask('sendOutreachAll', { agentId: 'finder' });
  for (const { id } of [one, other]) await messageIn(ask, id, 'sent');
  // Both sides are sorted because the order of sending does not matter, but each text must be
  // exactly the approved draft. A letter to anybody else would make the lists differ.
  expect(reddit.letters.all.map(({ to, text }) => [to, text]).sort()).toEqual(
    [one, other].map(({ handle, draft }) => [handle, draft]).sort(),
  );
  expect(left.status).toBe('pending_review');
  expect(output()).not.toContain('Agent error');
});

test('people who comment on a post of the user are passed to the agent that writes messages', async () => {
  const { url, store, start } = await prepare({
    id: 'poster',
    platform: 'reddit-post',
    approvalMode: 'manual',
    linkedRedditDmAgentId: 'finder',
    subreddits: ['freelance'],
  });
  const post = { url, subreddit: 'freelance', title: 'Who else?', publishedAt: Date.now() - 3_600_000 };
  const watched = { ...post, nurtureStatus: 'active', nextNurtureCheckAt: Date.now() };
  // Written before the launch, so the poster seems to have published this post an hour ago, with
  // its check for comments already due.
  writeFileSync(store.getStateFile('poster', 'reddit-post'), JSON.stringify({ publishedPosts: [watched] }));
  const { drafted, drafts } = await start();
  await drafted(5);
  // One such message is enough: its source type shows that the person came from the poster's
  // thread and not from a search.
  expect(await drafts()).toContainEqual(
    expect.objectContaining({ sourceType: 'owned-post-commenter', status: 'pending_review' }),
  );
});

test('an agent finds its first person during the set-up, and writes another text on request', async () => {
  const { finder, reddit, start } = await prepare();
  const { ask } = await start();
  const ob = { ...finder, agentId: 'finder' } as unknown as OnboardingConfig;
  const found = await ask('findTrialDmProspect', ob);
  expect(found).toMatchObject({ ok: true, message: { status: 'pending_review', score: 81 } });
  const { message } = found as { message: OutreachMessage };
  // At first the model writes the same message again, so it is asked once more.
  expect(await ask('regenTrialDm', { ob, messageId: message.id })).toEqual({
    ok: true,
    draft: 'From the second invoice on.',
  });
  // Finding a person and rewriting the draft must not send anything.
  expect(reddit.letters.all).toEqual([]);
});
