// The e-mails of ours that an inbound mail can be about, found by address and by Message-ID.

import { norm } from './message.ts';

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

export interface SentIndex {
  /** Newest first, like the list that the index was made of. */
  to(address: string): SentMessage[];
  withId(messageId: string): SentMessage[];
}

/** All of them, or whoever looks them up one by one. */
export type Sent = readonly SentMessage[] | SentIndex;

const known = new WeakMap<readonly SentMessage[], SentIndex>();

/** A page of mail asks for the same list again and again, and there may be tens of thousands of e-mails in it. */
export function indexSent(sent: Sent): SentIndex {
  if ('to' in sent) return sent;
  let index = known.get(sent);
  if (!index) {
    const byAddress = Map.groupBy(sent, ({ email }) => norm(email));
    const byId = Map.groupBy(sent, ({ message_id_header }) => norm(message_id_header));
    const find = (rows: Map<string, SentMessage[]>) => (key: string) => (key && rows.get(key)) || [];
    index = { to: find(byAddress), withId: find(byId) };
    known.set(sent, index);
  }
  return index;
}
