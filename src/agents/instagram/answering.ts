// Comments on a post as soon as it is found, if the model finds it worth a comment.

import { RateLimitError } from '../../browser/browser.ts';
import {
  capturePostImage,
  isDailyLimit,
  llmStatsForEntry,
  type PostImage,
  visionEnabled,
} from '../../generation/generation.ts';
import { messageOf, type StateLogEntry } from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { addToMemory, confirmAccount, isLeftToUser, rest } from '../common/common.ts';
import { contextOf } from './drafts.ts';
import { type Candidate, setAside } from './inspection.ts';
import type { Pages } from './pages.ts';
import { pickBestPosts } from './ranking.ts';
import { LATER, sendComment } from './sending.ts';
import { type InstagramWork, say } from './settings.ts';
import { changeState, enterTarget, enterToday, loadState } from './state.ts';
import { writeComment } from './writing.ts';

/**
 * Takes one found post from candidate to published comment. The account is confirmed, the model
 * judges the post, a picture is added where possible, the model writes, and the text is sent and
 * then recorded. answer drives these steps and leaves at the first one that fails: 'stop' means
 * the model gave no answer, false that this post gets no comment now. The steps share the state
 * file, in which a post is entered for today when its text stays empty or its sending fails.
 */
const BETWEEN_MS = 30_000;

/** Whether a comment stands below the post now; `stop` when the model is away, and none would. */
export async function answer(
  work: InstagramWork,
  pages: Pages,
  candidate: Candidate,
): Promise<boolean | 'stop'> {
  const { id, url, author, hashtag } = candidate;
  // Before the post counts as tried.
  await confirmAccount(work, 'instagram', work.config.instagramHandle);
  // With a list of one, the ranking is a yes or no. An empty result means the model turned the
  // post down, and setAside then keeps later searches from opening it again.
  const picks = await pickBestPosts(work, [candidate], 1);
  if (!picks) return 'stop';
  if (picks.length === 0) {
    setAside(work, id);
    return false;
  }
  say(work, `Generating comment for @${author} (#${hashtag})...`);
  // A picture taken during the search is reused. If capture returns null, the comment is written
  // without one; only 'no-pages' ends the attempt, and the post stays unmarked.
  const image = candidate.image ?? (await capture(work, pages, url));
  if (image === 'no-pages') return false;
  if (image) say(work, 'Captured post image for vision');
  const text = await write(work, { ...candidate, image });
  // This check must come before the next, because undefined and an empty text are both falsy: the
  // first stops with 'stop', the second only gives up this post.
  if (text === undefined) return 'stop';
  if (!text) {
    changeState(work.stateFile, (state) => enterToday(state, id));
    return false;
  }
  // The user may have decided about this person while the model was thinking.
  const { removedHandles, profileWatchlist } = loadState(work.stateFile);
  if (Object.hasOwn(removedHandles, author) || profileWatchlist[author]?.status === 'paused') return false;
  if (isLeftToUser(work, { type: 'comment', content: text, context: contextOf(candidate) })) return false;
  if (!(await send(work, pages, candidate, text))) return false;
  // Reached only after a successful send, so failed attempts never raise the comment count.
  record(work, candidate, text);
  return true;
}

async function capture(
  { page, config }: InstagramWork,
  pages: Pages,
  url: string,
): Promise<PostImage | null | 'no-pages'> {
  // Tested before a page is taken, so that nothing is spent from the page budget when pictures are
  // not used.
  if (!visionEnabled(config)) return null;
  if (!pages.take()) return 'no-pages';
  return capturePostImage(page, { url, selector: instagram.postElement }, config);
}

/** Empty when nothing good came out of it; undefined when the model does not answer. */
async function write(work: InstagramWork, occasion: Candidate): Promise<string | undefined> {
  try {
    const text = await writeComment(work, occasion);
    if (text) return text;
    say(work, 'Comment came back empty — retrying in 30s...', 'warn');
    await rest(work, BETWEEN_MS);
    // There is one retry at most. A stop requested during the wait counts as an empty text,
    // without asking the model again.
    const second = work.config.shouldStop?.() ? '' : await writeComment(work, occasion);
    if (!second) say(work, 'Comment invalid (0 chars), skipping', 'warn');
    return second;
  } catch (error) {
    // A daily limit goes up to the caller. Any other error becomes undefined, which answer turns
    // into 'stop'.
    if (isDailyLimit(error)) throw error;
    say(work, `Supervisor error: ${messageOf(error)}`, 'warn');
    return undefined;
  }
}

async function send(
  work: InstagramWork,
  pages: Pages,
  { id, url, author }: Candidate,
  text: string,
): Promise<boolean> {
  const { stateFile, emit } = work;
  try {
    const result = await sendComment(work, pages, { url, author, text, isReviewed: false });
    if (result.ok) return true;
    // A missing login says nothing about the post, so it is not entered for today. The same holds
    // for LATER and 'withheld', which return false without a message here.
    if (result.reason === 'login_required') {
      say(work, 'Login wall hit — need to log in first.', 'warn');
      emit('status', 'needs-login');
    } else if (result.reason !== LATER && result.reason !== 'withheld') {
      say(work, `Comment failed: ${result.error}`, 'warn');
      changeState(stateFile, (state) => enterToday(state, id));
    }
    return false;
  } catch (error) {
    // A post that breaks the page would do so in every run of the day.
    if (!(error instanceof RateLimitError)) changeState(stateFile, (state) => enterToday(state, id));
    throw error;
  }
}

function record(
  work: InstagramWork,
  { id, url, author, hashtag, caption }: Candidate,
  comment: string,
): void {
  // One timestamp serves the log entry, the target and the watchlist, so the records of one
  // comment agree exactly.
  const at = new Date().toISOString();
  const captionSnippet = caption.slice(0, 1000);
  const entry: StateLogEntry = {
    type: 'instagram-comment',
    hashtag,
    postId: id,
    postUrl: url,
    author,
    comment,
    captionSnippet,
    at,
    thread: [{ role: 'parent', author, text: captionSnippet }],
    ...llmStatsForEntry(work.config),
  };
  // Counter, target and log entry go into a single state change. The author may be absent from the
  // watchlist, since a full list takes no new people, hence the check on the profile.
  changeState(work.stateFile, (state) => {
    state.commentCount++;
    state.lastActionAt = at;
    enterTarget(state, { postUrl: url, author }, at);
    const profile = state.profileWatchlist[author];
    if (profile) profile.lastCommentedAt = at;
    state.log.push(entry);
  });
  addToMemory(work, {
    platform: 'instagram',
    type: 'instagram-comment',
    content: comment,
    context: hashtag,
  });
  say(work, `✓ Commented on @${author}: "${comment.slice(0, 60)}..."`);
  // The type comes after the spread and so replaces 'instagram-comment' in the event; the entry in
  // the log keeps its own.
  work.emit('action', { ...entry, type: 'comment' });
}
