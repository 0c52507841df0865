// Reads new mail from a Google mailbox: at first everything since the first e-mail was sent, then only the
// changes in the mailbox's history.

import { type InboundMessage, threadOf } from '../inbox/message.ts';
import type { InboxSyncContext } from '../inbox/reader.ts';
import { isAbout } from '../inbox/sent-messages.ts';
import { GoogleError } from './http.ts';
import { type GmailMessage, missingBodies, normalize } from './message.ts';

/** The position in the mailbox's history up to which all changes were handled. */
export interface GmailState {
  historyId: string;
}

/** Sends a read request to the Gmail API. */
export type Get = <Answer>(path: string, parameters?: Record<string, string | undefined>) => Promise<Answer>;

interface Listing {
  messages?: { id: string }[];
  nextPageToken?: string;
}

interface History {
  history?: Partial<Record<(typeof CHANGES)[number], { message: { id: string } }[]>>[];
  historyId: string;
  nextPageToken?: string;
}

const CHANGES = ['messagesAdded', 'labelsAdded', 'labelsRemoved'] as const;
/**
 * Labels of mail that was not received. The trash is not among them: an answer counts even if the user has
 * deleted it.
 */
const NOT_RECEIVED = ['SENT', 'DRAFT'];
const PAGE = '100';

export async function syncMailbox(get: Get, context: InboxSyncContext<GmailState>): Promise<void> {
  const { check, commit, resetAttempted } = context;
  const state = { ...context.state };
  if (!state.historyId) {
    // Read first, so that mail that arrives while the mailbox is being listed appears in the history later.
    const { historyId } = await get<GmailState>('profile');
    await readAll(get, context);
    state.historyId = historyId;
    commit([], state);
  }
  let pageToken: string | undefined;
  do {
    check();
    const { historyId: startHistoryId } = state;
    let page: History;
    try {
      page = await get<History>('history', { startHistoryId, maxResults: PAGE, pageToken });
    } catch (error) {
      if (!isGone(error) || resetAttempted) throw error;
      // Google has deleted this part of the history, so the whole mailbox is read again.
      commit([], {});
      return syncMailbox(get, { ...context, state: {}, resetAttempted: true });
    }
    const changes = (page.history ?? []).flatMap((record) => CHANGES.flatMap((kind) => record[kind] ?? []));
    const messages = await receive(get, new Set(changes.map(({ message }) => message.id)), context);
    pageToken = page.nextPageToken;
    // Saved only with the last page, so that an interrupted sync misses nothing.
    if (!pageToken) state.historyId = page.historyId ?? state.historyId;
    commit(messages, state);
  } while (pageToken);
}

async function readAll(get: Get, context: InboxSyncContext<GmailState>): Promise<void> {
  const { check, commit, since } = context;
  const after = Math.floor(Date.parse(since) / 1000);
  const q = `after:${after} -in:sent -in:drafts`;
  let pageToken: string | undefined;
  do {
    check();
    const page = await get<Listing>('messages', { q, maxResults: PAGE, includeSpamTrash: 'true', pageToken });
    commit(await receive(get, new Set((page.messages ?? []).map(({ id }) => id)), context), {});
    pageToken = page.nextPageToken;
  } while (pageToken);
}

/** Of most mails, only the headers are read. */
async function receive(
  get: Get,
  messageIds: Set<string>,
  { check, sent }: InboxSyncContext<GmailState>,
): Promise<InboundMessage[]> {
  const received: InboundMessage[] = [];
  for (const id of messageIds) {
    const path = `messages/${encodeURIComponent(id)}`;
    const read = async (format: 'metadata' | 'full') => {
      check();
      const message = await get<GmailMessage>(path, { format });
      if (message.labelIds?.some((label) => NOT_RECEIVED.includes(label))) return null;
      for (const body of format === 'full' ? missingBodies(message) : []) {
        check();
        Object.assign(body, await get(`${path}/attachments/${encodeURIComponent(body.attachmentId ?? '')}`));
      }
      return normalize(message);
    };
    try {
      const headers = await read('metadata');
      if (!headers) continue;
      const references = threadOf(headers.inReplyTo, ...headers.references);
      const isWanted = headers.isReport || isAbout(sent(), headers.from, references);
      const message = isWanted ? await read('full') : null;
      if (message) received.push(message);
    } catch (error) {
      // The mail was deleted after it was listed.
      if (!isGone(error)) throw error;
    }
  }
  return received;
}

const isGone = (error: unknown) => error instanceof GoogleError && error.status === 404;
