/*
 * Checks how an incoming mail is judged against the mails that were sent: as a reply, a request to
 * stop, a bounce, something to hold, or nothing at all. `mail` builds a plain reply by Bob, and
 * each case changes only the fields it is about. `judge` indexes the sent mails and calls
 * `classify` with a fixed clock, so the results do not depend on the day of the run. `verdict`
 * shortens each decision to three values for the tables. Bounces go through `parseDeliveryStatus`
 * first, so those cases cover the parser and the judgement together.
 */
import { expect, test } from 'vitest';
import { classify } from '../../../src/email/inbox/classify.ts';
import { parseDeliveryStatus } from '../../../src/email/inbox/delivery-report.ts';
import { type InboundMessage, ids } from '../../../src/email/inbox/message.ts';
import type { SentMessage } from '../../../src/email/inbox/sent-messages.ts';
import { indexSent } from './sent-index.ts';

/**
 * Decides whether an absence is over: "back on 2031-03-02" is past, 2031-04-02 is still to come.
 */
const NOW = new Date('2031-03-20T12:00:00Z');
/**
 * Contains the very word that counts as a request to stop, so a reply that merely quotes it must
 * not opt the sender out.
 */
const FOOTER = `If you'd rather not hear from me, just reply "unsubscribe" and I won't email you again.`;

const sent = (id: string, more: Partial<SentMessage> = {}): SentMessage => ({
  id,
  campaign_id: 'spring',
  prospect_id: 'p-bob',
  email: 'Bob@Cafe.example',
  subject: 'Coffee',
  message_id_header: `<${id}@shop.example>`,
  sent_at: '2031-03-18T09:00:00.000Z',
  created_at: '2031-03-17T09:00:00.000Z',
  ...more,
});
/** Newest first. */
const SENT = [sent('m2'), sent('m1', { sent_at: '2031-03-10T09:00:00.000Z' })];

/**
 * Both ids stand in one header value, as in a longer thread. The date is one day after `m2` was
 * sent.
 */
const mail = (more: Partial<InboundMessage>): InboundMessage => ({
  providerId: '1',
  from: 'bob@cafe.example',
  references: ['<m1@shop.example> <m2@shop.example>'],
  subject: 'Re: Coffee',
  date: '2031-03-19T09:00:00.000Z',
  text: 'Thanks, not interested.',
  dsn: [],
  isReport: false,
  ...more,
});
const judge = (more: Partial<InboundMessage>, ours = SENT) => classify(mail(more), indexSent(ours), NOW);
const verdict = (more: Partial<InboundMessage>, ours = SENT) =>
  judge(more, ours).map(({ kind, messageId, reason, until }) => [
    kind,
    messageId,
    until ?? reason.split('.')[0],
  ]);

test('a reply stops the follow-ups of the person who wrote it', () => {
  // The references name `m1` and `m2`, and the decision carries the later one.
  expect(judge({})).toEqual([
    {
      email: 'bob@cafe.example',
      campaignId: 'spring',
      messageId: 'm2',
      prospectId: 'p-bob',
      kind: 'replied',
      reason: 'Recipient replied. Follow-ups stopped.',
      until: null,
    },
  ]);
});

const REPLIED = [['replied', 'm2', 'Recipient replied']];
const OPTED_OUT = [['unsubscribed', 'm2', 'Recipient requested no further outreach']];
const AUTOMATIC = [['held', 'm2', 'Automatic reply']];
/**
 * Held rather than replied: the thread is ours, but somebody else wrote the mail.
 */
const STRANGER = [['held', 'm2', 'Thread matches, but the sender identity differs']];
/**
 * Without references and with a foreign subject, only the sender's address can link the mail to a
 * campaign. The decision then names `m1`, the first mail of the campaign, and not the latest.
 */
const UNTHREADED = { references: [], subject: 'Hello' };

