// One run: comments on each post as soon as the search finds it.

import { type AgentModule, isSiteLimit } from '../../engine/engine.ts';
import type { InstagramConfig } from '../../shared/shared.ts';
import { answerTargets, blockReason, reportBlocked, restMinutes } from '../common/common.ts';
import { beginQuietTime, endQuietTime, quietTime, withInstagramLimits } from './cooldown.ts';
import { RESERVE } from './pages.ts';
import { type InstagramWork, say } from './settings.ts';
import { changeState, loadState, recordToday, type State } from './state.ts';
import { streamTargets } from './targets.ts';

/**
 * Makes one run of searching and commenting, with the status 'running' at the start and 'idle' at
 * the end, even after an error. An obstacle found beforehand is only reported. Otherwise posts
 * stream from the search into answerTargets, whose callbacks consult the state file. A site limit
 * is recorded by withInstagramLimits and thrown on, and ends the run here with a warning; other
 * errors reach the caller.
 */
export async function runCycle(
  work: InstagramWork,
  module: AgentModule<InstagramConfig, State>,
): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  try {
    const obstacle = whatIsInTheWay(work);
    if (obstacle) reportBlocked(work, obstacle, 'info', say);
    else await withInstagramLimits(work, () => commentOnWhatIsFound(work, module));
  } catch (error) {
    if (!isSiteLimit(error)) throw error;
    say(
      work,
      `Instagram limited or challenged browsing. Cooling down for ${restMinutes('instagram')} minutes.`,
      'warn',
    );
  } finally {
    emit('status', 'idle');
  }
}

/** Why the run cannot begin. Checked before any page is loaded. */
function whatIsInTheWay(work: InstagramWork): string | undefined {
  const { config, pages } = work;
  const reason = blockReason(work, 'comment');
  if (reason) return reason;
  const spent = pages.shareSpent();
  if (spent) return `${spent} Retry when the applicable budget has capacity.`;
  const blocked = pages.blockedReason(1, RESERVE);
  if (blocked) {
    return `Cannot start: ${blocked}. Daily budgets reset at local midnight; hourly capacity returns as older visits expire.`;
  }
  // A forced run skips only the quiet time; the checks above hold for it too.
  return config.force ? undefined : quietTime(work);
}

async function commentOnWhatIsFound(
  work: InstagramWork,
  module: AgentModule<InstagramConfig, State>,
): Promise<void> {
  const { config, stateFile, pages, gate } = work;
  const { commentsPerCycle, commentLimitPerDay } = config;
  // Only a forced run gets here during quiet time, since whatIsInTheWay holds back the others.
  if (quietTime(work)) {
    say(work, 'Manual run: searching again now.');
    endQuietTime(stateFile);
  }
  // Stays false unless the callback finds that pages could still be loaded. A search cut short by
  // the page budget therefore starts no quiet time.
  let isThrough = false;
  const targets = streamTargets(work, () => {
    isThrough = !pages.noPageReason();
  });
  // The smaller limit wins: with commentsPerCycle at 5 and room for 2, max is 2.
  const written = await answerTargets(work, module, targets, {
    max: Math.min(commentsPerCycle, gate.room('comment')),
    say: (msg, level) => say(work, msg, level),
    nameOf: ({ context }) => `@${context.author} (#${context.hashtag})`,
    isTurnedDown({ id, context: { author = '' } }) {
      // Loaded anew at each call, so a person removed or paused during the run is noticed.
      const { repliedPostIds, removedHandles, profileWatchlist } = loadState(stateFile);
      const isGone = Object.hasOwn(repliedPostIds, id) || Object.hasOwn(removedHandles, author);
      return isGone || profileWatchlist[author]?.status === 'paused';
    },
    setAside: ({ id }) => void changeState(stateFile, (state) => recordToday(state, id)),
  });
  // A search that was interrupted does not prove that there is nothing to find.
  if (isThrough && written === 0) beginQuietTime(stateFile);
  // Read after the run, so that the total includes the comments just made.
  const { commentCount } = loadState(stateFile);
  say(work, `Done: ${written} comment(s) this run, ${commentCount}/${commentLimitPerDay} today`);
}
