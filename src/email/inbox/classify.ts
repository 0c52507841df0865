// What one inbound mail means for outreach: a reply, a wish to hear no more, a bounce, or something that
// the user should see before another e-mail goes out. Values in, values out.

import { authoredText } from './authored-text.ts';
import { isAutomatic } from './automatic.ts';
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

/** Clocks differ; a new mail that seems to be older than this before our e-mail does not answer it. */
const CLOCKS_DIFFER_MS = 300_000;
/** People answer within this many characters. */
const LONGEST_TEXT = 100_000;

/** What a mail says, whichever of our e-mails it answers. */
interface Answer {
  from: string;
  isAutomatic: boolean;
  isReport: boolean;
  wish: Wish;
  /** When its writer is back. */
  until: string | null;
}

/** `ours` is what left through the mailbox. Mail that has nothing to do with it decides nothing. */
export function classify(
  received: InboundMessage,
  ours: SentIndex,
  now: number | Date = Date.now(),
): ReplyDecision[] {
  const message = { ...received, text: received.text.slice(0, LONGEST_TEXT) };
  const references = new Set(threadOf(message.inReplyTo, ...message.references));

  const reported = message.dsn.flatMap((report) => judgeReport(report, references, ours));
  if (reported.length > 0) return reported;

  const answer = read(message, now);
  const thread = inThread(references, answer.from, ours);
  // The mail's date does not matter: it names our own e-mail, so it was written after that.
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
    until: automatic ? returnAfter(text, written) : null,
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
  // They may write from their phone, or have mail forwarded: neither address gets another e-mail.
  if (wish === 'clear')
    return [thread, ...(from ? [{ ...thread, email: from, prospect_id: null }] : [])].map(optOut);
  const held = decide(thread, 'held', 'Thread matches, but the sender identity differs. Review it.', until);
  // A colleague to whom we wrote as well has answered for themselves, too.
  const [own] = isReport ? [] : ours.to(from);
  return own ? [held, judge(answer, own)] : [held];
}

/** What an answer means for its writer, to whom `sent` went. */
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

/** A new mail from somebody we wrote to, or from a colleague of theirs about what we wrote. */
function withoutThread(message: InboundMessage, answer: Answer, ours: SentIndex): ReplyDecision[] {
  const { subject, listUnsubscribe, isReport } = message;
  const { from, wish, until } = answer;
  const sent = ours.to(from);
  // Mail programs with a button for it write a mail of their own, with nothing but the wish in its subject.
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
  return [
    ...hold(sent, 'Message from this contact has no matching thread headers. Review it.'),
    ...hold(ofOthers, `${from} answered from the same company. Review it.`),
  ];
}

/** Compares subjects without what mail programs put before them: "RE: FW: Pots". */
function isSameSubject(subject: string, ours: string): boolean {
  const topic = norm(ours).replace(/^(?:re: *)+/, '');
  const theirs = norm(subject);
  return topic !== '' && theirs.endsWith(topic) && !/[\p{L}\p{N}]$/u.test(theirs.slice(0, -topic.length));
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
