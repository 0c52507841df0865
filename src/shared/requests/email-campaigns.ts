// E-mail campaigns, their research, and the business profile on which they are based.

import type {
  Agent,
  EmailSequenceStep,
  EmailSource,
  EmailTemplate,
  IcpProfile,
  Ms,
  OnboardingConfig,
} from '../records/records.ts';
import type { ChatTurn } from './builder.ts';
import type { ReplyProtection } from './email-messages.ts';
import { id, record } from './needs.ts';
import { answers } from './request.ts';

export type CampaignStatus = 'active' | 'paused' | 'archived';
/** The people were found by the agent, imported from a file, or sent by another program. */
export type CampaignSource = 'organic' | 'csv' | 'mcp';

/** Whether a row is a person or a company. */
export type ListType = 'contact' | 'company';

/** Which column contains what, by position. */
export interface ColumnMapping {
  company: number | null;
  website: number | null;
  contactName: number | null;
  firstName: number | null;
  lastName: number | null;
  email: number | null;
  title: number | null;
  linkedinUrl: number | null;
  externalRef: number | null;
  location: number | null;
  /** Further columns with addresses, in the order in which they are tried. */
  moreEmails?: number[];
  /** Further columns for the location, when city, state and country are separate. */
  morePlaces?: number[];
  signals: number[];
  /** Columns that say who wants no e-mails. Absent: those that are known by their names. */
  noEmails?: number[];
  /** The same, but "no" means that somebody wants none. */
  wantsEmails?: number[];
  confidence?: 'high' | 'medium' | 'low';
}

/** Where the people of a campaign came from. */
export interface ListMeta {
  fileName: string;
  listType: ListType;
  importedAt: string;
  rowCount: number;
  columnMap?: ColumnMapping;
  listContext?: string | null;
  contextBrief?: string | null;
  personalize?: boolean;
  contextFiles?: string[];
  source?: 'mcp';
  /**
   * The headers of the file, as long as the model has not said which of its columns tell who wants no e-mails.
   * Nobody gets a draft before.
   */
  unreadHeaders?: string[];
}

/** When the agent looks for people automatically, in the computer's time zone. */
export interface ResearchSchedule {
  enabled: boolean;
  windowStart: string;
  windowEnd: string;
  timezone: 'local';
  /** Minutes between two searches: 5 to 1440. */
  intervalMinutes?: number;
  /** People per search: 1 to 25. */
  batchSize?: number;
}

/** The user's choices for one campaign, which take precedence over the business profile. */
export interface CampaignSettings {
  sourceMode: CampaignSource;
  icpDescription?: string;
  messageGoal?: string;
  offer?: string;
  emailTone?: string;
  discoverySources?: EmailSource[] | null;
  localSearchQueries?: string[];
  researchPlanSummary?: string;
  contactStrategy?: string;
  allowRoleAddresses?: boolean;
  contactQualityRules?: string;
  /** The mailbox that the campaign sends from; null: any available one. */
  emailAccountId?: string | null;
  /** Number of e-mails, 1 to 3, as last saved. */
  sequenceLength?: number;
  /** Send at a suitable local time of the recipient, where the time zone is known. */
  recipientTimezone?: boolean;
  /** "HH:MM" */
  sendWindowStart?: string;
  sendWindowEnd?: string;
  /** "YYYY-MM-DD": no e-mail is planned before this day. */
  startDate?: string | null;
  researchSchedule?: ResearchSchedule;
  /** People to find per day: 1 to 100. */
  dailyProspectQuota?: number;
  listType?: ListType;
  /** When the last scheduled search began. */
  researchLastAttemptAt?: string;
  /** When the searches of the current window began. */
  researchBeganAt?: string;
}

/** The business profile at the start of the campaign. Later edits of the profile do not change it. */
export interface ContextSnapshot {
  version: 1;
  agentId: string;
  businessName: string;
  businessDescription: string;
  productUrl: string;
  proofPoints: string;
  offer: string;
  voiceProfile: string;
  signature: string;
  contactQualityRules: string;
  goodEmailExample: string;
  badEmailExample: string;
  allowRoleAddresses: boolean;
  defaultTone: string;
  /** For whom `icpProfile` was drawn. Both are missing in copies of earlier versions. */
  icpDescription?: string;
  /** Missing as well while the profile was being drawn. */
  icpProfile?: IcpProfile;
  capturedAt: string;
}

