// Decides how long and how often a post is checked, and what each check changes. These functions only change
// values: the caller reads and writes the state.

import { HOUR, type Ms, type PublishedRedditPost, type RedditRemoval } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { hasSecurityThreat } from '../common/common.ts';
import { placeKey, type State } from './state.ts';

const NURTURE_MAX_IDLE_MS = 72 * HOUR;
const ID_LENGTH = 500;

/** The longer no new person comments, the less often a post is checked. */
export function nurtureIntervalHrs(emptyChecks = 0): 2 | 4 | 8 {
  return emptyChecks >= 4 ? 8 : emptyChecks >= 2 ? 4 : 2;
}

export type NurtureDecision =
  | { stopped: true; check: false; reason: string }
  | { stopped: false; check: boolean; reason: 'due' | 'not_due'; nextCheckAt: Ms };

export function nurtureDecision(post: PublishedRedditPost, now: Ms = Date.now()): NurtureDecision {
  const { url, nurtureStatus, moderationStatus, nextNurtureCheckAt } = post;
  const stopped = (reason: string) => ({ stopped: true, check: false, reason }) as const;
  if (!url) return stopped('missing_url');
  if (nurtureStatus === 'stopped') return stopped(post.nurtureStopReason || 'manual');
  if (moderationStatus === 'removed') return stopped(post.moderationReason || 'moderator_removed');
  const lastLife = post.lastCommentAt || post.publishedAt;
  if (lastLife && now - lastLife >= NURTURE_MAX_IDLE_MS) return stopped('inactive_72h');
  const check = !nextNurtureCheckAt || nextNurtureCheckAt <= now;
  return { stopped: false, check, reason: check ? 'due' : 'not_due', nextCheckAt: nextNurtureCheckAt ?? now };
}

export function stopNurture(post: PublishedRedditPost, reason: string, now: Ms = Date.now()): void {
  post.nurtureStatus = 'stopped';
  post.nurtureStopReason = reason;
  post.nurtureStoppedAt = now;
  delete post.nextNurtureCheckAt;
}

export function resumeNurture(post: PublishedRedditPost, now: Ms = Date.now()): void {
  post.nurtureStatus = 'active';
  delete post.nurtureStopReason;
  delete post.nurtureStoppedAt;
  post.consecutiveEmptyChecks = 0;
  post.nurtureIntervalHrs = 2;
  post.nextNurtureCheckAt = now;
}

/**
 * True when the user stopped watching the post, or moderators removed it: its commenters are no longer
 * written to.
 */
export const isGivenUp = ({ moderationStatus, nurtureStopReason }: PublishedRedditPost): boolean =>
  moderationStatus === 'removed' || nurtureStopReason === 'manual';

export interface Commenters {
  /** One comment of each new person. */
  dmCandidates: reddit.HarvestedComment[];
  /** Comments that the user has not answered. */
  replyCandidates: reddit.HarvestedComment[];
  answeredByOwner: reddit.HarvestedComment[];
}

/** Takes one comment of each person, if possible one without an answer. */
export function partitionCommenters(
  comments: reddit.HarvestedComment[],
  ownUsername: string,
  seen: Record<string, Ms> = {},
): Commenters {
  const found = new Map<string, reddit.HarvestedComment>();
  for (const comment of comments) {
    const author = reddit.userName(comment.author);
    const id = commentId(comment);
    if (!author || reddit.sameUser(author, ownUsername) || id in seen) continue;
    const key = author.toLowerCase();
    const held = found.get(key);
    if (!held || (held.ownerReplied && !comment.ownerReplied)) found.set(key, { ...comment, author, id });
  }
  const dmCandidates = [...found.values()];
  return {
    dmCandidates,
    replyCandidates: dmCandidates.filter(({ ownerReplied }) => !ownerReplied),
    answeredByOwner: dmCandidates.filter(({ ownerReplied }) => ownerReplied),
  };
}

export function commentId({ id, author, text }: reddit.HarvestedComment): string {
  return id || `${reddit.userName(author)}:${text}`.slice(0, ID_LENGTH);
}

