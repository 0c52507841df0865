// Creates an agent that looks for people on the stand-in for LinkedIn and drafts messages to them.

import { createLinkedInOutreach } from '../../src/agents/linkedin-outreach/linkedin-outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import type { Setup } from '../sites/linkedin-setup.ts';
import { putToWork } from './at-work.ts';

/**
 * The cast of `icpProfile` goes through `unknown` because only some of its fields are given. The
 * profile already contains a title query; a test that wants the model asked for titles must empty
 * that list.
 */
export const finder: Agent = {
  id: 'finder',
  platform: 'linkedin-outreach',
  personaName: 'Ada finds people',
  linkedinHandle: 'Ada',
  onboardingComplete: true,
  linkedinPremium: true,
  productDesc: 'Asks late clients for the money, politely.',
  keywords: ['invoice'],
  icpDescription: 'Freelancers who wait for the money of their clients.',
  icpProfile: {
    expandedDescription: 'Freelancers with late invoices.',
    productSummary: 'Reminders that keep clients.',
    searchKeywords: ['invoice'],
    linkedinTitleQueries: ['founder'],
    examplePersonas: [],
    positiveSignals: ['late invoices'],
    negativeSignals: ['recruiters'],
  } as unknown as Agent['icpProfile'],
};

/**
 * `settings` replaces whole fields of `finder`, so a changed `icpProfile` must be given in full.
 * Passing the same `outreach` to two agents makes them share messages and contacts, while each
 * still gets its own store.
 */
export function linkedinFinder(
  { page }: Setup,
  settings: Partial<Agent> = {},
  { outreach = temporaryOutreach() } = {},
) {
  const { store } = testHost();
  const own = { ...finder, ...settings };
  // Saved before the agent is created, so that the store and the agent at work start from the same
  // settings.
  store.saveAgents([own]);
  const agent = putToWork({
    page,
    agent: own,
    create: ({ chat }) =>
      createLinkedInOutreach({
        chat,
        outreach,
        store,
        // Reading a company's website fails in every test that uses this agent, so the drafts they
        // expect must come about without it.
        readSite: async () => {
          throw new Error('request timeout');
        },
      }),
    answers: {
      keep: 'all of them',
      choose: '{"indices": [0], "reasoning": "They talk about money."}',
      titles: '{"titles": ["Founder", "Head of Finance"]}',
      score:
        '{"score": 80, "reasoning": "Waits for clients.", "requiredEvidence": true, "disqualifierMatched": "none"}',
      message:
        'Nine years of invoices, and most of them late. I make reminders that keep clients. Which month was the worst?',
      note: 'Whoever hates paperwork reads two hundred reminders? I write polite ones for a living.',
    },
    // Recognises the question by words in the prompt, and the first match wins. The names returned
    // are the keys of `answers`, which tests change between runs to make one step fail. If the
    // wording of a prompt changes, the matching text here must change too.
    questionOf(prompt) {
      if (prompt.includes('"keep"')) return 'keep';
      if (prompt.includes('"indices"')) return 'choose';
      if (prompt.includes('"titles"')) return 'titles';
      if (prompt.includes('Write the connection note')) return 'note';
      // Whatever is not recognised counts as a request for a message, so an unknown prompt gets
      // the message text instead of an error.
      return prompt.includes('Score this prospect') ? 'score' : 'message';
    },
  });
  // Reads the store at each call and lists only messages of this agent. Messages that a test
  // inserts for another agent do not appear.
  const drafts = () =>
    outreach.listMessages(own.id).map(({ handle, actionType, draft }) => `${handle} ${actionType}: ${draft}`);
  return { ...agent, outreach, store, drafts };
}
