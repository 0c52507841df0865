// What the card of each kind of agent says after one run in which something was in the way.

import { setTimeout } from 'node:timers/promises';
import { afterAll, describe, expect, test, vi } from 'vitest';
import { loginPlatform } from '../../src/browser/browser.ts';
import { type Agent, accountOf, type PlatformKey } from '../../src/shared/shared.ts';
import { json } from '../doubles/llm.ts';
import { recordTwoUnconfirmed } from './publishing-work.ts';
import { openWorld, type WholeAgent } from './whole-agents.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const world = await openWorld();
afterAll(world.close);

/** All kinds that work on a site, as they publish by themselves and as they ask first. */
const AGENTS: [PlatformKey, 'auto' | 'manual'][] = [
  ['twitter-reply', 'auto'],
  ['twitter-reply', 'manual'],
  ['twitter-post', 'auto'],
  ['twitter-post', 'manual'],
  ['twitter-dm', 'manual'],
  ['threads-reply', 'auto'],
  ['threads-reply', 'manual'],
  ['threads-post', 'auto'],
  ['threads-post', 'manual'],
  ['instagram', 'auto'],
  ['instagram', 'manual'],
  ['instagram-dm', 'manual'],
  ['facebook', 'auto'],
  ['facebook', 'manual'],
  ['linkedin-comment', 'auto'],
  ['linkedin-comment', 'manual'],
  ['linkedin-post', 'auto'],
  ['linkedin-post', 'manual'],
  ['linkedin-outreach', 'manual'],
  ['reddit-reply', 'auto'],
  ['reddit-reply', 'manual'],
  ['reddit-post', 'manual'],
  ['reddit-dm', 'manual'],
];

interface Case {
  what: string;
  bring(agent: WholeAgent): void;
  card: RegExp;
  /** Agents that can do their work all the same: what they write waits for the user. */
  spares?: string[];
  /** The agents that this can happen to. Default: all. */
  meets?: RegExp;
  settings?: Partial<Agent>;
}

/** They write without looking at the site. */
const POSTS_FOR_REVIEW = ['twitter-post', 'threads-post', 'linkedin-post'].map((kind) => `${kind} manual`);

const refuses = (status: number, error: object) => () => {
  world.llm.answer = () => json({ error }, status);
};

/** Each further place to search would be one more to wait for when pages do not show what is expected. */
const ONE_PLACE = { subreddits: ['freelance'], keywords: ['invoice'], hashtags: ['freelance'] };

const CASES: Case[] = [
  {
    what: 'the site has ended the login',
    bring() {
      for (const site of Object.values(world.sites)) site.logOut();
    },
    card: /^Needs you: Log in$/,
    // Strangers can read Reddit, too.
    spares: [...POSTS_FOR_REVIEW, 'reddit-reply manual'],
  },
  {
    what: 'the site wants new terms accepted',
    bring() {
      world.wantsTerms = true;
    },
    card: /^Needs you \(site\): \w+ (shows a page that agents do not know|could not verify)/,
    spares: POSTS_FOR_REVIEW,
  },
  {
    what: 'the servers of the site are down',
    bring() {
      world.isDown = true;
    },
    card: /^Scheduled: \w+ does not work at the moment/,
    // One for each way in which a run can end there.
    meets: /^(twitter-reply|linkedin-outreach|instagram-dm|reddit-post) manual$|^twitter-post auto$/,
  },
  {
    what: 'somebody else is logged in',
    bring() {},
    card: /^Needs you \(site\): (Confirm the correct X account|Instagram account mismatch|\w+ is logged in as "maya_builds")/,
    meets: /^(twitter-dm|instagram-dm|reddit-reply) manual$|^threads-post auto$/,
    settings: {
      twitterHandle: 'otto',
      instagramHandle: 'otto',
      threadsHandle: 'otto',
      redditUsername: 'otto',
    },
  },
  {
    what: 'the provider refuses the key',
    bring: refuses(401, { message: 'Incorrect API key provided' }),
    card: /^Needs you \(model\): OpenAI refuses the key/,
  },
  {
    what: 'the model only chats',
    bring() {
      world.llm.judgesTexts = false;
      world.llm.answer = () => 'Sure! I would be happy to help you with that. What would you like me to do?';
    },
    card: /^Needs you \(model\): The model.*Check which model this agent uses\.$/,
    // Whoever reads the text sees what is wrong with it.
    spares: ['twitter-post', 'threads-post', 'linkedin-post'],
  },
  {
    what: 'nothing fits',
    bring() {
      const none = '{"pick": -1, "keep": [], "score": 5, "reasoning": "No.", "indices": []}';
      world.llm.answer = ({ system, user }) => (/JSON array/.test(system + user) ? '[]' : none);
    },
    card: /^Scheduled: (Nothing new that fits|Nobody new) turned up\./,
    meets: /reply|comment|instagram|facebook|dm|outreach/,
  },
  {
    what: 'the site does not take the text',
    bring() {
      const { x, threads, instagram, facebook, linkedin, reddit } = world.sites;
      for (const { trouble } of [x, instagram, facebook, linkedin]) trouble.refuses = true;
      threads.trouble.loses = 'post';
      reddit.trouble.writesTooMuch = true;
    },
    card: /^Scheduled \(look there\): A (reply|comment|post) was written, but (could not leave|was not seen to arrive): |^Resting/,
    meets: / auto$/,
  },
  {
    what: 'the text needs a reader, and the review queue is full',
    bring({ agent, backlog }) {
      const { answer } = world.llm;
      world.llm.judgesTexts = false;
      world.llm.answer = (asked) =>
        asked.user.includes('Which word is true') ? 'I like it.' : answer(asked);
      const context = { postUrl: 'https://example.com/1' };
      backlog.persistDraft(
        agent.id,
        { id: 'd', type: 'reply', content: 'Ask.', model: '', context },
        { cap: 1 },
      );
    },
    card: /^Scheduled: Its review queue was full\. Review some drafts first\.$/,
    meets: / auto$|(reply|post|comment|instagram|facebook) manual/,
    settings: { reviewDraftCap: 1 },
  },
  {
    what: 'the account rests',
    bring({ outreach }) {
      for (const site of ['twitter', 'threads', 'instagram', 'facebook', 'reddit'] as const) {
        outreach.accountBook.recordSiteLimit({ site, account: '' });
      }
      outreach.linkedinSafety.pause('challenge', 'LinkedIn asked for a check');
    },
    card: /^\w+: (\w+ wants less of this account|Backing off|X account is backing off|All LinkedIn automation rests|LinkedIn asked)/,
    spares: POSTS_FOR_REVIEW,
  },
  {
    what: 'the last texts of the account were not seen to arrive',
    bring({ agent, outreach }) {
      const account = { site: loginPlatform(agent.platform) ?? '', account: accountOf(agent) };
      recordTwoUnconfirmed(outreach.accountBook, account);
    },
    card: /^Scheduled \(look there\): The last two texts of this account were not seen to arrive/,
    meets: / auto$/,
  },
];

