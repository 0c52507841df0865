// Whom the sample agent on X looks for, and what the model makes of the people on the stand-in.

import type { IcpProfile } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';

/**
 * Describes the customers that the sample agents look for, and plays the language model for the
 * agent on X. The profile is shared by agents on X, Reddit, Instagram and LinkedIn, so a change
 * reaches them all; its date is fixed at the start of 1970 and stays the same in each run. The
 * answers cover three steps: shortlist handles, score one person, write the message, the last two
 * from the same entry in PEOPLE.
 */
export const FREELANCERS: IcpProfile = {
  expandedDescription:
    'Freelancers and owners of small studios who do the work themselves, send invoices to companies, and wait too long for the money.',
  searchKeywords: ['invoice client', 'paid', 'reminder'],
  peopleSearchQueries: ['freelance', 'studio'],
  positiveSignals: [
    'writes about late clients',
    'sends invoices alone',
    'runs a studio of two to ten people',
  ],
  negativeSignals: ['recruiters', 'sells courses', 'large companies'],
  examplePersonas: ['A freelance illustrator with five clients', 'Two designers who share the bookkeeping'],
  productSummary:
    'Northwind tells freelancers and small studios which invoices will be late, and asks for the money politely.',
  generatedAt: new Date(0).toISOString(),
};

/**
 * The answer to a scoring prompt carries score and why as JSON; message goes out alone, as plain
 * text.
 */
interface Known {
  score: number;
  why: string;
  message: string;
}

/** Undefined for what other agents ask. */
export function answerForPeople({ system, user }: ModelRequest): string | undefined {
  if (system.includes('You shortlist X users')) {
    const handles = [...user.matchAll(/^\d+\. @(\w+)/gm)].map(([, handle]) => handle);
    return JSON.stringify({
      keep: handles.filter((handle) => !/recruiting|civic|growth|soaps/.test(handle)),
    });
  }
  // A missing handle does not end the function, unlike in answerForInstagramPeople, so a scoring
  // prompt gets an answer all the same. More specific sources therefore have to be asked earlier.
  const handle = /(?:Handle|Prospect): @(\w+)/.exec(user)?.[1] ?? '';
  if (user.endsWith('Score this prospect.')) {
    // For practical_pia this gives 92 and her reason; a handle without an entry gets 28.
    const { score, why } = PEOPLE[handle] ?? {
      score: 28,
      why: 'Nothing here says that clients owe them money.',
    };
    return JSON.stringify({ score, reasoning: why, site_summary: '' });
  }
  // Someone without an entry gets the word NOTHING. Prompts that ask for no DM return undefined
  // and go on to the next source.
  return user.includes('Write the DM.') ? (PEOPLE[handle]?.message ?? 'NOTHING') : undefined;
}

/**
 * Handles are the keys, without the @. The scores hold for X only: studio_lumen has 71 here and 93
 * in the table for Instagram. Those of practical_pia and freelance_finn are written out again for
 * X in messages.ts, so a change here has to be made there too if they are to stay equal.
 */
const PEOPLE: Record<string, Known> = {
  practical_pia: {
    score: 92,
    why: 'A client paid her after 94 days, and she wrote about it.',
    message:
      'Hey Pia, 94 days, and then they simply paid? I make Northwind: it sees which clients will be late, and asks politely before anybody counts to 94. Did they ever say why it took so long?',
  },
  freelance_finn: {
    score: 88,
    why: 'Asked today whether to remind clients on the day an invoice is due.',
    message:
      'Hey Finn, on the day it is due. Waiting a week only taught my clients that a week is fine. I make Northwind now, which writes that reminder for you. Which way did you do the last one?',
  },
  agency_arno: {
    score: 90,
    why: 'Pays five salaries while four clients owe him money.',
    message:
      'Five salaries with four clients still owing you, I would have slept badly. I make Northwind, which tells small studios early whose money will be late, and asks for it politely. Who writes the reminders at yours?',
  },
  invoice_ines: {
    score: 86,
    why: 'Writes her own reminders, with an otter, and gets paid for it.',
    message:
      'The otter would have worked on me, too. I make Northwind, which tells you which clients will need a reminder before they are late, so you could draw ahead. Is there a third otter?',
  },
  code_and_clay: {
    score: 84,
    why: 'A client wants to move her invoice to the next sprint.',
    message:
      'Trading the feature for the invoice seems fair to me. I make Northwind, which asks for the money politely, so that it need not come to that. Did they answer?',
  },
  studio_lumen: {
    score: 71,
    why: 'Two designers who write their own proposals, and so their own invoices.',
    message:
      'One page is about what I read of a proposal, too. I make Northwind, for the page that comes after it: it sees which invoices will be late, and asks politely. How long do yours lie around?',
  },
  loaf_and_order: {
    score: 58,
    why: 'A bakery with twelve wholesale clients, and everything on paper.',
    message:
      'An order slip that survives flour I cannot offer you. I make Northwind, which starts after the delivery: it sees which wholesale clients will pay late, and asks them politely. Do the invoices go out on paper as well?',
  },
  nadia_builds: {
    score: 66,
    why: 'Solo founder who writes to every customer by name when it is about money.',
    message:
      'Every customer by name, that must have been a long evening. I make Northwind, which writes to those who pay late, just as politely and one by one. What did the one who came back say?',
  },
};
