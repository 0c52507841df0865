// On one account of each site work three agents, a plan and a user who answers by hand. The site answers late, wrongly
// or not at all, and the application dies when it hurts most. Nobody gets two answers, each stands in its place, limits
// hold, and nothing leaves after a stop. A site is a row of `SITES`.
//
// `ROUNDS=20 npm test -- test/app/one-book` goes on for as long as one likes, with accidents at any moment.

import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent, DraftContext, DraftType, PendingDraft, PlatformKey } from '../../src/shared/shared.ts';
import { createStore, readJson, writeJson } from '../../src/store/store.ts';
import { createFacebook } from '../doubles/facebook/facebook.ts';
import type { Feed, Post } from '../doubles/feed/feed.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { createLinkedIn } from '../doubles/linkedin/linkedin.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { type Site, type SiteRequest, serveSites } from '../doubles/sites.ts';
import { createThreads } from '../doubles/threads/threads.ts';
import { createX } from '../doubles/x/x.ts';
import { temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';
import { createRedditFeed } from './reddit-feed.ts';

/**
 * What differs from site to site. The agents, the moods and the checks are the same for each row.
 */
interface Row {
  platform: PlatformKey;
  host: string;
  create(
    conversations: string,
  ): Pick<Feed, 'posts' | 'write' | 'post' | 'answers' | 'by' | 'session'> & { site: Site };
  /** What somebody writes reaches the site in such a request. */
  isWriting(request: SiteRequest): boolean;
  type: DraftType;
  /** As the agent's own search would have found it. */
  contextOf(post: Post): DraftContext;
}

/**
 * The key becomes the site's name in the title of the test.
 */
const SITES: Record<string, Row> = {
  Facebook: {
    platform: 'facebook',
    host: 'facebook.com',
    // The heading puts the posts into the group that the agents have in `facebookGroups` and that
    // `contextOf` links to.
    create: (conversations) =>
      createFacebook({ conversations: `## Founders (groups/77)\n${conversations}`, thinks: 20 }),
    isWriting: ({ url }) => url.pathname.startsWith('/api/'),
    type: 'comment',
    contextOf({ id, author, text: postText }) {
      const postUrl = `https://www.facebook.com/groups/77/posts/${id}/`;
      return { author, postUrl, postKey: `fb:${id}`, postText, source: 'group' };
    },
  },
  X: {
    platform: 'twitter-reply',
    host: 'x.com',
    create: (conversations) => createX({ conversations, thinks: 20 }),
    // Only the end of the path is compared, so whatever stands before it does not matter.
    isWriting: ({ url }) => url.pathname.endsWith('/CreateTweet'),
    type: 'reply',
    contextOf: ({ id, author, text: postText }) => ({
      author,
      tweetUrl: `https://x.com/${author}/status/${id}`,
      postText,
    }),
  },
  Threads: {
    platform: 'threads-reply',
    host: 'threads.com',
    create: (conversations) => createThreads({ conversations, thinks: 20 }),
    isWriting: ({ url }) => url.pathname.startsWith('/api/'),
    type: 'reply',
    contextOf: ({ id, author, text: postText }) => ({
      author,
      postUrl: `https://www.threads.com/@${author}/post/${id}`,
      postText,
    }),
  },
  Reddit: {
    platform: 'reddit-reply',
    host: 'reddit.com',
    create: createRedditFeed,
    isWriting: ({ url }) => url.pathname === '/svc/comment',
    type: 'reply',
    // Here the author goes into `postAuthor`, not `author` as in the other rows.
    contextOf: ({ id, author: postAuthor, text: postText }) => ({
      postUrl: `https://www.reddit.com/r/SaaS/comments/${id}/`,
      subreddit: 'SaaS',
      postAuthor,
      postText,
      targetKind: 'root',
    }),
  },
  Instagram: {
    platform: 'instagram',
    host: 'instagram.com',
    create(conversations) {
      // The last part of the test writes new posts under the `_two` names, so these people need a
      // profile from the start.
      const handles = ANIMALS.flatMap((animal) => [animal, `${animal}_two`]);
      const people = handles.map((handle) => `${handle}, 300 followers: Sends invoices.`).join('\n');
      return createInstagram({ conversations, people, thinks: 20 });
    },
    // The method counts too: reading the comments at the same path must not use up a mood.
    isWriting: ({ url, method }) => method === 'POST' && url.pathname === '/api/comments',
    type: 'comment',
    contextOf: ({ id, author, text: postText }) => ({
      author,
      postUrl: `https://www.instagram.com/${author}/p/${id}/`,
      hashtag: 'invoices',
      postText,
    }),
  },
  LinkedIn: {
    platform: 'linkedin-comment',
    host: 'linkedin.com',
    create: (conversations) => createLinkedIn({ conversations, people: '', thinks: 20 }),
    isWriting: ({ url, method }) => method === 'POST' && url.pathname === '/voyager/comments',
    type: 'comment',
    contextOf: ({ id, author, text: postText }) => ({
      author,
      authorSlug: author,
      postUrl: `https://www.linkedin.com/feed/update/urn:li:activity:${id}/`,
      postKey: `act:${id}`,
      postText,
    }),
  },
};

/**
 * Setting `ROUNDS` at all turns chance on, even with the default number of 3.
 */
const BY_CHANCE = process.env.ROUNDS !== undefined;
const ROUNDS = Number(process.env.ROUNDS || 3);
/**
 * Per agent and day: 3 rounds allow 4 texts.
 */
const LIMIT = ROUNDS + 1;
/**
 * The place is added to the kind to make names unique. With 3 rounds there are 8 + 4 * 3 = 20 of
 * them: otter0, heron1, up to magpie6, then otter7 and so on.
 */
const KINDS = ['otter', 'heron', 'badger', 'falcon', 'lizard', 'beaver', 'magpie'];
/** Each stands in one post, and in the answer to it. */
const ANIMALS = Array.from({ length: 8 + 4 * ROUNDS }, (_, place) => KINDS[place % KINDS.length] + place);

/** By what they advise one tells the agents apart. */
const ADVICE = { first: 'call them', second: 'write them', third: 'visit them' };
type AgentId = keyof typeof ADVICE;

/**
 * The first animal has the newest post, one minute old, and each further one is a minute older.
 */
const conversations = ANIMALS.map(
  (animal, place) =>
    `- ${animal}, ${place + 1}m ago: Nobody pays my ${animal} invoices in time, and I have people to pay as well. #invoices`,
).join('\n');

/**
 * Tells by phrases in the prompt what is asked. The questions about choosing come first, and
 * whatever matches none of them gets a text for a post.
 */
const answer: Answerer = ({ system, user }) => {
  if (user.includes('Answer with only the numbers')) return '0, 1';
  if (user.includes('Return the numbers')) return '0, 1';
  if (system.includes('Assess Instagram profiles')) {
    // Each profile in the prompt gets the same high mark, so none is dropped for a low one.
    const handles = [...user.matchAll(/"handle":"(\w+)"/g)].map(([, handle]) => handle);
    return JSON.stringify(handles.map((handle) => ({ handle, fit: 90, reason: 'Unpaid.' })));
  }
  if (system.includes('You rank Instagram posts')) return '[{"index": 0, "fit": 90, "reason": "Unpaid."}]';
  if (user.includes('Pick the ONE')) return '{"pick": 0, "reason": "Unpaid."}';
  // The word after the name matters: `heron1` is also the beginning of `heron15`, but `heron1
  // invoices` is not in that post.
  const animal = ANIMALS.find((one) => user.includes(`${one} invoices`)) ?? 'no';
  // The office comes from `personaBio`, so the text shows which agent has asked.
  const [, advice] = Object.entries(ADVICE).find(([id]) => system.includes(`the ${id} office`)) ?? [];
  const text = `with ${animal} people i would ${advice} before the invoice is due.`;
  // Some prompts want JSON with a `reply`, others the bare text.
  return system.includes('"reply"') ? JSON.stringify({ reply: text, reason: '' }) : text;
};

/** What a site does with a text that it gets. */
const MOODS: ((site: Site, request: SiteRequest) => ReturnType<Site>)[] = [
  (site, request) => site(request),
  async (site, request) => {
    await pause(2500);
    return site(request);
  },
  async (site, request) => {
    // The site has the text, but the page never hears of it.
    await site(request);
    return new Promise(() => {});
  },
  async (site, request) => {
    // The text is stored although the page is told that it failed. Whoever believes the error and
    // sends it again answers twice.
    await site(request);
    return { status: 500, body: 'Something went wrong' };
  },
  () => new Promise(() => {}),
];

/**
 * Serves one site with moods, saves three agents that share the account `ada`, and returns what
 * the test needs to start the application again and again on the same data.
 */
async function startOn({ platform, host, create, isWriting }: Row) {
  const feed = create(conversations);
  const arrived: { text: string; at: number }[] = [];
  const moods = { isCalm: false };
  const moody: Site = (request) => {
    if (!isWriting(request)) return feed.site(request);
    // Noted before the mood has its say, so a text counts as arrived even if the site never stores
    // it.
    arrived.push({ text: request.body, at: Date.now() });
    // Without `ROUNDS` the moods take turns. The first text makes the length 1 and is answered
    // late, the second is stored without an answer, and the fifth is the first to go normally.
    const mood = BY_CHANCE ? Math.floor(Math.random() * MOODS.length) : arrived.length % MOODS.length;
    return MOODS[moods.isCalm ? 0 : mood](feed.site, request);
  };
  const sites = await serveSites({ [host]: moody });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);

  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  const ids = Object.keys(ADVICE) as AgentId[];
  // Each agent carries the handles and lists for all the sites, so one object fits any row. The
  // three differ only in id, bio and approval mode.
  store.saveAgents(
    ids.map(
      (id) =>
        ({
          id,
          platform,
          personaName: 'Ada',
          personaBio: `Keeps the books of the ${id} office.`,
          onboardingComplete: true,
          aiProvider: 'ollama',
          // One of them asks first.
          approvalMode: id === 'third' ? 'manual' : 'auto',
          schedulerOn: true,
          twitterHandle: 'ada',
          threadsHandle: 'ada',
          instagramHandle: 'ada',
          linkedinHandle: 'ada',
          hashtags: ['invoices'],
          keywords: ['invoices'],
          facebookGroups: ['groups/77'],
          redditUsername: 'ada',
          subreddits: ['SaaS'],
          replyTarget: 'posts',
          replyLimitPerDay: LIMIT,
          commentLimitPerDay: LIMIT,
        }) as Agent,
    ),
  );
  // Chosen once, so each start uses the same port as well as the same user data.
  const port = String(await freePort());
  return {
    feed,
    arrived,
    moods,
    store,
    ids,
    begin: () =>
      startLoggedIn({
        userDataDir,
        port,
        sites,
        llm,
        cookies: feed.session('ada'),
        env: { TARVO_PACE: '0.02' },
      }),
    /** While the application is off: who rested has rested, and nobody is in a hurry. The agents' counters stay. */
    hoursLater(): void {
      const outreach = openOutreach(userDataDir);
      // Seven hours are 25,200,000 ms. Moving the entries back lets time pass without touching the
      // clock.
      outreach.getDb().run('UPDATE account_book SET at = at - 7 * 3600000');
      outreach.getDb().run(`DELETE FROM social_interactions WHERE action_type = 'page_visit'`);
      outreach.close();
      for (const id of ids) {
        const file = store.getStateFile(id, platform);
        const state = readJson<object>(file);
        // Only the two fields about resting are replaced. The others are written back as they
        // were, or a crash would also give the agent a fresh daily limit.
        if (state) writeJson(file, { ...state, lastActionAt: null, quietUntil: 0 });
      }
    },
  };
}

