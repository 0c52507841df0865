// Creates a Facebook agent that works on the stand-in.

import { createFacebook } from '../../src/agents/facebook/facebook.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import type { Setup } from '../sites/facebook-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * `settings` is spread last, so a test can replace each default, even the id. Handing over the
 * `book` of an earlier agent makes both agents share one record of the account.
 */
export function facebookAgent({ page }: Setup, settings: Partial<Agent> = {}, book?: AccountBook) {
  const agent: Agent = {
    id: 'a',
    platform: 'facebook',
    keywords: ['wheels', 'paint'],
    facebookGroups: ['groups/48213/'],
    productDesc: 'Keeps the books of bike shops.',
    ...settings,
  };
  return putToWork({
    page,
    agent,
    book,
    create: ({ chat }) => createFacebook({ chat }),
    answers: { posts: '0, 1', comment: 'We charge for years.' },
    // Only the prompt that selects posts asks for bare numbers. Each other prompt counts as a
    // request for a comment.
    questionOf: (prompt) => (prompt.includes('Answer with only the numbers') ? 'posts' : 'comment'),
  });
}
