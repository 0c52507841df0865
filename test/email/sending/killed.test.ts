// Nobody gets an e-mail twice, even if the application is killed at the worst moment. `KILLS=100 npm test --
// test/email/sending/killed` tries more moments.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createMailSecrets } from '../../../src/email/mail-secrets.ts';
import { campaignIn, MAILBOX, temporaryEmails, temporaryFolder } from '../store/temporary.ts';
import { box } from './box.ts';
import { mailServer } from './setup.ts';

/**
 * With KILLS unset or empty the `||` falls back to 4, which makes 12 people, three for each round.
 */
const KILLS = Number(process.env.KILLS || 4);
const server = mailServer();

test(
  `nobody gets a second e-mail after ${KILLS} kills while e-mails are sent`,
  async () => {
    const folder = temporaryFolder();
    const mail = server();
    const at = (name: string) => join(import.meta.dirname, name);
    function start() {
      const pace = `--import=${at('../../doubles/pace.ts')}`;
      const program = spawn(process.execPath, [pace, at('dying-sender.ts'), folder], {
        stdio: 'inherit',
        env: {
          ...process.env,
          NODE_COMPILE_CACHE: at('../../../build/compiled'),
          NODE_EXTRA_CA_CERTS: mail.certificateFile,
          TARVO_PACE: '0.0001',
        },
      });
      return { program, exited: once(program, 'exit') };
    }
    const emails = temporaryEmails(folder);
    const account = emails.saveAccount({
      ...MAILBOX,
      smtpHost: mail.host,
      smtpPort: mail.ports.smtps,
      smtpSecure: true,
      username: MAILBOX.fromEmail,
      secretEnc: createMailSecrets(box).encryptSecret(mail.password),
      dailyCap: 10 * KILLS,
    });
    emails.setAccountVerified(account);
    // A warm-up that began in 2020 is long over, so the low limit of a new mailbox cannot stop the
    // sender early. The daily cap of 10 * KILLS (40 by default) leaves room for all 12 people.
    emails.getDb().run("UPDATE email_accounts SET warmup_started_at = '2020-01-01T00:00:00.000Z'");
    const { draft } = campaignIn(emails);
    const people: { id: string; email: string }[] = [];

    for (let round = 0; round < KILLS; round++) {
      for (const name of 'abc') {
        const email = `${name}${round}@killed.example`;
        const { id } = draft(email);
        emails.setStatus(id, 'approved');
        people.push({ id, email });
      }
      // The child process works on the same folder, so this process closes its store before the
      // child starts.
      emails.close();
      // Half of the time, kill the process when an e-mail has arrived, but the sender does not know it yet.
      const arrived = Promise.withResolvers<void>();
      const calls = mail.wire.calls;
      let isLate = round % 2 === 0;
      // The delay of 200 ms keeps the server's answer back, so the kill lands between delivery and
      // confirmation.
      mail.office.afterDelivery = () => {
        if (!isLate) return undefined;
        arrived.resolve();
        return pause(200);
      };
      const { program, exited } = start();
      // If the child ends before a letter arrives, `exited` settles the race and the test does not
      // hang.
      if (isLate) await Promise.race([arrived.promise, exited]);
      else {
        // In odd rounds the kill comes up to 60 ms after the first new call on the wire, so it can
        // hit various steps of the conversation.
        while (mail.wire.calls === calls && program.exitCode === null) await pause(1);
        await pause(Math.random() * 60);
      }
      program.kill('SIGKILL');
      await exited;
      // The hook stays installed after the loop. With an odd KILLS the last round is a late one,
      // and without this reset its delay would also slow the final run.
      isLate = false;
    }

    const { exited } = start();
    expect(await exited).toEqual([0, null]);
    let unconfirmed = 0;
    for (const { id, email } of people) {
      const received = (await mail.letters(email)).length;
      const { status, campaign_id: campaignId } = emails.getMessage(id) ?? {};
      if (status === 'sent') expect([email, received]).toEqual([email, 1]);
      else {
        unconfirmed++;
        expect(received).toBeLessThanOrEqual(1);
        expect(emails.replyProtection(email, campaignId)).toMatchObject({ kind: 'held' });
      }
    }
    // The sender handles one e-mail at a time, so a kill can leave at most one in doubt. Such an
    // e-mail may have arrived once, and its person is held back from further e-mails.
    expect(unconfirmed).toBeLessThanOrEqual(KILLS);
  },
  120_000 + KILLS * 10_000,
);
