// Answers the chosen posts one after the other, at a human pace, and keeps the books.

import { RateLimitError } from '../../browser/browser.ts';
import { capturePostImage, llmStatsForEntry } from '../../generation/generation.ts';
import type { StateLogEntry, ThreadNode } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { addToMemory, isLeftToUser, rest, say } from '../common/common.ts';
import { contextOf } from './drafts.ts';
import { RATE_LIMIT_REST_MS } from './limits.ts';
import { sendReply } from './sending.ts';
import type { RedditWork } from './settings.ts';
import {
  changeState,
  enterReply,
  enterSkipped,
  loadState,
  postKey,
  subredditKey,
  writtenIn,
} from './state.ts';
import { type Opening, openThread } from './thread.ts';
import { mayMentionIn, mentionsProduct, type Occasion, writeReply } from './writing.ts';

/** Gives how many replies stand on Reddit now. */
export async function answerAll(work: RedditWork, posts: reddit.ListingRow[]): Promise<number> {
  // The state is asked for anew on each call, so a reply that `record` has just entered counts at
  // once. With a limit of 10 and 9 replies entered, one more ends the loop before the next post is
  // opened.
  const { config, stateFile } = work;
  const isDayDone = () => loadState(stateFile).redditReplyCount >= config.commentLimitPerDay;
  let written = 0;
  for (const post of posts) {
    if (isDayDone() || config.shouldStop?.()) break;
    // Only a reply that was sent leads to the cooldown below; a skipped post goes straight on to
    // the next one.
    if (!(await answer(work, post))) continue;
    written++;
    if (written < posts.length && !isDayDone()) {
      // Gives at least 30 and just under 60 seconds: a random value of 0.5 makes 45,000 ms, logged
      // as 45s.
      const ms = 30_000 + Math.random() * 30_000;
      say(work, `Cooling down ${Math.round(ms / 1000)}s before next reply...`);
      await rest(work, ms);
    }
  }
  return written;
}

/** Whether a reply stands there now. */
async function answer(work: RedditWork, post: reddit.ListingRow): Promise<boolean> {
  const { url, title } = post;
  const subreddit = subredditKey(post);
  const limit = work.config.repliesPerSubredditPerDay;
  // Checked before the post is opened, so a community at its cap costs no page load. `record`
  // enters replies under the same `subredditKey`, which this count depends on. With a cap of 2 and
  // 2 replies entered, a third post there is skipped; a cap of 0 skips them all.
  if (writtenIn(loadState(work.stateFile), subreddit).count >= limit) {
    say(work, `r/${subreddit} reply cap (${limit}) hit, skipping.`);
    return false;
  }
  say(work, `Loading: "${title}" (r/${post.subreddit ?? '?'})`);
  const thread = await openThread(work, url);
  // A refusal with a reason is logged with that reason, and one without it by its category. A
  // sensitive topic without a reason gets no line here.
  if ('refused' in thread) {
    const { refused, reason } = thread;
    if (reason) say(work, `Skipped "${title}" — ${reason}.`);
    else if (refused !== 'sensitive topic') say(work, `Skipped (${refused}): "${title}"`);
    return false;
  }
  // While the model thinks, whoever watches can go elsewhere.
  await reddit.returnToPost(work.page, url);
  // The image and the community rules are read from the current page, so the browser has to be
  // back on this post first.
  const reply = await write(work, await readOccasion(work, thread, subreddit));
  if (!reply) return false;
  // A draft left to the user ends here as false: it is neither sent nor recorded, and uses up none
  // of the daily limit.
  if (isLeftToUser(work, { type: 'reply', content: reply, context: contextOf(post, thread) })) return false;
  // `record` must come after a successful `send`, or failed replies would count toward the limits.
  // A `RateLimitError` is not caught here or in `answerAll`, so it also drops the remaining posts.
  if (!(await send(work, url, thread, reply))) return false;
  record(work, post, thread, reply);
  return true;
}

/** All that the model should know. */
async function readOccasion(work: RedditWork, thread: Opening, subreddit: string): Promise<Occasion> {
  const { page, config } = work;
  const { body, comment, comments } = thread;
  // Compares object identity, so `comment` must be the very object from `comments`, not a copy.
  // When the post itself is answered, `comment` is undefined and nothing is filtered out.
  const others = comments.filter((other) => other !== comment).slice(0, 5);
  const mayMention = mayMentionIn(work, subreddit);
  const image = await capturePostImage(page, { selector: reddit.postElement }, config);
  if (image) say(work, 'Captured post image for vision');
  const rules = await reddit.scrapeSubredditRules(page);
  if (rules) say(work, 'Read subreddit rules for context');
  // Without a chosen comment the author is that of the post. The other comments add at most 5
  // times 200 characters.
  return {
    post: body,
    comment: comment?.text,
    author: comment?.author ?? thread.author,
    mayMention,
    image,
    subredditRules: rules,
    otherComments: others.map(({ text }) => text.slice(0, 200)),
  };
}