// Each row has a name, the changed fields and the expected verdicts; an empty list means that the
// mail is ignored. A threaded mail counts even if its date lies before ours, since clocks can be
// wrong, but an unthreaded one must be newer than our first mail unless it asks to stop. Automatic
// marks outweigh "unsubscribe" in a threaded mail, yet not in a new mail with that subject. An
// absence until 2031-04-02 is held to the following midnight, 2031-04-03T00:00Z; a past or
// impossible date gives a hold without an end.
test.each<[string, Partial<InboundMessage>, unknown[]]>([
  ['a reply that quotes our footer', { text: `Thanks, not interested\n\n> Hi Bob\n> ${FOOTER}` }, REPLIED],
  ['a reply that quotes our footer without marks', { text: `Not now.\n\n${FOOTER}` }, REPLIED],
  [
    'a reply that quotes a footer of the user, from a German program',
    {
      text: 'Danke, nein.\n\nVon: Ada <ada@shop.example>\nGesendet: Dienstag, 18. März 2031 10:00\nAn: Bob\nBetreff: Coffee\n\nunsubscribe',
    },
    REPLIED,
  ],
  [
    'a reply that quotes "stop" below a French header line',
    { text: 'Non merci.\n\nLe mar. 18 mars 2031 à 10:00, Ada <ada@shop.example> a écrit :\nstop' },
    REPLIED,
  ],
  [
    'a request to unsubscribe above a signature',
    { text: 'Unsubscribe\n\nBob\nTel: 123\nMail: bob@cafe.example' },
    OPTED_OUT,
  ],
  ['a reply with a clock that is days behind', { date: '2031-03-13T08:50:00Z' }, REPLIED],
  [
    'a request to unsubscribe with a clock that is behind',
    { date: '2031-03-18T08:50:00Z', text: 'unsubscribe' },
    OPTED_OUT,
  ],
  ['a reply without a valid date', { date: 'yesterday' }, REPLIED],
  ['an empty reply with "Unsubscribe" as its subject', { text: '> Hi', subject: 'Unsubscribe' }, OPTED_OUT],
  ['a reply by another person', { from: 'eve@cafe.example', text: 'No thanks' }, STRANGER],
  ['an unrelated e-mail from another person', { ...UNTHREADED, from: 'eve@cafe.example' }, []],
  [
    'a new e-mail by a colleague about our e-mail',
    {
      ...UNTHREADED,
      from: 'boss@cafe.example',
      subject: 'RE: FW: Coffee',
      text: 'Please do not contact us again.',
    },
    [['held', 'm1', 'boss@cafe']],
  ],
  [
    'an e-mail with the same subject from another company',
    { ...UNTHREADED, from: 'boss@bar.example', subject: 'RE: Coffee' },
    [],
  ],
  [
    'words that may or may not be a request to unsubscribe',
    { text: "No more emails back and forth, let's just book a call: Tuesday 10am?" },
    [['replied', 'm2', 'Recipient replied, and may want no more email']],
  ],
  ['"Auto-Submitted: no"', { autoSubmitted: 'No' }, REPLIED],
  ['an automatic answer', { autoSubmitted: 'auto-replied', text: 'unsubscribe' }, AUTOMATIC],
  ['a mailing list', { precedence: 'Bulk' }, AUTOMATIC],
  ['an old answering machine', { precedence: 'auto_reply' }, AUTOMATIC],
  [
    'the automatic answer of a help desk',
    { subject: '[Ticket#4711] Ihre Anfrage ist eingegangen', text: 'Vielen Dank.' },
    AUTOMATIC,
  ],
  [
    'a person with an appointment who answers through a help desk',
    { subject: 'Re: [Ticket#4711] Coffee', text: 'Yes, call me on 2031-04-02.' },
    AUTOMATIC,
  ],
  [
    'a text that says that it is automatic',
    { text: 'Thank you! This is an automated message. We answer soon.' },
    AUTOMATIC,
  ],
  ['an automatic answer that only its subject reveals', { subject: 'Abwesenheitsnotiz: Coffee' }, AUTOMATIC],
  [
    'an absence with its last day',
    { subject: 'Out of Office', text: 'I am back on 2031-04-02.' },
    [['held', 'm2', '2031-04-03T00:00:00.000Z']],
  ],
  ['an absence that is over', { subject: 'Out of office', text: 'back on 2031-03-02' }, AUTOMATIC],
  ['an absence with an impossible date', { subject: 'Auto-reply', text: 'until 2032-02-30' }, AUTOMATIC],
  [
    'a new e-mail that says "unsubscribe" only in its subject',
    { references: [], subject: 'unsubscribe', text: 'This message was written by a mail program.' },
    OPTED_OUT,
  ],
  [
    'the same from a program that marks it as automatic',
    { references: [], subject: 'unsubscribe', text: '', autoSubmitted: 'auto-generated' },
    OPTED_OUT,
  ],
  [
    'a newsletter whose headline sounds like a request to unsubscribe',
    {
      references: [],
      subject: 'Stop sending emails nobody reads',
      text: 'Our tips for March',
      precedence: 'bulk',
      listUnsubscribe: '<mailto:out@cafe.example>',
    },
    [],
  ],
  [
    'an answer from a program that marks every mail as a newsletter',
    { references: [], subject: '[External] RE: Coffee', listUnsubscribe: '<mailto:out@cafe.example>' },
    [['held', 'm1', 'Message from this contact has no matching thread headers']],
  ],
  [
    'a new e-mail from the contact',
    UNTHREADED,
    [['held', 'm1', 'Message from this contact has no matching thread headers']],
  ],
  ['a new e-mail that is older than our first one', { ...UNTHREADED, date: '2030-01-01T00:00:00Z' }, []],
  [
    'a request to unsubscribe that is older than our first e-mail',
    { ...UNTHREADED, date: '2030-01-01T00:00:00Z', text: 'Please remove me from your mailing list.' },
    OPTED_OUT,
  ],
])('%s', (_, message, expected) => expect(verdict(message)).toEqual(expected));

