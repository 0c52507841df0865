// Sends all approved e-mails of the given data folder, until the process is killed or nothing waits any more.

import { setTimeout as pause } from 'node:timers/promises';
import type { Inbox } from '../../../src/email/inbox/inbox.ts';
import { createMailSecrets } from '../../../src/email/mail-secrets.ts';
import { createSending } from '../../../src/email/sending/sending.ts';
import { openEmailStore } from '../../../src/email/store/store.ts';
import type { Handler } from '../../../src/shared/shared.ts';
import { createStore, type Host } from '../../../src/store/store.ts';
import { box } from './box.ts';

/**
 * The first two arguments are the program and the script, so the data folder is the third.
 */
const [userDataDir] = process.argv.slice(2);
const db = openEmailStore(userDataDir);
const host = {
  store: createStore({ userDataDir, secrets: box }),
  emit() {},
  sendLog() {},
  trackEvent() {},
} as unknown as Host;
/**
 * Takes the place of the real inbox: nothing is fetched before sending, and the only thing that
 * can stop an e-mail here is a protection that is already in the database.
 */
const inbox: Pick<Inbox, 'beforeSend' | 'checkSend'> = {
  beforeSend: async (message, account) => inbox.checkSend(message, account.id),
  checkSend({ email, campaign_id }) {
    const protection = db.replyProtection(email, campaign_id);
    return protection ? { ok: false, protectionBlocked: true, error: protection.reason } : { ok: true };
  },
};
const sending = createSending(host, {
  db,
  secrets: createMailSecrets(box),
  inbox: inbox as Inbox,
  isPaused: () => false,
  isSignedOut: () => false,
  isTextOpen: () => false,
});

// The user also sends failed e-mails again.
const send = sending.handlers['email-send-now'] as Handler<'email-send-now'>;
/**
 * The list is read once, before the first request, so an e-mail that fails during this run is not
 * taken up again by the loop.
 */
const open = "SELECT id FROM messages WHERE status IN ('approved', 'failed') ORDER BY created_at";
for (const { id: messageId } of db.getDb().all<{ id: string }>(open)) {
  await send({ agentId: 'a', messageId }, { via: 'app' });
}
// The requests can return before their e-mails have left. Closing the database without this wait
// would take it away from a sending that still has to record its result.
while (sending.isSending()) await pause(10);
db.close();
