// The e-mails of ours that an inbound mail can be about.

export interface SentMessage {
  id: string;
  campaign_id: string | null;
  prospect_id: string | null;
  /** The recipient's address. */
  email: string | null;
  message_id_header: string | null;
  sent_at: string | null;
  created_at: string;
}

/** Looks them up one by one, since there may be tens of thousands. Newest first. */
export interface SentIndex {
  to(address: string): SentMessage[];
  withId(messageId: string): SentMessage[];
}
