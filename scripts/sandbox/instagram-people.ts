// The sample agent that writes to people on Instagram, and what the model makes of those on the stand-in.

import type { Agent } from '../../src/shared/shared.ts';
import { NORTHWIND } from '../../test/doubles/interview.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { FREELANCERS } from './people.ts';

/**
 * Sets up the agent that sends Instagram messages, and plays the language model for the people it
 * may write to. The shared settings are spread first, so the agent's own fields win over them, and
 * its Instagram name is taken from the Reddit one. Answers start from the handle in the prompt: it
 * selects an entry in PEOPLE, and the wording of the prompt then decides between a score as JSON,
 * a fixed reply and the first message.
 */
export const instagramFinder = (shared: Partial<Agent>): Agent =>
  ({
    ...shared,
    id: 'agent-instagram-dm',
    platform: 'instagram-dm',
    schedulerOn: true,
    personaName: 'Hellos on Instagram',
    instagramHandle: shared.redditUsername,
    productUrl: `https://${NORTHWIND}/`,
    icpProfile: FREELANCERS,
    icpDescription: FREELANCERS.expandedDescription,
    dmKeywords: ['small business', 'freelance', 'invoicing'],
    instagramSeedProfiles: ['paper.and.ink'],
  }) as Agent;

/** Undefined for what other agents ask. */
export function answerForInstagramPeople({ user }: ModelRequest): string | undefined {
  // With the m flag the line may stand anywhere in the prompt, but it must hold nothing else. Dots
  // are allowed for names like paper.and.ink. No such line means undefined, so that answer() in
  // model.ts asks its next source.
  const handle = /^Instagram: @([\w.]+)$/m.exec(user)?.[1];
  if (!handle) return undefined;
  // The defaults are for handles without an entry: those score 24, while studio_lumen scores 93.
  const {
    score = 24,
    why = 'Nothing here says that clients owe them money.',
    hook = '',
  } = PEOPLE[handle] ?? {};
  if (user.endsWith('Score this prospect.')) {
    return JSON.stringify({ score, reasoning: why, primaryHook: hook });
  }
  if (user.includes('Write the reply.')) {
    return 'Two days before the invoice is due, and never on a Friday. When do yours go out?';
  }
  // Once a handle was found, the function returns a string whatever the prompt asks, so later
  // sources are not reached. People without an entry get the word NOTHING.
  return PEOPLE[handle]?.message ?? 'NOTHING';
}

interface Known {
  score: number;
  why: string;
  hook: string;
  message: string;
}

/**
 * Keys are compared exactly with the handle from the prompt, so they go without the @ and in the
 * same case.
 */
const PEOPLE: Record<string, Known> = {
  studio_lumen: {
    score: 93,
    why: 'Two designers who have just changed when they send their invoices.',
    hook: 'They send the invoice before the final files now.',
    message:
      'Invoice first, files second: that also answers the question who is waiting for whom. I make Northwind, which sees which clients will pay late even so, and asks them politely. Did the two who asked why get a reason?',
  },
  loaf_and_order: {
    score: 84,
    why: 'Writes invoices to eleven cafés, each of which pays late in its own way.',
    hook: 'Eleven cafés, eleven ways to pay late.',
    message:
      'Eleven ways to pay late sounds like you know each of them by name. I make Northwind, which learns those ways and reminds each café at the moment when it works. Which one is the slowest?',
  },
  freelance_finn: {
    score: 88,
    why: 'Every client paid within two weeks, and he is not sure which line in his mail did it.',
    hook: 'He changed one line in his mails.',
    message:
      'One changed line and a month without waiting, I would frame that mail. I make Northwind, which writes the reminders and shows which of them got people to pay, so you would know whether it was the line. What does it say now?',
  },
  practical_pia: {
    score: 71,
    why: 'Keeps the books of freelancers, and talks about due dates.',
    hook: 'Put the due date in the subject line.',
    message:
      'The due date in the subject line only helps those who send the mail at all. I make Northwind, which sends it for them, on the day and politely. Do your freelancers write their reminders themselves?',
  },
  'paper.and.ink': {
    score: 66,
    why: 'Prints to order and was paid in advance for once, which was worth a frame.',
    hook: 'Three hundred cards, paid in advance, and the transfer slip is framed.',
    message:
      'A framed transfer slip tells me how the other orders get paid. I make Northwind, which sees which of those will be late and asks politely. What did you write to the couple that paid first?',
  },
};
