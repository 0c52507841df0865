// Decides what an inbound mail means for outreach: a reply, an opt-out, a bounce, or something that the user
// should see before another e-mail is sent. Pure functions.

import { authoredText } from './authored-text.ts';
import { isAutomatic, isMarkedAutomatic } from './automatic.ts';
import { isNoSuchMailbox, NO_SUCH_MAILBOX } from './delivery-report.ts';
import {
  type DeliveryReport,
  type InboundMessage,
  ids,
  norm,
  type ReplyDecision,
  threadOf,
} from './message.ts';
import { isNothingButWish, readWish, type Wish } from './opt-out.ts';
import { returnAfter } from './return-date.ts';
import type { SentIndex, SentMessage } from './sent-messages.ts';

/** Clocks differ. A mail without a reference to ours that is older by more than this cannot answer it. */
const CLOCKS_DIFFER_MS = 300_000;
/** Only this many characters are read of an answer. */
const LONGEST_TEXT = 100_000;

/** What a mail says, before it is known which of our e-mails it answers. */
interface Answer {
  from: string;
  isAutomatic: boolean;
  isReport: boolean;
  wish: Wish;
  /** When the writer will be back. */
  until: string | null;
}

/**
 * `ours` are the e-mails sent from the mailbox. Mail that has nothing to do with them leads to no decision.
 */
export function classify(
  received: InboundMessage,
  ours: SentIndex,
  now: number | Date = Date.now(),
): ReplyDecision[] {
  const message = { ...received, text: received.text.slice(0, LONGEST_TEXT) };
  const references = new Set(threadOf(message.inReplyTo, ...message.references));

  const reported = message.dsn.flatMap((report) => judgeReport(report, references, ours));
  if (reported.length > 0) return reported;

  const thread = inThread(references, norm(message.from), ours);
  const answer = read({ ...message, subject: withoutOurs(message.subject, thread?.subject) }, now);
  // The mail's date is not checked here: since it refers to our e-mail, it must be newer.
  return thread ? inOurThread(answer, thread, ours) : withoutThread(message, answer, ours);
}

function read(message: InboundMessage, now: number | Date): Answer {
  const { text, subject, isReport } = message;
  const automatic = isAutomatic(message);
  const written = Math.min(Date.parse(message.date ?? '') || Number(now), Number(now));
  return {
    from: norm(message.from),
    isAutomatic: automatic,
    isReport,
    wish: automatic || isReport ? 'none' : readWish(authoredText(text) ? text : subject),
    // In an answer written by a person, a date may be an appointment.
    until: isMarkedAutomatic(message) ? returnAfter(text, written) : null,
  };
}

function inOurThread(answer: Answer, thread: SentMessage, ours: SentIndex): ReplyDecision[] {
  const { from, wish, isReport, until } = answer;
  if (norm(thread.email) === from) {
    return [
      isReport
        ? decide(thread, 'held', 'Delivery report could not be classified safely. Review it.')
        : judge(answer, thread),
    ];
  }
  // The person may have answered from another address, or the mail was forwarded. Neither address gets
  // another e-mail.
  if (wish === 'clear')
    return [thread, ...(from ? [{ ...thread, email: from, prospect_id: null }] : [])].map(optOut);
  const held = decide(thread, 'held', 'Thread matches, but the sender identity differs. Review it.', until);
  // If the sender is a colleague who also got an e-mail from us, this counts as their own answer too.
  const [own] = isReport ? [] : ours.to(from);
  return own ? [held, judge(answer, own)] : [held];
}

/** What an answer means for the person who wrote it. `sent` is our e-mail to them. */
function judge({ isAutomatic, wish, until }: Answer, sent: SentMessage): ReplyDecision {
  if (isAutomatic) {
    const reason = until
      ? 'Out of office. Follow-ups resume after the return date.'
      : 'Automatic reply. Review before resuming follow-ups.';
    return decide(sent, 'held', reason, until);
  }
  if (wish === 'clear') return optOut(sent);
  const reason =
    wish === 'mentioned'
      ? 'Recipient replied, and may want no more email. Follow-ups stopped.'
      : 'Recipient replied. Follow-ups stopped.';
  return decide(sent, 'replied', reason);
}

