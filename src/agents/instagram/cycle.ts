// One run: comments on what the search finds, as soon as it finds it.

import { isDailyLimit } from '../../generation/generation.ts';
import { rest } from '../common/common.ts';
import { answer } from './answering.ts';
import { beginQuietTime, beginRest, cycleCooldown, endQuietTime, explainCooldown } from './cooldown.ts';
import { discoverCandidates, RESERVE } from './discovery.ts';
import { openPages, type Pages } from './pages.ts';
import { type InstagramWork, say } from './settings.ts';
import { loadState } from './state.ts';

const BETWEEN_MS = 30_000;

export async function runCycle(work: InstagramWork): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  try {
    const pages = openPages(work);
    const obstacle = whatIsInTheWay(work, pages);
    if (obstacle) say(work, obstacle);
    else await commentOnWhatIsFound(work, pages);
  } finally {
    emit('status', 'idle');
  }
}

/** Before any page is loaded. */
function whatIsInTheWay({ stateFile, config }: InstagramWork, pages: Pages): string | undefined {
  const state = loadState(stateFile);
  const { commentLimitPerDay: limit, force } = config;
  if (state.commentCount >= limit) return `Daily limit reached (${state.commentCount}/${limit})`;
  const spent = pages.shareSpent();
  if (spent) return `${spent} Retry when the applicable budget has capacity.`;
  const blocked = pages.blockedReason(1, RESERVE);
  if (blocked) {
    return `Cannot start: ${blocked}. Daily budgets reset at local midnight; hourly capacity returns as older visits expire.`;
  }
  const cooldown = cycleCooldown(state, { force });
  return cooldown && explainCooldown(cooldown);
}

async function commentOnWhatIsFound(work: InstagramWork, pages: Pages): Promise<void> {
  const { config, stateFile, emit } = work;
  const { commentsPerCycle, commentLimitPerDay } = config;
  if (cycleCooldown(loadState(stateFile))) {
    say(work, 'Manual run: searching again now.');
    endQuietTime(stateFile);
  }
  let written = 0;
  let isModelAway = false;
  const isDone = () => written >= commentsPerCycle || loadState(stateFile).commentCount >= commentLimitPerDay;
  const isOver = () => isModelAway || isDone() || config.shouldStop?.() === true;
  try {
    const { needsLogin, blocked } = await discoverCandidates(work, {
      pages,
      most: commentsPerCycle + 2,
      isOver,
      async onCandidate(candidate) {
        const outcome = !isOver() && (await answer(work, pages, candidate));
        isModelAway ||= outcome === 'stop';
        if (outcome !== true) return;
        written++;
        if (isOver()) return;
        say(work, 'Waiting 30s between comments...');
        await rest(work, BETWEEN_MS);
      },
    });
    if (needsLogin) emit('status', 'needs-login');
    const isInVain = written === 0 && !blocked && !isModelAway && !config.shouldStop?.();
    (isInVain ? beginQuietTime : endQuietTime)(stateFile);
    const { commentCount } = loadState(stateFile);
    say(work, `Done: ${written} comment(s) this run, ${commentCount}/${commentLimitPerDay} today`);
  } catch (error) {
    if (isDailyLimit(error) || !isObjection(error)) throw error;
    beginRest(stateFile);
    say(work, 'Instagram limited or challenged browsing. Cooling down for 60 minutes.', 'warn');
  }
}

/** The site wants less of the account. */
function isObjection(error: unknown): boolean {
  const { name, message } = (error ?? {}) as Partial<Error>;
  return name === 'RateLimitError' || /challenge|rate.?limit/i.test(message ?? '');
}
