// Creates a Reddit reply agent that works on the stand-in.

import { createRedditReply } from '../../src/agents/reddit-reply/reddit-reply.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import type { Store } from '../../src/store/store.ts';
import type { Setup } from '../sites/reddit-setup.ts';
import { putToWork } from './at-work.ts';
import { newStore } from './reddit-dm-setup.ts';

/** Unless `isNew` is set, the agent has already checked its account and joined its subreddits today. */
export function redditReplyAgent(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { isNew = false, book, store = newStore() }: { isNew?: boolean; book?: AccountBook; store?: Store } = {},
) {
  const agent = putToWork({
    page,
    book,
    agent: {
      id: 'a',
      platform: 'reddit-reply',
      redditUsername: 'ada',
      keywords: ['customers'],
      subreddits: ['r/SaaS'],
      ...settings,
    },
    create: ({ chat }) => createRedditReply({ chat, store }),
    answers: { posts: '0, 1, 2', place: '1', reply: 'Ask for money first.' },
    // The answer depends on a phrase in the prompt: "Return the numbers" selects `posts` and
    // "Write the reply." selects `reply`. A prompt with neither counts as `place`, so a change to
    // the agent's wording can quietly lead to the wrong answer here.
    questionOf(prompt) {
      if (prompt.includes('Return the numbers')) return 'posts';
      return prompt.includes('Write the reply.') ? 'reply' : 'place';
    },
  });
  if (!isNew) {
    agent.change((state) => {
      state.accountCheck = { at: new Date().toISOString(), result: { eligible: true } };
      // The day is copied from the state instead of being worked out again, so the mark and the
      // state cannot disagree about which day it is.
      state.joinedSubredditsDate = state.date;
    });
  }
  return agent;
}
