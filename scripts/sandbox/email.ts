// E-mails that wait for review when the sandbox opens, and a mail server that takes them. Its people answer, some of
// them at once.

import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { openEmailStore } from '../../src/email/email.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { startMailServer } from '../../test/doubles/mail/mail.ts';

const DAY = 86_400_000;
const PROFILE = 'agent-email';
const MAYA = 'maya@northwind.example';
const ANNA = 'a.keller@keller-form.example';
const EARLIER = '<earlier@northwind.example>';
const ANSWERS_AFTER = 5000;

export function emailAgents(common: Partial<Agent>): Agent[] {
  return [
    {
      ...common,
      id: PROFILE,
      platform: 'email-outreach',
      personaName: 'Northwind',
      isOutreachProfile: true,
      productUrl: 'https://northwind.example',
      icpDescription: 'Design studios of two to ten people that wait for the money of their clients.',
      icpProfile: {
        generatedAt: new Date(Date.now() - 9 * DAY).toISOString(),
        expandedDescription: 'Design studios of two to ten people that wait for the money of their clients.',
        productSummary: 'Northwind tells which invoices will be late, and asks for the money politely.',
        searchKeywords: ['invoice'],
        peopleSearchQueries: [],
        positiveSignals: ['invoices businesses'],
        negativeSignals: ['is paid at the counter'],
        examplePersonas: [],
      },
      localSearchQueries: ['design studios near Riverside'],
    },
  ];
}

/** Undefined where this computer has no mail server. The mailbox is added by hand, as everybody does. */
export async function startMail() {
  if (!['imap', 'submission'].every((program) => existsSync(`/usr/lib/dovecot/${program}`))) {
    console.log(
      'E-mails cannot leave the sandbox: for a mail server, install dovecot-imapd and dovecot-submissiond.',
    );
    return undefined;
  }
  const server = await startMailServer();
  const answer = (message: string, from: string, text: string) =>
    setTimeout(() => server.deliver(MAYA, answerTo(message, from, text)), ANSWERS_AFTER);
  let hasAnnaAnswered = false;
  server.office.afterDelivery = (message, [to]) => {
    const text = ANSWERS[to?.toLowerCase()];
    if (text) answer(message, to, text);
    // Anna answers after four days, when the next e-mail to her is already drafted.
    if (!hasAnnaAnswered)
      answer(
        `Message-ID: ${EARLIER}\nSubject: Two agencies and one calendar`,
        ANNA,
        'The smaller one, always. Why do you ask?',
      );
    hasAnnaAnswered = true;
  };
  const { host, password, ports } = server;
  console.log(
    `A mailbox for "Sending accounts": ${MAYA}, password ${password}, SMTP ${host}:${ports.smtps}, IMAP ${host}:${ports.imaps}, both with TLS.`,
  );
  return server;
}

const ANSWERS: Record<string, string> = {
  'jonas@brandt-studio.example': 'Hi Maya,\n\ngood question: four of nine. Can we talk on Thursday?\n\nJonas',
  'hello@studio-balance.example': 'Please unsubscribe me.',
};

function answerTo(message: string, from: string, text: string): string {
  const header = (name: string) => new RegExp(`^${name}: *(.+)$`, 'im').exec(message)?.[1].trim() ?? '';
  const id = header('Message-ID');
  return [
    `From: ${from}`,
    `To: ${MAYA}`,
    `Subject: Re: ${header('Subject')}`,
    `Message-ID: <${randomUUID()}@sandbox.example>`,
    `In-Reply-To: ${id}`,
    `References: ${id}`,
    `Date: ${new Date().toUTCString()}`,
    'Content-Type: text/plain; charset=utf-8',
    '',
    text,
  ].join('\r\n');
}

