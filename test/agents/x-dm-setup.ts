// An agent that looks for people on the stand-in of X and drafts messages to them.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { createXDm } from '../../src/agents/x-dm/x-dm.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import type { Setup } from '../sites/x-setup.ts';
import { putToWork } from './at-work.ts';

export const finder: Agent = {
  ...{ id: 'finder', platform: 'twitter-dm', personaName: 'Ada finds people', twitterHandle: '@Ada' },
  ...{
    onboardingComplete: true,
    schedulerOn: true,
    productDesc: 'Asks late clients for the money, politely.',
  },
  icpDescription: 'Freelancers who wait for the money of their clients.',
  icpProfile: {
    ...{
      expandedDescription: 'Freelancers with late invoices.',
      productSummary: 'Reminders that keep clients.',
    },
    ...{ searchKeywords: ['invoice'], peopleSearchQueries: ['freelance'] },
    ...{ examplePersonas: [], positiveSignals: ['late invoices'], negativeSignals: ['recruiters'] },
  } as unknown as Agent['icpProfile'],
};

export function newStore(...agents: Agent[]) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'tarvo-store-'));
  onTestFinished(() => rmSync(userDataDir, { recursive: true }));
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  store.saveAgents(agents);
  return store;
}

export function xFinder(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach(), store = newStore({ ...finder, ...settings }) } = {},
) {
  const sites: Record<string, string> = {};
  const agent = putToWork({
    ...{ page, agent: { ...finder, ...settings } },
    create: ({ chat }) =>
      createXDm({
        ...{ chat, outreach, store },
        async readSite(url) {
          if (!sites[url]) throw new Error('request timeout');
          return sites[url];
        },
      }),
    answers: {
      keep: '{"keep": []}',
      score: '{"score": 80, "reasoning": "She waits for a client.", "site_summary": ""}',
      write:
        'ninety-four days, and the client never said a word? i make reminders that keep clients. what did you send them?',
    },
    questionOf: (prompt) =>
      prompt.includes('"keep"') ? 'keep' : prompt.includes('Score this prospect') ? 'score' : 'write',
  });
  return { ...agent, outreach, store, sites, drafts: () => outreach.listMessages(agent.agent.id) };
}
