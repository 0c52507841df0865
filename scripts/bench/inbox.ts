// What it costs to check a full mailbox again, compared with a bare IMAP client that lists the new mails and
// reads the answers among them.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ImapFlow } from 'imapflow';
import { createImapReader, type ImapState } from '../../src/email/inbox/imap/imap.ts';
import { createMonitor } from '../../src/email/inbox/monitor.ts';
import { openEmailStore } from '../../src/email/store/store.ts';
import { startMailServer } from '../../test/doubles/mail/mail.ts';
import { answerTo, letter } from '../../test/email/inbox/letters.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

/**
 * Doubles as a position in the mailbox. The old mails get the UIDs 1 to 50,000, so a state with
 * `uid: OLD` means that all of them have been read and that the next one is 50,001.
 */
const OLD = 50_000;
const NEW = 100;
/** How many of the new mails are answers. */
const ANSWERS = 3;
/**
 * Must not be lower than ANSWERS, because answer number i refers to sent message number i.
 */
const SENT = 5_000;
const SHOP = 'ada@shop.example';

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const mail = await startMailServer();
  const db = openEmailStore(folder);
  const news = letter({ from: 'news@other.example', body: 'Nothing but news. '.repeat(200) });
  try {
    for (let i = 0; i < OLD; i++) mail.deliver(SHOP, news);
    const accountId = db.saveAccount({
      fromName: 'Ada',
      fromEmail: SHOP,
      username: SHOP,
      physicalAddress: '1 Main Street',
      imapHost: mail.host,
      imapPort: mail.ports.imaps,
      secretEnc: mail.password,
    });
    const campaignId = db.createCampaign({ agentId: 'a', name: 'Cafés' });
    // One transaction for all rows, so that the setup does not pay for a commit with every row.
    db.getDb().transaction(() => {
      for (let i = 0; i < SENT; i++) {
        const prospectId = db.upsertProspect({ email: `p${i}@cafe.example`, name: 'Bob' });
        const draft = { campaignId, agentId: 'a', prospectId, accountId, subject: 'Coffee' };
        const id = db.insertDraft({ ...draft, bodyText: 'Hello, I saw your café. '.repeat(30) });
        db.setStatus(id, 'sending', { messageIdHeader: `<m${i}@shop.example>` });
        db.setStatus(id, 'sent');
      }
    });

    // The account was saved with the plain password as its secret, so opening it is only a
    // conversion to a string.
    const reader = createImapReader({ decryptSecret: ({ secret_enc }) => String(secret_enc) });
    const readers = { password: reader, google: reader };
    const monitor = createMonitor({ store: db, readers, hasNetwork: async () => true });
    const login = { user: SHOP, pass: mail.password };
    // Makes a new connection for each call, so every round of the bare side also pays for
    // connecting and signing in. The mailbox is opened read-only, which leaves the flags of the
    // mails as they were for the next round.
    const bare = async <T>(work: (client: ImapFlow) => Promise<T>): Promise<T> => {
      const client = new ImapFlow({
        host: mail.host,
        port: mail.ports.imaps,
        secure: true,
        auth: login,
        logger: false,
      });
      await client.connect();
      try {
        await client.mailboxOpen('INBOX', { readOnly: true });
        return await work(client);
      } finally {
        client.close();
      }
    };

    // ImapFlow has `false` as the mailbox while none is open, hence the `|| undefined`. The
    // validity is a BigInt, which JSON.stringify refuses, so it goes into the state as a string.
    const validity = await bare(async ({ mailbox }) => String((mailbox || undefined)?.uidValidity));
    let read: ImapState = { folders: { INBOX: { validity, uid: OLD } } };
    // Has to follow the old mails, so that these get the UIDs 50,001 to 50,100. The first three
    // are the answers, the other 97 are news.
    for (let i = 0; i < NEW; i++) {
      mail.deliver(
        SHOP,
        i < ANSWERS ? answerTo(`<m${i}@shop.example>`, { from: `p${i}@cafe.example` }) : news,
      );
    }
    // Writes the position back before each check. Without that, only the first round would find
    // new mails. A failed check throws, so that it cannot pass for a fast one.
    const sync = async () => {
      db.updateInboxAccount(accountId, { inbox_enabled: 1, inbox_state_json: JSON.stringify(read) });
      const answer = await monitor.sync(accountId);
      if (!answer.ok) throw new Error(answer.error);
    };
    await sync();
    // The reader knows all folders by now. Setting the position back makes the new mails new again.
    read = JSON.parse(db.getAccount(accountId)?.inbox_state_json ?? '');
    read.folders.INBOX.uid = OLD;
    const list = () =>
      bare(async (client) => {
        // `uid: true` makes the range count UIDs instead of places in the mailbox. All results are
        // collected before the loop below, because ImapFlow cannot run another command while a
        // fetch is still being read.
        const found = await client.fetchAll(
          `${OLD + 1}:*`,
          { envelope: true, bodyStructure: true },
          { uid: true },
        );
        if (found.length !== NEW) throw new Error(`${found.length} new mails`);
        for (const { uid } of found.slice(0, ANSWERS)) {
          await client.fetchOne(String(uid), { bodyParts: ['1'] }, { uid: true });
        }
      });
    return [await compared('a full inbox again, beside listing what is new', sync, list, { rounds: 20 })];
  } finally {
    db.close();
    await mail.close();
    rmSync(folder, { recursive: true });
  }
}
