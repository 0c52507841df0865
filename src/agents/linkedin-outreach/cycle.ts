// One run. People found earlier come first: those who fit get a message, and those who might fit are looked
// at. Only if nobody is left, the agent searches for more.

import { resetLlmStats } from '../../generation/generation.ts';
import { several } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { confirmAccount, reportBlocked, say } from '../common/common.ts';
import { retriedLast, retryRecentFailures } from '../prospecting/prospecting.ts';
import { discoverCandidates } from './discovery.ts';
import { draftQualified } from './drafting.ts';
import { candidateFromPool, engagedLeads } from './leads.ts';
import { onBudget, PageBudgetError } from './pages.ts';
import { recordResearched } from './people-searches.ts';
import { researchOne } from './research.ts';
import type { OutreachWork } from './settings.ts';
import { changeState, loadState } from './state.ts';

export async function runCycle(work: OutreachWork): Promise<void> {
  const { emit } = work;
  emit('status', 'running');
  const { target, reason } = roomFor(work);
  if (reason) reportBlocked(work, reason);
  try {
    if (!reason) await findPeople(work, target);
  } finally {
    emit('status', 'idle');
  }
}

/**
 * Returns the ids of the drafted messages. `isHasty` means that the user is waiting, so no more people are
 * looked at than necessary.
 */
export async function findPeople(
  work: OutreachWork,
  target: number,
  { isHasty = false } = {},
): Promise<number[]> {
  const { agentId, outreach, config, emit } = work;
  const drafts: number[] = [];
  const run = beginRun(onBudget(work), { target, drafts, isHasty });
  resetLlmStats(config);
  outreach.refreshStaleLinkedInCandidates(agentId, config.researchCacheDays);
  try {
    if (!config.explicitSourceRun) run.loadWarm();
    await run.draft();
    if (config.explicitSourceRun) await run.search();
    await run.research();
    await run.draft();
    if (!config.explicitSourceRun && run.wantsMore() && shouldReplenish(work)) {
      await run.search();
      await run.research();
      await run.draft();
    }
  } catch (error) {
    if (error instanceof linkedin.RestrictionError) {
      const what = 'All LinkedIn automation is paused until you resolve it and resume.';
      say(work, `${error.message}. ${what}`, 'error');
    }
    if (!(error instanceof PageBudgetError) || error.isPause) throw error;
    say(work, `${error.message}. Remaining candidates stay saved for the next run.`, 'warn');
    return drafts;
  } finally {
    retryRecentFailures(work);
  }
  const candidatePool = outreach.linkedinCandidateStats(agentId);
  emit('outreach-updated', { agentId, candidatePool });
  const { usable } = candidatePool;
  say(
    work,
    `LinkedIn outreach cycle complete. ${several(drafts.length, 'draft')} queued. ${several(usable, 'saved candidate')} remain.`,
  );
  return drafts;
}

/** How many messages may be drafted now, or why none may. */
function roomFor({ agentId, outreach, config }: OutreachWork): { target: number; reason?: string } {
  const { reviewDraftCap: cap, prospectsOverride, prospectsPerCycle, dailyDraftGoal: goal } = config;
  const waiting = outreach.waitingForUser(agentId);
  const today = Math.max(0, goal - outreach.countCreatedToday(agentId));
  const target = Math.min(cap - waiting, prospectsOverride || Math.min(prospectsPerCycle, today));
  if (target > 0) return { target };
  const isDone = waiting < cap && today === 0;
  return {
    target: 0,
    reason: isDone
      ? `Daily LinkedIn draft goal reached (${goal}).`
      : `Review queue cap reached (${waiting}/${cap}).`,
  };
}

/** True if nobody is left in the pool, and the last search was long enough ago. */
function shouldReplenish({ agentId, outreach, config, stateFile }: OutreachWork): boolean {
  if (outreach.linkedinCandidateStats(agentId).usable > 0) return false;
  const latest = outreach.latestLinkedInDiscoveryAt(agentId) ?? loadState(stateFile).lastTopicMinedAt;
  return config.force || !latest || Date.now() - Date.parse(latest) >= config.miningCooldownMs;
}

