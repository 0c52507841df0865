// Answers one post of somebody else.

import { capturePostImage, scrapeEngagement, visionEnabled } from '../../generation/generation.ts';
import type { DraftContext } from '../../shared/shared.ts';
import { ownPosts, threads } from '../../sites/sites.ts';
import { isLeftToUser, replyEntry, replyPause, say } from '../common/common.ts';
import { findPost } from './discovery.ts';
import { sendReply } from './sending.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, enterTarget, loadState } from './state.ts';
import { writeReply } from './writing-replies.ts';

/** On the home page. */
export async function answer(work: ThreadsWork): Promise<void> {
  const { page, persona, config, stateFile } = work;
  const reason = replyPause(loadState(stateFile).threadReplyCount, config);
  if (reason) return say(work, reason);
  const post = await findPost(work);
  if (!post || config.shouldStop?.()) return;
  const { id, url, author, text } = post;
  say(work, `Replying to @${author}: "${text.slice(0, 60)}..."`);
  await threads.ensurePostReady(page, url, (line) => say(work, line, 'warn'));
  const handle = persona.threadsHandle ?? '';
  if (await ownPosts.hasAnswered(page, { platform: 'threads', postUrl: url, handle })) {
    // By hand, or by another agent of the account.
    changeState(stateFile, (state) => enterTarget(state, { id, author }, new Date().toISOString()));
    return say(work, `Skipped @${author}: this account has answered there already.`);
  }

  const selector = threads.elementOf(id);
  const image = await capturePostImage(page, { selector, fallbackToViewport: false }, config);
  if (image) say(work, 'Captured post image for vision');
  const engagement = visionEnabled(config) ? await scrapeEngagement(page, selector, config) : undefined;
  const reply = await writeReply(work, { author, text, image, engagement });
  if (!reply.text) return say(work, `Skipped @${author}: ${reply.reason || 'no reply produced'}`);

  if (isLeftToUser(work, { type: 'reply', content: reply.text, context: contextOf(post) })) return;
  const result = await sendReply(work, { url, author, text: reply.text, isReviewed: false });
  if (!result.ok) return say(work, `Reply submit failed: ${result.error}`, 'warn');
  say(work, 'Replied on Threads.');
  record(work, post, reply.text);
}

export function contextOf({ url: postUrl, author, text: postText }: threads.ThreadsPost): DraftContext {
  return { author, postUrl, postText };
}

function record(work: ThreadsWork, post: threads.ThreadsPost, reply: string): void {
  const { id, author } = post;
  const entry = replyEntry(work, post, reply);
  changeState(work.stateFile, (state) => {
    state.threadReplyCount++;
    enterTarget(state, { id, author }, entry.at);
    state.lastActionAt = entry.at;
    state.log.push(entry);
  });
  work.emit('action', entry);
}
