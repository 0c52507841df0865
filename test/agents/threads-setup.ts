// Creates a Threads agent that works on the stand-in.

import { createThreads } from '../../src/agents/threads/threads.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent, ResearchSource } from '../../src/shared/shared.ts';
import type { Setup } from '../sites/threads-setup.ts';
import { putToWork } from './at-work.ts';

export function threadsAgent(
  { page }: Setup,
  settings: Partial<Agent> = {},
  source: ResearchSource | null = null,
  book?: AccountBook,
) {
  return putToWork({
    page,
    book,
    agent: {
      id: 'a',
      platform: 'threads-reply',
      threadsHandle: '@Ada',
      keywords: ['people OR customers'],
      ...settings,
    },
    create: ({ chat }) =>
      createThreads({
        chat,
        research: { generateResearchQuery: async () => null, fetchTrendingContext: async () => source },
      }),
    answers: {
      pick: '{"pick": 0, "reason": "She asks."}',
      reply: '{"reply": "Ask for money first.", "reason": ""}',
      post: 'Ask for money first.',
    },
    questionOf(prompt) {
      if (prompt.includes('Pick the ONE')) return 'pick';
      return /Write (a reply|your reply to them)\./.test(prompt) ? 'reply' : 'post';
    },
  });
}
