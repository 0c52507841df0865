// One comment at a time, for the user to review.

import type { Target } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';
import { type Candidate, discoverCandidates } from './discovery.ts';
import { pickBestPosts } from './selection.ts';
import { type FacebookWork, say } from './settings.ts';

export async function findTarget(
  work: FacebookWork,
  { mustPick }: { mustPick: boolean },
): Promise<Target | undefined> {
  const { candidates, needsLogin } = await discoverCandidates(work);
  // Read after the slow page work and before the model is asked, so a stopped run spends no call
  // on a selection.
  if (work.config.shouldStop?.()) return undefined;
  // A login wall outweighs posts already found: if the first group gave two candidates and the
  // second asks for a login, those two are dropped.
  if (needsLogin || candidates.length === 0) {
    say(work, 'No candidate posts found — nothing to select.');
    return undefined;
  }
  const [best] = await pickBestPosts(work, candidates, { mustPick });
  if (!best) {
    say(work, 'AI judged none on-topic — no post selected.');
    return undefined;
  }
  const { key, author, source, text } = best;
  say(work, `✅ Selected ${author} (${source}) — "${text.slice(0, 70)}"`);
  // `id` equals `postKey` in the context, so a target can be looked up by either.
  return { id: key, context: contextOf(best) };
}

export function contextOf(post: Candidate): DraftContext {
  // `isReel` is optional on a post; a missing value becomes false, so the context states it either
  // way.
  const { key: postKey, permalink: postUrl, author, source, text: postText, isReel = false } = post;
  return { author, postUrl, postKey, postText, source, isReel };
}
