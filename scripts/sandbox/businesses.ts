// Businesses that the e-mail agent finds in the sandbox, and what the model makes of them.

import type { ModelRequest } from '../../test/doubles/llm.ts';
import { createProspects } from '../../test/doubles/prospects/prospects.ts';

/** Everything that the agent asks for them, ready to be served. */
export function createBusinesses() {
  const world = createProspects();
  world.google.news = [
    {
      url: 'https://riverside-post.example/1',
      title: 'Kestrel &amp; Finch print the town’s new map by hand',
    },
  ];
  world.productHunt.launches = [
    {
      id: 41,
      name: 'Inkpot',
      tagline: 'Proposals that clients sign',
      maker: 'Lea Marsh',
      site: 'https://inkpot.example/',
    },
    { id: 42, name: 'Standup Cat', tagline: 'A cat for your stand-up', maker: 'Bo' },
  ];
  world.hackerNews.stories = [
    {
      id: 7001,
      title: 'Show HN: I fold invoices into letters',
      url: 'https://paperboat.example/',
      author: 'wim_v',
      points: 61,
    },
    { id: 7002, title: 'Ask HN: How do you chase an invoice?', author: 'late_again' },
  ];
  world.github.repositories = [
    {
      owner: 'norafinch',
      name: 'invoice-font',
      description: 'A font for invoices',
      stars: 40,
      homepage: 'https://kestrelfinch.example',
    },
    { owner: 'samstamp', name: 'invoice-stamp', description: 'Stamps an invoice as paid', stars: 12 },
  ];
  world.github.users = {
    norafinch: { name: 'Nora Finch', company: 'Kestrel & Finch' },
    samstamp: { name: 'Sam Okoro', email: 'sam@stampwerk.example', blog: 'https://stampwerk.example' },
  };
  const lumen = {
    url: 'https://www.linkedin.com/in/tom-berger',
    title: 'Tom Berger - Founder - Lumen Works | LinkedIn',
    text: 'Riverside · Lumen Works · 312 connections',
  };
  world.search.find = (query) => (query.includes('Lumen Works') ? [lumen] : []);
  return world;
}

interface Judgement {
  score: number;
  reasoning: string;
  observation: string;
  subject?: string;
  body?: string;
}

const JUDGEMENTS: [about: RegExp, judgement: Judgement][] = [
  [
    /kestrel/i,
    {
      score: 86,
      reasoning: 'A studio of four that writes its invoices by hand.',
      observation: 'They draw, print and invoice by hand.',
      subject: 'Invoices by hand',
      body: 'Hi Nora,\n\nyou draw, print and invoice by hand. Do you chase the late ones by hand, too?\n\nI make Northwind. It reads how each client has paid so far, and writes the reminder that nobody likes to write.\n\nHow many of yours are open right now?',
    },
  ],
  [
    /formwerk/i,
    {
      score: 74,
      reasoning: 'Three people who design books and shops, for clients that pay late by habit.',
      observation: 'Zu dritt für Bücher, Läden und alles dazwischen.',
      subject: 'Zu dritt, und wer mahnt?',
      body: 'Guten Tag,\n\nBücher, Läden und alles dazwischen, zu dritt: Wer von Ihnen schreibt die Mahnungen?\n\nIch baue Northwind. Es erkennt, welche Rechnung zu spät kommt, und erinnert höflich daran.\n\nWie viele sind bei Ihnen gerade offen?',
    },
  ],
  [
    /lumen works/i,
    {
      score: 63,
      reasoning: 'Plans light for rooms, with long projects and few invoices.',
      observation: 'Light for rooms that people stay in.',
      subject: 'Rooms that people stay in',
      body: 'Hi Tom,\n\nlight for rooms that people stay in sounds like projects of many months. When do the invoices get paid?\n\nI make Northwind, which tells you which of them will be late, and asks for the money politely.\n\nIs that a problem of yours at all?',
    },
  ],
  [
    /inkpot/i,
    {
      score: 81,
      reasoning: 'Sells to studios that send ten proposals a month, and so as many invoices.',
      observation: 'She counted which proposals were signed within a day.',
      subject: 'Signed within a day',
      body: 'Hi Lea,\n\nyou counted which proposals were signed within a day. Did anybody count when they were paid?\n\nI make Northwind, which reads from a studio’s books which client will pay late, and reminds them politely.\n\nDo your customers ask you for that part?',
    },
  ],
  [
    /paperboat/i,
    {
      score: 77,
      reasoning: 'Posts invoices on paper for people who wait for their money.',
      observation: 'Invoices on paper, with a stamp.',
      subject: 'After the stamp',
      body: 'Hi,\n\nan invoice on paper, with a stamp, is hard to overlook. What happens when it is overlooked all the same?\n\nI make Northwind. It knows which client will pay late, and writes the reminder.\n\nWould a second letter be worth a try?',
    },
  ],
  [
    /stampwerk/i,
    {
      score: 69,
      reasoning: 'Makes things for everybody who waits until an invoice is paid.',
      observation: 'Stamps for everything that has been paid.',
      subject: 'Stamps for what is paid',
      body: 'Hi Sam,\n\nstamps for everything that has been paid made me think of the pile beside it. How long do invoices wait for your stamp?\n\nI make Northwind, which asks for the money politely, on the day that works.\n\nShall I show you with one of yours?',
    },
  ],
];
const NO_FIT: Judgement = {
  score: 22,
  reasoning: 'Paid at the counter: nobody waits for an invoice there.',
  observation: '',
};

