// On each site, three agents, a list of planned texts and a user who answers too all use the same account. The site
// answers late, wrongly or not at all, and the application crashes at the worst moments. Nobody may get two answers, each
// answer must be in the right place, limits must be respected, and nothing may be sent after a stop. Each site has its
// own test file next to this one.
//
// `ROUNDS=20 npm test -- test/app/one-book` runs more rounds, with accidents at random moments.

import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openOutreach } from '../../../src/outreach/outreach.ts';
import type {
  Agent,
  DraftContext,
  DraftType,
  PendingDraft,
  PlatformKey,
  ScheduledItem,
} from '../../../src/shared/shared.ts';
import { createStore, readJson, writeJson } from '../../../src/store/store.ts';
import type { Feed, Post } from '../../doubles/feed/feed.ts';
import { type Answerer, startLlm } from '../../doubles/llm.ts';
import { freePort } from '../../doubles/port.ts';
import { type Site, type SiteRequest, serveSites } from '../../doubles/sites.ts';
import { TIMEOUT, temporaryUserData } from '../application.ts';
import { startLoggedIn } from '../logged-in.ts';

export interface SiteFacts {
  /** Name of the site in the name of the test. */
  site: string;
  platform: PlatformKey;
  host: string;
  create(
    conversations: string,
  ): Pick<Feed, 'posts' | 'write' | 'post' | 'answers' | 'by' | 'session'> & { site: Site };
  /** Whether a request sends a text to the site. */
  isWriting(request: SiteRequest): boolean;
  type: DraftType;
  /** The context of a draft, as the agent's own search would have stored it. */
  contextOf(post: Post): DraftContext;
}

const BY_CHANCE = process.env.ROUNDS !== undefined;
const ROUNDS = Number(process.env.ROUNDS || 3);
/** The daily limit of each agent: less than it has time for. */
const LIMIT = ROUNDS;
const KINDS = ['otter', 'heron', 'badger', 'falcon', 'lizard', 'beaver', 'magpie'];
/** Each animal is in only one post and in the answer to it, so that answers can be matched. */
export const ANIMALS = Array.from(
  { length: 8 + 4 * ROUNDS },
  (_, place) => KINDS[place % KINDS.length] + place,
);

/** Each agent gives other advice, so that its answers can be recognised. */
const ADVICE = { first: 'call them', second: 'write them', third: 'visit them' };
type AgentId = keyof typeof ADVICE;

const conversations = ANIMALS.map(
  (animal, place) =>
    `- ${animal}, ${place + 1}m ago: Nobody pays my ${animal} invoices in time, and I have people to pay as well. #invoices`,
).join('\n');

const answer: Answerer = ({ system, user }) => {
  if (user.includes('Answer with only the numbers')) return '0, 1';
  if (user.includes('Return the numbers')) return '0, 1';
  if (system.includes('Assess Instagram profiles')) {
    const handles = [...user.matchAll(/"handle":"(\w+)"/g)].map(([, handle]) => handle);
    return JSON.stringify(handles.map((handle) => ({ handle, fit: 90, reason: 'Unpaid.' })));
  }
  if (system.includes('You rank Instagram posts')) return '[{"index": 0, "fit": 90, "reason": "Unpaid."}]';
  if (user.includes('Pick the ONE')) return '{"pick": 0, "reason": "Unpaid."}';
  const animal = ANIMALS.find((one) => user.includes(`${one} invoices`)) ?? 'no';
  const [, advice] = Object.entries(ADVICE).find(([id]) => system.includes(`the ${id} office`)) ?? [];
  const text = `with ${animal} people i would ${advice} before the invoice is due.`;
  return system.includes('"reply"') ? JSON.stringify({ reply: text, reason: '' }) : text;
};

/** How a site reacts to a text. */
const MOODS: ((site: Site, request: SiteRequest, whenLate: Promise<void>) => ReturnType<Site>)[] = [
  (site, request) => site(request),
  async (site, request, whenLate) => {
    await whenLate;
    return site(request);
  },
  async (site, request) => {
    await site(request);
    return new Promise(() => {});
  },
  async (site, request) => {
    await site(request);
    return { status: 500, body: 'Something went wrong' };
  },
  () => new Promise(() => {}),
];

const LATE = 1;

async function startOn({ platform, host, create, isWriting }: SiteFacts) {
  const feed = create(conversations);
  const arrived: string[] = [];
  const moods = { isCalm: false };
  /** Requests that the site answers only when `isShown` resolves. */
  const late: unknown[] = [];
  let isShown = Promise.withResolvers<void>();
  const moody: Site = (request) => {
    if (!isWriting(request)) return feed.site(request);
    arrived.push(request.body);
    const mood = BY_CHANCE ? Math.floor(Math.random() * MOODS.length) : arrived.length % MOODS.length;
    const answer = MOODS[moods.isCalm ? 0 : mood](feed.site, request, isShown.promise);
    if (mood === LATE) late.push(answer);
    return answer;
  };
  const sites = await serveSites({ [host]: moody });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);

  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  const ids = Object.keys(ADVICE) as AgentId[];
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
          // One of them needs approval.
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
    /** The times at which texts were sent. */
    keysSince(time: number): number[] {
      const outreach = openOutreach(userDataDir);
      const sql = `SELECT at FROM account_book WHERE at >= ? AND stage <> 'taken'`;
      const entries = outreach.getDb().all<{ at: number }>(sql, time);
      outreach.close();
      return entries.map(({ at }) => at);
    },
    /**
     * Pretends that hours have passed while the application was closed: pauses are over, and the site shows
     * everything it has received. The agents' counters stay.
     */
    async hoursLater(): Promise<void> {
      isShown.resolve();
      isShown = Promise.withResolvers();
      await Promise.all(late);
      const outreach = openOutreach(userDataDir);
      outreach.getDb().run('UPDATE account_book SET at = at - 7 * 3600000');
      outreach.getDb().run(`DELETE FROM social_interactions WHERE action_type = 'page_visit'`);
      outreach.close();
      for (const id of ids) {
        const file = store.getStateFile(id, platform);
        const state = readJson<object>(file);
        if (state) writeJson(file, { ...state, lastActionAt: null, quietUntil: 0 });
      }
    },
  };
}

