// Lists the mails that a Google mailbox has sent to one person.

import type { Ms } from '../../shared/shared.ts';
import { asSentMail, MAX_SENT, type SentMail } from '../inbox/sent-elsewhere.ts';
import { type GmailMessage, headerOf } from './message.ts';
import type { Get } from './sync.ts';

/** The latest ones, without those that were sent before `since`. */
export async function listSentTo(get: Get, address: string, since: Ms): Promise<SentMail[]> {
  const q = `in:sent to:${address} after:${Math.floor(since / 1000)}`;
  const { messages = [] } = await get<{ messages?: { id: string }[] }>('messages', {
    q,
    maxResults: String(MAX_SENT),
  });
  const mails: SentMail[] = [];
  for (const { id } of messages) {
    const { payload, internalDate } = await get<GmailMessage>(`messages/${encodeURIComponent(id)}`, {
      format: 'metadata',
    });
    const header = (name: string) => headerOf(payload, name);
    mails.push(...asSentMail(header, { to: address, id, at: Number(internalDate) }));
  }
  return mails;
}
