// Turns posts that were found into targets for runs, drafts and trials, and reads their pictures and numbers.

import type { PageWork, Target } from '../../engine/engine.ts';
import { scrapeEngagement, seePost, visionEnabled } from '../../generation/generation.ts';
import type { XConfig } from '../../shared/shared.ts';
import { x } from '../../sites/sites.ts';
import { pickPost, textOf, type Writing } from '../common/common.ts';
import type { Candidate } from './discovery.ts';

export function asTarget({ id, url: tweetUrl, author, text: postText }: Candidate): Target {
  return { id, context: { author, tweetUrl, postText } };
}

/** Chooses the post that is worth an answer, among posts that were found elsewhere. */
export async function chooseTarget(work: Writing<XConfig>, targets: Target[]): Promise<Target | undefined> {
  const posts = targets.map((target) => ({
    target,
    author: target.context.author ?? '',
    text: textOf(target),
  }));
  const { post, reason } = await pickPost(work, posts, { platformLabel: 'tweets' });
  return post && { ...post.target, reason };
}

export async function lookAt({ page, config }: PageWork<XConfig>, target: Target): Promise<Target> {
  if (!visionEnabled(config)) return target;
  const selector = x.elementOf(target.id);
  const post = { url: target.context.tweetUrl, selector, text: textOf(target) };
  const seen = await seePost(page, post, config);
  const engagement = await scrapeEngagement(page, selector, config);
  return { ...target, ...seen, engagement };
}