/** Right when a text has arrived and the page does not know it yet; by chance also at any other time. */
async function badMoment(arrived: unknown[]): Promise<void> {
  // Counted at the call, so texts from earlier rounds do not end the wait.
  const before = arrived.length;
  const isAny = BY_CHANCE && Math.random() < 0.5;
  // A random moment lies within 15 seconds. Otherwise the wait ends with the next text, or after
  // 40 seconds if none comes.
  const end = Date.now() + (isAny ? Math.random() * 15_000 : 40_000);
  while (Date.now() < end && (isAny || arrived.length === before)) await pause(5);
}

test.each(Object.entries(SITES))(
  'on %s nobody is answered twice or in a wrong place, limits hold, and a stop is a stop',
  async (_site, row) => {
    const { feed, arrived, moods, store, ids, begin, hoursLater } = await startOn(row);
    // A fixed list from before the first round: answers have a parent and are left out, and posts
    // written later are not in it.
    const firsts = feed.posts.filter(({ parent }) => !parent);
    const free = () => firsts.filter((post) => feed.answers(post).length === 0);
    // The user keeps to one answer as well, so a second one under a post comes from an agent.
    // Their text does not begin with `with `, which tells it from the agents' texts below.
    const answerByHand = (post: Post | undefined) => {
      if (!post || feed.answers(post).some(({ author }) => author === 'ada')) return;
      feed.post('ada', 'I have been there myself.', post.id);
    };
    let app = await begin();

    for (let round = 0; round < ROUNDS; round++) {
      answerByHand(free().at(-1));
      // The third from the end, after the user has taken the last: of 20 free posts they answer
      // the 20th, and the plan gets the 17th. With fewer than three left it is the first of them.
      const [planned] = free().slice(-3);
      if (planned) {
        // Due at once, and worded with the second agent's advice, so it counts towards that
        // agent's limit.
        const item = {
          id: `planned-${round}`,
          type: row.type,
          content: `with ${planned.author} people i would ${ADVICE.second} twice.`,
          context: row.contextOf(planned),
          scheduledAt: Date.now(),
        };
        await app.ask('saveScheduledItem', { agentId: 'second', item });
      }
      const drafts: PendingDraft[] = await app.ask('getPendingBacklog', 'third');
      // What waits for the user may have been answered by them meanwhile.
      if (round % 2 === 1) answerByHand(firsts.find(({ text }) => text === drafts[0]?.context.postText));
      // `tell` does not wait for a result, so the three runs and the drafts below compete for the
      // account.
      for (const id of ids) app.tell('runNow', { agentId: id });
      for (const item of drafts) app.tell('executeBacklogItem', { agentId: 'third', item });
      await badMoment(arrived);
      await app.kill();
      // Between `kill` and `begin`, since it changes the database and state files that the
      // application uses.
      hoursLater();
      app = await begin();
    }

    // What is left goes out on a good day; then the user has enough.
    moods.isCalm = true;
    // One after another and each to its end, so that the checks below see a finished state.
    for (const id of ids) await app.ask('runNow', { agentId: id, waitUntilComplete: true });
    // The third agent asks first, so its texts go out only when its drafts are executed.
    for (const item of await app.ask('getPendingBacklog', 'third')) {
      await app.ask('executeBacklogItem', { agentId: 'third', item });
    }
    const own = feed.by('ada').filter(({ text }) => text.startsWith('with '));
    // Without enough texts the checks below would pass with nothing to check.
    expect(own.length).toBeGreaterThan(ids.length);
    for (const post of firsts) {
      const answers = feed.answers(post).filter(({ author }) => author === 'ada');
      const [written] = answers.filter(({ text }) => text.startsWith('with '));
      // The user's own answer counts here too: an agent may not write where they already have.
      expect(answers.length, answers.map(({ text }) => text).join(' / ')).toBeLessThanOrEqual(1);
      if (written)
        expect(written.text).toContain(`with ${ANIMALS.find((one) => post.text.includes(`${one} `))} `);
    }
    for (const id of ids) {
      // The advice in the text assigns it to its agent, planned texts included.
      expect(own.filter(({ text }) => text.includes(ADVICE[id])).length).toBeLessThanOrEqual(LIMIT);
    }

    await app.kill();
    hoursLater();
    // With the limits far away, a silence after the logout cannot come from a limit that was
    // reached.
    store.saveAgents(
      store.loadAgents().map((agent) => ({ ...agent, replyLimitPerDay: 50, commentLimitPerDay: 50 })),
    );
    const begun = arrived.length;
    app = await begin();
    // `- otter0` becomes `- otter0_two`, but the text still says `otter0 invoices`, so the model
    // finds its animal.
    feed.write(conversations.replaceAll(/^- (\w+)/gm, '- $1_two').replaceAll('Nobody', 'Again nobody'));
    for (const id of ids) app.tell('runNow', { agentId: id });
    // The logout has to hit an agent at work, not one that has yet to begin.
    await vi.waitUntil(() => app.output().includes('Writing a '), {
      timeout: 60_000,
    });
    app.tell('logout');
    await app.shows('signin');
    const stoppedAt = Date.now();
    await pause(4000);
    // Looks only at texts since the last start. Half a second is allowed for what was already on
    // its way, and the pause of 4 seconds gives a forbidden text time to show up.
    expect(arrived.slice(begun).filter(({ at }) => at > stoppedAt + 500)).toEqual([]);
  },
  600_000 + ROUNDS * 60_000,
);
