// Requests to list, save, copy and end campaigns, and to search for people.

import type { RunOptions } from '../../engine/engine.ts';
import {
  type Agent,
  type AnswerOf,
  type CampaignInput,
  type CampaignOutlook,
  type CampaignOverview,
  clampInt,
  type Handlers,
  type IpcResult,
  orRefusal,
  WEEK,
} from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { Sending } from '../sending/sending.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { campaignOutlook, type OutlookServices } from './outlook.ts';
import { NOT_FOUND, ownedCampaign } from './owned-campaign.ts';
import { campaignToStore, objectionTo, stepsOf } from './saving.ts';
import { readSteps } from './sequence.ts';
import { missingIn } from './whole-copies.ts';

/**
 * Together with db, the two picked functions let this object be passed on as the services of
 * campaignOutlook.
 */
export interface CampaignServices extends Pick<OutlookServices, 'isPaused' | 'isListBusy'> {
  db: EmailStore;
  /** Cancels everything that the campaign has planned, so that no more of its e-mails are sent. */
  stopCampaign(campaignId: string): void;
  /** Also removes what was written to its people. */
  deleteCampaign(campaign: Pick<StoredCampaign, 'id' | 'agent_id'>): void;
  /** Why the campaign's mailbox refuses the user's login. */
  refusedLogin(campaign: Pick<StoredCampaign, 'id' | 'agent_id'>): string | undefined;
  mailboxOf: Sending['mailboxOf'];
  /** Gives planned e-mails other times if the campaign's new settings ask for them. */
  keepTimes(): void;
  /** Puts a run that the user asked for into the queue, and returns at once. */
  searchNow(agentId: string, options: RunOptions): IpcResult;
}

const MAX_AT_ONCE = 5;

