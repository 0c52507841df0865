// What one inbound mail means for outreach: a reply, a wish to hear no more, a bounce, or something that
// the user should see before another e-mail goes out. Values in, values out.

import { authoredText } from './authored-text.ts';
import { isAutomatic, returnAfter } from './automatic.ts';
import {
  type DeliveryReport,
  type InboundMessage,
  ids,
  norm,
  type ReplyDecision,
  threadOf,
} from './message.ts';
import { requestsOptOut } from './opt-out.ts';
import type { SentIndex, SentMessage } from './sent-messages.ts';

/** Clocks differ; an answer that seems to be older than this before its question belongs to something else. */
const CLOCKS_DIFFER_MS = 300_000;
/** Whoever answers does so before this. */
const LONGEST_TEXT = 100_000;
const INVALID_RECIPIENT = ['5.1.1', '5.1.2', '5.1.3', '5.1.6', '5.1.10'];

/** `ours` is what left through the mailbox. Nothing is decided about mail that has to do with none of it. */
export function classify(
  message: InboundMessage,
  ours: SentIndex,
  now: number | Date = Date.now(),
): ReplyDecision[] {
  const from = norm(message.from);
  const text = message.text.slice(0, LONGEST_TEXT);
  const references = new Set(threadOf(message.inReplyTo, ...message.references));

  const reported = message.dsn.flatMap((report) => judgeReport(report, references, ours));
  if (reported.length > 0) return reported;

  const automatic = isAutomatic(message);
  const byHand = !automatic && !message.isReport;
  const thread = inThread(references, from, ours);
  if (!thread) return withoutThread({ ...message, text }, ours.to(from), automatic);

  const fromRecipient = norm(thread.email) === from;
  const optsOut = requestsOptOut(text) || (!authoredText(text) && requestsOptOut(message.subject));
  const isWish = optsOut && byHand;
  // Whoever wants no more mail is heard, however wrong their clock is.
  if (isOlder(message, thread) && !isWish) return [];
  if (!fromRecipient) {
    // From their phone perhaps, or they had it forwarded: neither address gets another one.
    if (isWish) return [thread, ...(from ? [{ ...thread, email: from, prospect_id: null }] : [])].map(optOut);
    return [decide(thread, 'held', 'Thread matches, but the sender identity differs. Review it.')];
  }
  if (message.isReport) {
    return [decide(thread, 'held', 'Delivery report could not be classified safely. Review it.')];
  }
  if (automatic) {
    const until = returnAfter(text, now);
    const reason = until
      ? 'Out of office. Follow-ups resume after the return date.'
      : 'Automatic reply. Review before resuming follow-ups.';
    return [decide(thread, 'held', reason, until)];
  }
  return [optsOut ? optOut(thread) : decide(thread, 'replied', 'Recipient replied. Follow-ups stopped.')];
}

function judgeReport(report: DeliveryReport, references: Set<string>, ours: SentIndex): ReplyDecision[] {
  const returned = new Set([...references, ...ids(report.originalMessageId)]);
  const row = ours.to(report.recipient).find((sent) => returned.has(norm(sent.message_id_header)));
  if (!row) return [];
  const isInvalid = INVALID_RECIPIENT.includes(report.status ?? '') && report.action === 'failed';
  return [
    isInvalid
      ? decide(row, 'bounced', 'Mailbox rejected as an invalid recipient.')
      : decide(row, 'held', 'Delivery failed or was delayed. Review before continuing.'),
  ];
}

/** The newest e-mail of the thread that went to the sender, else its newest at all. */
function inThread(references: Set<string>, from: string, ours: SentIndex): SentMessage | undefined {
  const thread = new Map([...references].flatMap(ours.withId).map((row) => [row.id, row]));
  if (thread.size === 0) return undefined;
  return (
    ours.to(from).find(({ id }) => thread.has(id)) ??
    [...thread.values()].reduce((newest, row) => (timeOf(row) > timeOf(newest) ? row : newest))
  );
}

const timeOf = ({ sent_at, created_at }: SentMessage) => sent_at ?? created_at;

/** A new mail from somebody we wrote to, `sent`. */
function withoutThread(message: InboundMessage, sent: SentMessage[], automatic: boolean): ReplyDecision[] {
  // Mail programs with a button for it write a mail of their own, with the wish in its subject. Some say so.
  // Their newsletter has the same words at its end, for the user.
  const isWritten = !automatic && !message.listUnsubscribe;
  const optsOut = requestsOptOut(message.subject) || (isWritten && requestsOptOut(message.text));
  if (sent.length > 0 && !message.isReport && optsOut) return [optOut(sent[0])];
  const before = sent.filter((row) => !isOlder(message, row));
  return [...Map.groupBy(before, (row) => row.campaign_id).values()].map((rows) =>
    decide(
      rows[rows.length - 1],
      'held',
      'Message from this contact has no matching thread headers. Review it.',
    ),
  );
}

function isOlder({ date }: InboundMessage, row: SentMessage): boolean {
  return Date.parse(date ?? '') < Date.parse(timeOf(row)) - CLOCKS_DIFFER_MS;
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
