// One reply at a time, for the user to review.

import type { NewDraft, Target, Work } from '../../engine/engine.ts';
import type { Agent, DraftContext, XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { pickPost, type Writing } from '../common/common.ts';
import { type Candidate, findCandidates } from './discovery.ts';
import type { XWork } from './settings.ts';
import { writeReply } from './writing-replies.ts';

export async function findTarget(work: XWork, options: { mustPick: boolean }): Promise<Target | undefined> {
  const [best] = await findCandidates(work, options);
  if (!best) return undefined;
  return { id: best.id, context: contextOf(best) };
}

export function contextOf({ url: tweetUrl, author, text: postText }: Candidate): DraftContext {
  return { author, tweetUrl, postText };
}

/** Of posts that somebody else found. */
export async function chooseTarget(work: Writing<XConfig>, targets: Target[]): Promise<Target | undefined> {
  const posts = targets.map((target) => ({
    target,
    author: target.context.author ?? '',
    text: textOf(target),
  }));
  const { post, reason } = await pickPost(work, posts, { platformLabel: 'tweets' });
  return post && { ...post.target, reason };
}

export function draftReply(
  work: Work<XConfig> & Pick<XWork, 'chat'>,
  target: Omit<Target, 'id'>,
): Promise<{ text: string; reason?: string }> {
  const { context, image } = target;
  const author = context.author ?? '';
  return writeReply(work, { author, text: textOf(target), image: image ? { data: image } : null });
}

/** A reply that waits for the user keeps the account's other agents away from that post and its author. */
export function claimTarget(
  ledger: Pick<ReturnType<XWork['ledger']>, 'reserve'>,
  { platform, twitterHandle }: Agent,
  { id, type, context }: NewDraft,
): boolean {
  // Agents of earlier versions may not know their account.
  if (type !== 'reply' || platform === 'twitter-post' || !twitterHandle) return true;
  const post = x.statusId(context.tweetUrl ?? '') ?? '';
  return ledger.reserve(twitterHandle, post, context.author ?? '', id);
}

const textOf = ({ context }: Pick<Target, 'context'>) => context.tweetText || context.postText || '';