export function campaignRequests(host: Host, services: CampaignServices): Handlers {
  const { db, stopCampaign, deleteCampaign, keepTimes, searchNow } = services;
  // An agent of another platform counts as not found, so nothing can be saved or searched for it.
  const profileOf = (agentId: string) => {
    const agent = findAgent(host.store, agentId);
    return agent?.platform === 'email-outreach' ? agent : undefined;
  };
  const owned = (agentId: string, campaignId?: string) => ownedCampaign(db, agentId, campaignId);

  // Listing can also write: what missingIn reports is stored and laid over the campaign first, so
  // that the outlook is worked out from complete data.
  function withOutlook(profile: Agent, campaign: CampaignOverview): CampaignOverview {
    const missing = missingIn(campaign, profile);
    if (Object.keys(missing).length > 0) db.updateCampaign(campaign.id, missing);
    const whole = { ...campaign, ...missing };
    const outlook = campaignOutlook(whole, profile, services);
    // A campaign that is not active has no outlook, and then need and crowded are left out as
    // well.
    return {
      ...whole,
      outlook: outlook && { ...outlook, need: needOf(whole, profile), crowded: crowdedIn(whole) },
    };
  }

  // A refused login comes first and hides trouble with the model, so the user sees one obstacle at
  // a time. Other idle reasons of the profile are not passed on here.
  function needOf(campaign: CampaignOverview, profile: Agent): CampaignOutlook['need'] {
    const refused = services.refusedLogin(campaign);
    if (refused) return { reason: refused, wayOut: 'mailbox' };
    const { idleReason, wayOut } = profile;
    return idleReason && wayOut === 'model' ? { reason: idleReason, wayOut } : undefined;
  }

  function crowdedIn(campaign: CampaignOverview): CampaignOutlook['crowded'] {
    // A missing date becomes NaN, which also makes the difference below NaN.
    const [first, last] = [campaign.next_activity, campaign.last_activity].map((at) => Date.parse(at ?? ''));
    // The negated test matters: a comparison with NaN is false, so missing dates end here, while
    // "<= WEEK" would let them through. A start in the past counts from now: from three days ago
    // to five days ahead is five days, not eight, and so not crowded.
    if (!(last - Math.max(first, Date.now()) > WEEK)) return undefined;
    const { id: campaign_id, agent_id } = campaign;
    const mailbox = services.mailboxOf({ account_id: null, campaign_id, agent_id });
    return mailbox ? { mailbox: mailbox.from_email, perDay: mailbox.daily_cap, last } : undefined;
  }

  // Creates or updates, depending on whether the input has an id. The profile, the ownership and
  // objectionTo are all checked before the first write.
  function save(agentId: string, input: CampaignInput): AnswerOf<'email-save-campaign'> {
    const profile = profileOf(agentId);
    if (!profile) return { ok: false, error: 'Outreach agent not found' };
    const stored = input.id ? owned(agentId, input.id) : null;
    // An id that leads to no campaign of this profile is refused. Without this line it would count
    // as new and create a second campaign.
    if (input.id && !stored) return NOT_FOUND;
    const error = objectionTo(input, !stored, db);
    if (error) return { ok: false, error };

    // These three are split off because an update treats them differently from a creation: steps
    // are replaced only if they are new, and an empty name is not written as such.
    const { hasNewSteps, steps, name = '', ...campaign } = campaignToStore(profile, stored, input);
    const id = stored?.id ?? db.createCampaign({ ...campaign, agentId, name, steps, source: input.source });
    if (stored) {
      // Settings, steps and the mailbox of unsent emails belong together, so they change in one
      // transaction.
      db.getDb().transaction(() => {
        db.updateCampaign(id, { ...campaign, name: name || undefined });
        if (hasNewSteps) db.replaceSteps(id, steps);
        // This looks at the request and not at the merged settings, so unsent emails are moved
        // only when the save itself names a mailbox.
        if (input.settings?.emailAccountId) db.moveUnsent(id, input.settings.emailAccountId);
      });
      // Runs after the transaction, when the new status is already stored. A save that sets no
      // status stops nothing.
      if (campaign.status && campaign.status !== 'active') stopCampaign(id);
      keepTimes();
    }
    host.trackEvent(stored ? 'outreach_campaign_updated' : 'outreach_campaign_created', {
      agent_id: agentId,
      campaign_id: id,
      source_mode: campaign.settings.sourceMode,
      sequence_length: steps.length || 3,
    });
    return { ok: true, id };
  }

  return {
    'email-list-campaigns': orRefusal(
      ({ agentId }) => {
        // If the profile is gone, its campaigns are still listed, only without an outlook and
        // without missing values being filled in.
        const profile = findAgent(host.store, agentId);
        const campaigns = db.campaignOverview(agentId);
        return {
          ok: true,
          campaigns: profile ? campaigns.map((campaign) => withOutlook(profile, campaign)) : campaigns,
        };
      },
      { campaigns: [] },
    ),
    'email-campaign-prospects': orRefusal(
      ({ campaignId, limit }) => ({ ok: true, prospects: db.listCampaignProspects(campaignId, limit) }),
      { prospects: [] },
    ),
    'email-save-campaign': orRefusal(({ agentId, campaign }) => save(agentId, campaign)),

    'email-update-sequence': orRefusal(({ campaignId, steps }) => {
      const campaign = db.getCampaign(campaignId);
      if (!campaign) return NOT_FOUND;
      if (!Array.isArray(steps) || steps.length === 0) {
        return { ok: false, error: 'A campaign needs at least one email step.' };
      }
      // The cleaned steps are used from here on, so the event reports the sequence that was stored
      // and not the one that was sent.
      const sequence = readSteps(steps);
      db.replaceSteps(campaignId, sequence);
      // The first step is left out of the delays because it follows no earlier email.
      host.trackEvent('outreach_sequence_configured', {
        agent_id: campaign.agent_id,
        campaign_id: campaignId,
        sequence_length: sequence.length,
        delay_buckets: sequence.slice(1).map(({ waitDays }) => waitDays),
      });
      return { ok: true };
    }),

    'email-duplicate-campaign': orRefusal(({ agentId, campaignId }) => {
      const original = owned(agentId, campaignId);
      if (!original) return NOT_FOUND;
      // A campaign without a source counts as organic. The copy gets this value both as its source
      // and as sourceMode, placed after the copied settings so that the two agree.
      const source = original.source || 'organic';
      // The copy is paused, so it does not begin work beside the original. Steps, template and
      // context snapshot come from the original and not from today's profile, and none of the
      // original's people are handed over.
      const id = db.createCampaign({
        agentId,
        name: `${original.name} (copy)`,
        goal: original.goal ?? '',
        status: 'paused',
        templateJson: original.template,
        allowRecontact: original.allow_recontact === 1,
        recontactCooldownDays: original.recontact_cooldown_days,
        steps: stepsOf(original),
        source,
        contextSnapshot: original.contextSnapshot,
        settings: { ...original.settings, sourceMode: source },
        // A copied list campaign has an empty list.
        listMeta: source === 'organic' ? original.listMeta : null,
      });
      host.trackEvent('outreach_campaign_duplicated', {
        agent_id: agentId,
        campaign_id: campaignId,
        duplicate_id: id,
      });
      host.emit('outreach-email-updated', { agentId });
      return { ok: true, id };
    }),

    'email-delete-campaign': orRefusal(({ agentId, campaignId }) => {
      // Loaded before the deletion, since the event afterwards still needs the source.
      const campaign = owned(agentId, campaignId);
      if (!campaign) return NOT_FOUND;
      deleteCampaign(campaign);
      host.trackEvent('outreach_campaign_deleted', {
        agent_id: agentId,
        campaign_id: campaignId,
        source_mode: campaign.source || 'organic',
      });
      host.emit('outreach-email-updated', { agentId });
      return { ok: true };
    }),

    'find-email-prospects-now': orRefusal(({ agentId, count, campaignId }) => {
      if (!profileOf(agentId)) return { ok: false, error: 'Agent not found' };
      // A request without a campaign is not tied to one, so only the profile is checked for it.
      if (campaignId) {
        const campaign = owned(agentId, campaignId);
        if (!campaign) return NOT_FOUND;
        if (campaign.status !== 'active') {
          return { ok: false, error: 'Resume this campaign before researching.' };
        }
      }
      // The event records the number that was asked for, before it is limited.
      host.trackEvent('email_find_prospects_clicked', { agent_id: agentId, count_requested: count ?? 1 });
      // A missing or zero count becomes 1, and 20 becomes 5. A positive answer means that the run
      // was accepted, not that anybody was found.
      return searchNow(agentId, {
        campaignId,
        prospectsOverride: clampInt(count || 1, 1, 1, MAX_AT_ONCE),
      });
    }),
  };
}
