// One run: a comment or two, each on the best post that one of the keywords finds.

import { capturePostImage, llmStatsForEntry } from '../../generation/generation.ts';
import { linkedinSlug, type StateLogEntry } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { confirmAccount, isLeftToUser, rest, say, waitForLinkedIn } from '../common/common.ts';
import { contextOf } from './drafts.ts';
import { enterFailure } from './failures.ts';
import { counted, type Found, findPost, type Search } from './finding.ts';
import { sendComment } from './sending.ts';
import type { CommentWork } from './settings.ts';
import { changeState, engage, enterPerson, loadState } from './state.ts';
import { writeComment } from './writing.ts';

const BETWEEN_MS = 60_000;

export async function runCycle(work: CommentWork): Promise<void> {
  const { emit, stateFile, config } = work;
  emit('status', 'running');
  const limit = config.commentLimitPerDay;
  const { commentCount } = loadState(stateFile);
  if (commentCount >= limit) {
    say(work, `Daily comment limit reached (${commentCount}/${limit}). Skipping until tomorrow's reset.`);
    return emit('status', 'idle');
  }
  try {
    await comment(work);
  } finally {
    emit('status', 'idle');
  }
}

async function comment(work: CommentWork): Promise<void> {
  const { page, stateFile, config } = work;
  await linkedin.navigate(page, linkedin.feedUrl);
  if (!(await waitForLinkedIn(work))) return;
  await confirmAccount(work, 'linkedin', config.linkedinHandle);
  const account = await linkedin.readAccount(page).catch(() => undefined);
  const mayGoOn = () =>
    loadState(stateFile).commentCount < config.commentLimitPerDay && !config.shouldStop?.();
  let posted = 0;
  for (let turn = 1; turn <= config.commentsPerCycle && mayGoOn(); turn++) {
    if (!(await commentOnce(work, { account }))) continue;
    posted++;
    if (turn === config.commentsPerCycle || !mayGoOn()) continue;
    say(work, 'Waiting 60s before next comment...');
    await rest(work, BETWEEN_MS);
  }
  say(work, `Cycle complete. ${posted} comment(s) posted.`);
}

/** Whether a comment stands below somebody's post now. Throws when one did not go out. */
async function commentOnce(work: CommentWork, search: Search): Promise<boolean> {
  const { page, persona, config, stateFile } = work;
  const { post, pool, reason } = await findPost(work, search);
  if (!post) {
    const passed = `Supervisor passed on all ${counted(pool, 'candidate')}`;
    say(work, `${passed} — trying the next keyword${reason && `: ${reason}`}`);
    return false;
  }
  const { url, author, text } = post;
  say(work, `Opening the post to comment: ${url}`);
  const image = await capturePostImage(page, { url, selector: linkedin.postElement }, config);
  if (image) say(work, 'Captured post image for vision');
  say(work, `Drafting a comment in ${persona.name || 'your'} voice${image ? ' (with the post image)' : ''}…`);
  const written = await writeComment(work, { author, text, image });
  if (!written.text) {
    say(work, `Skipped post by ${author}: ${written.reason || 'no comment produced'}`);
    return false;
  }
  say(work, `Draft: "${written.text}"`);
  if (isLeftToUser(work, { type: 'comment', content: written.text, context: contextOf(post) })) return false;
  say(work, 'Posting the comment…');
  const sending = sendComment(work, { post, text: written.text, isReviewed: false });
  const result = await sending.catch((error) => {
    enterFailure(stateFile, post);
    throw error;
  });
  if (result.ok) {
    record(work, post, written.text);
    return true;
  }
  const { reason: code = 'failed', error = code } = result;
  if (code !== 'withheld') enterFailure(stateFile, post);
  // The user stopped it, or it said something that nobody may say in the user's name: no failure of the run.
  if (!['withheld', 'held-back'].includes(code)) throw new SendError(error, code);
  say(work, error, 'warn');
  return false;
}

function record(work: CommentWork, post: Found, comment: string): void {
  const { author, authorSlug, profileUrl, url: postUrl } = post;
  const at = new Date().toISOString();
  const text = post.text.slice(0, 1000);
  const entry: StateLogEntry = {
    type: 'comment',
    author,
    authorSlug: linkedinSlug(profileUrl) ?? authorSlug,
    profileUrl,
    comment,
    postUrl,
    targetText: text,
    at,
    thread: [{ role: 'parent', author, profileUrl: profileUrl ?? undefined, text }],
    ...llmStatsForEntry(work.config),
  };
  changeState(work.stateFile, (state) => {
    state.commentCount++;
    state.lastActionAt = at;
    engage(state, post, at);
    enterPerson(state, { name: author, profileUrl, text, postUrl }, at);
    state.log.push(entry);
  });
  work.emit('action', entry);
}
