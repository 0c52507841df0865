// The sample agents on LinkedIn, and what the model says for them.

import type { Agent } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { linkedinFinder } from './linkedin-people.ts';

/** Logged in on the stand-in of the site. */
export const LINKEDIN_ACCOUNT = 'maya-brandt';

/**
 * The third agent is made by linkedinFinder from the same base, so a change of handle or approval
 * mode here reaches all three.
 */
export function linkedinAgents(common: Partial<Agent>): Agent[] {
  const onLinkedIn = { ...common, linkedinHandle: 'Maya Brandt', approvalMode: 'auto' } as const;
  return [
    {
      ...onLinkedIn,
      id: 'agent-linkedin-post',
      platform: 'linkedin-post',
      personaName: 'Maya on LinkedIn',
      topics: ['invoices that nobody dares to ask about', 'what freelancers learn from late clients'],
      generateImages: true,
      imageProvider: 'ollama-img',
      ollamaImageModel: 'painter',
    },
    {
      ...onLinkedIn,
      id: 'agent-linkedin-comment',
      platform: 'linkedin-comment',
      personaName: 'Maya comments on LinkedIn',
      keywords: ['client', 'invoice', 'reminder'],
    },
    linkedinFinder(onLinkedIn),
  ];
}

/** Undefined for what other agents ask. */
export function answerForLinkedIn({ system, user }: ModelRequest): string | undefined {
  if (/^Post by/.test(user) && user.endsWith('Write a comment.')) {
    // The last entry fits any character, and the prompt begins with "Post by", so a match is
    // certain; the fallback satisfies the type of find(), which may be undefined.
    const [, comment] = COMMENTS.find(([about]) => about.test(user)) ?? COMMENTS[COMMENTS.length - 1];
    return JSON.stringify({ reply: comment, reason: '' });
  }
  // What asks for neither a comment nor a post goes back to answer() as undefined.
  if (!user.startsWith('Write a LinkedIn post')) return undefined;
  // A system prompt with IMPORTANT: gets all three posts in one string, with a separator line
  // between them. Otherwise one is chosen: the topic "what freelancers learn from late clients"
  // contains "late clients" and gets entry 1, other topics get entry 0. Entry 2 appears only in
  // the joined answer.
  return system.includes('IMPORTANT:')
    ? POSTS.join('\n@@@---@@@\n')
    : POSTS[/late clients/.test(user) ? 1 : 0];
}

/**
 * Tried from top to bottom, so the catch-all has to stay last. A post that mentions both 94 days
 * and a reminder gets the second comment, not the third.
 */
const COMMENTS: [about: RegExp, comment: string][] = [
  [
    /first client|sign-ups/i,
    'Ask the next ten for money before they see the product. Two say yes, and the eight tell you what is missing.',
  ],
  [
    /94 days|payment run/i,
    'Hang the reminder next to it. In my experience the one that names a day is the one that worked.',
  ],
  [
    /reminder|due/i,
    'On the day, in two sentences. Whoever waits a week teaches the client that a week is fine.',
  ],
  [/proposal/i, 'The one page also gets forwarded to whoever pays. Nobody ever forwarded twelve.'],
  [/./, 'The date does most of the work. Name the day, and half of the conversation is over.'],
];

/**
 * Posts are picked by position, so the second has to stay the one on late clients. Line breaks
 * inside the backticks are part of the post, and indenting the text would show up in it.
 */
const POSTS = [
  `Nobody has ever lost a good client over a polite reminder.

I was a freelance designer for nine years, and I waited for most of my invoices. Not because clients were short of money. Because I was afraid to ask.

The invoice you dare not mention is the one your client has forgotten. Fear and forgetting look the same from outside.

What changed it was one sentence with a date in it.

#freelancing #invoices #smallbusiness`,
  `A client who pays late is rarely short of money. He is short of a reason to open your invoice today.

So give him one: the day of his own payment run.

Ask for it in your first week together, while everybody is still friendly. It is the most useful question I never asked in nine years.

#freelancing #cashflow #clients`,
  `Write the reminder before you need it.

At the end of a bad month everybody writes like a debt collector or like a doormat. On a good Tuesday you write like yourself.

#freelancing #writing #smallbusiness`,
];