/** Judges somebody about whom the user's list says more than the web. */
function judgeListed(user: string): Judgement | undefined {
  const [, note] = /From your list:\n[^:\n]+: (.+)/.exec(user) ?? [];
  const [, name] = /Who reads it: (\S+)/.exec(user) ?? [];
  return note === undefined
    ? undefined
    : {
        score: 71,
        reasoning: 'Sends invoices to businesses, and has said so.',
        observation: note,
        subject: 'Your open invoices',
        body: `Hi ${name},\n\nbeside your name my notes say "${note}".\n\nI make Northwind, which tells you which client will pay late, and asks for the money politely.\n\nHow many are open today?`,
      };
}

/** Picks the names and addresses on a site that belong to the business itself. */
function ownIn(user: string): string {
  const domain = /^Its site: https?:\/\/(?:www\.)?([^/\s]+)/m.exec(user)?.[1];
  const addresses = Array.from(user.matchAll(/^(\d+)\. \S+@([\w.-]+\w)/gm))
    .filter(([, , host]) => host === domain)
    .map(([, number]) => ({ number: Number(number), whose: 'own' }));
  const isInkpot = user.includes('Lea Marsh runs Inkpot');
  return JSON.stringify({
    name: isInkpot ? 'Lea Marsh' : null,
    role: 'Founder',
    addresses,
    ownsDomain: true,
  });
}

/** Undefined for questions that are answered elsewhere. */
export function answerForBusinesses({ system, user }: ModelRequest): string | undefined {
  const judgement = JUDGEMENTS.find(([about]) => about.test(user))?.[1] ?? judgeListed(user) ?? NO_FIT;
  if (system.startsWith('You shortlist companies/people')) return '{"keep": []}';
  if (system.startsWith('You score how well a company')) return JSON.stringify(judgement);
  if (/\bWrite the email\./.test(user)) {
    const { subject, body } = judgement;
    return JSON.stringify(body ? { subject, body } : { nothing: true });
  }
  if (system.startsWith('You are told what the web site of a business shows')) return ownIn(user);
  if (system.startsWith('You identify the most senior')) {
    return '{"pick": 1, "role": "Founder", "confidence": 0.9, "supporting": []}';
  }
  return system.startsWith('You distill web search results') ? '{"observations": []}' : undefined;
}
