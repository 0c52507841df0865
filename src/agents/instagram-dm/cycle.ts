// One run: finds a few people who fit, and drafts a message to each for the user to review.

import { RateLimitError } from '../../browser/browser.ts';
import { resetLlmStats } from '../../generation/generation.ts';
import type { PageBudget } from '../../outreach/outreach.ts';
import { type FruitlessSearch, several } from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { asksForLogin, recordSiteLimit, reportBlocked, say, siteRestsUntil } from '../common/common.ts';
import { pauseNow, processCandidates, roomForDrafts } from '../prospecting/prospecting.ts';
import { isOwnAccount } from './account.ts';
import { discoverCandidates, keepForLater } from './discovery.ts';
import { openPages } from './pages.ts';
import { PAGES_FOR_CONVERSATION } from './posts.ts';
import { qualify } from './qualifying.ts';
import type { InstagramDmWork } from './settings.ts';
import { loadState } from './state.ts';

/**
 * Takes one search from an unopened site to drafts. `runCycle` serves a normal run and reports its
 * status; `findOne` serves a trial and answers with a draft or with the reason why there is none.
 * Both check the pauses before they load a page, then the login, and then let `findPeople`
 * discover people and judge them. One page budget passes through all these steps, so what
 * discovery spends is missing when people are judged.
 */
const TRIAL_PAGES = 10;

const NO_PAGES =
  '[Instagram DM] Not enough page budget to start. Limits are shared across Instagram agents: 300/day and 50 per rolling hour, with per-cycle and agent-share limits.';

export async function runCycle(work: InstagramDmWork): Promise<void> {
  const { emit, config } = work;
  emit('status', 'running');
  const pages = openPages(work);
  const { fullQueue, target } = roomForDrafts(work);
  // Only the first reason that holds is reported: a pause, then a full queue, then the page
  // budget. With fewer than two pages left, opening the home page would use up the budget before
  // the search begins.
  const reason = pause(work, config) ?? fullQueue ?? (pages.left() < 2 ? NO_PAGES : undefined);
  if (reason) {
    reportBlocked(work, reason);
    return emit('status', 'idle');
  }
  try {
    // Leaving here still passes through `finally`, so "needs-login" is followed by "idle".
    if (!(await openInstagram(work, pages))) return;
    resetLlmStats(config);
    const { drafts } = await findPeople(work, pages, target);
    const count = drafts.length;
    say(work, `Instagram DM research complete: ${several(count, 'new draft')}.`);
  } catch (error) {
    restAfter(error, work);
    throw error;
  } finally {
    emit('status', 'idle');
  }
}

function pause(work: InstagramDmWork, options: { force: boolean }) {
  return pauseNow(loadState(work.stateFile), options, siteRestsUntil(work, 'instagram'));
}

async function findPeople(work: InstagramDmWork, pages: PageBudget, target: number) {
  const people = await discoverCandidates(work, pages);
  try {
    const drafts = await processCandidates(work, people, {
      target,
      // Each person's conversation has to be opened once.
      pagesLeft: () => pages.left() - PAGES_FOR_CONVERSATION,
      handleOf: ({ handle }) => handle,
      judge: (person) => qualify(work, person, pages),
    });
    return { people, drafts };
  } finally {
    // Also runs when judging fails halfway, for example at a rate limit. The people found before
    // that stay available to the next run.
    keepForLater(work, people);
  }
}

/** Opens the site. False when the agent's own account is not logged in. */
async function openInstagram(work: InstagramDmWork, pages: PageBudget): Promise<boolean> {
  if (pages.take()) return false;
  await instagram.openHome(work.page);
  if (!asksForLogin(work, 'instagram')) return isOwnAccount(work);
  work.emit('status', 'needs-login');
  say(work, 'Log in to Instagram before running this agent.', 'warn');
  return false;
}

function restAfter(error: unknown, work: InstagramDmWork): void {
  // Other errors leave the site's rest unchanged. The callers rethrow the error in both cases.
  if (error instanceof RateLimitError) recordSiteLimit(work, 'instagram');
}

/** For a trial: drafts one message to one person, or says where it searched without success. */
export async function findOne(
  work: InstagramDmWork,
): Promise<number | (FruitlessSearch & { error: string })> {
  const { engagedInstagramUsers, instagramWatchlist, instagramDiscoveryTerms } = work.config;
  const sources = {
    recentEngagement: engagedInstagramUsers.length,
    curatedProfiles: instagramWatchlist.length,
    discoveryTopics: instagramDiscoveryTerms.length,
    candidates: 0,
  };
  // `candidates` is still 0 here, so only the three configured lists decide.
  if (Object.values(sources).every((count) => count === 0)) {
    return { error: 'No Instagram discovery sources are configured.', reason: 'no_sources', sources };
  }
  // A trial throws the reason for a pause, where a run reports it. It does not ask for room in the
  // queue, so a full one does not stop it.
  const rest = pause(work, { force: true });
  if (rest) throw new Error(rest);
  const error = 'No eligible Instagram prospect was found from the configured sources on this pass.';
  try {
    const pages = openPages(work, TRIAL_PAGES);
    if (!(await openInstagram(work, pages))) return { error, reason: 'no_match', sources };
    const { people, drafts } = await findPeople(work, pages, 1);
    sources.candidates = people.length;
    // With no people found the reason is "no_candidates"; with 3 found and none drafted it is
    // "no_match".
    return drafts[0] ?? { error, reason: people.length > 0 ? 'no_match' : 'no_candidates', sources };
  } catch (failure) {
    restAfter(failure, work);
    throw failure;
  }
}
