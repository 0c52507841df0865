// One run: finds a few people who fit, and drafts a message to each for the user to review.

import { setTimeout as pause } from 'node:timers/promises';
import { resetLlmStats } from '../../generation/generation.ts';
import { MINUTE, type RedditDmCandidate, several } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import {
  confirmAccount,
  isRedditWaiting,
  reportBlocked,
  restMinutes,
  say,
  waitForLogin,
} from '../common/common.ts';
import { processCandidates, roomForDrafts } from '../prospecting/prospecting.ts';
import { isAccountReady } from './account.ts';
import {
  activeBatch,
  batchPeople,
  countDrafts,
  nobodyInBatch,
  recordWantedThread,
  sumUpBatch,
} from './batch.ts';
import { findCandidates } from './discovery.ts';
import { openPages, type Pages, pageWindow } from './pages.ts';
import { qualify } from './qualifying.ts';
import { restAfterLimit, whyNotNow } from './resting.ts';
import type { RedditDmWork } from './settings.ts';
import { loadState } from './state.ts';

const TRIAL_PAGES = 10;
/**
 * No new person is started after this time. A model on the user's own computer can take minutes for each, and
 * the engine cuts off runs that are too long.
 */
const LONGEST_MS = 10 * MINUTE;

export async function runCycle(work: RedditDmWork): Promise<void> {
  const { emit, config, stateFile } = work;
  emit('status', 'running');
  countDrafts(work);
  recordWantedThread(work);
  const batch = activeBatch(loadState(stateFile));
  const room = roomForDrafts(work);
  const reason = whyNotNow(work) ?? (batch ? undefined : room.fullQueue) ?? noPages(work);
  if (reason) {
    reportBlocked(work, reason);
    if (config.threadOverride) say(work, 'Your thread is next as soon as the agent may go on.');
    return emit('status', 'idle');
  }

  let isComplete = false;
  try {
    const own = await openReddit(work);
    const pages = openPages(work);
    if (own && (await isAccountReady(own, pages))) {
      resetLlmStats(config);
      await findPeople(own, pages, room.waiting);
      isComplete = true;
    }
  } catch (error) {
    if (!(error instanceof reddit.SoftLimitError)) throw error;
    restAfterLimit(work);
    say(
      work,
      `${error.message}. Resting ${restMinutes('reddit')} min, then continuing automatically — this is not a ban, and your schedule is unchanged.`,
      'warn',
    );
  } finally {
    emit('status', 'idle');
    say(work, isComplete ? 'Cycle complete.' : 'Cycle ended early.');
  }
}

async function findPeople(work: RedditDmWork, pages: Pages, waiting: number): Promise<void> {
  const { agentId, config, emit, outreach, stateFile } = work;
  const start = Date.now();
  if (!config.icpProfile) {
    say(
      work,
      'No product analysis saved for this agent, so targeting is running on your ICP description alone. Re-run "Analyze my product" in the agent editor to sharpen it.',
      'warn',
    );
  }
  const batch = activeBatch(loadState(stateFile));
  const target = Math.max(1, batch ? batch.requested - batch.researched : roomForDrafts(work).target);
  say(work, `Looking for ${several(target, 'prospect')} (${waiting} already waiting for review)...`);
  const candidates = batch ? await batchPeople(work, pages) : await findCandidates(work, pages);
  if (candidates.length === 0) {
    say(work, batch ? nobodyInBatch(work) : NOBODY_NEW);
    return;
  }

  say(work, `${candidates.length} candidates to research.`);
  const end = start + LONGEST_MS;
  const drafts = await processCandidates(work, candidates, {
    target,
    pagesLeft: pages.left,
    handleOf: ({ username }) => username,
    async judge(candidate: RedditDmCandidate) {
      if (Date.now() > end) {
        say(work, 'This run has taken long enough. The next one goes on from here.');
        return 'stop';
      }
      const verdict = await qualify(work, candidate, pages);
      // Counted after each draft, so that a run that is cut off does not lead to more people than the user
      // wants.
      if (batch && typeof verdict === 'number') countDrafts(work);
      return verdict;
    },
  });
  if (batch) say(work, sumUpBatch(work));
  const [today, goal] = [outreach.countCreatedToday(agentId), config.dailyProspectGoal];
  say(
    work,
    `Cycle done — ${several(drafts.length, 'new draft')} queued (${today}/${goal} today). Review them in the Outreach queue.`,
  );
  if (today >= goal && !batch) emit('goal-met', { goal });
}

const NOBODY_NEW = 'No new candidates surfaced this cycle — will try a different source next run.';

/**
 * For a trial: drafts one message to one person. If the site shows a limit, it also applies to the agent's
 * runs.
 */
export async function findOne(work: RedditDmWork): Promise<number | undefined> {
  const reason = whyNotNow(work) ?? noPages(work);
  if (reason) throw new Error(reason);
  const own = await openReddit(work);
  if (!own) return undefined;
  try {
    const pages = openPages(work, TRIAL_PAGES);
    const people = await findCandidates(own, pages);
    const [message] = await processCandidates(own, people, {
      target: 1,
      pagesLeft: pages.left,
      handleOf: ({ username }) => username,
      judge: (person) => qualify(own, person, pages),
    });
    return message;
  } catch (error) {
    if (error instanceof reddit.SoftLimitError) restAfterLimit(work);
    throw error;
  }
}

/**
 * Adds the name of the logged-in account to the work; undefined when nobody is logged in. Throws when it is
 * not the user's account.
 */
async function openReddit(work: RedditDmWork): Promise<RedditDmWork | undefined> {
  await reddit.navigate(work.page, reddit.homeUrl, { timeout: 30_000 });
  await pause(3000);
  if (!(await waitForLogin(work, 'reddit')) || (await isRedditWaiting(work))) return undefined;
  const redditUsername = await confirmAccount(work, 'reddit', work.persona.redditUsername, {
    mayLeave: true,
  });
  return { ...work, persona: { ...work.persona, redditUsername } };
}

function noPages({ outreach, config }: RedditDmWork): string | undefined {
  const { used, max, isSpent, freeAt } = pageWindow(outreach, config.accountAgents, config.maxPagesPerCycle);
  if (!isSpent) return undefined;
  const minutes = freeAt && Math.max(1, Math.round((Date.parse(freeAt) - Date.now()) / 60_000));
  return `Page budget spent (${used}/${max} in the last 3h) — resting${minutes ? ` ~${minutes} min` : ''} to stay under Reddit's radar.`;
}