/** Undefined when the model gives nothing usable. */
async function write(work: RedditWork, occasion: Occasion): Promise<string | undefined> {
  // Anything under five characters counts as empty: "Yes." is asked for again, "Sure." passes.
  const isEmpty = (text: string) => text.length < 5;
  let reply = await writeReply(work, occasion);
  if (isEmpty(reply)) {
    say(work, 'Reply came back empty — retrying in 30s...', 'warn');
    await rest(work, 30_000);
    // There is one retry only; a second short text makes `answer` skip the post.
    reply = await writeReply(work, occasion);
  }
  if (isEmpty(reply)) {
    say(work, 'Supervisor returned an empty reply, skipping.', 'warn');
    return undefined;
  }
  say(work, `Reply (${reply.length} chars): ${reply.slice(0, 120)}...`);
  return reply;
}

/** Whether the reply stands on Reddit. Throws when Reddit says that the account writes too much. */
async function send(
  work: RedditWork,
  url: string,
  { title, comment }: Opening,
  text: string,
): Promise<boolean> {
  // No chosen comment means that the reply goes to the post itself.
  const to = comment ?? ({ kind: 'root' } as const);
  const result = await sendReply(work, { url, to, text, isReviewed: false });
  if (result.ok) return true;
  const { reason, error, mayBeOut } = result;
  if (reason === 'rate-limited') {
    const until = new Date(Date.now() + RATE_LIMIT_REST_MS).toISOString();
    // The deadline is saved before the throw, because the error ends the whole run of posts and
    // nothing after it in this loop would store it.
    changeState(work.stateFile, (state) => {
      state.rateLimitedUntil = until;
    });
    say(work, `Reddit rate-limit detected. Pausing until ${until}.`, 'warn');
    throw new RateLimitError('reddit', 'Reddit rate-limited');
  }
  if (reason === 'target-gone') {
    // A vanished comment puts the post among the skipped ones. The branches below only log.
    changeState(work.stateFile, (state) => enterSkipped(state, url, new Date().toISOString()));
    say(work, `Skipped "${title}" — the chosen comment vanished.`);
  } else if (reason === 'withheld' || reason === 'other-account' || reason === 'held-back') {
    say(work, error ?? reason, 'warn');
  } else if (mayBeOut) {
    say(work, 'Reddit did not show the reply, but it may stand there. This post is left alone.', 'warn');
  } else {
    say(work, `Reply did not post (${reason}). Skipping.`, 'warn');
  }
  return false;
}

/**
 * Enters a sent reply in the state, then in the memory, then tells the listeners. Call it once per
 * reply, since each call raises the daily count.
 */
function record(work: RedditWork, post: reddit.ListingRow, thread: Opening, reply: string): void {
  const { persona, config, emit, stateFile } = work;
  const { comment } = thread;
  // One timestamp serves the log entry, the reply entry and `lastActionAt`, so the three agree.
  const at = new Date().toISOString();
  const subreddit = subredditKey(post);
  const url = postKey(post.url);
  const entry: StateLogEntry = {
    type: 'reply',
    subreddit,
    title: post.title,
    url,
    reply,
    targetKind: comment ? 'comment' : 'root',
    targetComment: comment?.text,
    at,
    thread: conversation(thread),
    ...llmStatsForEntry(config),
  };
  const product = { productDesc: persona.productDesc, mentionPhrase: config.mentionPhrase };
  // Count, reply entry and log change in a single step, so that they stay in line with each other.
  // Whether the product is mentioned is judged from the final text, not from whether a mention was
  // allowed.
  changeState(stateFile, (state) => {
    state.redditReplyCount++;
    enterReply(state, { url, subreddit, mentionsProduct: mentionsProduct(reply, product) }, at);
    state.lastActionAt = at;
    state.log.push(entry);
  });
  addToMemory(work, { platform: 'reddit', type: 'reply', content: reply, context: `r/${subreddit}` });
  emit('action', entry);
}

/**
 * Gives the post alone, or the post followed by the answered comment. A missing post author stays
 * missing instead of turning into "u/undefined".
 */
function conversation({ author, body, comment }: Opening): ThreadNode[] {
  const root: ThreadNode = { role: 'root', author: author && `u/${author}`, text: body };
  return comment ? [root, { role: 'parent', author: `u/${comment.author}`, text: comment.text }] : [root];
}
