// Creates an agent that looks for people on the stand-in for Instagram and drafts messages to them.

import { createInstagramDm } from '../../src/agents/instagram-dm/instagram-dm.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import type { Setup } from '../sites/instagram-setup.ts';
import { putToWork } from './at-work.ts';
import { newStore } from './x-dm-setup.ts';

export const finder: Agent = {
  id: 'finder',
  platform: 'instagram-dm',
  personaName: 'Ada finds people',
  instagramHandle: '@Ada',
  productDesc: 'Asks late clients for the money, politely.',
  productUrl: 'https://northwind.example/',
  icpDescription: 'Freelancers who wait for the money of their clients.',
  dmKeywords: ['late invoices'],
};

/**
 * Each call gets its own outreach and store, so agents know nothing of each other unless a test
 * passes the same ones to both.
 */
export function instagramFinder(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach(), store = newStore({ ...finder, ...settings }) } = {},
) {
  const agent = putToWork({
    page,
    book: outreach.accountBook,
    agent: { ...finder, ...settings },
    // The product's site is read as empty, so no test depends on its content.
    create: ({ chat }) => createInstagramDm({ chat, outreach, store, readSite: async () => '' }),
    answers: {
      score: '{"score": 80, "reasoning": "She waits for a client.", "primaryHook": "94 days"}',
      write:
        'ninety-four days, and the client never said a word? i make reminders that keep clients. what did you send them?',
      reply: 'two days before it is due, and never on a friday. when do yours go out?',
      see: 'A bank statement in a golden frame.',
    },
    // Recognises a question by a phrase in the prompt and names the answer to give. Whatever
    // matches none of the phrases counts as write, so rewording a prompt in the agent can lead to
    // the wrong answer here.
    questionOf(prompt) {
      if (prompt.includes('Score this prospect')) return 'score';
      if (prompt.includes('Describe what')) return 'see';
      return prompt.includes('Write the reply.') ? 'reply' : 'write';
    },
  });
  // drafts is a function because the list changes with every run.
  return { ...agent, outreach, store, drafts: () => outreach.listMessages(agent.agent.id) };
}
