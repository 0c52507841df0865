// The sample agents on Facebook, and what the model says for them.

import type { Agent } from '../../src/shared/shared.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';

export function facebookAgents(common: Partial<Agent>): Agent[] {
  const keywords = ['invoices', 'payment reminders'];
  const agent = { ...common, keywords, platform: 'facebook' } as const;
  return [
    {
      ...agent,
      id: 'agent-facebook',
      personaName: 'Maya on Facebook',
      approvalMode: 'auto',
      facebookGroups: [
        'https://www.facebook.com/groups/2107745',
        'https://www.facebook.com/groups/littleshops',
      ],
    },
    {
      ...agent,
      id: 'agent-facebook-careful',
      personaName: 'Northwind on Facebook',
      approvalMode: 'manual',
      includeReels: true,
    },
  ];
}

/** Undefined for what other agents ask. */
export function answerForFacebook({ user }: ModelRequest): string | undefined {
  if (user.includes('Answer with only the numbers')) {
    const posts = [...user.matchAll(/^\[(\d+)\] (.*)$/gm)];
    const fitting = posts.filter(([, , text]) => /invoice|pay|client|deposit/i.test(text));
    return fitting.map(([, index]) => index).join(', ') || '-1';
  }
  if (!user.startsWith('Facebook post by')) return undefined;
  return (
    COMMENTS.find(([about]) => about.test(user))?.[1] ??
    'Which part of it do they pay last? With mine it was always the smallest line.'
  );
}

const COMMENTS: [about: RegExp, comment: string][] = [
  [
    /net 60/i,
    'Ask when their payment run is, not whether you may have the money. Nobody feels accused, and you get a date.',
  ],
  [
    /rule for late invoices/i,
    'I would swap the call and the mail. By week one they have a reason ready, on day one they do not.',
  ],
  [
    /flour sack/i,
    'Nine cafés and nine days is a week with two extra days in it. Would one of them move to Friday if you asked?',
  ],
  [
    /deposit/i,
    'Unusual is what they call it until the second project. A third up front, and the sketch comes the day after.',
  ],
  [
    /sunday evening/i,
    'Move it to the morning after the due date and it takes two sentences. Sundays make it sound like an apology.',
  ],
  [/subject line/i, 'The due date in the subject got me from four reminders to one. The cat is new to me.'],
];
