// Reads the receiving folders of a mailbox over IMAP. They are opened read-only: nothing is marked as seen.

import type { FetchQueryObject, ImapFlow, ListResponse, StatusObject } from 'imapflow';
import { DAY } from '../../../shared/shared.ts';
import type { InboundMessage } from '../message.ts';
import { AUTOMATIC_HEADERS, type InboxSyncContext } from '../reader.ts';
import { clientFor, type DecryptSecret, type ImapAccount } from './connection.ts';
import { allowedFolder } from './folders.ts';
import { normalize } from './message.ts';

/** Per folder: which numbering its mails had, and the highest number that was handled. */
export interface ImapState {
  folders: Record<string, { validity: string; uid: number }>;
}

const CHUNK = 50;
/** What tells whether a mail is an answer. Most are none, and nothing more is ever read of them. */
const HEADERS = [
  'from',
  'references',
  'in-reply-to',
  'message-id',
  'subject',
  'date',
  ...AUTOMATIC_HEADERS,
  'precedence',
  'list-unsubscribe',
  'content-type',
];
const WANTED: FetchQueryObject = { uid: true, bodyStructure: true, headers: HEADERS };
/** What is asked for instead when a header is longer than anybody reads. */
const BEGINNINGS: FetchQueryObject = {
  uid: true,
  bodyStructure: true,
  bodyParts: [{ key: 'HEADER', start: 0, maxLength: 128 * 1024 }],
};

export function createImapReader({ decryptSecret }: { decryptSecret: DecryptSecret }) {
  async function connected<T>(
    account: ImapAccount,
    work: (client: ImapFlow) => Promise<T>,
    onClient?: (client: ImapFlow) => void,
  ): Promise<T> {
    const client = clientFor(account, decryptSecret);
    let broken: Error | undefined;
    client.on('error', (error) => {
      broken ??= error;
    });
    onClient?.(client);
    try {
      await client.connect();
      return await work(client);
    } catch (error) {
      // The failed command only knows that the connection is gone; `broken` tells why.
      throw broken ?? error;
    } finally {
      client.close();
    }
  }

  return {
    /** The folders that can be read; throws when there are none, or no way to them. */
    test: (account: ImapAccount): Promise<string[]> =>
      connected(account, async (client) => {
        const folders = (await readableFolders(client)).map(({ path }) => path);
        if (folders.length === 0) throw new Error('No readable receiving folders were found.');
        await client.mailboxOpen(folders.includes('INBOX') ? 'INBOX' : folders[0], { readOnly: true });
        return folders;
      }),

    async sync(account: ImapAccount, context: InboxSyncContext<ImapState>): Promise<void> {
      const state: ImapState = { folders: { ...context.state.folders } };
      const read = (wanted: FetchQueryObject) =>
        connected(
          account,
          async (client) => {
            for (const { path: folder, status } of await foldersToRead(client, account)) {
              if (isUnchanged(status, state.folders[folder])) continue;
              await syncFolder({ client, folder, state, wanted, ownAddress: account.from_email }, context);
            }
          },
          (client) => context.onCancel(() => client.close()),
        );
      try {
        await read(WANTED);
      } catch (error) {
        // One mail that is too large must not keep the whole mailbox from being read.
        if (!/TooLarge|TooMany/.test(String((error as { code?: string }).code))) throw error;
        await read(BEGINNINGS);
      }
    },
  };
}

async function readableFolders(client: ImapFlow): Promise<ListResponse[]> {
  // Some people have a hundred folders. Many servers tell in one answer in which of them something is new.
  const statusQuery = client.capabilities.has('LIST-STATUS')
    ? { uidNext: true, uidValidity: true }
    : undefined;
  return (await client.list({ statusQuery })).filter(allowedFolder);
}

/** The inbox itself never counts as unchanged: it is opened each time, whatever the server remembers. */
function isUnchanged(status?: StatusObject, read?: ImapState['folders'][string]): boolean {
  if (!status || !read || status.path === 'INBOX') return false;
  return String(status.uidValidity) === read.validity && Number(status.uidNext) - 1 === read.uid;
}

async function foldersToRead(client: ImapFlow, account: ImapAccount): Promise<ListResponse[]> {
  const readable = await readableFolders(client);
  const selected: string[] = JSON.parse(account.inbox_folders_json || '[]');
  const folders = readable.filter(({ path }) => selected.length === 0 || selected.includes(path));
  if (folders.length === 0 || selected.some((path) => !folders.some((folder) => folder.path === path))) {
    throw new Error('A selected inbox folder is unavailable. Review the folder selection.');
  }
  return folders;
}

interface FolderSync {
  client: ImapFlow;
  folder: string;
  /** How far all folders are read; moves on. */
  state: ImapState;
  wanted: FetchQueryObject;
  ownAddress: string;
}

async function syncFolder(
  { client, folder, state, wanted, ownAddress }: FolderSync,
  { since, sent, check, commit }: InboxSyncContext<ImapState>,
): Promise<void> {
  check();
  const { uidValidity, uidNext = 1 } = await client.mailboxOpen(folder, { readOnly: true });
  const validity = String(uidValidity);
  const known = state.folders[folder]?.validity === validity ? state.folders[folder].uid : undefined;
  let last = known ?? 0;
  const moveTo = (uid: number, messages: InboundMessage[]) => {
    last = Math.max(last, uid);
    state.folders = { ...state.folders, [folder]: { validity, uid: last } };
    commit(messages, state);
  };

  const uids = await newUids(client, known, since);
  for (let at = 0; at < uids.length; at += CHUNK) {
    check();
    const chunk = uids.slice(at, at + CHUNK);
    // Fetch all rows before any other command: one that is given in between would wait for ever.
    const rows = await client.fetchAll(chunk, wanted, { uid: true });
    const messages: InboundMessage[] = [];
    for (const row of rows) {
      check();
      const message = await normalize(client, row, folder, validity, sent(), ownAddress);
      if (message) messages.push(message);
    }
    moveTo(chunk[chunk.length - 1], messages);
  }
  // All mail that was there when the folder was opened is done with, also where none of it was for us.
  moveTo(uidNext - 1, []);
}

/**
 * In ascending order. A folder that is new, or has been numbered anew, is read since the day before the first
 * e-mail.
 */
async function newUids(client: ImapFlow, known: number | undefined, since: string): Promise<number[]> {
  const wanted =
    known === undefined ? { since: new Date(Date.parse(since) - DAY) } : { uid: `${known + 1}:*` };
  const found = await client.search(wanted, { uid: true });
  if (!found) throw new Error('The folder could not be searched.');
  // The server names its last mail even when that has a lower number.
  return found.filter((uid) => uid > (known ?? 0)).sort((a, b) => a - b);
}
