// The record of each of the user's posts that is watched for replies. These functions only change values: the
// caller reads and writes the agent's state.

import { DAY, MINUTE, type Ms, type OwnedPostRecord } from '../../shared/shared.ts';
import { ownPosts } from '../../sites/sites.ts';

/** Shorter than the time between two rounds, so that a post checked in one round is due again in the next. */
const BETWEEN_CHECKS_MS = 15 * MINUTE;
const MAX_ACTIVE = 20;
const MAX_DUE = 5;
const STOPPED_KEPT_MS = 30 * DAY;
/** More than one look at a post can show: a forgotten reply would be handled again. */
const MAX_KNOWN_REPLIES = 2000;
/** One missing post can mean a slow page. After two in a row, the post is gone. */
const MAX_MISSES = 2;
const PUBLISHING_MS = 30 * MINUTE;

export type StopReason =
  | 'age_72h'
  | 'post_unavailable'
  | 'replies_disabled'
  | 'account_mismatch'
  | 'disabled'
  | 'evicted'
  | 'manual';

/** A new record is due at once: the post may have replies already. */
export function makeRecord(
  post: Pick<
    OwnedPostRecord,
    'platform' | 'postId' | 'postUrl' | 'postText' | 'publishedAt' | 'account' | 'replyAgentId'
  >,
): OwnedPostRecord {
  return {
    ...post,
    status: 'active',
    lastNewReplyAt: null,
    lastCheckedAt: null,
    nextCheckAt: null,
    stopReason: null,
    stoppedAt: null,
    unavailableStreak: 0,
    seenReplyIds: {},
    observedReplyIds: {},
    answeredAuthors: {},
    needsYou: [],
    counts: { answered: 0, drafted: 0, skippedManual: 0, skippedSpam: 0, skippedExcluded: 0, needsYou: 0 },
  };
}

export const isSamePost = (
  one: Pick<OwnedPostRecord, 'platform' | 'postId'>,
  other: Pick<OwnedPostRecord, 'platform' | 'postId'>,
) => one.platform === other.platform && one.postId === other.postId;

/** Adds a post; false when it is known already, even if it was stopped. */
export function registerPost(
  state: { ownedPosts: OwnedPostRecord[] },
  record: OwnedPostRecord,
  now: Ms = Date.now(),
): boolean {
  if (state.ownedPosts.some((known) => isSamePost(known, record))) return false;
  const posts = [record, ...state.ownedPosts].sort(newestFirst);
  const active = posts.filter(({ status }) => status === 'active');
  for (const surplus of active.slice(MAX_ACTIVE)) stopRecord(surplus, 'evicted', now);
  state.ownedPosts = posts.filter(
    ({ status, stoppedAt, needsYou }) =>
      status === 'active' || !stoppedAt || now - stoppedAt < STOPPED_KEPT_MS || needsYou.length > 0,
  );
  return true;
}

export function stopRecord(record: OwnedPostRecord, reason: StopReason, now: Ms = Date.now()): void {
  Object.assign(record, { status: 'stopped', stopReason: reason, stoppedAt: now, nextCheckAt: null });
}

/**
 * Watches posts again that were stopped while the user had this switched off, or while the agent's account
 * name was another one, such as a mistyped one. False when there were none.
 */
export function watchAgain(records: OwnedPostRecord[], account: string): boolean {
  const back = records.filter(
    (record) =>
      !isOver(record) &&
      (record.stopReason === 'disabled' ||
        (record.stopReason === 'account_mismatch' && record.account === account)),
  );
  for (const record of back) {
    Object.assign(record, { status: 'active', stopReason: null, stoppedAt: null, nextCheckAt: null });
  }
  return back.length > 0;
}

/** Answers come too late now. */
export const isOver = ({ publishedAt }: OwnedPostRecord, now: Ms = Date.now()): boolean =>
  now >= (publishedAt || 0) + ownPosts.WATCHED_MS;

/**
 * `due`: posts whose replies are to be read now, first those that have waited longest. `expired`: posts that
 * were read to their end. The computer may have been off, so a post is read once more after its time.
 */
export function dueRecords(records: OwnedPostRecord[], now: Ms = Date.now()) {
  const active = records.filter(({ status }) => status === 'active');
  const isExpired = (record: OwnedPostRecord) => isOver(record, record.lastCheckedAt ?? 0);
  const due = active
    .filter((record) => !isExpired(record) && now >= (record.nextCheckAt ?? 0))
    .sort((one, other) => (one.nextCheckAt ?? 0) - (other.nextCheckAt ?? 0) || newestFirst(one, other));
  return { due: due.slice(0, MAX_DUE), expired: active.filter(isExpired) };
}

export type CheckOutcome =
  { kind: 'ok'; newReplyIds: string[] } | { kind: 'unavailable' | 'locked' | 'failed' };

export function applyCheck(record: OwnedPostRecord, outcome: CheckOutcome, now: Ms = Date.now()): void {
  record.lastCheckedAt = now;
  record.nextCheckAt = now + BETWEEN_CHECKS_MS;
  if (outcome.kind === 'locked') stopRecord(record, 'replies_disabled', now);
  if (outcome.kind === 'unavailable') {
    record.unavailableStreak++;
    if (record.unavailableStreak >= MAX_MISSES) stopRecord(record, 'post_unavailable', now);
  }
  if (outcome.kind !== 'ok') return;
  record.unavailableStreak = 0;
  if (outcome.newReplyIds.length === 0) return;
  record.lastNewReplyAt = now;
  for (const id of outcome.newReplyIds) record.observedReplyIds[id] = now;
  record.observedReplyIds = latest(record.observedReplyIds, (at) => at);
}

/** Marks a reply as handled, so that it is not looked at again. */
export function markSeen(record: OwnedPostRecord, id: string, disposition: string, now: Ms = Date.now()) {
  record.seenReplyIds[id] = { d: disposition, at: now };
  record.seenReplyIds = latest(record.seenReplyIds, ({ at }) => at);
}

/**
 * Forgets answers that were being sent when the application ended, so that their replies are looked at again.
 * If an answer was sent, it appears there as the user's own.
 */
export function releaseStalePublishing(record: OwnedPostRecord, now: Ms = Date.now()): string[] {
  const stale = Object.entries(record.seenReplyIds)
    .filter(([, { d, at }]) => d === 'publishing' && now - at > PUBLISHING_MS)
    .map(([id]) => id);
  for (const id of stale) delete record.seenReplyIds[id];
  return stale;
}

function latest<Value>(map: Record<string, Value>, timeOf: (value: Value) => Ms): Record<string, Value> {
  const entries = Object.entries(map);
  if (entries.length <= MAX_KNOWN_REPLIES) return map;
  const newest = entries.sort(([, one], [, other]) => timeOf(other) - timeOf(one));
  return Object.fromEntries(newest.slice(0, MAX_KNOWN_REPLIES));
}

const newestFirst = (one: OwnedPostRecord, other: OwnedPostRecord) =>
  (other.publishedAt || 0) - (one.publishedAt || 0);
