// The sample agent that writes to people on LinkedIn, and what the model makes of those on the stand-in.

import type { Agent } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { FREELANCERS } from './people.ts';

/**
 * Sets up the LinkedIn outreach agent and plays the language model at the steps of its search:
 * screening a list by headline, picking people from a discussion, scoring one person and drafting
 * to them. The first two steps are recognised by the start of the system prompt and need no entry
 * in PEOPLE; scoring and drafting look the person up by name. Fields set here replace those of the
 * base settings.
 */
export const linkedinFinder = (onLinkedIn: Partial<Agent>): Agent =>
  ({
    ...onLinkedIn,
    id: 'agent-linkedin-outreach',
    platform: 'linkedin-outreach',
    personaName: 'New people on LinkedIn',
    linkedinPremium: true,
    keywords: ['invoice', 'client'],
    icpDescription: FREELANCERS.expandedDescription,
    icpProfile: { ...FREELANCERS, linkedinTitleQueries: ['founder', 'freelance', 'owner'] },
    dailyOutreachGoal: 10,
    connectionRequestDailyCap: 8,
  }) as Agent;

interface Known {
  score: number;
  why: string;
  message: string;
}

/** Undefined for what other agents ask. */
export function answerForLinkedInPeople({ system, user }: ModelRequest): string | undefined {
  if (system.startsWith('You screen people on LinkedIn')) {
    const keep = user.split('\n').flatMap((line) => {
      // The first .* is greedy, so only what follows the last dash on the line counts as headline.
      // Lines in another form give no index and drop out.
      const [, index, headline] = /^\[(\d+)\] .* — (.*)/.exec(line) ?? [];
      // The index is still a string here, so person 0 is kept too: "0" is truthy, the number 0
      // would not be. "[0] Ann — Tech columnist" is dropped for its headline.
      return index && !/hacker|columnist/i.test(headline) ? [Number(index)] : [];
    });
    return JSON.stringify({ keep });
  }
  // Names the first two people whoever they are, as nothing is read from the list.
  if (system.startsWith('You look for possible customers among people who discuss')) {
    return JSON.stringify({ indices: [0, 1], reasoning: 'People who wait for money, and say so.' });
  }
  const known = PEOPLE.find(([name]) => user.includes(`Name: ${name}`))?.[1];
  if (system.startsWith('You score how well a LinkedIn prospect')) {
    // Strangers score 31 and so fail the evidence test, as does Otto Brenner with 42; Nadia Haddad
    // passes with 74.
    const { score = 31, why = 'Nothing here says that clients owe them money.' } = known ?? {};
    return JSON.stringify({
      score,
      reasoning: why,
      requiredEvidence: score > 50,
      disqualifierMatched: false,
    });
  }
  // Without the m flag, $ means the end of the whole prompt. Another ending gives undefined, even
  // for a known person, so that answer() goes on asking.
  const isDraft = /Write the (message|connection note)\.$/.test(user);
  return isDraft ? (known?.message ?? 'NOTHING') : undefined;
}

/**
 * Names must match what follows "Name: " in the prompt, including case. The beginning is enough
 * for a match, so a longer name that starts with a shorter one has to stand before it.
 */
const PEOPLE: [name: string, known: Known][] = [
  [
    'Pia Lindqvist',
    {
      score: 91,
      why: 'Illustrates for magazines, and chases them for the money herself.',
      message:
        'Hi Pia, a framed bank statement says more about magazines than any contract. I make Northwind, which sees which of them will pay late and asks politely before day 94. Who else is on your list this month?',
    },
  ],
  [
    'Nadia Haddad',
    {
      score: 74,
      why: 'Consults small agencies on prices, and sends her own invoices.',
      message:
        'Hi Nadia, the client who came back this morning had probably asked around first. I make Northwind, which tells small agencies whose money will be late, so that a new price does not begin with a reminder. Do yours pay on time?',
    },
  ],
  [
    'Mila Kowalski',
    {
      score: 82,
      why: 'Sells to freelancers, and has read two hundred reminders.',
      message:
        'Two hundred reminders, and the short ones got paid: that matches mine. I work on letting software write exactly those, and would like to compare notes.',
    },
  ],
  [
    'Bea Ferreira',
    {
      score: 88,
      why: 'Twelve people, thirty clients, and one accountant who writes the reminders.',
      message:
        'Naming the day in a reminder is half of what my software does. The other half is knowing which of thirty clients will need one. I think we have the same problem.',
    },
  ],
  [
    'Finn Maguire',
    {
      score: 85,
      why: 'Freelances alone, and asked whether to remind clients on the day.',
      message:
        'On the day it is due, I would say: a week later they have learned that a week is fine. I build software that writes that reminder, and collect such questions.',
    },
  ],
  ['Otto Brenner', { score: 42, why: 'Pays invoices instead of waiting for them.', message: 'NOTHING' }],
];
