// Creates a campaign from a program's description. If there is no business profile yet, it creates one too.

import { buildEmailCampaign, CAMPAIGN_FIELDS } from '../../email/email.ts';
import { type Agent, messageOf } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { buildBusinessProfile } from '../agents/agents.ts';
import { type Input, type ManagementServices, type RouteAnswer, RouteError, refuseOthers } from '../route.ts';

/**
 * The order of steps keeps a bad request from leaving things half done: the campaign is built from
 * the body first, then a business profile is chosen or saved, and the campaign is saved last under
 * that profile's id. The helpers at the end turn unusable input into an error with status 400,
 * while a save that is refused comes back as the answer itself.
 */
const NEXT_STEPS = [
  'The campaign was created paused with automatic research disabled.',
  'Configure a sending account and review the campaign before starting research.',
  'Creation did not import prospects, generate drafts, schedule emails, or send anything.',
];

export async function createEmailCampaign(
  { store }: Pick<Host, 'store'>,
  { invoke }: Pick<ManagementServices, 'invoke'>,
  body: Input,
): Promise<RouteAnswer> {
  const described = recordIn(body.campaign);
  // A missing `campaign` has become an empty object by now and passes this check, so
  // `buildEmailCampaign` decides what has to be there.
  refuseOthers(described, ...CAMPAIGN_FIELDS);
  const campaign = orRefuse(() => buildEmailCampaign(described));
  const records = store.loadAgents().filter(({ platform }) => platform === 'email-outreach');
  let profile = profileFor(records, body);
  if (!profile) {
    const ai = store.loadDefaults().ai ?? {};
    const business = orRefuse(() => buildBusinessProfile(recordIn(body.businessProfile), ai));
    const saved = await invoke('save-outreach-profile', business);
    if (!saved.ok) return saved;
    profile = saved.profile;
  }
  const { id: agentId } = profile;

  // A thrown error becomes a refusal here, so that the cleanup below runs in both cases.
  const saved = await invoke('email-save-campaign', { agentId, campaign }).catch((error) => ({
    ok: false as const,
    error: messageOf(error) || 'Could not create the email campaign.',
  }));
  if (!saved.ok) {
    // The profile was created just for this campaign, so it is deleted too.
    if (records.length === 0) await invoke('delete-outreach-profile', agentId).catch(() => {});
    return saved;
  }
  const { id: campaignId } = saved;
  // The campaign is already saved, so a failed listing must not fail the request. The answer then
  // falls back to the values that were built above.
  const listed = await invoke('email-list-campaigns', { agentId }).catch(() => undefined);
  return {
    ok: true,
    businessProfile: findAgent(store, agentId) ?? profile,
    campaignId,
    campaign: listed?.campaigns?.find(({ id }) => id === campaignId) ?? {
      id: campaignId,
      agentId,
      ...campaign,
    },
    nextSteps: NEXT_STEPS,
  };
}

/** Undefined when there is no profile. */
function profileFor(records: Agent[], { businessProfileId, businessProfile }: Input): Agent | undefined {
  const profiles = records.filter(({ isDraft }) => !isDraft);
  // Without an id, the first profile is only provisional: with two profiles, the check below still
  // refuses the request.
  const profile = businessProfileId ? profiles.find(({ id }) => id === businessProfileId) : profiles[0];
  if (businessProfileId && !profile) throw refusal('Business Profile not found.');
  if (!businessProfileId && profiles.length > 1) {
    throw refusal('More than one Business Profile exists. Pass businessProfileId.');
  }
  // Otherwise the given description would be ignored without a word.
  if (profile && businessProfile) {
    throw refusal('A Business Profile already exists. Edit it separately or omit businessProfile.');
  }
  return profile;
}

function orRefuse<T>(build: () => T): T {
  try {
    return build();
  } catch (error) {
    throw refusal(messageOf(error));
  }
}

const refusal = (error: string) => new RouteError(400, error);

/**
 * An array also counts as an object here and is passed on; null, text and numbers become an empty
 * object.
 */
const recordIn = (value: unknown): Input => (value && typeof value === 'object' ? (value as Input) : {});
