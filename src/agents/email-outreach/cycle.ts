// One run works for one campaign: first the follow-ups that are due, then rows of its list or a few new
// people. Each gets an e-mail draft for the user to review.

import { maxUnreviewed, type StoredCampaign } from '../../email/email.ts';
import { follow } from '../../engine/engine.ts';
import { resetLlmStats } from '../../generation/generation.ts';
import { friendlyRunError, MINUTE, messageOf, several, tryOrLog } from '../../shared/shared.ts';
import { reportBlocked, rest, say, siteRestsUntil } from '../common/common.ts';
import { pauseNow, processCandidates, retryRecentFailures } from '../prospecting/prospecting.ts';
import { resolveCampaignConfig } from './campaign-config.ts';
import { discover } from './discovery.ts';
import { handleOf } from './email-people.ts';
import { draftDueFollowUps } from './follow-ups.ts';
import { workOnRow } from './lists/worker.ts';
import { qualifyAndDraftOne } from './qualifying.ts';
import { prescreenCandidates } from './scoring.ts';
import { type CampaignWork, type EmailWork, LIMITS } from './settings.ts';
import { enabledAdapters } from './sources/sources.ts';
import { changeState, loadState } from './state.ts';

/**
 * No new person is started after this time: the engine stops a run after 15 minutes, and the last person
 * needs some of them.
 */
const LAST_START_MS = 11 * MINUTE;
const BETWEEN_DRAFTS = { ms: 8_000, spread: 4_000 };
const BETWEEN_ROWS = { ms: 7_000, spread: 3_000 };

export const NOBODY =
  'No good-fit prospect with a findable email this round. Try broadening your ICP or adding a local search like "plumbers in Austin TX".';

export interface Search {
  /** The e-mails that were drafted for people found in this run. */
  drafts: string[];
  /** Why the run found nobody. */
  obstacle?: string;
}

export async function runCycle(given: EmailWork): Promise<Search> {
  const { stateFile, emails, agentId } = given;
  const followed = follow(given.platform, given.emit);
  const { emit } = followed;
  const config = {
    ...given.config,
    onModelCall(failure?: unknown) {
      followed.onModelCall(failure);
      given.config.onModelCall?.(failure);
    },
  };
  const work = { ...given, config, emit };
  const startedAt = performance.now();
  const isLate = () => performance.now() - startedAt > LAST_START_MS;
  emit('status', 'running');
  const pause = pauseNow(
    loadState(stateFile),
    { force: config.force || isNextCampaign(work) },
    siteRestsUntil(work, 'google'),
  );
  const campaign = pause ? null : chooseCampaign(work);
  if (!campaign) {
    const reason = pause ?? 'Campaign is paused or unavailable — no outreach work ran.';
    // A user who started the run wants to know why it finds nobody, so this is shown as a warning.
    reportBlocked(work, reason, config.force ? 'warn' : 'info');
    if (config.force && config.forceCampaignId) recordSearch(work, config.forceCampaignId, reason);
    emit('status', 'idle');
    return { drafts: [], obstacle: reason };
  }
  resetLlmStats(config);
  const found = () => emails.draftedToday(agentId, campaign.id);
  const before = found();
  recordSearch(work, campaign.id, null);
  let outcome: Outcome = { isComplete: false, drafts: [] };
  let obstacle: string | undefined;
  try {
    await draftDueFollowUps(work, isLate);
    if (!isLate()) outcome = await workFor(() => asItIsNow(work, campaign), isLate);
    obstacle = followed.obstacle();
    const isSearch = config.prospectsOverride !== 0 && campaign.source === 'organic';
    if (isSearch && outcome.isComplete) obstacle ??= NOBODY;
  } catch (error) {
    obstacle = followed.obstacle() ?? friendlyRunError(messageOf(error));
    throw error;
  } finally {
    // What the model needs is told beside each campaign, until the user has changed it.
    if (obstacle && !outcome.isFull && found() === before)
      recordSearch(work, campaign.id, followed.needsModel() ? null : obstacle);
    emit('status', 'idle');
    say(work, outcome.isComplete ? 'Cycle complete.' : 'Cycle ended early.');
  }
  return { drafts: outcome.drafts, obstacle };
}

/** The campaign's page shows the reason until the next search. A run that only writes follow-ups is none. */
function recordSearch(work: EmailWork, campaignId: string, foundNobody: string | null): void {
  const { emails, emit, config } = work;
  if (config.prospectsOverride === 0) return;
  tryOrLog('what came of a search', () => emails.recordSearch(campaignId, foundNobody));
  emit('outreach-email-updated', {});
}

interface Outcome {
  isComplete: boolean;
  drafts: string[];
  /** The campaign needs nobody new now, which its outlook tells. */
  isFull?: true;
}

/**
 * Whether this run follows one of another campaign of the same profile. Then it does not wait for the usual
 * pause after the last draft.
 */
function isNextCampaign({ config, emails, stateFile }: EmailWork): boolean {
  const lastDraft = loadState(stateFile).log.at(-1)?.messageId;
  const { forceCampaignId: next } = config;
  return Boolean(next && lastDraft && emails.getMessage(String(lastDraft))?.campaign_id !== next);
}