function beginRun(
  work: OutreachWork,
  { target, drafts, isHasty }: { target: number; drafts: number[]; isHasty: boolean },
) {
  const { agentId, outreach, config, stateFile, emit } = work;
  let profilesLeft = config.researchPerRun;
  let isReady = false;
  /** People who were already tried in this run, so that none is tried twice. */
  const asked = new Set<string>();
  /** True if something is wrong today, so that looking at other people would only cost pages. */
  let isOver = false;
  const mayGoOn = () => !isOver && drafts.length < target && !config.shouldStop?.();
  const canReadSite = async () => {
    isReady ||= await getReady(work);
    return isReady;
  };

  return {
    wantsMore: mayGoOn,

    loadWarm(): void {
      const leads = engagedLeads(work);
      if (leads.length === 0) return;
      outreach.saveLinkedInCandidates(agentId, leads);
      say(
        work,
        `Loaded ${several(leads.length, 'warm LinkedIn prospect')} from posts your comment agents engaged with. These profiles go before saved cold research.`,
      );
    },

    async draft(): Promise<void> {
      for (const row of outreach.listLinkedInCandidates(agentId, 'qualified')) {
        if (!mayGoOn()) return;
        if (asked.has(row.prospect_key)) continue;
        asked.add(row.prospect_key);
        const messageId = await draftQualified(work, row);
        if (messageId === 'stop') isOver = true;
        else if (messageId !== undefined) drafts.push(messageId);
      }
    },

    async research(): Promise<void> {
      if (!mayGoOn() || profilesLeft <= 0) return;
      const people = outreach.listLinkedInCandidates(agentId, 'discovered', profilesLeft);
      if (people.length === 0 || !(await canReadSite())) return;
      for (const row of retriedLast(work, people, ({ prospect_key }) => prospect_key)) {
        if (profilesLeft <= 0 || config.shouldStop?.()) return;
        const result = await researchOne(work, candidateFromPool(row));
        isOver = !result;
        if (!result) return;
        if (row.source_type === 'search' && row.topic) {
          recordResearched(work, row.topic, result === 'qualified');
        }
        profilesLeft--;
        if (isHasty && result === 'qualified') return;
      }
    },

    async search(): Promise<void> {
      if (!mayGoOn() || !(await canReadSite())) return;
      const leads = await discoverCandidates(work);
      const added = outreach.saveLinkedInCandidates(agentId, leads);
      changeState(stateFile, (state) => {
        state.lastTopicMinedAt = new Date().toISOString();
      });
      // Whoever was found has been counted already. This only tells that there was a search.
      emit('yield', { scraped: 0, filtered: 0 });
      say(work, `Saved ${several(added, 'new LinkedIn candidate')} for this and future runs.`);
    },
  };
}

/** Whether LinkedIn can be read now. Asked only when needed: drafts for people in the pool need no page. */
async function getReady(work: OutreachWork): Promise<boolean> {
  const { outreach, config, emit, page } = work;
  const check = outreach.linkedinSafety.checkResearch(config);
  if (!check.ok) {
    const { pausedUntil } = check.state;
    const end = pausedUntil
      ? ` It clears by itself ${new Date(pausedUntil).toLocaleString()}; use "Resume now" on the agent card if you have already sorted it out.`
      : '';
    const reason = check.paused ? `${check.reason} — held from an earlier run.${end}` : check.reason;
    reportBlocked(work, reason, 'warn');
    return false;
  }
  say(
    work,
    'Tarvo is browsing LinkedIn the way a person would — opening profiles and reading them one at a time, with natural pauses so the account stays safe. This takes a minute. Sit tight.',
  );
  try {
    await linkedin.visit(page, linkedin.feedUrl);
    // Checks that the account is the agent's own: another account has other connections.
    await confirmAccount(work, 'linkedin', config.linkedinHandle, { mayLeave: true });
    return true;
  } catch (error) {
    if (!(error instanceof SendError && error.code === 'login_required')) throw error;
    emit('status', 'needs-login');
    say(work, 'Log in to LinkedIn in the Browser tab.', 'warn');
    return false;
  }
}
