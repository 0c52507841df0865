// Creates LinkedIn agents that work on the stand-in.

import { createLinkedInComment } from '../../src/agents/linkedin-comment/linkedin-comment.ts';
import { createLinkedInPost } from '../../src/agents/linkedin-post/linkedin-post.ts';
import type { WebResearch } from '../../src/generation/generation.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent, ResearchSource } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import type { Setup } from '../sites/linkedin-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * Both lookups resolve to null, so a post agent gets no research by default. postAgent spreads
 * this object first, and a given source then replaces fetchTrendingContext alone.
 */
const NOTHING: WebResearch = {
  generateResearchQuery: async () => null,
  fetchTrendingContext: async () => null,
};

/**
 * Used as the default for both agents below, so two agents share a pause only if a test hands the
 * same account to both.
 */
export const newAccount = () => temporaryOutreach().linkedinSafety;

interface Shared {
  account?: ReturnType<typeof newAccount>;
  /** Profiles on the do-not-contact list. */
  listed?: string[];
  book?: AccountBook;
}

export function commentAgent(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { account = newAccount(), listed = [] as string[], book }: Shared = {},
) {
  // Built again at every loadDefaults call from the slugs in listed; the other fields stay empty.
  const people = () => listed.map((slug) => ({ slug, url: '', name: '', addedAt: '' }));
  return putToWork({
    page,
    agent: {
      id: 'a',
      platform: 'linkedin-comment',
      linkedinHandle: 'Ada',
      keywords: ['customers'],
      commentsPerCycle: 1,
      ...settings,
    },
    create: ({ chat }) =>
      createLinkedInComment({
        chat,
        account,
        store: { loadDefaults: () => ({ linkedinSuppression: people() }) },
      }),
    answers: {
      pick: '{"pick": 0, "reason": "She asks."}',
      comment: '{"reply": "Ask for money first.", "reason": ""}',
    },
    // Depends on the wording of the prompt: one that contains "Pick the ONE" gets the pick answer,
    // and everything else gets the comment. If that phrase changes in the agent, this must change
    // too.
    questionOf: (prompt) => (prompt.includes('Pick the ONE') ? 'pick' : 'comment'),
    book,
  });
}

export function postAgent(
  { page }: Setup,
  settings: Partial<Agent> = {},
  {
    account = newAccount(),
    source,
  }: { account?: ReturnType<typeof newAccount>; source?: ResearchSource } = {},
) {
  // The settings are spread last, so a test can replace any default here, even the id or the
  // topics.
  return putToWork({
    page,
    agent: { id: 'p', platform: 'linkedin-post', topics: ['invoices', 'clients'], ...settings },
    create: ({ chat }) =>
      createLinkedInPost({
        chat,
        account,
        research: { ...NOTHING, ...(source && { fetchTrendingContext: async () => source }) },
      }),
    answers: { post: 'Ask for money first.\n\n#founders #sales' },
    questionOf: () => 'post',
  });
}
