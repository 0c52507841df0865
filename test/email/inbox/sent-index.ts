// Finds sent e-mails like the database does.

import { norm } from '../../../src/email/inbox/message.ts';
import type { SentIndex, SentMessage } from '../../../src/email/inbox/sent-messages.ts';

/** `sent` must be newest first. */
export const indexSent = (sent: SentMessage[]): SentIndex => ({
  to: (address) => sent.filter(({ email }) => norm(email) === address),
  toCompanyOf: (address) => sent.filter(({ email }) => norm(email).split('@')[1] === address.split('@')[1]),
  withId: (id) => sent.filter(({ message_id_header }) => norm(message_id_header) === id),
});
