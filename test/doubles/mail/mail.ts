// A mail server for tests: a real Dovecot takes logins, e-mails and readers, as an ordinary process in a temporary
// folder. Every address exists, with the same password, and keeps what arrives in `<folder>/<address>/Maildir`.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { makeCertificate } from '../certificate.ts';
import { freePort } from '../port.ts';
import { dovecotSettings } from './dovecot.ts';
import { type Letter, type MailboxOwner, openMailboxes } from './mailboxes.ts';
import { openPostOffice, type PostOffice } from './post-office.ts';
import { openWire, type Wire } from './wire.ts';

export type { Letter } from './mailboxes.ts';

export interface MailServer {
  host: string;
  password: string;
  /** Encrypted from the first byte on, or from STARTTLS on. */
  ports: Record<'smtps' | 'smtp' | 'imaps' | 'imap', number>;
  /** Whoever shall trust the server needs it, such as a program through NODE_EXTRA_CA_CERTS. */
  certificateFile: string;
  /** What happens to e-mails on their way. */
  office: PostOffice;
  /** The connections of those who send. */
  wire: Wire;
  /** Puts a message, as it stands in the file, into a mailbox. */
  deliver(address: string, message: string): void;
  /** What stands in a mailbox, oldest first. */
  letters(address: string): Promise<Letter[]>;
  close(): Promise<void>;
}

const HOST = 'localhost';
const PASSWORD = 'correct-horse-battery';
/** Mailboxes may not belong to root: there they get an account that every Debian has. */
const MAIL: MailboxOwner = process.getuid?.() === 0 ? { uid: 8, gid: 8 } : {};

export async function startMailServer(): Promise<MailServer> {
  const folder = mkdtempSync(join(tmpdir(), 'mail-'));
  const inFolder = (name: string) => join(folder, name);
  const { cert, key } = makeCertificate(HOST);
  const certificateFile = inFolder('certificate.pem');
  writeFileSync(certificateFile, cert);
  writeFileSync(inFolder('key.pem'), key, { mode: 0o600 });
  setDefaultCACertificates([...getCACertificates('default'), cert]);

  const homes = inFolder('mail');
  mkdirSync(homes);
  if (MAIL.uid !== undefined && MAIL.gid !== undefined) {
    chownSync(homes, MAIL.uid, MAIL.gid);
    chmodSync(folder, 0o711);
  }
  const mailboxes = openMailboxes(homes, MAIL);
  const office = await openPostOffice(mailboxes.deliver);
  const [smtps, smtp, imaps, imap] = [await freePort(), await freePort(), await freePort(), await freePort()];
  const settings = dovecotSettings({
    folder,
    homes,
    owner: MAIL,
    password: PASSWORD,
    ports: { smtps, smtp, imaps, imap },
    relayPort: office.port,
  });
  writeFileSync(inFolder('dovecot.conf'), settings);
  const server = spawn('/usr/sbin/dovecot', ['-F', '-c', inFolder('dovecot.conf')], { stdio: 'ignore' });
  const end = () => server.kill();
  process.once('exit', end);
  const wire = await openWire([smtps, smtp]);

  async function close(): Promise<void> {
    await wire.close();
    if (server.exitCode === null && server.kill()) await once(server, 'exit');
    process.off('exit', end);
    await office.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  try {
    for (const port of [smtps, smtp, imaps, imap]) await listening(port, server);
  } catch (error) {
    const log = inFolder('log');
    const reason = existsSync(log) ? readFileSync(log, 'utf8') : 'it left no log';
    await close();
    throw new Error(`The mail server did not start: ${reason}`, { cause: error });
  }
  return {
    host: HOST,
    password: PASSWORD,
    ports: { smtps: wire.ports[0], smtp: wire.ports[1], imaps, imap },
    certificateFile,
    office,
    wire,
    deliver: mailboxes.deliver,
    letters: mailboxes.letters,
    close,
  };
}

async function listening(port: number, server: ChildProcess): Promise<void> {
  for (;;) {
    const socket = createConnection(port, '127.0.0.1');
    const isOpen = await once(socket, 'connect').then(
      () => true,
      () => false,
    );
    socket.destroy();
    if (isOpen) return;
    if (server.exitCode !== null) throw new Error(`Nobody listens on port ${port}.`);
    await pause(20);
  }
}
