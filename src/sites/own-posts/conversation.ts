// Finds out who answered the user's own post, and whether the user has answered them. If the page does not
// show this clearly, the result is an error or nothing, but never a guess: a wrong guess leads to a public
// reply in the user's name.

import { type Ms, normHandle } from '../../shared/shared.ts';
import { type OwnPostSite, postIdFromUrl } from './addresses.ts';
import type { PageRead, PostRow } from './rows.ts';

export interface ReplyCandidate {
  id: string | null;
  url: string | null;
  author: string;
  text: string;
  datetime: string | null;
  /** The user's answer is right below this reply. */
  ownerReplied: boolean;
  /** The reply has an address, so it can be found again. */
  available: boolean;
}

export type ConversationOutcome =
  | {
      kind: 'ok';
      replies: ReplyCandidate[];
      /** Number of rows that were left out because it is not clear whom they answer. */
      unknownParent: number;
      /** The posts from the top of the page down to the user's own post. */
      thread: { author: string; text: string }[];
      /**
       * The page says that replies are limited. `latestAt` is the time of the latest reply by somebody else,
       * or 0.
       */
      isLocked: boolean;
      latestAt: Ms;
    }
  /** `isBlank`: the page shows nothing at all, so the site may also have trouble. */
  | { kind: 'unavailable'; isBlank?: true }
  | { kind: 'failed'; reason: string };

export type ReplyThreadOutcome =
  | { kind: 'ok'; ownerReplied: boolean; author: string }
  /** It answers another reply, not the post. */
  | { kind: 'nested' }
  | { kind: 'unavailable' }
  | { kind: 'failed'; reason: string };

interface Row extends PostRow {
  id: string | null;
  author: string;
}

function identify(site: OwnPostSite, row: PostRow): Row {
  const address = postIdFromUrl(site, row.url);
  return { ...row, id: address?.id ?? null, author: normHandle(row.author || address?.handle) };
}

/** Whether a row may be an answer to this person. A row that names nobody may answer anybody. */
const mayAnswer = ({ replyingTo }: Row, handle: string) =>
  !replyingTo?.length || replyingTo.some((name) => normHandle(name) === handle);

export function interpretConversation(
  site: OwnPostSite,
  read: PageRead | null,
  { postId, ownHandle }: { postId: string; ownHandle: string },
): ConversationOutcome {
  if (!read || read.rateLimited) return { kind: 'failed', reason: 'rate_limited' };
  const owner = normHandle(ownHandle);
  const rows = read.rows.map((row) => identify(site, row));
  const focal = rows.findIndex(({ id }) => id === postId);
  // Sites also say this about quoted posts and deleted replies, while the post itself still exists.
  if (focal < 0) {
    if (read.unavailable) return { kind: 'unavailable' };
    return rows.length === 0
      ? { kind: 'unavailable', isBlank: true }
      : { kind: 'failed', reason: 'focal_not_found' };
  }
  const below = rows.slice(focal + 1);
  const replies = below.flatMap((row, index): ReplyCandidate[] => {
    if (row.promoted || row.replyingTo === null || !mayAnswer(row, owner)) return [];
    const { id, url, author, text, datetime } = row;
    const next = below[index + 1];
    // Answers are right below the post that they answer. If there is none, the user may still have answered.
    const ownerReplied = author !== owner && next?.author === owner && mayAnswer(next, author);
    return [{ id, url, author, text, datetime, ownerReplied, available: id !== null }];
  });
  const unknown = below.filter((row) => !row.promoted && row.replyingTo === null && row.author !== owner);
  return {
    kind: 'ok',
    replies,
    unknownParent: unknown.length,
    thread: rows.slice(0, focal + 1).map(({ author, text }) => ({ author, text })),
    isLocked: read.locked,
    latestAt: Math.max(
      0,
      ...below
        .filter(({ author, datetime }) => author !== owner && datetime)
        .map(({ datetime }) => Date.parse(String(datetime)) || 0),
    ),
  };
}

/**
 * Reads the page of a single reply: the post that it answers is right above it, and its answers are below.
 */
export function interpretReplyThread(
  site: OwnPostSite,
  read: PageRead | null,
  { replyId, postId, ownHandle }: { replyId: string; postId: string; ownHandle: string },
): ReplyThreadOutcome {
  if (!read || read.rateLimited) return { kind: 'failed', reason: 'rate_limited' };
  const owner = normHandle(ownHandle);
  const rows = read.rows.filter(({ url }) => url).map((row) => identify(site, row));
  const focal = rows.findIndex(({ id }) => id === replyId);
  if (focal < 0 && read.unavailable) return { kind: 'unavailable' };
  if (focal < 0) return { kind: 'failed', reason: rows.length > 0 ? 'reply_not_found' : 'no_rows' };
  const parent = rows[focal - 1]?.id;
  if (!parent) return { kind: 'failed', reason: 'parent_unverified' };
  if (parent !== postId) return { kind: 'nested' };
  const { author } = rows[focal];
  const ownerReplied = rows
    .slice(focal + 1)
    .some((row) => !row.promoted && row.author === owner && mayAnswer(row, author));
  return { kind: 'ok', ownerReplied, author };
}

/**
 * Whether this person has answered the post, read from the post's own page. Answers to other comments do not
 * count.
 */
export function isAnsweredBy(site: OwnPostSite, read: PageRead, postUrl: string, handle: string): boolean {
  const by = normHandle(handle);
  const id = postIdFromUrl(site, postUrl)?.id;
  const rows = read.rows.map((row) => identify(site, row));
  const place = rows.findIndex((row) => row.id !== null && row.id === id);
  if (place < 0 || !by) return false;
  return rows.slice(place + 1).some((row) => row.author === by && mayAnswer(row, rows[place].author));
}
