// Creates an X agent that works on the stand-in.

import { createX } from '../../src/agents/x/x.ts';
import { createReplyGate } from '../../src/agents/x-dm/x-dm.ts';
import type { WebResearch } from '../../src/generation/generation.ts';
import type { Outreach } from '../../src/outreach/outreach.ts';
import type { Agent, ResearchSource } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import type { Setup } from '../sites/x-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * Research that finds nothing. `xAgent` replaces only the second function, and only if a test
 * supplies a source.
 */
const NOTHING: WebResearch = {
  generateResearchQuery: async () => null,
  fetchTrendingContext: async () => null,
};

/** Agents of the same account share `outreach`, which records what the account has sent. */
export function xAgent(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach(), source }: { outreach?: Outreach; source?: ResearchSource } = {},
) {
  // The agent uses the account book of `outreach`, so agents given the same one see each other's
  // texts. By default each call creates a new one. The caller's settings come last and win over
  // the defaults.
  return putToWork({
    page,
    book: outreach.accountBook,
    agent: {
      id: 'a',
      platform: 'twitter-reply',
      twitterHandle: '@Ada',
      keywords: ['people OR customers'],
      ...settings,
    },
    create: ({ chat }) =>
      createX({
        chat,
        research: { ...NOTHING, ...(source && { fetchTrendingContext: async () => source }) },
        preparing: createReplyGate({ outreach, store: { loadAgents: () => [] } }),
      }),
    answers: {
      pick: '{"pick": 0, "reason": "She asks."}',
      reply: '{"reply": "Ask for money first.", "reason": ""}',
      post: 'Ask for money first.',
      shorter: 'Ask.',
    },
    // Names the entry of `answers` that fits a prompt. The order matters: picking and replying are
    // recognised first, so a reply prompt that also says "too long" still gets the reply. Anything
    // left over counts as a post.
    questionOf(prompt) {
      if (prompt.includes('Pick the ONE')) return 'pick';
      if (/Write (a reply|your reply to them)\./.test(prompt)) return 'reply';
      return prompt.includes('too long') ? 'shorter' : 'post';
    },
  });
}
