// Finds posts that are worth a comment, for runs, drafts and trials.

import type { Target } from '../../engine/engine.ts';
import { capturePostImage, visionEnabled } from '../../generation/generation.ts';
import { instagram } from '../../sites/sites.ts';
import { confirmAccount, reportBlocked, whySiteRests } from '../common/common.ts';
import { withInstagramLimits } from './cooldown.ts';
import { discoverPosts } from './discovery.ts';
import { type Candidate, setAside } from './inspection.ts';
import { pickBestPosts } from './ranking.ts';
import { type InstagramWork, say } from './settings.ts';

/** How many more posts to look for than a run comments on, since some are not worth it. */
const SPARE = 2;
const MAX_TO_CHOOSE_FROM = 5;

/** For a run: yields each post as soon as it is found. `onEnd` is called when the search was completed. */
export async function* streamTargets(work: InstagramWork, onEnd: () => void): AsyncGenerator<Target> {
  const { config } = work;
  for await (const post of discoverPosts(work, config.commentsPerCycle + SPARE)) {
    // Checked before the post counts as tried.
    await confirmAccount(work, 'instagram', config.instagramHandle);
    const picks = await pickBestPosts(work, [post], 1);
    // Without the model's judgement, no post gets a comment.
    if (!picks) return;
    if (picks.length > 0) yield asTarget(post);
    else setAside(work, post.id);
  }
  if (!config.shouldStop?.()) onEnd();
}

/** For a draft: the best of several posts. */
export async function findTargets(work: InstagramWork): Promise<Target[]> {
  const { config } = work;
  const rest = whySiteRests(work);
  if (rest) {
    reportBlocked(work, rest, 'warn', say);
    return [];
  }
  const search = () => Array.fromAsync(discoverPosts(work, MAX_TO_CHOOSE_FROM));
  const found = await withInstagramLimits(work, search);
  if (config.shouldStop?.()) return [];
  if (found.length === 0) {
    say(work, 'No candidate posts found — nothing to select.');
    return [];
  }
  const picks = await pickBestPosts(work, found);
  const [best] = picks ?? [];
  if (best) say(work, `✅ Selected @${best.author} (${best.hashtag}) — "${best.caption.slice(0, 70)}"`);
  else if (picks) say(work, 'AI judged none on-topic — no post selected.');
  return (picks ?? []).map(asTarget);
}

function asTarget({ id, url: postUrl, author, hashtag, caption: postText, image }: Candidate): Target {
  return { id, context: { author, postUrl, hashtag, postText }, image: image?.data };
}

/** Adds the post's picture, unless it was taken when the post was found. */
export async function lookAt(work: InstagramWork, target: Target): Promise<Target> {
  const { page, config, pages } = work;
  if (target.image || !visionEnabled(config) || !pages.take()) return target;
  const url = target.context.postUrl ?? '';
  const image = await capturePostImage(page, { url, selector: instagram.postElement }, config);
  return { ...target, image: image?.data };
}
