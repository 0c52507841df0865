// E-mail campaigns, their research, and the business profile that they all write for.

import type {
  Agent,
  EmailSequenceStep,
  EmailSource,
  EmailTemplate,
  Ms,
  OnboardingConfig,
} from '../records/records.ts';
import type { ChatTurn } from './builder.ts';
import type { ReplyProtection } from './email-messages.ts';
import { id, record } from './needs.ts';
import { answers } from './request.ts';

export type CampaignStatus = 'active' | 'paused' | 'archived';
/** Found by the agent, imported from a file, or handed over by a program outside. */
export type CampaignSource = 'organic' | 'csv' | 'mcp';

/** Whether a row names a person or a company. */
export type ListType = 'contact' | 'company';

/** Which column holds what, by position. */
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
  /** Further columns for the place, when city, state and country are apart. */
  morePlaces?: number[];
  signals: number[];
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
}

/** When the agent looks for people by itself, in the computer's time. */
export interface ResearchSchedule {
  enabled: boolean;
  windowStart: string;
  windowEnd: string;
  timezone: 'local';
  /** Minutes between two searches: 5 to 1440. */
  intervalMinutes?: number;
  /** People for each search: 1 to 25. */
  batchSize?: number;
}

/** What the user chose for one campaign, over the business profile. */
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
  /** The mailbox that the campaign sends from; null: any that can. */
  emailAccountId?: string | null;
  /** Number of e-mails, 1 to 3, as it was saved last. */
  sequenceLength?: number;
  /** Send at the recipient's local time where it can be told. */
  recipientTimezone?: boolean;
  /** "HH:MM" */
  sendWindowStart?: string;
  sendWindowEnd?: string;
  /** "YYYY-MM-DD": no time is suggested before it. */
  startDate?: string | null;
  researchSchedule?: ResearchSchedule;
  /** People to find in a day: 1 to 100. */
  dailyProspectQuota?: number;
  listType?: ListType;
  /** When the last search by schedule began. */
  researchLastAttemptAt?: string;
  /** When the searches of the present window began. */
  researchBeganAt?: string;
}

/** The business profile as it was when the campaign began: later edits leave the campaign alone. */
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
  capturedAt: string;
}

/** A step as it is stored; `enabled` is 0 or 1. */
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

/** A campaign's row with its JSON columns parsed. */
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
  settings: CampaignSettings | null;
  contextSnapshot: ContextSnapshot | null;
  listMeta: ListMeta | null;
  steps: CampaignStep[];
}

/**
 * What a campaign does next, or what it waits for. `paused`: its business profile or all automation is
 * paused; `review`: the user has to decide about `count` first e-mails; `full`: it has found enough people
 * for today; `search`: it looks for people at its next time; `searching`: it looks for people now, or works
 * through its list; `follow-up`: only follow-ups are left; `manual`: it never looks for people by itself;
 * `done`: nothing is left.
 */
export interface CampaignOutlook {
  kind: 'paused' | 'review' | 'full' | 'search' | 'searching' | 'follow-up' | 'manual' | 'done';
  /** When the campaign goes on. */
  at?: Ms;
  /** People who wait, or who were found today. */
  count?: number;
}

export interface CampaignOverview extends EmailCampaign {
  researched: number;
  drafted: number;
  awaiting_review: number;
  scheduled: number;
  sent: number;
  failed: number;
  /** People whose follow-ups wait until the user has looked at what came from them. */
  held?: number;
  /** The next send that is planned. */
  next_activity: string | null;
  /** Present for an active campaign only. */
  outlook?: CampaignOutlook;
}

/** A campaign to create, or with an id the changes to one: what is absent stays. */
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

/** A change that the user agreed on in the chat about a campaign. */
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

/** Somebody linked to a campaign. */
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
  /** When the campaign's latest e-mail to them left. */
  last_sent_at: string | null;
  last_message_id: string | null;
  research: Record<string, unknown> | null;
  replyProtection: ReplyProtection | null;
}

export interface ResearchPlan {
  /** Whom the campaign looks for; empty: as the business profile says. */
  summary: string;
  sources: { id: EmailSource; reason: string }[];
  localSearchQueries: string[];
  contactStrategy: string;
}

/** The business profile as the form of the pages holds it. */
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
    { campaignId: string },
    { prospects: CampaignProspect[] },
    { prospects: CampaignProspect[] }
  >().as('listEmailCampaignProspects'),
  'email-save-campaign': answers<{ agentId: string; campaign: CampaignInput }, { id: string }>()
    .needs({ agentId: id, campaign: record() })
    .as('saveEmailCampaign'),
  'email-update-sequence': answers<{ campaignId: string; steps: EmailSequenceStep[] }>().as(
    'updateEmailSequence',
  ),
  'email-generate-templates': answers<OnboardingConfig, { templates: EmailTemplate[] }>().as(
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
  /** Refused while campaigns write for the profile. */
  'delete-outreach-profile': answers<string, unknown, { campaignCount: number }>()
    .needs(id)
    .as('deleteOutreachProfile'),
};
