// One inbound mail as every kind of mailbox is read into it, and what it means for outreach.

import type { ProtectionKind } from '../../shared/shared.ts';

export interface InboundMessage {
  /** The mail's id in its mailbox. */
  providerId: string;
  /** The sender's address; empty when there is none. */
  from: string;
  /** Each text holds any number of message ids in angle brackets. */
  references: string[];
  inReplyTo?: string;
  messageId?: string;
  autoSubmitted?: string;
  precedence?: string;
  /** Mail that went to many says here how to leave their list. */
  listUnsubscribe?: string;
  subject: string;
  date?: string;
  /** Plain text as it came, with the history that it quotes. */
  text: string;
  dsn: DeliveryReport[];
  isReport: boolean;
}

/** What a mail server says about one recipient of a mail that it could not deliver, or not yet. */
export interface DeliveryReport {
  recipient: string;
  /** Such as "5.1.1". */
  status?: string;
  action: string;
  /** Message-ID of the mail that came back. */
  originalMessageId?: string;
}

export interface ReplyDecision {
  email: string;
  campaignId: string | null;
  /** The e-mail of ours that it is about. */
  messageId: string | null;
  prospectId: string | null;
  kind: Extract<ProtectionKind, 'replied' | 'unsubscribed' | 'bounced' | 'held'>;
  reason: string;
  /** When a hold ends by itself; null: when the user releases it. */
  until: string | null;
}

/** Addresses and message ids are compared in this form. */
export function norm(value: unknown): string {
  return value ? String(value).trim().toLowerCase() : '';
}

/** Each is looked up, and a header can name as many as its sender likes. */
const MOST_REFERENCES = 100;

/** The mails that one refers to: of a very long thread its beginning and its end. */
export function threadOf(...headers: unknown[]): string[] {
  const all = [...new Set(headers.flatMap(ids))];
  const half = MOST_REFERENCES / 2;
  return all.length > MOST_REFERENCES ? [...all.slice(0, half), ...all.slice(-half)] : all;
}

/** The message ids of a header, brackets included. */
export function ids(value: unknown): string[] {
  return (String(value || '').match(/<[^<>\s]*>/g) ?? []).map(norm);
}
