// Comments on one post that the model chose.

import { RateLimitError } from '../../browser/browser.ts';
import {
  capturePostImage,
  isDailyLimit,
  llmStatsForEntry,
  visionEnabled,
} from '../../generation/generation.ts';
import { messageOf, type StateLogEntry } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { addToMemory, isLeftToUser, rest } from '../common/common.ts';
import type { Candidate } from './discovery.ts';
import { contextOf } from './drafts.ts';
import { sendComment } from './sending.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, enterTarget, enterToday, loadState } from './state.ts';
import { writeComment } from './writing.ts';

/**
 * In milliseconds. The retry message in `write` says 30s in words, so the two must change
 * together.
 */
const RETRY_MS = 30_000;

/** `over`: nothing can be written now, whoever is next. */
export async function answer(
  work: FacebookWork,
  candidate: Candidate,
): Promise<'commented' | 'passed' | 'over'> {
  const { stateFile, emit } = work;
  const { key, author, source, permalink: postUrl } = candidate;
  say(work, `Generating comment for ${author} (${source})...`);
  // Enters the key for today, for posts that failed for a reason of their own. Exits that concern
  // the account or the user's decision return without calling it.
  const passOver = () => void changeState(stateFile, (state) => enterToday(state, key));
  const text = await write(work, candidate);
  // An empty text stands for two empty answers, a stop during the wait, or an error that `write`
  // already reported. The post is entered for today in all of these cases.
  if (!text) {
    passOver();
    return 'passed';
  }
  // The user may have turned the post down while the model was thinking.
  if (Object.hasOwn(loadState(stateFile).repliedPostKeys, key)) return 'passed';
  if (isLeftToUser(work, { type: 'comment', content: text, context: contextOf(candidate) })) return 'passed';

  // `isReviewed` is false because the text comes straight from the model and no user has read it.
  const sending = sendComment(work, { post: { postUrl, postKey: key }, text, isReviewed: false });
  const result = await sending.catch((error) => {
    // A post that breaks the page would do so in every run of the day.
    if (!(error instanceof RateLimitError)) passOver();
    throw error;
  });
  // The log entry and the count follow only a confirmed `ok`, so a failed attempt does not raise
  // `commentCount`.
  if (result.ok) {
    record(work, candidate, text);
    return 'commented';
  }
  // A login wall concerns the account and not this post, so `over` is returned without entering
  // the key.
  if (result.reason === 'login_required') {
    say(work, 'Login wall hit — need to log in first.', 'warn');
    emit('status', 'needs-login');
    return 'over';
  }
  if (result.reason === 'withheld') return 'over';
  // The remaining reasons are put down to this post: it is entered for today, and `passed` lets
  // the caller go on with the next one.
  say(work, `Comment failed: ${result.error}`, 'warn');
  passOver();
  return 'passed';
}

/** Empty when nothing good came out of it. */
async function write(work: FacebookWork, candidate: Candidate): Promise<string> {
  const { page, config } = work;
  try {
    const url = candidate.permalink;
    // Captured once and used for both attempts. With vision off, `image` is null and the model
    // gets the text alone.
    const image = visionEnabled(config)
      ? await capturePostImage(page, { url, selector: facebook.postElement }, config)
      : null;
    if (image) say(work, 'Captured post image for vision');
    const text = await writeComment(work, { ...candidate, image });
    if (text) return text;
    say(work, 'Comment came back empty — retrying in 30s...', 'warn');
    await rest(work, RETRY_MS);
    // The stop is read after the rest, since it may have been requested during those 30 seconds.
    // The second attempt then counts as empty, without another call to the model.
    const second = config.shouldStop?.() ? '' : await writeComment(work, { ...candidate, image });
    if (!second) say(work, 'Comment invalid (0 chars), skipping', 'warn');
    return second;
  } catch (error) {
    // These two errors would meet the next post as well. Returned as an empty text, they would
    // make `answer` pass over one post after another.
    if (isDailyLimit(error) || error instanceof RateLimitError) throw error;
    say(work, `Supervisor error: ${messageOf(error)}`, 'warn');
    return '';
  }
}

function record(work: FacebookWork, candidate: Candidate, comment: string): void {
  const { key: postKey, permalink: postUrl, author, source, text } = candidate;
  // One timestamp serves the log entry, `lastActionAt` and the entered target, so the three agree.
  const at = new Date().toISOString();
  const captionSnippet = text.slice(0, 1000);
  const entry: StateLogEntry = {
    type: 'facebook-comment',
    source,
    postKey,
    postUrl,
    author,
    comment,
    captionSnippet,
    at,
    thread: [{ role: 'parent', author, text: captionSnippet }],
    ...llmStatsForEntry(work.config),
  };
  // Count, time, target and log entry change in one call, so that no reader finds a counted
  // comment without its entry.
  changeState(work.stateFile, (state) => {
    state.commentCount++;
    state.lastActionAt = at;
    enterTarget(state, { postKey }, at);
    state.log.push(entry);
  });
  addToMemory(work, {
    platform: 'facebook',
    type: 'facebook-comment',
    content: comment,
    context: source,
  });
  say(work, `✓ Commented on ${author}: "${comment.slice(0, 60)}..."`);
  // `type` comes after the spread and so replaces `facebook-comment`: listeners get `comment`,
  // while the log keeps the longer name.
  work.emit('action', { ...entry, type: 'comment' });
}
