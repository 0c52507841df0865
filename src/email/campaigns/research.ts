// Starts the searches for people of each active campaign, during its hours and until it has its drafts for
// the day. They are runs of the campaign's business profile, which works for one campaign at a time.
// Follow-ups are written at any hour, since many computers are off at night.

import type { BusyReason, RunQueue, TimedJob } from '../../engine/engine.ts';
import { type CampaignSettings, MINUTE, type Ms, momentOf, RESEARCH_SCHEDULE } from '../../shared/shared.ts';
import { findAgent, type Host, isoTime } from '../../store/store.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { type SearchHours, searchHours } from './search-hours.ts';
import { dailyQuota, minutesBetween, peopleAtOnce } from './settings-reader.ts';
import { startingSettings } from './starting-settings.ts';

export interface ResearchServices {
  db: EmailStore;
  enqueueAgentRun: RunQueue['enqueueAgentRun'];
  /** Why a run of the agent would be refused now. */
  busyReason(agentId: string): BusyReason | undefined;
  /** The user has paused all automation. */
  isPaused(): boolean;
}

const BETWEEN_FOLLOW_UPS = 30 * MINUTE;
/** The job runs every minute, so after a gap like this the computer was off. */
const ASLEEP = 10 * MINUTE;

export function campaignResearch(host: Host, services: ResearchServices): TimedJob {
  const { db, enqueueAgentRun, busyReason, isPaused } = services;

  let awakeSince = 0;
  let lastLook = 0;

  function hoursOf(campaign: StoredCampaign, now: Ms): SearchHours {
    const { id, agent_id: agentId, settings } = campaign;
    const quota = dailyQuota(settings?.dailyProspectQuota);
    const hasEnough = (since: Ms) => db.draftedSince(agentId, isoTime(since), id) >= quota;
    return searchHours(campaign, now, hasEnough, awakeSince);
  }

  function isDue(campaign: StoredCampaign, now: Ms): boolean {
    const { id, agent_id, settings } = campaign;
    const schedule = settings?.researchSchedule ?? RESEARCH_SCHEDULE;
    if (schedule.enabled === false || !hoursOf(campaign, now).isOpen) return false;
    if (now < lastAttempt(settings) + minutesBetween(schedule.intervalMinutes) * MINUTE) return false;
    return db.draftedToday(agent_id, id) < dailyQuota(settings?.dailyProspectQuota);
  }

  /** The profile, if it can begin a run now. */
  const ready = (agentId: string) => {
    const profile = findAgent(host.store, agentId);
    return profile && !profile.pausedAt && !busyReason(agentId) ? profile : undefined;
  };

  /** When follow-ups were last asked of each profile, even if that run wrote none. */
  const followedUp = new Map<string, number>();

  function followUp(agentId: string, now: number): void {
    if (now - (followedUp.get(agentId) ?? 0) < BETWEEN_FOLLOW_UPS) return;
    const profile = ready(agentId);
    if (!profile) return;
    followedUp.set(agentId, now);
    if (profile.followUpEnabled === false) return;
    const [due] = db.dueFollowUps(agentId, 1);
    if (due) void enqueueAgentRun(agentId, { campaignId: due.campaign_id, prospectsOverride: 0 });
  }

  return {
    name: 'research',
    at: '* * * * *',
    run() {
      const now = Date.now();
      if (now - lastLook > ASLEEP) awakeSince = now;
      lastLook = now;
      if (isPaused()) return;
      const active = db.activeCampaigns();
      const due = active.filter((campaign) => isDue(campaign, now));
      // The campaign that has waited longest comes first. Others of the same profile wait until it is free.
      due.sort((one, other) => lastAttempt(one.settings) - lastAttempt(other.settings));
      for (const campaign of due) {
        const { id, agent_id: agentId } = campaign;
        const profile = ready(agentId);
        if (!profile) continue;
        // A campaign that an agent created by itself has no settings until somebody opens it.
        const settings = campaign.settings ?? startingSettings(profile, campaign);
        // Stored before the run, so that a failing one is not repeated every minute.
        const researchBeganAt = isoTime(hoursOf(campaign, now).began);
        const researchLastAttemptAt = isoTime(now);
        db.updateCampaign(id, { settings: { ...settings, researchBeganAt, researchLastAttemptAt } });
        host.trackEvent('outreach_campaign_research_scheduled', {
          agent_id: agentId,
          campaign_id: id,
          quota: dailyQuota(settings.dailyProspectQuota),
        });
        void enqueueAgentRun(agentId, {
          campaignId: id,
          prospectsOverride: peopleAtOnce(settings.researchSchedule?.batchSize),
        });
        // These runs begin with due follow-ups, so none are needed now.
        followedUp.set(agentId, now);
      }
      for (const agentId of new Set(active.map(({ agent_id }) => agent_id))) followUp(agentId, now);
    },
  };
}

const lastAttempt = (settings: CampaignSettings | null) => momentOf(settings?.researchLastAttemptAt);