/** What a check of a post's page showed. */
export interface Sighting {
  verdict: reddit.ModerationVerdict;
  /** Why the post takes no more comments. */
  closed?: 'locked' | 'archived';
  /** The post's author. */
  owner: string;
  comments: reddit.HarvestedComment[];
}

/**
 * Stores what a check showed. Returns how many people are new, and how many of them the user has answered.
 */
export function recordSighting(
  state: State,
  url: string,
  { verdict, closed, owner, comments }: Sighting,
  now: Ms = Date.now(),
): { fresh: number; answered: number; stopped?: string } {
  const nobody = { fresh: 0, answered: 0 };
  const post = recordVerdict(state, url, verdict, now);
  if (!post || verdict.status !== 'active' || post.moderationStatus === 'removed') return nobody;
  // The user may have stopped watching the post in the meantime.
  if (post.nurtureStatus === 'stopped') return nobody;
  if (closed) {
    stopNurture(post, closed, now);
    return { ...nobody, stopped: closed };
  }

  const people = partitionCommenters(comments, owner, state.seenCommentIds);
  const fresh = people.dmCandidates.length;
  // Records all comments, including further ones by the same people.
  for (const comment of comments) state.seenCommentIds[commentId(comment)] ??= now;
  for (const { id, text } of people.replyCandidates) {
    if (!hasSecurityThreat(text)) state.awaitingReply[id] = url;
  }
  for (const comment of comments) if (comment.ownerReplied) delete state.awaitingReply[commentId(comment)];
  if (fresh > 0) {
    state.handOffs[url] = (state.handOffs[url] ?? 0) + fresh;
    post.lastCommentAt = now;
  }
  post.consecutiveEmptyChecks = fresh > 0 ? 0 : post.consecutiveEmptyChecks + 1;
  post.nurtureIntervalHrs = nurtureIntervalHrs(post.consecutiveEmptyChecks);
  post.lastNurtureCheckAt = now;
  post.nextNurtureCheckAt = now + post.nurtureIntervalHrs * HOUR;
  return { fresh, answered: people.answeredByOwner.length };
}

/**
 * Stores what the moderators did. A removal is final: if a later page does not show it, that page may not
 * have loaded fully.
 */
export function recordVerdict(
  state: State,
  url: string,
  { status, reason, message }: reddit.ModerationVerdict,
  now: Ms = Date.now(),
): PublishedRedditPost | undefined {
  const post = state.publishedPosts.find((other) => other.url === url);
  if (!post) return undefined;
  post.moderationCheckedAt = now;
  if (post.moderationStatus === 'removed') return post;
  post.moderationStatus = status;
  post.moderationReason = reason;
  post.moderationMessage = message;
  if (status !== 'removed') return post;

  post.removedAt = now;
  stopNurture(post, reason, now);
  if (reason === 'relevant_url_required') learnRequirement(state, post.subreddit, message, now);
  const entry = state.log.findLast((entry) => entry.url === url);
  const [title, body] = [post.title || entry?.title || '', post.body || entry?.post || ''];
  const { subreddit } = post;
  state.untoldRemovals.push({ status, reason, message, url, subreddit, title, body, removedAt: now });
  return post;
}

/** Records that every later post in this community needs a link. */
function learnRequirement(
  { research }: Pick<State, 'research'>,
  subreddit: string,
  message: string,
  now: Ms,
): void {
  const study = research[placeKey(subreddit)];
  if (!study) return;
  const rule = `Observed AutoModerator requirement: ${message}`;
  if (!study.rules.includes(rule)) study.rules.push(rule);
  study.researchedAt = now;
  study.linkPolicy = {
    mode: 'required',
    source: 'moderation',
    reason: 'AutoModerator removed a post because a relevant URL is required.',
    linkedExamples: study.linkPolicy?.linkedExamples ?? 0,
    studied: study.linkPolicy?.studied ?? study.examples.length,
  };
}

/** What the agent learns from a removal. */
export function lessonOf({ reason, message }: RedditRemoval): string {
  return reason === 'relevant_url_required'
    ? `Reddit reported the exact requirement: ${message}. Future posts in this subreddit must include the configured product URL.`
    : `Reddit reported: ${message}. No specific moderator rule was provided.`;
}
