// One run: finds a few people who fit, and drafts a message to each for the user to review.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { ACCOUNT_RESTS } from '../../engine/engine.ts';
import { resetLlmStats } from '../../generation/generation.ts';
import { normHandle, several } from '../../shared/shared.ts';
import { SendError, x } from '../../sites/sites.ts';
import { reportBlocked, say, siteRestsUntil, waitForLogin } from '../common/common.ts';
import { pauseNow, processCandidates, roomForDrafts, sayUntilNextRun } from '../prospecting/prospecting.ts';
import { findCandidates } from './discovery.ts';
import { counted, openBudget } from './pages.ts';
import { qualify } from './qualifying.ts';
import type { Relationships } from './relationships.ts';
import type { XDmWork } from './settings.ts';
import { loadState } from './state.ts';

export interface RunHooks {
  /**
   * People who take no messages yet, and with whom the agent is getting in contact first. They come before
   * new ones.
   */
  others?: Pick<Relationships, 'isDue' | 'dispatch'>;
  /**
   * Called when a message to a new person waits for the user. Pages loaded through `page` are not counted.
   */
  onDraft?(messageId: number, page: Page): Promise<void>;
}

/** Errors that end a run without a fault: the pages are used up, or the user stopped it. */
const SPENT = new Set(['relationship_budget', 'relationship_stopped', 'rate-limited', ACCOUNT_RESTS]);

export async function runCycle(work: XDmWork, hooks: RunHooks = {}): Promise<void> {
  const { emit, config, persona, outreach, page } = work;
  const account = persona.twitterHandle ?? '';
  emit('status', 'running');
  const budget = openBudget(work);
  // Two counts: the account's day ends at midnight UTC, the agent's at the user's midnight.
  const pagesToday = Math.max(
    outreach.xRelationships().budget(account).pages,
    outreach.getDaily(work.agentId).pages_visited,
  );
  const { fullQueue, target, waiting } = roomForDrafts(work);
  const state = loadState(work.stateFile);
  const reason =
    pauseNow(state, config, siteRestsUntil(work, 'twitter')) ??
    (fullQueue && !hooks.others?.isDue(account) ? fullQueue : undefined) ??
    (budget.left() <= 2
      ? `Daily page budget spent (${pagesToday} pages) — resting to stay under X's radar.`
      : undefined);
  if (reason) {
    reportBlocked(work, reason);
    return emit('status', 'idle');
  }

  let isComplete = false;
  try {
    await hooks.others?.dispatch(account, page);
    const own = counted(work, budget);
    if (await openX(own)) {
      resetLlmStats(config);
      if (target > 0) await findPeople(own);
      isComplete = true;
    }
  } catch (error) {
    if (!(error instanceof SendError && SPENT.has(error.code))) throw error;
    if (config.shouldStop?.()) say(work, 'Stopped by user.', 'warn');
    else sayUntilNextRun(work, `${error.message}.`);
  } finally {
    emit('status', 'idle');
    say(work, isComplete ? 'Cycle complete.' : 'Cycle ended early.');
  }

  async function findPeople(own: ReturnType<typeof counted>): Promise<void> {
    say(work, `Looking for ${several(target, 'prospect')} (${waiting} already waiting for review)...`);
    const candidates = await findCandidates(own, budget);
    if (candidates.length === 0) {
      return say(work, 'No new candidates surfaced this cycle — will try a different search next run.');
    }
    say(work, `${candidates.length} candidates to research.`);
    const drafts = await processCandidates(own, candidates, {
      target,
      pagesLeft: budget.left,
      handleOf: ({ handle }) => handle,
      async judge(candidate) {
        const verdict = await qualify(own, candidate, budget);
        if (typeof verdict === 'number') await hooks.onDraft?.(verdict, page);
        return verdict;
      },
    });
    const [count, goal] = [outreach.countCreatedToday(work.agentId), config.dailyProspectGoal];
    say(
      work,
      `Cycle done — ${several(drafts.length, 'new draft')} queued (${count}/${goal} today). Review them in the Outreach queue.`,
    );
    if (count >= goal) emit('goal-met', { goal });
  }
}

/** For a trial: drafts one message to one person. */
export async function findOne(work: XDmWork): Promise<number | undefined> {
  const budget = openBudget(work, TRIAL_PAGES);
  const own = counted(work, budget);
  await x.navigate(own.page, x.homeUrl);
  // The user does not see this page, so nobody could log in there.
  if (x.isLoginPage(own.page)) throw new SendError('Log in to X first, then try again.', 'login_required');
  await confirmOwner(own);
  const people = await findCandidates(own, budget);
  const judge = (person: (typeof people)[number]) => qualify(own, person, budget);
  const [message] = await processCandidates(own, people, {
    target: 1,
    pagesLeft: budget.left,
    handleOf: ({ handle }) => handle,
    judge,
  });
  return message;
}

const TRIAL_PAGES = 10;

/** False when nobody logged in; throws when another account did. */
async function openX(work: XDmWork): Promise<boolean> {
  const { page } = work;
  await x.navigate(page, x.homeUrl);
  await pause(3000);
  if (!(await waitForLogin(work, 'twitter'))) return false;
  await confirmOwner(work);
  return true;
}

async function confirmOwner({ page, persona }: XDmWork): Promise<void> {
  if (!persona.twitterHandle) {
    throw new SendError("Enter your Twitter handle in this agent's settings first", 'other-account');
  }
  const { handle } = await x.awaitAccount(page);
  if (handle !== normHandle(persona.twitterHandle)) {
    // A page that shows nobody may want something else from the user.
    throw new SendError(
      'Confirm the correct X account is logged in',
      handle ? 'other-account' : 'site-trouble',
    );
  }
}
