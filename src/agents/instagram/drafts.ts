// One comment at a time, for the user to review.

import type { Target } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';
import { cycleCooldown, explainCooldown } from './cooldown.ts';
import { discoverCandidates } from './discovery.ts';
import type { Candidate } from './inspection.ts';
import { openPages } from './pages.ts';
import { pickBestPosts } from './ranking.ts';
import { type InstagramWork, say } from './settings.ts';
import { loadState } from './state.ts';

/**
 * Searches for a handful of posts and has the model pick the one to offer as a draft; nothing is
 * written or sent here. findTarget returns undefined when there is nothing to offer, and contextOf
 * gives the chosen post the shape that answer in answering.ts uses too.
 */
const MOST = 5;

/** The post that is worth a comment most; never one that is not. */
export async function findTarget(work: InstagramWork): Promise<Target | undefined> {
  const { config, stateFile, emit } = work;
  const cooldown = cycleCooldown(loadState(stateFile), { force: true });
  if (cooldown) {
    say(work, explainCooldown(cooldown), 'warn');
    return undefined;
  }
  const isOver = () => config.shouldStop?.() === true;
  const { candidates, needsLogin } = await discoverCandidates(work, {
    pages: openPages(work),
    most: MOST,
    isOver,
  });
  // A stopped search may have left some candidates, but they are dropped before the model is
  // asked.
  if (isOver()) return undefined;
  if (needsLogin) emit('status', 'needs-login');
  if (needsLogin || candidates.length === 0) {
    say(work, 'No candidate posts found — nothing to select.');
    return undefined;
  }
  const picks = await pickBestPosts(work, candidates);
  // No list at all means there was no judgement; an empty list, handled below, means that no post
  // was found fit.
  if (!picks) return undefined;
  // Takes the first pick as the best, so this depends on the order pickBestPosts returns.
  const [best] = picks;
  if (!best) {
    say(work, 'AI judged none on-topic — no post selected.');
    return undefined;
  }
  const { id, author, hashtag, caption, image } = best;
  say(work, `✅ Selected @${author} (${hashtag}) — "${caption.slice(0, 70)}"`);
  return { id, context: contextOf(best), image: image?.data };
}

export function contextOf({ url: postUrl, author, hashtag, caption: postText }: Candidate): DraftContext {
  return { author, postUrl, hashtag, postText };
}
