// One comment at a time, for the user to review.

import type { Target } from '../../engine/engine.ts';
import { cycleCooldown, explainCooldown } from './cooldown.ts';
import { discoverCandidates } from './discovery.ts';
import { openPages } from './pages.ts';
import { pickBestPosts } from './ranking.ts';
import { type InstagramWork, say } from './settings.ts';
import { loadState } from './state.ts';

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
  if (isOver()) return undefined;
  if (needsLogin) emit('status', 'needs-login');
  if (needsLogin || candidates.length === 0) {
    say(work, 'No candidate posts found — nothing to select.');
    return undefined;
  }
  const [best] = await pickBestPosts(work, candidates);
  if (!best) {
    say(work, 'AI judged none on-topic — no post selected.');
    return undefined;
  }
  const { id, url: postUrl, author, hashtag, caption: postText, image } = best;
  say(work, `✅ Selected @${author} (${hashtag}) — "${postText.slice(0, 70)}"`);
  return { id, context: { author, postUrl, hashtag, postText }, image: image?.data };
}
