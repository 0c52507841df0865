// Finds the posts that are worth a comment, for runs, drafts and trials.

import type { FindOptions, PageWork, Target } from '../../engine/engine.ts';
import { seePost, visionEnabled } from '../../generation/generation.ts';
import type { FacebookConfig } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { quietFromNow, reportBlocked, whySiteRests } from '../common/common.ts';
import { type Candidate, discoverCandidates } from './discovery.ts';
import { pickBestPosts } from './selection.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, recordToday } from './state.ts';

export async function findTargets(work: FacebookWork, { mustPick, max = 1 }: FindOptions): Promise<Target[]> {
  const rest = whySiteRests(work);
  if (rest) {
    reportBlocked(work, rest, 'info', say);
    return [];
  }
  const { candidates, needsLogin } = await discoverCandidates(work);
  // A search that the user stopped does not prove that there is nothing to find.
  if (needsLogin || work.config.shouldStop?.()) return [];
  if (candidates.length === 0) {
    say(work, 'No new candidate posts found.');
    beQuiet(work);
    return [];
  }
  say(work, `${candidates.length} candidate(s), ranking by fit...`);
  const picks = await pickBestPosts(work, candidates, { mustPick, max });
  if (!picks) return [];
  if (picks.length === 0) {
    say(work, 'No on-topic posts worth commenting on — skipping.');
    beQuiet(work, candidates);
    return [];
  }
  changeState(work.stateFile, (state) => {
    state.quietUntil = 0;
  });
  return picks.map(asTarget);
}

/**
 * Pauses the search, since the next run would find the same posts again. Only after a run, not after a search
 * that the user asked for.
 */
function beQuiet({ stateFile, gate }: FacebookWork, passed: Candidate[] = []): void {
  if (gate.trigger !== 'run') return;
  changeState(stateFile, (state) => {
    state.quietUntil = quietFromNow();
    recordToday(state, ...passed.map(({ key }) => key));
  });
}

function asTarget({
  key,
  permalink: postUrl,
  author,
  source,
  text: postText,
  isReel = false,
}: Candidate): Target {
  return { id: key, context: { author, postUrl, postKey: key, postText, source, isReel } };
}

export async function lookAt({ page, config }: PageWork<FacebookConfig>, target: Target): Promise<Target> {
  if (!visionEnabled(config)) return target;
  const { postUrl: url = '', postText: text = '' } = target.context;
  return { ...target, ...(await seePost(page, { url, selector: facebook.postElement, text }, config)) };
}
