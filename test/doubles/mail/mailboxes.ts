// Mailboxes in the format of mail servers, with a file for each message.

import { randomUUID } from 'node:crypto';
import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { type ParsedMail, simpleParser } from 'mailparser';

export interface MailboxOwner {
  uid?: number;
  gid?: number;
}

export interface Letter extends ParsedMail {
  /** The message as the server received it. */
  raw: string;
}

export function openMailboxes(folder: string, { uid, gid }: MailboxOwner) {
  const own = (path: string) => {
    if (uid !== undefined && gid !== undefined) chownSync(path, uid, gid);
  };
  let count = 0;

  function mailboxOf(address: string): string {
    let path = folder;
    for (const part of [address.toLowerCase().replaceAll('/', '_'), 'Maildir']) {
      path = join(path, part);
      if (existsSync(path)) continue;
      mkdirSync(path);
      own(path);
    }
    for (const part of ['tmp', 'new', 'cur'].map((name) => join(path, name))) {
      if (existsSync(part)) continue;
      mkdirSync(part);
      own(part);
    }
    return path;
  }

  /** A server that is reading a mailbox moves messages from `new` to `cur`, and renames them. */
  function textsIn(mailbox: string): string[] {
    const texts = new Map<string, string>();
    for (const part of ['new', 'cur']) {
      for (const name of readdirSync(join(mailbox, part))) {
        try {
          texts.set(name.split(':')[0], readFileSync(join(mailbox, part, name), 'utf8'));
        } catch (error) {
          if ((error as NodeJS.ErrnoException).code === 'ENOENT') return textsIn(mailbox);
          throw error;
        }
      }
    }
    return [...texts].sort(([a], [b]) => (a < b ? -1 : 1)).map(([, text]) => text);
  }

  return {
    deliver(address: string, message: string): void {
      const mailbox = mailboxOf(address);
      // The names of the files are in the order of arrival, and begin with its time in seconds.
      const name = `${Math.floor(Date.now() / 1000)}.${String(count++).padStart(6, '0')}.${randomUUID()}`;
      writeFileSync(join(mailbox, 'tmp', name), message.replace(/\r?\n/g, '\r\n'));
      own(join(mailbox, 'tmp', name));
      renameSync(join(mailbox, 'tmp', name), join(mailbox, 'new', name));
    },

    letters(address: string): Promise<Letter[]> {
      const texts = textsIn(mailboxOf(address));
      return Promise.all(texts.map(async (raw) => Object.assign(await simpleParser(raw), { raw })));
    },
  };
}