/** A step as stored; `enabled` is 0 or 1. */
export interface CampaignStep {
  id: string;
  campaign_id: string;
  step_index: number;
  wait_days: number;
  prompt_hint: string | null;
  enabled: number;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
}

/** A campaign's database row with its JSON columns parsed. */
export interface EmailCampaign {
  id: string;
  agent_id: string;
  name: string;
  goal: string | null;
  status: CampaignStatus;
  source: CampaignSource;
  template_json: string | null;
  allow_recontact: number;
  recontact_cooldown_days: number;
  created_at: string;
  updated_at: string;
  launched_at: string | null;
  completed_at: string | null;
  /** Why the last search found nobody new; null if it found somebody, or is still running. */
  found_nobody: string | null;
  settings: CampaignSettings | null;
  contextSnapshot: ContextSnapshot | null;
  listMeta: ListMeta | null;
  steps: CampaignStep[];
}

/**
 * What a campaign does next, or what it waits for. `paused`: its business profile or all automation is
 * paused; `review`: the user has to decide about `count` first e-mails; `full`: it has found enough people
 * for today; `search`: it searches for people at its next time; `searching`: it is searching now, or works
 * through its list; `follow-up`: only follow-ups are left; `manual`: it never searches automatically; `done`:
 * nothing is left.
 */
export interface CampaignOutlook {
  kind: 'paused' | 'review' | 'full' | 'search' | 'searching' | 'follow-up' | 'manual' | 'done';
  /** When the campaign continues. */
  at?: Ms;
  /** Number of people who wait, or who were found today. */
  count?: number;
  /** How many rows of its list got no draft, once there are no others left. The user can mend them. */
  issues?: number;
  /** What only the user can end, and where: a refused login of its mailbox, or trouble with the language model. */
  need?: { reason: string; wayOut: 'mailbox' | 'model' };
  /** The mailbox whose limit spreads what is planned over more than a week, until `last`. */
  crowded?: { mailbox: string; perDay: number; last: Ms };
  /** Why the last search found nobody new, unless the campaign has a more important problem. */
  trouble?: string;
}

export interface CampaignOverview extends EmailCampaign {
  researched: number;
  drafted: number;
  awaiting_review: number;
  scheduled: number;
  sent: number;
  failed: number;
  /** People whose follow-ups are stopped until the user has read their answer. */
  held?: number;
  /** The next planned e-mail. */
  next_activity: string | null;
  /** The last planned e-mail of those whose times the user has not chosen. */
  last_activity?: string | null;
  /** E-mails that could not leave for days, so that the user decides about them again. */
  missed?: number;
  /** When the first of them should have left. */
  missed_since?: string | null;
  /** Only for active campaigns. */
  outlook?: CampaignOutlook;
}

/** A campaign to create or, with an id, the changes to an existing one. Missing members stay unchanged. */
export interface CampaignInput {
  id?: string;
  name?: string;
  goal?: string;
  status?: CampaignStatus;
  source?: CampaignSource;
  steps?: EmailSequenceStep[];
  settings?: Partial<CampaignSettings>;
  listMeta?: Partial<ListMeta>;
  contextSnapshot?: ContextSnapshot;
  templateJson?: EmailTemplate | null;
  allowRecontact?: boolean;
  recontactCooldownDays?: number;
}

/** A change that the user accepted in the chat about a campaign. */
export interface CampaignPatch {
  name?: string;
  goal?: string;
  audience?: string;
  offer?: string;
  tone?: string;
  discoverySources?: EmailSource[];
  localSearchQueries?: string[];
  allowRoleAddresses?: boolean;
  dailyProspectQuota?: number;
  researchSchedule?: Partial<ResearchSchedule>;
  recipientTimezone?: boolean;
  sendWindowStart?: string;
  sendWindowEnd?: string;
  startDate?: string | null;
  emailAccountId?: string | null;
  steps?: EmailSequenceStep[];
}

