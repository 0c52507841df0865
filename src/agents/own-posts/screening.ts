// Decides which replies below the user's post get an answer. The others are junk, must not be answered, or
// need the user in person.

import { type Ms, type NeedsYouEntry, normHandle, type OwnedPostRecord } from '../../shared/shared.ts';
import type { ownPosts } from '../../sites/sites.ts';
import type { Kind } from './sorting.ts';

export type Candidate = ownPosts.ReplyCandidate & { id: string };

export interface Partition {
  /** Replies that were not handled yet. */
  fresh: Candidate[];
  /** Replies that the user answered on the site. */
  ownerAnswered: Candidate[];
  /** Replies seen for the first time. */
  newReplyIds: string[];
}

export function partitionReplies(replies: ownPosts.ReplyCandidate[], record: OwnedPostRecord): Partition {
  const unsettled = new Map<string, Candidate>();
  for (const reply of replies) {
    const { id, author, available } = reply;
    const isSettled = id === null || id in record.seenReplyIds || unsettled.has(id);
    if (isSettled || !available || author === normHandle(record.account)) continue;
    unsettled.set(id, { ...reply, id });
  }
  const all = [...unsettled.values()];
  const fresh = all.filter(({ ownerReplied }) => !ownerReplied);
  const ownerAnswered = all.filter(({ ownerReplied }) => ownerReplied);
  const ids = [...fresh, ...ownerAnswered].map(({ id }) => id);
  return { fresh, ownerAnswered, newReplyIds: ids.filter((id) => !(id in record.observedReplyIds)) };
}

export interface ExclusionContext {
  /** Answers go out without the user's review. */
  automatic: boolean;
  /** Accounts of the user's agents on this site: they never answer each other. */
  ownAccounts: ReadonlySet<string>;
  doNotContact: ReadonlySet<string>;
}

/** What the user has to answer, and why. */
const FOR_USER: Partial<Record<Kind, NeedsYouEntry['reason']>> = {
  danger: 'may_need_help',
  child: 'may_need_help',
  complaint: 'asks_for_commitment',
  price: 'asks_for_commitment',
  contact: 'asks_for_commitment',
  insult: 'hostile',
  politics: 'sensitive_topic',
  unclear: 'unclear',
};

export const reasonForUser = (kind: Kind) => FOR_USER[kind];

/** Only these are answered without the user. */
export const isAnswerable = (kind: Kind) => kind === 'question' || kind === 'none' || kind === 'thanks';

export type SkipReason = 'own_account' | 'do_not_contact' | 'spam' | 'low_value' | 'author_already_answered';

export type ReplyVerdict =
  | { action: 'skip'; reason: SkipReason }
  | { action: 'needs_you'; reason: NeedsYouEntry['reason'] }
  | { action: 'answer'; flag?: 'asks_for_commitment' };

/** Whoever gets no answer is still shown to the user when they need one. */
export function classifyReply(
  author: string,
  kind: Kind,
  /** Whom the account's agents have answered below this post. */
  answered: ReadonlySet<string>,
  exclusions: ExclusionContext,
): ReplyVerdict {
  const { automatic } = exclusions;
  const excluded = exclusionOf(normHandle(author), answered, exclusions);
  const reason = FOR_USER[kind];
  // The user reads each draft, so these may be drafted.
  if (reason === 'asks_for_commitment' && !automatic && !excluded) return { action: 'answer', flag: reason };
  if (reason) return { action: 'needs_you', reason };
  if (kind === 'spam') return { action: 'skip', reason: kind };
  if (kind === 'chatter') return { action: 'skip', reason: 'low_value' };
  if (!excluded) return { action: 'answer' };
  // Each person gets one answer from the agent. Whatever else they want to know is for the user.
  return kind === 'question' && excluded === 'author_already_answered'
    ? { action: 'needs_you', reason: 'open_question' }
    : { action: 'skip', reason: excluded };
}

function exclusionOf(
  handle: string,
  answered: ReadonlySet<string>,
  { ownAccounts, doNotContact }: ExclusionContext,
): SkipReason | undefined {
  if (ownAccounts.has(handle)) return 'own_account';
  if (doNotContact.has(handle)) return 'do_not_contact';
  return answered.has(handle) ? 'author_already_answered' : undefined;
}

/** A reply that may be answered. */
export interface Open {
  post: OwnedPostRecord;
  reply: Candidate;
  kind: Kind;
  /** The user has to look at its answer. */
  flag?: 'asks_for_commitment';
}

const RANKS: Partial<Record<Kind, number>> = { none: 1, thanks: 2 };

/**
 * One reply of each person below a post; their others wait for another check. Questions come first and thanks
 * last, and the oldest of each. Replies whose answers have failed come after all others, so that they hold up
 * nobody.
 */
export function rankReplies<One extends Open>(open: One[], failuresOf: (reply: Candidate) => number): One[] {
  const rankOf = ({ kind }: Open) => RANKS[kind] ?? 0;
  const writtenAt = ({ reply }: Open) => Date.parse(reply.datetime ?? '') || 0;
  const ranked = open.toSorted(
    (one, other) =>
      failuresOf(one.reply) - failuresOf(other.reply) ||
      rankOf(one) - rankOf(other) ||
      writtenAt(one) - writtenAt(other),
  );
  const personOf = ({ post, reply }: Open) => `${reply.author} ${post.postId}`;
  return ranked.filter(
    (one, place) => ranked.findIndex((other) => personOf(other) === personOf(one)) === place,
  );
}

const LONGEST_EXCERPT = 140;

/** Adds a reply to those on the agent's card that wait for the user. */
export function addNeedsYou(
  record: OwnedPostRecord,
  { id, url, author, text }: Candidate,
  reason: NeedsYouEntry['reason'],
  now: Ms = Date.now(),
): void {
  const entry = {
    id,
    url,
    author: normHandle(author),
    text: text.slice(0, LONGEST_EXCERPT),
    reason,
    at: now,
  };
  const others = record.needsYou.filter((waiting) => waiting.id !== id);
  record.needsYou = [entry, ...others];
  record.counts.needsYou++;
}

/** Removes replies that the user has answered on the site. */
export function clearAnsweredNeedsYou(record: OwnedPostRecord, replies: ownPosts.ReplyCandidate[]): void {
  const answered = new Set(replies.filter(({ ownerReplied }) => ownerReplied).map(({ id }) => id));
  record.needsYou = record.needsYou.filter(({ id }) => !answered.has(id));
}