export function addEmails(userDataDir: string): void {
  const db = openEmailStore(userDataDir);
  const campaignId = db.createCampaign({
    agentId: PROFILE,
    name: 'Studios that wait for their money',
    goal: 'Show them their own late invoices in 15 minutes.',
    settings: { sourceMode: 'organic' },
  });
  // Maya had connected this mailbox before and removed it. Her earlier e-mails stay linked to it, so answers
  // to them are recognised.
  const accountId = db.saveAccount({
    fromName: 'Maya Lindt',
    fromEmail: MAYA,
    physicalAddress: '12 Harbour Street',
  });
  db.deleteAccount(accountId);
  const write = (
    { to, subject, text }: Pick<Sample, 'to' | 'subject' | 'text'>,
    more: { sequenceStep?: number; parentMessageId?: string } = {},
  ) => {
    const prospectId = db.upsertProspect(to);
    db.linkCampaignProspect(campaignId, prospectId, 'drafted');
    return db.insertDraft({ campaignId, agentId: PROFILE, prospectId, subject, bodyText: text, ...more });
  };
  const change = (id: string, column: 'created_at' | 'sent_at', daysAgo: number) =>
    db
      .getDb()
      .run(
        `UPDATE messages SET ${column} = ? WHERE id = ?`,
        new Date(Date.now() - daysAgo * DAY).toISOString(),
        id,
      );
  for (const [index, { to, subject, text, followUp, approved }] of SAMPLES.entries()) {
    const first = write({ to, subject, text });
    const age = (SAMPLES.length - index) / 24;
    change(first, 'created_at', followUp ? 5 : age);
    if (!followUp) {
      if (approved) db.setStatus(first, 'approved');
      continue;
    }
    db.setStatus(first, 'sent', { messageIdHeader: EARLIER, accountId });
    change(first, 'sent_at', 4);
    const next = write(
      { to, subject: `Re: ${subject}`, text: followUp },
      { sequenceStep: 1, parentMessageId: first },
    );
    change(next, 'created_at', age);
  }
  db.close();
}

interface Sample {
  to: Parameters<ReturnType<typeof openEmailStore>['upsertProspect']>[0];
  subject: string;
  text: string;
  /** The text of the second e-mail, for people who have not answered the first one. */
  followUp?: string;
  approved?: true;
}

const found = { source: 'google-local', sourceUrl: 'https://northwind.example/found' };

/** Oldest first. */
const SAMPLES: Sample[] = [
  {
    to: {
      ...found,
      email: 'hello@studio-balance.example',
      company: 'Studio Balance',
      location: 'Regensburg',
      icpScore: 58,
      scoreReasoning: 'Three people, and a page that asks for payment within 14 days in bold.',
      emailMethod: 'pattern',
      emailConfidence: 0.35,
    },
    subject: 'Fourteen days, in bold',
    text: 'Hello,\n\nyour page asks for payment within 14 days, in bold. How many clients read it?\n\nNorthwind reminds the others, politely and by itself. Shall I show you with one of your own invoices?',
    approved: true,
  },
  {
    to: {
      ...found,
      email: ANNA,
      name: 'Anna Keller',
      company: 'Keller Form',
      domain: 'keller-form.example',
      location: 'Kempten',
      icpScore: 71,
      scoreReasoning: 'Works for two agencies, which pay late by habit.',
      emailMethod: 'pattern-name',
      emailConfidence: 0.64,
    },
    subject: 'Two agencies and one calendar',
    text: 'Hi Anna,\n\nwith two agencies as clients, who of them pays first?',
    followUp:
      'Hi Anna,\n\none number that I left out on Tuesday: agencies pay eleven days sooner when the reminder comes on the day the invoice is due, and not a week later.\n\nMay I send you the three sentences that work best?',
  },
  {
    to: {
      ...found,
      email: 'jonas@brandt-studio.example',
      name: 'Jonas Brandt',
      company: 'Brandt Studio',
      domain: 'brandt-studio.example',
      location: 'Augsburg',
      icpScore: 88,
      scoreReasoning:
        'Runs a studio of four; a job ad asks for somebody to "call clients about open invoices".',
      emailMethod: 'scraped',
      emailConfidence: 0.92,
      research: {
        emailChoice: 'His address stands on the imprint.',
        personEvidence: [
          { text: 'Named as the owner on the imprint.', url: 'https://brandt-studio.example/imprint' },
        ],
      },
    },
    subject: 'Somebody to call clients',
    text: 'Hi Jonas,\n\nyour ad looks for somebody to call clients about open invoices. How many of your last nine were late?\n\nNorthwind asks for the money before anybody has to call. Three studios of your size were set up in an afternoon.\n\nShall I show you on your own invoices, 15 minutes, next week?',
  },
];
