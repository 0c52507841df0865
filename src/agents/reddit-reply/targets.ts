// Finds the posts that are worth a reply, and whom to answer there, for runs, drafts and trials.

import { RateLimitError } from '../../browser/browser.ts';
import type { FindOptions, Target } from '../../engine/engine.ts';
import { capturePostImage, isDailyLimit } from '../../generation/generation.ts';
import { excerpt, friendlyRunError, messageOf } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { confirmAccount, failsAgain, isTaken, reportBlocked, say, whySiteRests } from '../common/common.ts';
import { rulesOf } from './communities.ts';
import { takeRest } from './limits.ts';
import { publisher } from './publisher.ts';
import { findPosts, forbidden } from './search.ts';
import { pickTopPosts } from './selection.ts';
import type { RedditWork } from './settings.ts';
import {
  changeState,
  loadState,
  postKey,
  REPLIED_KEPT_MS,
  recordSkipped,
  subredditKey,
  writtenIn,
} from './state.ts';
import { type Opening, openThread, REFUSALS } from './thread.ts';

/**
 * Caps how much of a community's rule is quoted in the blocked report, since `ai` can be a long
 * passage.
 */
const LONGEST_RULE = 100;
/**
 * Goes into `unreadBecause` for a target of a run when the rules gave no answer either way, so the
 * target is returned with this reason attached.
 */
const unclear = (place: string) => `is for r/${place}, whose rules could not be checked`;

/** How many posts to open before giving up, since everybody in a post may have been answered recently. */
const MAX_OPENED = 3;

/**
 * Nothing is opened while the site rests: the reason is reported and the list is empty. Callers
 * must therefore treat an empty list as a normal outcome, and expect errors to be thrown.
 */
export async function findTargets(work: RedditWork, options: FindOptions): Promise<Target[]> {
  const rest = whySiteRests(work);
  if (rest) {
    reportBlocked(work, rest, 'warn');
    return [];
  }
  try {
    // The `await` matters: without it, a rejected search would bypass the catch block and no rest
    // would be taken.
    return await search(work, options);
  } catch (error) {
    // Both errors start a rest here, wherever in the search they arose, and are then thrown on so
    // that the caller still sees the failure. A daily limit passes through without a rest.
    if (error instanceof reddit.SoftLimitError || error instanceof RateLimitError) takeRest(work);
    throw error;
  }
}

async function search(work: RedditWork, { max = 1 }: FindOptions): Promise<Target[]> {
  const isRun = work.gate.trigger === 'run';
  // Opening more posts than are wanted leaves spares for refusals: with `max` 1 the shortlist may
  // have 3 posts, with `max` 5 it may have 5.
  const opened = Math.max(max, MAX_OPENED);
  const known = await findAnswered(work);
  const closed = forbidden(loadState(work.stateFile));
  // Own comments are matched by post id, since their addresses need not equal the one in the
  // listing.
  const isOut = (post: reddit.ListingRow) =>
    known.posts.has(reddit.postIdOf(post.url)) ||
    closed.includes(subredditKey(post)) ||
    isTaken(work, publisher, { postUrl: post.url }, known.account);
  // With `max` 1 this passes 2 in a run, and 2 * 3 = 6 otherwise. With `max` 5 outside a run, 10
  // is cut to 8.
  const candidates = await findPosts(work, Math.min(2 * (isRun ? max : opened), 8), isOut);
  if (candidates.length === 0) {
    const { subreddits, useGlobalSearch } = work.config;
    // The stronger report is only right when the closed communities explain the empty result, so
    // global search must be off and no listed community may be open. Names from the settings are
    // lowercased to match the stored keys.
    if (
      closed.length > 0 &&
      !useGlobalSearch &&
      subreddits.every((name) => closed.includes(name.toLowerCase()))
    ) {
      reportBlocked(work, ALL_CLOSED, 'warn');
    }
    const then = isRun ? 'Nothing to reply to this cycle. Trying again on the next run.' : NO_CANDIDATES;
    say(work, then);
    return [];
  }
  const shortlist = await pickTopPosts(work, candidates, opened);
  const targets: Target[] = [];
  // Remembers whether the last post that was read failed. `passOver` runs before this is checked,
  // so the second failure is logged and counted for its post too, and only then ends the search.
  let hasFailed = false;
  for (const post of shortlist) {
    // A stop request is noticed between posts, and targets found so far are still returned.
    if (targets.length >= max || work.config.shouldStop?.()) break;
    // Checked before the post is opened, so a community without room costs no page load.
    if (!hasRoom(work, post, targets)) continue;
    try {
      const target = await readTarget(work, post);
      // A refused post also resets this, because its page did load. Failure, refusal, failure goes
      // on; failure, failure throws.
      hasFailed = false;
      if (target) targets.push(target);
    } catch (error) {
      // After two failures in a row, the cause is probably not the single post.
      if (isOfTheSite(error) || !passOver(work, post, error) || hasFailed) throw error;
      hasFailed = true;
    }
  }
  if (targets.length === 0) say(work, isRun ? 'Nothing worth replying to this cycle.' : NO_FIT);
  return targets;
}

const ALL_CLOSED = 'All its communities forbid what an AI wrote. Choose others in its settings.';
const NO_CANDIDATES = 'No candidate posts matched — nothing to draft.';
const NO_FIT = 'None of the candidates were a good fit.';

/**
 * These errors would meet the next post as well, so they end the loop at once and are not held
 * against the post that happened to be open.
 */
