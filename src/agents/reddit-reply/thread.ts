// Opens a promising post, and finds out whether there is anybody to answer.

import { reddit } from '../../sites/sites.ts';
import { confirmAccount, hasSecurityThreat, isTaken, say } from '../common/common.ts';
import { publisher } from './publisher.ts';
import type { RedditWork } from './settings.ts';
import { minutesSince, type Thread } from './signals.ts';
import {
  changeState,
  loadState,
  postKey,
  REPLIED_KEPT_MS,
  recordPost,
  recordSkipped,
  recordThreat,
} from './state.ts';
import { pickReplyTarget } from './targeting.ts';

export interface Opening extends Thread {
  /** The comment to answer; without one, the post's author is answered. */
  comment?: reddit.ScrapedComment;
  /** Why this person is answered, in words for the user. */
  reason: string;
}

/** Why a post is not answered, in words for the log. */
export const REFUSALS = {
  'no-post': 'no post',
  'own-post': 'your own post',
  nsfw: 'nsfw',
  locked: 'locked',
  archived: 'archived',
  stickied: 'stickied',
  answered: 'already answered',
  'too-new': 'too new',
  'too-old': 'too old',
  sensitive: 'sensitive topic',
  'no-target': 'no target',
} satisfies Record<reddit.PostSkip, string> & Record<string, string>;

export interface Refusal {
  refused: keyof typeof REFUSALS;
  /** Why there is nobody to answer. */
  reason?: string;
}

/** Opens a post. If it is refused, searches skip it for a while. Throws if the post cannot be read. */
export async function openThread(
  work: RedditWork,
  url: string,
  { anyAge = false } = {},
): Promise<Opening | Refusal> {
  const { page, config, persona, stateFile } = work;
  const now = new Date().toISOString();
  function refuse(refused: Refusal['refused'], reason?: string): Refusal {
    changeState(stateFile, (state) => recordSkipped(state, url, now));
    return { refused, reason };
  }

  // The user may have rejected the post after it was found.
  if (postKey(url) in loadState(stateFile).repliedThreadUrls) return { refused: 'answered' };
  await reddit.openPost(page, url);
  // A block page says nothing about the post, and loading more pages would make it worse.
  if (await reddit.detectBlockPage(page)) throw new reddit.SoftLimitError('reading a thread');
  const redditUsername = await confirmAccount(work, 'reddit', persona.redditUsername);
  const post = await reddit.inspectPost(page, redditUsername);
  if (post.skip) return refuse(post.skip);
  // An earlier reply that could not be confirmed may be here.
  if (await reddit.findOwnCommentSince(page, redditUsername, Date.now() - REPLIED_KEPT_MS)) {
    changeState(stateFile, (state) => recordPost(state, url, now));
    return { refused: 'answered' };
  }

  const { author, title, body, created } = post;
  const ageMinutes = minutesSince(created);
  if (ageMinutes !== undefined && !anyAge) {
    if (ageMinutes < config.minPostAgeMinutes) return refuse('too-new');
    if (ageMinutes > config.maxPostAgeDays * 24 * 60) return refuse('too-old');
  }
  if (hasSecurityThreat(body)) {
    changeState(stateFile, (state) => recordThreat(state, url, now));
    return { refused: 'sensitive' };
  }

  /** True for a person who was answered recently. They are left alone in other threads, too. */
  const wasRecentlyAnswered = (person: string) =>
    isTaken(work, publisher, { postAuthor: person }, redditUsername);
  const replyTarget = wasRecentlyAnswered(author) ? 'comments' : config.replyTarget;
  if (wasRecentlyAnswered(author) && config.replyTarget === 'posts') return refuse('answered');
  const found = await reddit.scrapeComments(page, redditUsername, config.triggerKeywords);
  if ([author, ...found.map((comment) => comment.author)].every(wasRecentlyAnswered))
    return refuse('answered');
  const comments = found.filter(
    ({ author, text }) => !hasSecurityThreat(text) && !wasRecentlyAnswered(author),
  );
  say(work, weighing(comments));
  const thread = { title, author, body, ageMinutes, comments };
  const target = await pickReplyTarget({ ...work, config: { ...config, replyTarget } }, thread);
  const { reason } = target;
  if (target.kind === 'skip') return refuse('no-target', reason);
  const comment = target.kind === 'comment' ? target.comment : undefined;
  const whom = comment ? `u/${comment.author}` : `the post itself${author && ` (u/${author})`}`;
  say(work, `Replying to ${whom} — ${reason}. Writing the draft...`);
  return { ...thread, comment, reason };
}

function weighing(comments: reddit.ScrapedComment[]): string {
  if (comments.length === 0)
    return 'No comment to answer — checking whether the post itself is worth answering...';
  const relevant = comments.filter((comment) => comment.relevant).length;
  const topics = relevant > 0 ? `, ${relevant} mentioning your topics` : '';
  return `Weighing the post itself against ${comments.length} comment(s)${topics}...`;
}