/** Null when the requested campaign is not active, or when none is. */
function chooseCampaign({ config, emails, agentId, persona, stateFile }: EmailWork): StoredCampaign | null {
  const active = (id: string | null | undefined) => {
    const campaign = emails.getCampaign(id);
    return campaign?.status === 'active' && campaign.agent_id === agentId ? campaign : null;
  };
  if (config.forceCampaignId) return active(config.forceCampaignId);
  const organic = emails.activeOrganicCampaigns(agentId);
  if (organic.length > 0) {
    const place = loadState(stateFile).campaignOffset % organic.length;
    changeState(stateFile, (state) => {
      state.campaignOffset = (place + 1) % organic.length;
    });
    return organic[place];
  }
  if (config.campaignId) return active(config.campaignId);
  // If all campaigns are paused, the user does not want a new one.
  const others = emails.listCampaigns(agentId);
  if (others.length > 0) return active(others.findLast(({ status }) => status === 'active')?.id);
  return active(
    emails.ensureDefaultCampaign({
      agentId,
      name: `${persona.name || 'Agent'} campaign`,
      goal: config.messageGoal,
      steps: config.emailSequence,
    }),
  );
}

/** The campaign with its current settings. The run also stops when the campaign is paused or deleted. */
function asItIsNow(work: EmailWork, chosen: StoredCampaign): CampaignWork {
  const campaign = work.emails.getCampaign(chosen.id) ?? chosen;
  const { persona, config } = resolveCampaignConfig(work, campaign);
  const { shouldStop } = work.config;
  const isOver = () => work.emails.getCampaign(campaign.id)?.status !== 'active';
  return { ...work, persona, campaign, config: { ...config, shouldStop: () => shouldStop?.() || isOver() } };
}

/** `latest` reads the campaign again for each person, since the user may change it during the run. */
async function workFor(latest: () => CampaignWork, isLate: () => boolean): Promise<Outcome> {
  const work = latest();
  const { config, emails, agentId, campaign, emit } = work;
  const goal = campaign.settings?.dailyProspectQuota || config.dailyDraftGoal || LIMITS.dailyDraftGoal;
  const { force, prospectsOverride } = config;
  const cap = maxUnreviewed(goal, config.reviewDraftCap);
  const done = { isComplete: true, drafts: [] };
  if (config.shouldStop?.()) return { isComplete: false, drafts: [] };
  // This run is not meant to find new people.
  if (prospectsOverride === 0) return done;

  const waiting = emails.toReview(agentId, campaign.id);
  if (!force && waiting >= cap) {
    reportBlocked(
      work,
      `${waiting} drafts already waiting for review (cap ${cap}). Pausing new drafting until you work through them.`,
    );
    return { ...done, isFull: true };
  }
  const today = emails.draftedToday(agentId, campaign.id);
  if (today >= goal && !force) {
    reportBlocked(work, `Daily goal met (${today}/${goal} drafts) — resting until tomorrow.`);
    return { ...done, isFull: true };
  }
  const wanted = prospectsOverride || config.prospectsPerCycle || LIMITS.prospectsPerCycle;
  const target = force ? wanted : Math.min(wanted, goal - today, cap - waiting);

  const finish = (tell: (count: number, total: string) => string, count: number) => {
    const total = emails.draftedToday(agentId, campaign.id);
    say(work, tell(count, `(${total}/${goal} today). Review them in the Outreach tab.`));
    if (total >= goal) emit('goal-met', { goal });
  };

  let fromList = 0;
  if (campaign.source !== 'organic') {
    say(work, `Working your list "${campaign.name}"...`);
    fromList = await workOnList(latest, target, isLate).finally(() => {
      // A user who started the run can read on the rows what is wrong.
      if (!force) retryRecentFailures(work);
    });
    if (config.listMode === 'exclusive' || fromList >= target) {
      finish((count, total) => `Cycle done — ${several(count, 'draft')} from your list ${total}`, fromList);
      return done;
    }
  }

  const sources = enabledAdapters(config);
  if (sources.length === 0) {
    reportBlocked(work, 'No discovery sources configured — nothing to search.', 'warn');
    return { isComplete: false, drafts: [] };
  }
  const left = target - fromList;
  say(work, `Looking for ${several(left, 'prospect')} (${today}/${goal} today)...`);
  const found = await discover(work, sources);
  if (!found || config.shouldStop?.()) return { isComplete: false, drafts: [] };
  if (found.length === 0) {
    say(work, 'No new candidates surfaced this cycle — will try a different source next run.');
    return done;
  }
  const candidates = (await prescreenCandidates(work, found)).slice(0, LIMITS.candidateCap);
  say(work, `${candidates.length} candidates to research.`);
  const drafts = await processCandidates(work, candidates, {
    target: left,
    pagesLeft: () => 1, // not needed: sites are read without the browser
    handleOf,
    pause: BETWEEN_DRAFTS,
    async judge(candidate) {
      if (!isLate()) return qualifyAndDraftOne(latest(), candidate);
      say(work, 'This run has taken long enough. The next one goes on from here.');
      return 'stop';
    },
  });
  finish(
    (count, total) => `Cycle done — ${several(count, 'new email draft')} queued ${total}`,
    fromList + drafts.length,
  );
  return { isComplete: true, drafts };
}

/** Claims one row at a time, so that a run that is stopped blocks no other rows. */
async function workOnList(latest: () => CampaignWork, rows: number, isLate: () => boolean): Promise<number> {
  const work = latest();
  const { emails, campaign, config } = work;
  const isOver = () =>
    !emails.listRowFunnel(campaign.id).byStatus.pending || isLate() || config.shouldStop?.() === true;
  let drafts = 0;
  for (let row = 0; row < rows && !isOver(); row++) {
    if (row > 0) await rest(work, BETWEEN_ROWS.ms + (2 * Math.random() - 1) * BETWEEN_ROWS.spread);
    const verdict = await workOnRow(latest());
    if (verdict === 'stop') break;
    if (verdict !== 'next') drafts++;
  }
  return drafts;
}
