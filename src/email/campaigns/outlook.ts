// What a campaign will do next and what it is waiting for, so that users need not guess why no drafts appear.

import { type Agent, type CampaignOutlook, draftsCap, listIssues, type Ms } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { searchHours } from './search-hours.ts';
import { dailyQuota, maxUnreviewed } from './settings-reader.ts';

export interface OutlookServices {
  db: Pick<EmailStore, 'toReview' | 'draftedToday' | 'draftedSince' | 'listRowFunnel' | 'nextFollowUp'>;
  /** The user has paused all automation. */
  isPaused(): boolean;
  /**
   * The whole list is being worked through at the user's request. This ignores the hours of the schedule and
   * the daily number.
   */
  isListBusy(campaignId: string): boolean;
}

type Campaign = Pick<
  StoredCampaign,
  'id' | 'agent_id' | 'status' | 'source' | 'settings' | 'launched_at' | 'found_nobody'
>;

export function campaignOutlook(
  campaign: Campaign,
  profile: Pick<Agent, 'pausedAt' | 'reviewDraftCap' | 'dailyDraftGoal'>,
  { db, isPaused, isListBusy }: OutlookServices,
  now: Ms = Date.now(),
): CampaignOutlook | undefined {
  const { id, agent_id: agentId, status, source, settings } = campaign;
  const trouble = campaign.found_nobody ? { trouble: campaign.found_nobody } : {};
  if (status !== 'active') return undefined;
  if (isPaused() || profile.pausedAt) return { kind: 'paused' };
  if (isListBusy(id)) return { kind: 'searching' };
  const list = source === 'organic' ? undefined : db.listRowFunnel(id);
  const isListDone = list !== undefined && !list.byStatus.pending;
  const isManual = settings?.researchSchedule?.enabled === false;
  if (isListDone || isManual) {
    const at = db.nextFollowUp(agentId, id);
    const count = isListDone ? listIssues(list) : 0;
    const issues = count > 0 ? { issues: count } : {};
    if (at) return { kind: 'follow-up', at: Date.parse(at), ...issues, ...(isManual && trouble) };
    return isListDone ? { kind: 'done', ...issues } : { kind: 'manual', ...trouble };
  }
  const quota = dailyQuota(settings?.dailyProspectQuota ?? profile.dailyDraftGoal);
  const waiting = db.toReview(agentId, id);
  if (waiting >= maxUnreviewed(quota, draftsCap(profile))) return { kind: 'review', count: waiting };
  const { isOpen, next } = searchHours(
    campaign,
    now,
    (since) => db.draftedSince(agentId, isoTime(since), id) >= quota,
  );
  const found = db.draftedToday(agentId, id);
  if (found >= quota)
    return { kind: 'full', count: found, at: Math.max(next, new Date(now).setHours(24, 0, 0, 0)) };
  return { ...(isOpen ? { kind: 'searching' } : { kind: 'search', at: next }), ...trouble };
}