function judgeReport(report: DeliveryReport, references: Set<string>, ours: SentIndex): ReplyDecision[] {
  const returned = new Set([...references, ...ids(report.originalMessageId)]);
  const row = ours.to(report.recipient).find((sent) => returned.has(norm(sent.message_id_header)));
  if (!row) return [];
  const isInvalid = isNoSuchMailbox(report.status) && report.action === 'failed';
  return [
    isInvalid
      ? decide(row, 'bounced', NO_SUCH_MAILBOX)
      : decide(row, 'held', 'Delivery failed or was delayed. Review before continuing.'),
  ];
}

/** The newest e-mail of the thread that was sent to this person, or else the newest of the thread. */
function inThread(references: Set<string>, from: string, ours: SentIndex): SentMessage | undefined {
  const thread = new Map([...references].flatMap(ours.withId).map((row) => [row.id, row]));
  if (thread.size === 0) return undefined;
  return (
    ours.to(from).find(({ id }) => thread.has(id)) ??
    [...thread.values()].reduce((newest, row) => (leftAt(row) > leftAt(newest) ? row : newest))
  );
}

const leftAt = ({ sent_at, created_at }: SentMessage) => sent_at ?? created_at;

/**
 * For a mail without a reference to ours: it may be from somebody we wrote to, or from their colleague about
 * our e-mail.
 */
function withoutThread(message: InboundMessage, answer: Answer, ours: SentIndex): ReplyDecision[] {
  const { subject, listUnsubscribe, isReport } = message;
  const { from, wish, until } = answer;
  const sent = ours.to(from);
  // The unsubscribe button of some mail programs sends a mail that only has the request as its subject.
  const optsOut = isNothingButWish(subject) || (wish === 'clear' && !listUnsubscribe);
  if (sent.length > 0 && !isReport && optsOut) return [optOut(sent[0])];

  const hold = (rows: SentMessage[], reason: string) => {
    const before = rows.filter((row) => !isOlder(message, row));
    return [...Map.groupBy(before, (row) => `${norm(row.email)} ${row.campaign_id}`).values()].map((those) =>
      decide(those[those.length - 1], 'held', reason, until),
    );
  };
  const ofOthers = ours
    .toCompanyOf(from)
    .filter((row) => norm(row.email) !== from && isSameSubject(subject, row.subject));
  // A newsletter says nothing about our e-mail. But some programs mark every mail as a newsletter, even
  // answers.
  const isNewsletter =
    listUnsubscribe && wish !== 'clear' && !sent.some((row) => isSameSubject(subject, row.subject));
  return [
    ...hold(isNewsletter ? [] : sent, 'Message from this contact has no matching thread headers. Review it.'),
    ...hold(ofOthers, `${from} answered from the same company. Review it.`),
  ];
}

/** Compares subjects without prefixes such as "RE: FW:". */
const isSameSubject = (subject: string, ours: string) => withoutOurs(subject, ours) !== subject;

/**
 * What an answer adds before our subject, such as "Automatic reply:". Our own subject may contain such words,
 * too.
 */
function withoutOurs(subject: string, ours = ''): string {
  const topic = ours.trim().replace(/^(?:re: *)+/i, '');
  const added = subject.trim().slice(0, -topic.length);
  const isOurs = topic !== '' && norm(subject) === norm(added + topic);
  return isOurs && /(?:^|[:：\]])\s*$/.test(added) ? added : subject;
}

function isOlder({ date }: InboundMessage, row: SentMessage): boolean {
  return Date.parse(date ?? '') < Date.parse(leftAt(row)) - CLOCKS_DIFFER_MS;
}

const optOut = (row: SentMessage) => decide(row, 'unsubscribed', 'Recipient requested no further outreach.');

function decide(
  row: SentMessage,
  kind: ReplyDecision['kind'],
  reason: string,
  until: string | null = null,
): ReplyDecision {
  return {
    email: norm(row.email),
    campaignId: row.campaign_id,
    messageId: row.id,
    prospectId: row.prospect_id,
    kind,
    reason,
    until,
  };
}
