// The common form into which all kinds of mailboxes convert an inbound mail, and what a mail can mean for
// outreach.

import type { ProtectionKind } from '../../shared/shared.ts';

export interface InboundMessage {
  /** The mail's id in its mailbox. */
  providerId: string;
  /** The sender's address; empty when there is none. */
  from: string;
  /** Each text contains any number of message ids in angle brackets. */
  references: string[];
  inReplyTo?: string;
  messageId?: string;
  autoSubmitted?: string;
  precedence?: string;
  /** Only in mail that was sent to many people: how to leave the list. */
  listUnsubscribe?: string;
  subject: string;
  date?: string;
  /** The plain text, including quoted mails. */
  text: string;
  dsn: DeliveryReport[];
  isReport: boolean;
}

/** What a mail server reports about one recipient of a mail that was not delivered, or not yet. */
export interface DeliveryReport {
  recipient: string;
  /** Such as "5.1.1". */
  status?: string;
  action: string;
  /** The Message-ID of the returned mail. */
  originalMessageId?: string;
}

export interface ReplyDecision {
  email: string;
  campaignId: string | null;
  /** The id of the e-mail of ours that this is about. */
  messageId: string | null;
  prospectId: string | null;
  kind: Extract<ProtectionKind, 'replied' | 'unsubscribed' | 'bounced' | 'held'>;
  reason: string;
  /** When the hold ends by itself; null when the user has to end it. */
  until: string | null;
}

/** Normalises addresses and message ids for comparison. */
export function norm(value: unknown): string {
  return value ? String(value).trim().toLowerCase() : '';
}

/** Each reference is looked up, and a header can have any number of them. */
const MAX_REFERENCES = 100;

/** The ids of the mails that a mail refers to. Of a very long thread, only the first and the last ones. */
export function threadOf(...headers: unknown[]): string[] {
  const all = [...new Set(headers.flatMap(ids))];
  const half = MAX_REFERENCES / 2;
  return all.length > MAX_REFERENCES ? [...all.slice(0, half), ...all.slice(-half)] : all;
}

/** The message ids in a header, including their brackets. */
export function ids(value: unknown): string[] {
  return (String(value || '').match(/<[^<>\s]*>/g) ?? []).map(norm);
}
