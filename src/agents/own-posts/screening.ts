// Decides which replies below the user's post get an answer, before the model is asked. The others are junk,
// must not be answered, or need the user in person.

import { countWords, isHostile } from '../../generation/generation.ts';
import { type Ms, type NeedsYouEntry, normHandle, type OwnedPostRecord } from '../../shared/shared.ts';
import type { ownPosts } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';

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

const SPAM = [
  /\bf4f\b|\bfollow\s*(for|4)\s*follow\b|\bfollow\s+(me\s+)?back\b/i,
  /\b(giveaway|airdrop)\b|\bfree\s+(crypto|nft|btc|eth|usdt)\b/i,
  /\b(dm|message)\s+me\s+(for|to)\s+(promo|collab|promotion)\b/i,
  /\bcheck\s+(out\s+)?my\s+(bio|profile|pinned)\b/i,
  /\bonlyfans|\btelegram\s*@|\bwhatsapp\s*\+/i,
];

/** Why a reply is skipped; null when its text may go to the model. */
export function screenReply(text: string): 'unsafe' | 'spam' | 'low_value' | null {
  const reply = text.trim();
  if (!reply) return 'low_value';
  if (hasSecurityThreat(reply)) return 'unsafe';
  if (SPAM.some((pattern) => pattern.test(reply))) return 'spam';
  const links = reply.match(/https?:\/\/\S+/gi) ?? [];
  const words = countWords(reply.replace(/https?:\/\/\S+/gi, ' ').replace(/@\w+/g, ' '));
  if (links.length > 1) return 'spam';
  if (words === 0) return 'low_value';
  if (links.length === 1 && words < 4) return 'spam';
  return words < 3 ? 'low_value' : null;
}

/** Replies that ask for money, help, a meeting or a private talk, which only a person can promise. */
const COMMITMENT = [
  /\b(how much|price|pricing|cost|discount|coupon|refund|free trial|plan cost)\b/i,
  /\b(bug|broken|not working|doesn['’]?t work|can['’]?t log ?in|charged|cancel(led)? my|support ticket)\b/i,
  /\b(dm me|message me|email me|book a call|hop on a call|quick call|meeting|demo|calendly)\b/i,
];

const asksForCommitment = (text: string) => COMMITMENT.some((pattern) => pattern.test(text));

export interface ExclusionContext {
  /** Answers go out without the user's review. */
  automatic: boolean;
  /** Accounts of the user's agents on this site: they never answer each other. */
  ownAccounts: ReadonlySet<string>;
  doNotContact: ReadonlySet<string>;
  isSensitive(text: string): boolean;
}

export type SkipReason =
  'own_account' | 'do_not_contact' | 'unsafe' | 'spam' | 'low_value' | 'hostile' | 'author_already_answered';

export type ReplyVerdict =
  | { action: 'skip'; reason: SkipReason }
  | { action: 'needs_you'; reason: NeedsYouEntry['reason'] }
  | { action: 'answer'; flag?: 'asks_for_commitment' };

export function classifyReply(
  { author, text }: Pick<Candidate, 'author' | 'text'>,
  { answeredAuthors }: Pick<OwnedPostRecord, 'answeredAuthors'>,
  { automatic, ownAccounts, doNotContact, isSensitive }: ExclusionContext,
): ReplyVerdict {
  const handle = normHandle(author);
  const skip = (reason: SkipReason) => ({ action: 'skip' as const, reason });
  if (ownAccounts.has(handle)) return skip('own_account');
  if (doNotContact.has(handle)) return skip('do_not_contact');
  const screened = screenReply(text);
  if (screened) return skip(screened);
  if (isHostile(text)) return skip('hostile');
  if (Object.hasOwn(answeredAuthors, handle)) return skip('author_already_answered');
  if (isSensitive(text)) return { action: 'needs_you', reason: 'sensitive_topic' };
  if (!asksForCommitment(text)) return { action: 'answer' };
  return automatic
    ? { action: 'needs_you', reason: 'asks_for_commitment' }
    : { action: 'answer', flag: 'asks_for_commitment' };
}

/** One reply of each person: questions first, then the longest. The others wait for another round. */
export function rankReplies(replies: Candidate[]): Candidate[] {
  const best = new Map<string, Candidate>();
  for (const reply of replies) {
    const known = best.get(reply.author);
    if (!known || worthOf(reply) > worthOf(known)) best.set(reply.author, reply);
  }
  return replies
    .filter((reply) => best.get(reply.author) === reply)
    .sort((one, other) => worthOf(other) - worthOf(one));
}

const QUESTION = /\?|^(how|what|why|when|where|which|who|is|are|do|does|did|can|could|would|should|will)\b/i;

function worthOf({ text }: Candidate): number {
  return (QUESTION.test(text.trim()) ? 100 : 0) + Math.min(60, countWords(text));
}

const MAX_WAITING = 10;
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
  record.needsYou = [entry, ...others].slice(0, MAX_WAITING);
  record.counts.needsYou++;
}

/** Removes replies that the user has answered on the site. */
export function clearAnsweredNeedsYou(record: OwnedPostRecord, replies: ownPosts.ReplyCandidate[]): void {
  const answered = new Set(replies.filter(({ ownerReplied }) => ownerReplied).map(({ id }) => id));
  record.needsYou = record.needsYou.filter(({ id }) => !answered.has(id));
}
