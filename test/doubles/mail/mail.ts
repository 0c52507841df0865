// A mail server for tests. A real Dovecot handles logins, sending and reading, as an ordinary process in a
// temporary folder. Every address exists and has the same password. Its mails are stored in
// `<folder>/<address>/Maildir`.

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
  /** Ports with encryption from the start, or after STARTTLS. */
  ports: Record<'smtps' | 'smtp' | 'imaps' | 'imap', number>;
  /** Programs that should trust the server need this file, for example in NODE_EXTRA_CA_CERTS. */
  certificateFile: string;
  /** Controls what happens to e-mails on their way. */
  office: PostOffice;
  /** The connections of the senders. */
  wire: Wire;
  /** Adds a message to a mailbox, exactly as it is in the text. */
  deliver(address: string, message: string): void;
  /** The messages in a mailbox, oldest first. */
  letters(address: string): Promise<Letter[]>;
  /** What the server has noted about itself, to find out why a test has failed. */
  readLog(): string;
  close(): Promise<void>;
}

const HOST = 'localhost';
const PASSWORD = 'correct-horse-battery';
/** Mailboxes may not belong to root. In that case, they belong to an account that exists on every Debian. */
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

  function readLog(): string {
    const log = inFolder('log');
    return existsSync(log) ? readFileSync(log, 'utf8') : 'it left no log';
  }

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
    const reason = readLog();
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
    readLog,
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
