// The sample agents on Instagram, and what the model says for them.

import type { Agent } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';

/**
 * Defines two agents for Instagram that share account and hashtags but differ in approval mode,
 * and plays the language model for them. The system prompt identifies the judging of profiles and
 * the ranking of posts, the user prompt a request for a comment. Handles and post numbers are
 * copied from the prompt into the JSON.
 */
export function instagramAgents(common: Partial<Agent>): Agent[] {
  const hashtags = ['smallbusiness', 'freelance', 'invoicing'];
  const agent = { ...common, platform: 'instagram', instagramHandle: 'maya_builds', hashtags } as const;
  return [
    { ...agent, id: 'agent-instagram', personaName: 'Maya on Instagram', approvalMode: 'auto' },
    {
      ...agent,
      id: 'agent-instagram-careful',
      personaName: 'Studio comments',
      approvalMode: 'manual',
      instagramSeedProfiles: ['studio_lumen', 'loaf_and_order'],
    },
  ];
}

/** Undefined for what other agents ask. */
export function answerForInstagram({ system, user }: ModelRequest): string | undefined {
  if (system.includes('Assess Instagram profiles')) {
    // Expects compact JSON with the bio right after the handle; a profile with spaces or other
    // fields between them is left out of the answer.
    const people = [...user.matchAll(/"handle":"([\w.]+)","bio":"([^"]*)"/g)];
    return JSON.stringify(people.map(([, handle, bio]) => ({ handle, ...judge(bio) })));
  }
  if (system.includes('You rank Instagram posts')) {
    const posts = [...user.matchAll(/^\[(\d+)\] @/gm)];
    const reason = 'A concrete detail about getting paid, which Maya has lived through.';
    return JSON.stringify(posts.map(([, index]) => ({ index: Number(index), fit: 78, reason })));
  }
  if (user.includes('Instagram post by')) {
    return (
      COMMENTS.find(([about]) => about.test(user))?.[1] ??
      'which of the two came first, the order or the invoice?'
    );
  }
  return undefined;
}

/**
 * Parts of words are enough and case is ignored: "Bookkeeping for cafés" contains bookkeep and
 * gets 84, "Landscape photos" gets 25.
 */
const judge = (bio: string) =>
  /invoice|freelanc|studio|bookkeep|order/i.test(bio)
    ? { fit: 84, reason: 'Writes invoices for a living and talks about getting paid.' }
    : { fit: 25, reason: 'Nothing in the bio comes near small businesses that send invoices.' };

/**
 * The first pattern found in the prompt wins, so order matters when a post fits two.
 */
const COMMENTS: [about: RegExp, comment: string][] = [
  [
    /before the final files/i,
    'did anybody leave over it? I kept the files back for years and felt rude each time.',
  ],
  [/accounts department/i, 'eleven ways to pay late is a spreadsheet I would read. which café is the worst?'],
  [/changed one line/i, 'please tell me it was the line with the date in it.'],
  [/subject line/i, 'the due date in the subject took my reminders from four to one.'],
  [/three hundred cards/i, 'paid in advance, three hundred of them. what did you write in the quote?'],
];
