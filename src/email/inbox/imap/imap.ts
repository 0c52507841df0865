// Reads the folders of a mailbox that receive mail, over IMAP. They are opened read-only, so that no mail is
// marked as seen.

import type { FetchQueryObject, ImapFlow, ListResponse, StatusObject } from 'imapflow';
import type { InboundMessage } from '../message.ts';
import { AUTOMATIC_HEADERS, type InboxSyncContext } from '../reader.ts';
import { clientFor, type DecryptSecret, type ImapAccount } from './connection.ts';
import { allowedFolder } from './folders.ts';
import { normalize } from './message.ts';

/** For each folder, its UIDVALIDITY and the highest UID that was handled. */
export interface ImapState {
  folders: Record<string, { validity: string; uid: number }>;
}

const CHUNK = 50;
/** The headers that tell whether a mail is an answer. Most mails are not, and no more is read of them. */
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
/** Requested instead if a mail's headers are too long. Reads only their beginning. */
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
      // The failed command only reports the lost connection; `broken` has the reason.
      throw broken ?? error;
    } finally {
      client.close();
    }
  }

  return {
    /** Lists the readable folders. Throws when there are none, or when the server cannot be reached. */
    test: (account: ImapAccount): Promise<string[]> =>
      connected(account, async (client) => {
        const folders = (await readableFolders(client)).map(({ path }) => path);
        if (folders.length === 0) throw new Error('No readable receiving folders were found.');
        await client.mailboxOpen(folders.includes('INBOX') ? 'INBOX' : folders[0], { readOnly: true });
        return folders;
      }),

    async sync(account: ImapAccount, context: InboxSyncContext<ImapState>): Promise<void> {
      const { check, commit } = context;
      const state: ImapState = { folders: { ...context.state.folders } };
      let asked: FolderSync['asked'] = {};
      const read = (wanted: FetchQueryObject, chunk = CHUNK) => {
        asked = {};
        return connected(
          account,
          async (client) => {
            for (const { path: folder, status } of await foldersToRead(client, account)) {
              if (isUnchanged(status, state.folders[folder])) continue;
              const ownAddress = account.from_email;
              await syncFolder({ client, folder, state, wanted, chunk, asked, ownAddress }, context);
            }
          },
          (client) => context.onCancel(() => client.close()),
        );
      };
      for (;;) {
        if (await isRead(read(WANTED))) return;
        // Otherwise a single mail with huge headers would stop the sync of the whole mailbox.
        if (await isRead(read(BEGINNINGS))) return;
        // Even the list of its parts can be too long, so such a mail is looked for and left out.
        if (await isRead(read(BEGINNINGS, 1))) return;
        check();
        if (Object.keys(asked).length === 0) throw new Error('The list of new mails is too long.');
        Object.assign(state.folders, asked);
        commit([], state);
      }
    },
  };
}

/** False if the server's answer was too long to be read. */
async function isRead(reading: Promise<void>): Promise<boolean> {
  try {
    await reading;
    return true;
  } catch (error) {
    if (/TooLarge|TooMany/.test(String((error as { code?: string }).code))) return false;
    throw error;
  }
}

async function readableFolders(client: ImapFlow): Promise<ListResponse[]> {
  // Some people have a hundred folders. With this, many servers tell in a single answer which of them have
  // new mail.
  const statusQuery = client.capabilities.has('LIST-STATUS')
    ? { uidNext: true, uidValidity: true }
    : undefined;
  return (await client.list({ statusQuery })).filter(allowedFolder);
}

/** The inbox itself is always opened, since a server's cached numbers may be out of date. */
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
  /** How far each folder has been read. Updated during the sync. */
  state: ImapState;
  wanted: FetchQueryObject;
  /** How many mails are requested at once. */
  chunk: number;
  /** The last mail of each folder that this connection has requested. */
  asked: ImapState['folders'];
  ownAddress: string;
}

async function syncFolder(
  { client, folder, state, wanted, chunk: size, asked, ownAddress }: FolderSync,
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
  for (let index = 0; index < uids.length; index += size) {
    check();
    const chunk = uids.slice(index, index + size);
    asked[folder] = { validity, uid: chunk[chunk.length - 1] };
    // Read all rows before sending another command: a command sent in between would never be answered.
    const rows = await client.fetchAll(chunk, wanted, { uid: true });
    const messages: InboundMessage[] = [];
    for (const row of rows) {
      check();
      const message = await normalize(client, row, folder, validity, sent(), ownAddress);
      if (message) messages.push(message);
    }
    moveTo(chunk[chunk.length - 1], messages);
  }
  // All mail that was in the folder when it was opened is handled, even if none of it concerned us.
  moveTo(uidNext - 1, []);
}

/**
 * The UIDs of new mails, in ascending order. A new folder, or one whose UIDs were reset, is read from `since`
 * on.
 */
async function newUids(client: ImapFlow, known: number | undefined, since: string): Promise<number[]> {
  const wanted = known === undefined ? { since: new Date(since) } : { uid: `${known + 1}:*` };
  const found = await client.search(wanted, { uid: true });
  if (!found) throw new Error('The folder could not be searched.');
  // For a range such as "5:*", a server always returns its last mail, even if its UID is lower.
  return found.filter((uid) => uid > (known ?? 0)).sort((a, b) => a - b);
}
