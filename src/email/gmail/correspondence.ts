// Looks up what a Google mailbox and one person have written to each other.

import type { Ms } from '../../shared/shared.ts';
import type { InboundMessage } from '../inbox/message.ts';
import { asSentMail, MAX_MAILS, type SentMail } from '../inbox/sent-elsewhere.ts';
import type { SentIndex } from '../inbox/sent-messages.ts';
import { type GmailMessage, headerOf } from './message.ts';
import { type Get, receive } from './sync.ts';

/** The latest ones, without those that were sent before `since`. */
export async function listSentTo(get: Get, address: string, since: Ms): Promise<SentMail[]> {
  const mails: SentMail[] = [];
  for (const id of await search(get, `in:sent to:${address}`, since)) {
    const { payload, internalDate } = await get<GmailMessage>(`messages/${encodeURIComponent(id)}`, {
      format: 'metadata',
    });
    const header = (name: string) => headerOf(payload, name);
    mails.push(...asSentMail(header, { to: address, id, at: Number(internalDate) }));
  }
  return mails;
}

/** The latest ones, in the form in which the inbox is read. */
export async function listReceivedFrom(
  get: Get,
  address: string,
  since: Ms,
  ours: SentIndex,
): Promise<InboundMessage[]> {
  const ids = await search(get, `from:${address}`, since);
  return receive(get, new Set(ids), { check() {}, sent: () => ours });
}

async function search(get: Get, words: string, since: Ms): Promise<string[]> {
  const { messages = [] } = await get<{ messages?: { id: string }[] }>('messages', {
    q: `${words} after:${Math.floor(since / 1000)}`,
    maxResults: String(MAX_MAILS),
    includeSpamTrash: 'true',
  });
  return messages.map(({ id }) => id);
}
