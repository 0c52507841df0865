// The business profile in whose name all e-mails are written. It is stored as an agent that never runs by
// itself. If there are several, the first one is the profile.

import {
  awaitsProfile,
  type CompanyWriter,
  profileAfter,
  refreshIcpInBackground,
} from '../../generation/generation.ts';
import {
  type Agent,
  type AiSettings,
  agentContextSnapshot,
  answerTo,
  EMAIL_TONE,
  type Handlers,
  HOSTED,
  hasDrifted,
  type IpcResult,
  MIN_DESCRIPTION,
  orRefusal,
  type ProfileFields,
  textIn,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { completeCampaigns } from '../campaigns/whole-copies.ts';
import type { EmailStore } from '../store/store.ts';
import { profileFromSite, type SiteServices } from './from-site.ts';

/**
 * Extends SiteServices so that one object serves all requests. What profileRequests does not take
 * out by name is passed on to profileFromSite.
 */
export interface ProfileServices extends SiteServices {
  company: Pick<CompanyWriter, 'generateIcpProfile'>;
  /** Also stops a run of the agent. */
  stopAgentScheduler(agentId: string): void;
  /** Removes everything that belongs to a deleted agent. */
  forgetAgent(agentId: string): void;
}

/**
 * In characters, for each of the two example e-mails. Longer ones are cut when the profile is
 * saved.
 */
const MAX_EXAMPLE = 1_500;

export function profileRequests(
  host: Host,
  { db, company, stopAgentScheduler, forgetAgent, ...site }: ProfileServices & { db: EmailStore },
): Handlers {
  const { store, trackEvent } = host;

  // Creates the profile or updates the stored one. The order matters: the old and new versions are
  // compared while the old one is still stored, then the new one replaces it, and only then does
  // background work start.
  function save(fields: ProfileFields): IpcResult<{ profile: Agent }> {
    const { businessName, businessDescription } = fields;
    // The same minimum that readProfile demands of a drafted description. Nothing has been changed
    // when this refuses.
    if (!textIn(businessName) || textIn(businessDescription).length < MIN_DESCRIPTION) {
      return { ok: false, error: 'Add a business name and a more detailed description.' };
    }
    const agents = store.loadAgents();
    const stored = agents.find(isProfile);
    // Later entries win. The stored agent comes first, so that settings which the form does not
    // contain survive. A starting model is added only if no provider is set. The id comes last and
    // never changes once it exists.
    const profile: Agent = {
      ...stored,
      // Provider and key must come from the same place.
      ...(!stored?.aiProvider && startingModel()),
      ...settingsOf(fields, stored),
      id: stored?.id ?? `outreach-profile-${Date.now()}`,
    };
    // A new profile has no predecessor and is compared with itself. This must precede saveAgents,
    // or the stored agent would lack the result.
    profile.icpProfile = profileAfter(stored ?? profile, profile) ?? null;
    // Gets the profile as it was before this change, so it has to run before saveAgents. A first
    // save has nothing to compare and skips it.
    if (stored && hasDrifted(agentContextSnapshot(stored), profile)) completeCampaigns(db, stored);
    // Replaces the agent at its old position, which keeps the first profile first. indexOf
    // compares by identity and finds `stored` because it was taken from this same array.
    store.saveAgents(stored ? agents.with(agents.indexOf(stored), profile) : [...agents, profile]);
    trackEvent(stored ? 'outreach_profile_updated' : 'outreach_profile_setup_completed', {
      profile_id: profile.id,
      has_proof_points: Boolean(profile.proofPoints),
      allows_role_addresses: profile.allowRoleAddresses,
    });
    host.broadcastCalendarUpdate({ agentsChanged: true });

    // `save` is synchronous and returns without waiting for the generated result. The event is
    // sent by the callback.
    if (awaitsProfile(profile)) {
      refreshIcpInBackground(host, company, profile, () =>
        trackEvent('outreach_icp_profile_generated', { profile_id: profile.id }),
      );
    }
    return { ok: true, profile };
  }

  // Takes the user's default settings as a whole or not at all. If they name no provider, the
  // hosted one is used.
  const startingModel = (): AiSettings => {
    const { ai } = store.loadDefaults();
    return ai?.aiProvider ? ai : { aiProvider: HOSTED, apiKey: '' };
  };

  return {
    'analyze-outreach-profile': async ({ url }) => {
      // Errors with a text of their own, such as an unreadable web site, are passed on. The
      // general sentence only fills in for a failure without one.
      const answer = await answerTo(profileFromSite(host, site, url));
      return answer.ok || answer.error
        ? answer
        : { ...answer, error: 'Could not generate the Business Profile.' };
    },
    'save-outreach-profile': orRefusal(save),

    'delete-outreach-profile': orRefusal((id) => {
      const agents = store.loadAgents();
      // The id alone is not enough: another kind of agent cannot be deleted through this request.
      const profile = agents.find((agent) => agent.id === id && isProfile(agent));
      if (!profile) return { ok: false, error: 'Business Profile not found.' };
      // Checked before anything is stopped or removed, so a refused deletion leaves the profile as
      // it was. The count goes back with the error.
      const campaignCount = db.listCampaigns(id).length;
      if (campaignCount > 0) {
        return { ok: false, error: 'Delete all campaigns before deleting this profile.', campaignCount };
      }
      stopAgentScheduler(id);
      // The agents are loaded again after the scheduler was stopped. Saving the list from above
      // could overwrite what was stored in between.
      store.saveAgents(store.loadAgents().filter((agent) => agent.id !== id));
      forgetAgent(id);
      trackEvent('outreach_profile_deleted', { profile_id: id });
      host.broadcastCalendarUpdate({ agentsChanged: true });
      return { ok: true };
    }),
  };
}

/**
 * The platform alone decides. The flag isOutreachProfile, which settingsOf also sets, is not
 * consulted.
 */
const isProfile = ({ platform }: Agent) => platform === 'email-outreach';

/**
 * Maps the form to the names that agents use: the description fills both personaBio and
 * productDesc, and voiceProfile becomes generatedPersona. Fields left empty replace stored values,
 * with two exceptions: emailTone falls back to EMAIL_TONE, and emailAccountId keeps the stored
 * account. The scheduler is switched off at every save.
 */
const settingsOf = (fields: ProfileFields, stored: Agent | undefined) =>
  ({
    platform: 'email-outreach',
    isOutreachProfile: true,
    onboardingComplete: true,
    isDraft: false,
    schedulerOn: false,
    approvalMode: 'manual',
    personaName: textIn(fields.businessName),
    personaBio: textIn(fields.businessDescription),
    productDesc: textIn(fields.businessDescription),
    productUrl: textIn(fields.productUrl),
    proofPoints: textIn(fields.proofPoints),
    offer: textIn(fields.offer),
    generatedPersona: textIn(fields.voiceProfile),
    signature: textIn(fields.signature),
    emailTone: textIn(fields.emailTone) || EMAIL_TONE,
    allowRoleAddresses: fields.allowRoleAddresses === true,
    icpDescription: textIn(fields.icpDescription),
    messageGoal: textIn(fields.messageGoal),
    emailAccountId: textIn(fields.emailAccountId) || stored?.emailAccountId || null,
    contactQualityRules: textIn(fields.contactQualityRules),
    goodEmailExample: textIn(fields.goodEmailExample).slice(0, MAX_EXAMPLE),
    badEmailExample: textIn(fields.badEmailExample).slice(0, MAX_EXAMPLE),
  }) satisfies Partial<Agent>;