describe.each(CASES)('$what', ({ bring, card, spares = [], meets = /./, settings }) => {
  const agents = AGENTS.filter((agent) => meets.test(agent.join(' ')));
  test.each(agents)('%s %s', async (kind, approvalMode) => {
    const agent = await world.employ(kind, { approvalMode, ...ONE_PLACE, ...settings });
    bring(agent);
    await agent.run();
    if (spares.some((one) => `${kind} ${approvalMode}`.startsWith(one))) {
      expect([agent.card(), agent.drafts().length > 0]).toEqual(['Scheduled', true]);
    } else expect(agent.card()).toMatch(card);
    // Whoever could not search or write does not know whether anything was worth it.
    if (agent.card().startsWith('Needs you')) {
      expect(agent.lines()).not.toContain('Nothing worth drafting this cycle.');
    }
  });
});

test.each(AGENTS.filter(([kind]) => /^reddit-(reply|dm)/.test(kind)))(
  '%s %s: new terms end the search at its first page',
  async (kind, approvalMode) => {
    const keywords = ['invoice', 'late client', 'contract'];
    const agent = await world.employ(kind, { approvalMode, ...ONE_PLACE, keywords });
    world.wantsTerms = true;
    await agent.run();
    expect(agent.lines().filter((line) => line.startsWith('Searching')).length).toBeLessThan(2);
    expect(agent.card()).toMatch(/^Needs you \(site\): Reddit shows a page/);
  },
);

test.each(AGENTS)('%s %s: off, scheduled, and paused', async (kind, approvalMode) => {
  const { agent, engine, card } = await world.employ(kind, { approvalMode, schedulerOn: false });
  expect(card()).toBe('Off');
  engine.startAgentScheduler(agent.id);
  expect(card()).toBe('Scheduled');
  engine.stopAgentScheduler(agent.id);
  expect(card()).toBe('Paused');
});

test.each(AGENTS)('%s %s: without its model no page is loaded', async (kind, approvalMode) => {
  const nobody = 'http://127.0.0.1:9';
  const agent = await world.employ(kind, { approvalMode, aiProvider: 'ollama' }, nobody);
  const before = world.requests();
  await agent.run();
  expect(agent.card()).toBe('Needs you (model): Ollama does not answer. Start it.');
  expect(world.requests()).toBe(before);
});

test.each(AGENTS.filter(([, mode]) => mode === 'auto'))('%s: its limit is reached', async (kind) => {
  const settings = { postLimitPerDay: 1, replyLimitPerDay: 1, commentLimitPerDay: 1, commentsPerCycle: 1 };
  const agent = await world.employ(kind, { approvalMode: 'auto', ...settings });
  // On some sites the first post that comes to mind has been answered already.
  const isReached = /^Scheduled: Daily limit reached \(1\/1/;
  for (let runs = 0; runs < 3 && !isReached.test(agent.card()); runs++) {
    await agent.run();
    await setTimeout(5 * 60_000);
  }
  expect(agent.card()).toMatch(isReached);
});

test.each<PlatformKey>(['twitter-reply', 'threads-post', 'reddit-post'])(
  '%s: an approved text that finds the login ended asks for it',
  async (kind) => {
    const { agent, backlog, run, card } = await world.employ(kind, { approvalMode: 'manual' });
    await run();
    const [item] = backlog.draftsOf(agent.id);
    for (const site of Object.values(world.sites)) site.logOut();
    const publish = backlog.handlers['execute-backlog-item'];
    const answer = await publish?.({ agentId: agent.id, item }, { via: 'app' });
    expect(answer).toMatchObject({ ok: false, reason: 'login_required' });
    await vi.waitFor(() => expect(card()).toBe('Needs you: Log in'));
  },
);
