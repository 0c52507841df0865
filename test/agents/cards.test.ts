// What the card of each kind of agent says after one run in which something was in the way.

import { afterAll, describe, expect, test, vi } from 'vitest';
import type { PlatformKey } from '../../src/shared/shared.ts';
import { json } from '../doubles/llm.ts';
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
}

/** They write without looking at the site. */
const POSTS_FOR_REVIEW = ['twitter-post', 'threads-post', 'linkedin-post'].map((kind) => `${kind} manual`);

const refuses = (status: number, error: object) => () => {
  world.llm.answer = () => json({ error }, status);
};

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
];

describe.each(CASES)('$what', ({ bring, card, spares = [] }) => {
  test.each(AGENTS)('%s %s', async (kind, approvalMode) => {
    const agent = await world.employ(kind, { approvalMode });
    bring(agent);
    await agent.run();
    if (spares.some((one) => `${kind} ${approvalMode}`.startsWith(one))) {
      expect([agent.card(), agent.drafts().length > 0]).toEqual(['Scheduled', true]);
    } else expect(agent.card()).toMatch(card);
  });
});

test.each(AGENTS)('%s %s: without its model no page is loaded', async (kind, approvalMode) => {
  const nobody = 'http://127.0.0.1:9';
  const agent = await world.employ(kind, { approvalMode, aiProvider: 'ollama' }, nobody);
  const before = world.requests();
  await agent.run();
  expect(agent.card()).toBe('Needs you (model): Ollama does not answer. Start it.');
  expect(world.requests()).toBe(before);
});
