// Looks up the e-mails of ours to which an inbound mail can refer.

import { norm } from './message.ts';

export interface SentMessage {
  id: string;
  campaign_id: string | null;
  prospect_id: string | null;
  /** The recipient's address. */
  email: string | null;
  subject: string;
  message_id_header: string | null;
  sent_at: string | null;
  created_at: string;
}

/** Looks up sent e-mails one by one, since there may be tens of thousands. Returns the newest first. */
export interface SentIndex {
  to(address: string): SentMessage[];
  withId(messageId: string): SentMessage[];
  /** E-mails to anybody at the company of this address; none for addresses at providers such as gmail.com. */
  toCompanyOf(address: string): SentMessage[];
}

/**
 * Whether a mail can be about one of our e-mails, judging by its headers. Most are not, and no more is read
 * of them.
 */
export const isAbout = (ours: SentIndex, from: string, references: string[]): boolean =>
  ours.to(norm(from)).length > 0 ||
  references.some((id) => ours.withId(id).length > 0) ||
  ours.toCompanyOf(norm(from)).length > 0;
