// The e-mails of ours that an inbound mail can be about.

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

/** Looks sent e-mails up one by one, since there may be tens of thousands. Newest first. */
export interface SentIndex {
  to(address: string): SentMessage[];
  withId(messageId: string): SentMessage[];
  /** To anybody at the company of this address; none where it tells no company. */
  toCompanyOf(address: string): SentMessage[];
}

/** Whether a mail can be about one of ours, by its headers. Most are not, and are read no further. */
export const isAbout = (ours: SentIndex, from: string, references: string[]): boolean =>
  ours.to(norm(from)).length > 0 ||
  references.some((id) => ours.withId(id).length > 0) ||
  ours.toCompanyOf(norm(from)).length > 0;
