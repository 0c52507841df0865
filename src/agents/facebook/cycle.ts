// One run: looks for posts, has the model pick the best, and comments on those.

import type { Ms } from '../../shared/shared.ts';
import { rest } from '../common/common.ts';
import { answer } from './answering.ts';
import { type Candidate, discoverCandidates } from './discovery.ts';
import { pickBestPosts } from './selection.ts';
import { type FacebookWork, say } from './settings.ts';
import { changeState, enterToday, loadState } from './state.ts';

const MINUTE = 60_000;
/** After a run that found nothing. */
const QUIET_MS = 45 * MINUTE;
const BETWEEN_MS = 30_000;

export async function runCycle(work: FacebookWork): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  try {
    const obstacle = whatIsInTheWay(work);
    if (obstacle) return say(work, obstacle);
    const picks = await choosePosts(work);
    if (picks.length > 0) await comment(work, picks);
  } finally {
    emit('status', 'idle');
  }
}

/** Before any page is loaded. */
function whatIsInTheWay({ stateFile, config }: FacebookWork): string | undefined {
  const { commentCount, quietUntil } = loadState(stateFile);
  const { commentLimitPerDay: limit } = config;
  if (commentCount >= limit) return `Daily limit reached (${commentCount}/${limit})`;
  const left = quietUntil - Date.now();
  const minutes = Math.ceil(left / MINUTE);
  // What ends later than it could was begun before the clock was set back.
  return left > 0 && left <= QUIET_MS
    ? `Recently found nothing on-topic — cooling down ~${minutes} min before searching again.`
    : undefined;
}

async function choosePosts(work: FacebookWork): Promise<Candidate[]> {
  const { config, stateFile } = work;
  const { candidates, needsLogin } = await discoverCandidates(work);
  const beQuiet = (quietUntil: Ms, ...passed: Candidate[]) =>
    void changeState(stateFile, (state) => {
      state.quietUntil = quietUntil;
      enterToday(state, ...passed.map(({ key }) => key));
    });
  // A search that the user ended has not found out anything.
  if (needsLogin || config.shouldStop?.()) return [];
  if (candidates.length === 0) {
    say(work, 'No new candidate posts found this cycle.');
    beQuiet(Date.now() + QUIET_MS);
    return [];
  }
  say(work, `${candidates.length} candidate(s), ranking by fit...`);
  const picks = await pickBestPosts(work, candidates, { max: config.commentsPerCycle });
  if (picks.length === 0) {
    say(work, 'No on-topic posts worth commenting on this cycle — skipping.');
    beQuiet(Date.now() + QUIET_MS, ...candidates);
    return [];
  }
  say(work, `Commenting on up to ${picks.length}`);
  beQuiet(0);
  return picks;
}

async function comment(work: FacebookWork, picks: Candidate[]): Promise<void> {
  const { config, stateFile } = work;
  const { commentLimitPerDay: limit } = config;
  const isOver = () => loadState(stateFile).commentCount >= limit || config.shouldStop?.() === true;
  let written = 0;
  for (const pick of picks) {
    if (isOver()) break;
    const outcome = await answer(work, pick);
    if (outcome === 'over') break;
    if (outcome === 'passed') continue;
    written++;
    if (written === picks.length || isOver()) continue;
    say(work, 'Waiting 30s between comments...');
    await rest(work, BETWEEN_MS);
  }
  const { commentCount } = loadState(stateFile);
  say(work, `Done — ${written} comment(s) this run, ${commentCount}/${limit} today`);
}