const isOfTheSite = (error: unknown) =>
  error instanceof reddit.SoftLimitError || error instanceof RateLimitError || isDailyLimit(error);

/** Skips a post whose page did not load. False when the browser's page was closed. */
function passOver({ page, ...work }: RedditWork, { url, title }: reddit.ListingRow, error: unknown): boolean {
  // The post is recorded as skipped only when `failsAgain` says so; otherwise this function just
  // logs the failure.
  if (failsAgain(work, postKey(url), error)) {
    changeState(work.stateFile, (state) => recordSkipped(state, url, new Date().toISOString()));
  }
  say(work, `"${title}" does not load: ${friendlyRunError(messageOf(error))}`, 'warn');
  // With the page closed no further post can load, so false makes the caller throw the original
  // error.
  return !page.isClosed();
}

/** The posts where the account wrote recently, through any agent or by hand. */
async function findAnswered(work: RedditWork): Promise<{ account: string; posts: Set<string | undefined> }> {
  const { page, persona } = work;
  const posts = new Set<string | undefined>();
  // Stands outside the try block on purpose of effect: without a confirmed account the search must
  // fail, while unreadable comments only cost the early filter.
  const account = await confirmAccount(work, 'reddit', persona.redditUsername, { mayLeave: true });
  try {
    const oldest = Date.now() - REPLIED_KEPT_MS;
    for (const { url, at } of await reddit.readOwnComments(page, account)) {
      // The negation keeps comments whose time is unknown: a comparison with NaN or undefined is
      // false, so they count as recent.
      if (!(at < oldest)) posts.add(reddit.postIdOf(url));
    }
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    // Each thread is looked through again before anything is written there.
    console.warn(`[reddit-reply] own comments: ${messageOf(error)}`);
  }
  // An address without a post id adds undefined. Left in the set, it would rule out every listed
  // post whose own id cannot be read.
  posts.delete(undefined);
  return { account, posts };
}

/** Whether the community may get another reply today. */
function hasRoom(work: RedditWork, post: reddit.ListingRow, found: Target[]): boolean {
  const limit = work.config.repliesPerSubredditPerDay;
  const place = subredditKey(post);
  // Targets found earlier in this search are not written yet, so the stored count lacks them.
  const planned = found.filter(({ context }) => subredditKey({ subreddit: context.subreddit }) === place);
  // With a limit of 2, one reply written today and one target already found, 1 + 1 < 2 is false
  // and the post is skipped.
  if (writtenIn(loadState(work.stateFile), place).count + planned.length < limit) return true;
  say(work, `r/${place} reply cap (${limit}) hit, skipping.`);
  return false;
}

async function readTarget(work: RedditWork, post: reddit.ListingRow): Promise<Target | undefined> {
  const { page, config } = work;
  const { url, title, subreddit } = post;
  say(work, `Loading: "${title}" (r/${subreddit ?? '?'})`);
  // The age limits from the settings bind only runs; drafts and trials accept a post of any age.
  const thread = await openThread(work, url, { anyAge: work.gate.trigger !== 'run' });
  if ('refused' in thread) {
    const { refused, reason } = thread;
    // `openThread` gives a reason only when there is nobody to answer. Other refusals get their
    // fixed wording, except that a sensitive topic is not logged in a run.
    if (reason) say(work, `Skipped "${title}" — ${reason}.`);
    else if (refused !== 'sensitive' || work.gate.trigger !== 'run')
      say(work, `Skipped (${REFUSALS[refused]}): "${title}"`);
    return undefined;
  }
  // The user may have opened another page in the meantime.
  await reddit.returnToPost(page, url);
  const place = subredditKey(post);
  const { rules, ai } = await rulesOf(work, place);
  // A text here is the rule that forbids AI writing, and drops the post. Undefined means that the
  // rules could not be checked, which does not stop the target.
  if (ai) {
    reportBlocked(work, `r/${place} forbids what an AI wrote: "${excerpt(ai, LONGEST_RULE)}"`, 'warn');
    return undefined;
  }
  const image = await capturePostImage(page, { selector: reddit.postElement }, config);
  // When the post itself is answered, `thread.comment` is undefined and nothing is left out.
  // `openThread` has already removed threatening texts and people answered recently.
  const others = thread.comments.filter((other) => other !== thread.comment).slice(0, 5);
  return {
    id: postKey(url),
    reason: thread.reason,
    context: {
      ...contextOf(post, thread),
      ...(ai === undefined && work.gate.trigger === 'run' && { unreadBecause: unclear(place) }),
    },
    image: image?.data,
    around: { rules, comments: others.map(({ text }) => text.slice(0, 200)) },
  };
}

/**
 * `author` holds the community, and the person is in `postAuthor`. Without a comment the kind is
 * `root`, the index -1 and the comment's texts are empty; `writeFor` relies on that to fall back
 * to the post's author.
 */
function contextOf(
  { url: postUrl, subreddit }: reddit.ListingRow,
  { title, body, author, comment }: Opening,
): Target['context'] {
  return {
    postUrl,
    subreddit,
    author: subreddit ? `r/${subreddit}` : '',
    title,
    postText: body,
    postAuthor: author,
    targetKind: comment ? 'comment' : 'root',
    targetCommentIndex: comment?.index ?? -1,
    targetCommentText: comment?.text ?? '',
    targetCommentAuthor: comment?.author ?? '',
    targetCommentUrl: comment?.permalink,
  };
}