/** A person in a campaign. */
export interface CampaignProspect {
  id: string;
  email: string | null;
  name: string | null;
  role: string | null;
  company: string | null;
  domain: string | null;
  phone: string | null;
  location: string | null;
  source: string | null;
  source_url: string | null;
  icp_score: number | null;
  score_reasoning: string | null;
  email_confidence: number | null;
  email_method: string | null;
  enrichment_provider: string | null;
  first_seen_at: string;
  updated_at: string;
  campaign_status: 'researched' | 'drafted' | 'no_email' | 'phone_only';
  campaign_updated_at: string;
  /** When the campaign last sent them an e-mail. */
  last_sent_at: string | null;
  last_message_id: string | null;
  research: Record<string, unknown> | null;
  replyProtection: ReplyProtection | null;
}

export interface ResearchPlan {
  /** Whom the campaign looks for. Empty: as described in the business profile. */
  summary: string;
  sources: { id: EmailSource; reason: string }[];
  localSearchQueries: string[];
  contactStrategy: string;
}

/** The business profile as edited in the form. */
export interface ProfileFields {
  businessName: string;
  businessDescription: string;
  productUrl?: string;
  proofPoints?: string;
  offer?: string;
  voiceProfile?: string;
  signature?: string;
  emailTone?: string;
  allowRoleAddresses?: boolean;
  icpDescription?: string;
  messageGoal?: string;
  emailAccountId?: string | null;
  contactQualityRules?: string;
  goodEmailExample?: string;
  badEmailExample?: string;
}

type OneCampaign = { agentId: string; campaignId: string };

export const emailCampaignRequests = {
  'email-list-campaigns': answers<
    { agentId: string },
    { campaigns: CampaignOverview[] },
    { campaigns: CampaignOverview[] }
  >()
    .needs({ agentId: id })
    .as('listEmailCampaigns'),
  'email-campaign-prospects': answers<
    { campaignId: string; limit?: number },
    { prospects: CampaignProspect[] },
    { prospects: CampaignProspect[] }
  >().as('listEmailCampaignProspects'),
  'email-save-campaign': answers<{ agentId: string; campaign: CampaignInput }, { id: string }>()
    .needs({ agentId: id, campaign: record() })
    .as('saveEmailCampaign'),
  'email-update-sequence': answers<{ campaignId: string; steps: EmailSequenceStep[] }>().unsentAs(
    'updateEmailSequence',
  ),
  'email-generate-templates': answers<OnboardingConfig, { templates: EmailTemplate[] }>().unsentAs(
    'generateEmailTemplates',
  ),
  'find-email-prospects-now': answers<{ agentId: string; count?: number; campaignId?: string }>().as(
    'findEmailProspectsNow',
  ),
  'email-duplicate-campaign': answers<OneCampaign, { id: string }>().as('duplicateEmailCampaign'),
  'email-delete-campaign': answers<OneCampaign>().as('deleteEmailCampaign'),
  'email-recommend-research-plan': answers<
    { agentId: string; campaignGoal: string },
    { plan: ResearchPlan }
  >().as('recommendEmailResearchPlan'),
  'email-campaign-edit-chat': answers<
    OneCampaign & { history: ChatTurn[] },
    { reply: string; patch: CampaignPatch | null; quickReplies: string[] }
  >().as('emailCampaignEditChat'),
  'email-apply-campaign-patch': answers<
    OneCampaign & { patch: CampaignPatch },
    { campaign: EmailCampaign }
  >().as('applyEmailCampaignPatch'),

  'analyze-outreach-profile': answers<{ url: string }, { profile: Partial<ProfileFields> }>().as(
    'analyzeOutreachProfile',
  ),
  'save-outreach-profile': answers<ProfileFields, { profile: Agent }>()
    .needs(record())
    .as('saveOutreachProfile'),
  /** Refused while campaigns use the profile. */
  'delete-outreach-profile': answers<string, unknown, { campaignCount: number }>()
    .needs(id)
    .as('deleteOutreachProfile'),
};
