// Creates an Instagram agent that works on the stand-in.

import { createInstagram } from '../../src/agents/instagram/instagram.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { temporaryFolder, temporaryOutreach } from '../outreach/temporary.ts';
import type { Setup } from '../sites/instagram-setup.ts';
import { putToWork } from './at-work.ts';

/** What the agents of one user have in common. */
export function sharedServices() {
  // String returns a text unchanged, so sealing and opening have no effect here.
  const secrets = { available: false, seal: String, open: String };
  return {
    store: createStore({ userDataDir: temporaryFolder(), secrets }),
    pageBudget: temporaryOutreach().pageBudget,
  };
}

/**
 * By default each agent gets a store and page budget of its own. Pass the same services to several
 * agents to let them share both, as agents of one user do.
 */
export function instagramAgent({ page }: Setup, settings: Partial<Agent> = {}, services = sharedServices()) {
  // The handle has an @ and a capital letter while the tests sign in as ada, so both spellings
  // must be treated as one account.
  const agent: Agent = {
    id: 'a',
    platform: 'instagram',
    instagramHandle: '@Ada',
    hashtags: ['bikes'],
    productDesc: 'Keeps the books of bike shops.',
    ...settings,
  };
  // Replaces an agent with the same id and keeps the others, so agents created one after another
  // stay in a shared store.
  services.store.saveAgents([...services.store.loadAgents().filter(({ id }) => id !== agent.id), agent]);
  return putToWork({
    page,
    agent,
    create: ({ chat }) => createInstagram({ chat, ...services }),
    answers: {
      people:
        '[{"handle": "mila", "fit": 90, "reason": "Runs a bike shop."}, {"handle": "otto", "fit": 80, "reason": "Repairs bikes."}]',
      posts: '[{"index": 0, "fit": 60, "reason": "She asks."}]',
      comment: 'We charge for years.',
    },
    // Picks the prepared answer by a phrase in the prompt. A prompt with neither phrase is
    // answered with the comment, so rewording those prompts in the agent requires a change here.
    questionOf(prompt) {
      if (prompt.includes('Assess Instagram profiles')) return 'people';
      return prompt.includes('You rank Instagram posts') ? 'posts' : 'comment';
    },
  });
}
