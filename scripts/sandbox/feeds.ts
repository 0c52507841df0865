// The sample agents on X and Threads, and what the model says for them.

import type { Agent } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { createRepository } from '../../test/doubles/repository.ts';

/** The repository of Maya's software, with changes from the last weeks. */
export const createNorthwindRepository = (folder: string) =>
  createRepository(
    folder,
    'Add reminders that wait for the payment run',
    'Fix rounding of late fees',
    'Show which client pays on which weekday',
  );

export function feedAgents(common: Partial<Agent>, githubRepoPath: string): Agent[] {
  const onX = { ...common, twitterHandle: 'maya_builds', approvalMode: 'auto' } as const;
  const onThreads = { ...common, threadsHandle: 'maya_builds', approvalMode: 'auto' } as const;
  const topics = ['invoices that nobody dares to ask about', 'what freelancers learn from late clients'];
  return [
    {
      ...onX,
      id: 'agent-x-reply',
      platform: 'twitter-reply',
      personaName: 'Maya answers on X',
      schedulerOn: true,
    },
    { ...onX, id: 'agent-x-post', platform: 'twitter-post', personaName: 'Maya on X', topics },
    {
      ...onX,
      id: 'agent-x-github',
      platform: 'github-twitter',
      personaName: 'What Northwind ships',
      githubEnabled: true,
      githubSource: 'local',
      githubRepoPath,
      topics,
    },
    {
      ...onThreads,
      id: 'agent-threads-reply',
      platform: 'threads-reply',
      personaName: 'Maya answers on Threads',
      watchOwnPostReplies: true,
      schedulerOn: true,
    },
    {
      ...onThreads,
      id: 'agent-threads-post',
      platform: 'threads-post',
      personaName: 'Maya on Threads',
      topics,
    },
  ].map((agent) => ({ ...agent, keywords: ['invoice', 'reminder', 'client', 'customer'] }) as Agent);
}

/** Undefined for what other agents ask. */
export function answerForFeeds({ system, user }: ModelRequest): string | undefined {
  if (user.includes('relevanceConfirmed')) {
    const [, post = ''] = /^\[0\] @\w+: "(.{8,60})/m.exec(user) ?? [];
    const reason = 'They wait for a client who pays late.';
    return JSON.stringify({ pick: 0, reason, relevanceConfirmed: true, evidence: post.trim() });
  }
  if (user.includes('Pick the ONE')) return '{"pick": 0, "reason": "They ask what Maya has lived through."}';
  if (/Write (a reply|your reply to them)\./.test(user)) {
    return JSON.stringify({ kind: 'question', reply: find(REPLIES, user), reason: '' });
  }
  if (system.startsWith('You sort what people write below a post')) {
    const replies = [...user.matchAll(/^(\d+)\. (.*)$/gm)];
    return JSON.stringify(Object.fromEntries(replies.map(([, number, text]) => [number, kindOf(text)])));
  }
  if (/Write a (tweet|Threads post)|what just shipped/.test(user)) {
    const post = find(POSTS, user);
    const isOne = !system.includes('IMPORTANT:');
    return isOne ? post : [post, ...OTHER_POSTS].join('\n@@@---@@@\n');
  }
  return undefined;
}

const kindOf = (text: string) =>
  /cost|demo/.test(text) ? 'price' : /\?/.test(text) ? 'question' : text.length < 20 ? 'chatter' : 'none';

type Texts = [about: RegExp, text: string][];

const find = (texts: Texts, about: string) => (texts.find(([subject]) => subject.test(about)) ?? texts[0])[1];

const REPLIES: Texts = [
  [
    /first customer|sign-ups/i,
    'Ask the next ten for money before they see the product. Two will say yes, and the eight will teach you more.',
  ],
  [/94 days|payment run/i, 'Frame the reminder next to it. The one that names a day is the one that worked.'],
  [
    /reminder|late/i,
    'Send it on the day it is due, in two sentences. Waiting a week only teaches them that a week is fine.',
  ],
  [/./, 'Most people leave out the date. Name the day, and half of the argument is over.'],
];

const POSTS: Texts = [
  [
    /shipped|recent work/i,
    'Northwind now waits for your client’s payment run before it sends a reminder. Fewer mails, and they arrive on the one day when somebody can act on them.',
  ],
  [
    /late clients/i,
    'A client who pays late is rarely short of money. He is short of a reason to open your invoice today.',
  ],
  [
    /./,
    'Nobody has ever lost a good client over a polite reminder. Plenty of people lost a good month over a missing one.',
  ],
];

const OTHER_POSTS = [
  'The invoice you are afraid to mention is the one your client has forgotten. Fear and forgetting look the same from outside.',
  'Write the reminder before you need it. At the end of a bad month everybody writes like a debt collector or like a doormat.',
];