test('a request to stop from another address applies to this address and to the one that got the e-mail', () => {
  const wish = { from: 'Bob.Private@mail.example', text: 'Please stop emailing me.' };
  // The references lead to Bob's mail although the sender's address is unknown. Stopping only the
  // new address would leave the one we write to active.
  const decided = judge(wish);
  expect(decided.map(({ email, kind }) => [email, kind])).toEqual([
    ['bob@cafe.example', 'unsubscribed'],
    ['bob.private@mail.example', 'unsubscribed'],
  ]);
  // The same words from a program are nobody's wish, so the thread is only held and the other
  // address gets no decision.
  expect(verdict({ ...wish, autoSubmitted: 'auto-replied' })).toEqual(STRANGER);
});

test('a colleague who answers a forwarded copy counts as having answered, too', () => {
  // Carol got a mail of her own, `m9`, but her answer refers only to the mails sent to Bob.
  const carol = sent('m9', { email: 'carol@cafe.example', prospect_id: 'p-carol' });
  const decided = judge({ from: 'carol@cafe.example', text: 'We have a supplier, no thanks.' }, [
    carol,
    ...SENT,
  ]);
  // Bob's thread is held because another person wrote. Carol counts as having replied through her
  // address alone, without a reference to `m9`.
  expect(decided.map(({ email, kind }) => [email, kind])).toEqual([
    ['bob@cafe.example', 'held'],
    ['carol@cafe.example', 'replied'],
  ]);
});

test('a new mail stops every campaign that had written to its sender before', () => {
  // The mail is dated 19 March. `m3` went out on the 18th and `m0` only on the 20th, so the winter
  // campaign cannot be what she or he reacts to and goes on. For spring the older of the two mails
  // is named.
  const ours = [
    sent('m3', { campaign_id: 'summer' }),
    ...SENT,
    sent('m0', { campaign_id: 'winter', sent_at: '2031-03-20T09:00:00Z' }),
  ];
  expect(judge(UNTHREADED, ours).map(({ campaignId, messageId }) => [campaignId, messageId])).toEqual([
    ['summer', 'm3'],
    ['spring', 'm1'],
  ]);
});

/**
 * The empty string makes the blank line that separates the fields about the message from those
 * about the recipient. The folded id and the remark in brackets after the status are there to be
 * parsed as well.
 */
const report = (recipient: string, status: string, action: string, id = 'm1@shop.example') =>
  parseDeliveryStatus(
    [
      'Reporting-MTA: dns; mx.cafe.example',
      `Original-Message-ID:\r\n <${id}>`,
      '',
      `Final-Recipient: rfc822; ${recipient}`,
      `Action: ${action}`,
      `Status: ${status} (no such user)`,
      'Diagnostic-Code: smtp; 550 no such user',
    ].join('\r\n'),
  );

// Only the unknown address, 5.1.1, counts as a bounce; a delay and a full mailbox can pass and are
// held. Both the recipient and the original id must match a sent mail, otherwise nothing is
// decided.
test.each([
  [
    'an address that does not exist',
    report('BOB@cafe.example', '5.1.1', 'Failed'),
    [['bounced', 'm1', 'Mailbox rejected as an invalid recipient']],
  ],
  [
    'a delay',
    report('bob@cafe.example', '4.4.1', 'delayed'),
    [['held', 'm1', 'Delivery failed or was delayed']],
  ],
  [
    'a full mailbox',
    report('bob@cafe.example', '5.2.2', 'failed'),
    [['held', 'm1', 'Delivery failed or was delayed']],
  ],
  ['another person', report('eve@cafe.example', '5.1.1', 'failed'), []],
  ['an e-mail that we did not send', report('bob@cafe.example', '5.1.1', 'failed', 'x@y'), []],
])('a bounce about %s', (_, dsn, expected) => {
  // Sender and references give no link to our mail, so only the parsed report can. The word in the
  // text must not count as a request to stop.
  const bounce = {
    from: 'mailer-daemon@mx.example',
    references: [],
    isReport: true,
    dsn,
    text: 'unsubscribe',
  };
  expect(verdict(bounce)).toEqual(expected);
});

test('our own subject does not make an answer count as automatic', () => {
  // The phrase would mark a mail as automatic if the recipient had written it. Here it merely
  // comes back from our own subject after "RE:".
  const ours = [sent('m2', { subject: 'An automatic reply for your cafe' })];
  expect(verdict({ subject: 'RE: An automatic reply for your cafe' }, ours)).toEqual(REPLIED);
});

test('message ids are found in any header value', () => {
  // `<A@b>` is put in lower case, `<c d>` has no @ and is dropped, the doubled bracket before
  // `E@f` is ignored, and `<g@h` is never closed.
  expect(ids('<A@b> junk <c d> <<E@f>\r\n\t<g@h')).toEqual(['<a@b>', '<e@f>']);
  // A missing header gives an empty list, so callers need no check of their own.
  expect(ids(undefined)).toEqual([]);
});