/**
 * Waits until this number of texts has arrived, but the page does not know it yet. With `ROUNDS`, half of the
 * time it waits for a random moment.
 */
async function badMoment(arrived: unknown[], texts: number): Promise<void> {
  const enough = arrived.length + texts;
  const isAny = BY_CHANCE && Math.random() < 0.5;
  const end = Date.now() + (isAny ? Math.random() * 15_000 : 40_000);
  while (Date.now() < end && (isAny || arrived.length < enough)) await pause(5);
}

export function tryOnOneAccount(facts: SiteFacts): void {
  test(
    `on ${facts.site} nobody is answered twice or in the wrong place, and limits and stops are respected`,
    async () => {
      const { feed, arrived, moods, store, ids, begin, hoursLater, keysSince } = await startOn(facts);
      const firsts = feed.posts.filter(({ parent }) => !parent);
      const free = () => firsts.filter((post) => feed.answers(post).length === 0);
      const isOwn = ({ author }: Post) => author === 'ada';
      /**
       * The user does not answer where they have already answered, or where an agent has just sent a text.
       */
      const answerByHand = (post: Post | undefined) => {
        if (!post || feed.answers(post).some(isOwn)) return;
        if (arrived.some((text) => text.includes(`with ${post.author} `))) return;
        feed.post('ada', 'I have been there myself.', post.id);
      };
      let app: Awaited<ReturnType<typeof begin>>;
      let plans = 0;
      const plan = async (post: Post | undefined) => {
        if (!post) return;
        const item = {
          id: `planned-${plans++}`,
          type: facts.type,
          content: `with ${post.author.replace('_two', '')} people i would ${ADVICE.second} twice.`,
          context: facts.contextOf(post),
          scheduledAt: Date.now(),
        };
        await app.ask('saveScheduledItem', { agentId: 'second', item });
      };
      /** Starts all agents, and sends everything that is planned or waits for review, some of it twice. */
      const beBusy = async (drafts: PendingDraft[] = []) => {
        for (const id of ids) app.tell('runNow', { agentId: id });
        // Next time, another agent starts first.
        ids.push(...ids.splice(0, 1));
        for (const item of drafts) app.tell('executeBacklogItem', { agentId: 'third', item });
        const planned: ScheduledItem[] = await app.ask('getScheduledItems', 'second');
        for (const { id: itemId } of planned) {
          app.tell('executeScheduledItemNow', { agentId: 'second', itemId });
        }
      };

      for (let round = 0; round < ROUNDS; round++) {
        // Every second time, the application starts right after the crash, when the site may not show yet
        // what it has received.
        const isAgain = round % 2 === 1;
        answerByHand(free().at(-1));
        app = await begin();
        await plan(free().at(-3));
        const drafts: PendingDraft[] = await app.ask('getPendingBacklog', 'third');
        // The user may have answered a post themselves while a draft for it was waiting.
        if (isAgain) answerByHand(firsts.find(({ text }) => text === drafts[0]?.context.postText));
        await beBusy(drafts);
        await badMoment(arrived, isAgain ? 2 : 1);
        await app.kill();
        if (isAgain) await hoursLater();
      }
      await hoursLater();

      // In the end the site works normally, and everything that is left is sent. Then the user stops.
      app = await begin();
      moods.isCalm = true;
      for (const id of ids) await app.ask('runNow', { agentId: id, waitUntilComplete: true });
      for (const item of await app.ask('getPendingBacklog', 'third')) {
        await app.ask('executeBacklogItem', { agentId: 'third', item });
      }
      const own = feed.by('ada').filter(({ text }) => text.startsWith('with '));
      expect(own.length).toBeGreaterThan(1);
      for (const post of firsts) {
        const answers = feed.answers(post).filter(isOwn);
        const [written] = answers.filter(({ text }) => text.startsWith('with '));
        expect(answers.length, answers.map(({ text }) => text).join(' / ')).toBeLessThanOrEqual(1);
        if (written)
          expect(written.text).toContain(`with ${ANIMALS.find((one) => post.text.includes(`${one} `))} `);
      }
      for (const id of ids) {
        expect(own.filter(({ text }) => text.includes(ADVICE[id])).length).toBeLessThanOrEqual(LIMIT);
      }

      await app.kill();
      await hoursLater();
      store.saveAgents(
        store.loadAgents().map((agent) => ({ ...agent, replyLimitPerDay: 50, commentLimitPerDay: 50 })),
      );
      const begun = arrived.length;
      const begunAt = Date.now();
      app = await begin();
      const others = conversations.replaceAll(/^- (\w+)/gm, '- $1_two').replaceAll('Nobody', 'Again nobody');
      for (const post of feed.write(others).slice(-3)) await plan(post);
      await beBusy();
      await vi.waitUntil(() => app.output().includes('Writing a '), TIMEOUT);
      app.tell('logout');
      await app.shows('signin');
      const stoppedAt = Date.now();
      await pause(4000);
      await app.kill();
      const keys = keysSince(begunAt);
      expect(keys.filter((at) => at > stoppedAt)).toEqual([]);
      expect(arrived.length - begun).toBeLessThanOrEqual(keys.length);
    },
    600_000 + ROUNDS * 60_000,
  );
}
