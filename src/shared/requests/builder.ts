// Building and changing agents with AI, and saving what the user enters in the set-up.

import type {
  Agent,
  AgentConfigDraft,
  AgentGoal,
  AgentPatch,
  CompanyProfile,
  ConfirmedAccount,
  IcpProfile,
  KeptSite,
  OnboardingConfig,
  PlatformKey,
  ScrapedSite,
  SiteAccount,
} from '../records/records.ts';
import { id, optional, record, text } from './needs.ts';
import { answers, answersBare } from './request.ts';
import type { AutomationOperation, ScheduleCatalog } from './schedules.ts';

export interface ChatTurn {
  role: 'user' | 'assistant';
  content: string;
  /** Answers that the assistant offered as buttons. "Yes" may mean the first of them. */
  quickReplies?: string[];
}

/** One answer in the chat that changes an agent. Nothing has been applied yet. */
export interface AgentEditTurn {
  reply: string;
  patch: AgentPatch | null;
  automationChanges: { operations: AutomationOperation[] } | null;
  /** The agents whose schedules to show. An empty list means all agents. */
  automationView: { agentIds: string[] } | null;
  automationCatalog: ScheduleCatalog;
  quickReplies: string[];
}

/** How an agent writes and what it looks for, derived from a short description. */
export interface VoiceProfile {
  persona: string;
  productDesc: string;
  topics: string[];
  keywords: string[];
}

type Site = ScrapedSite | KeptSite | null;
type SavedAgent = { agentId: string; agent: Agent };

export const builderRequests = {
  'agent-builder-chat': answers<
    {
      history: ChatTurn[];
      scrapedSite?: Site;
      userGoal?: string;
      agentGoal?: AgentGoal | '';
      platform?: PlatformKey;
    },
    { reply: string; agentConfigDraft: AgentConfigDraft | null; quickReplies: string[] }
  >().as('agentBuilderChat'),
  /**
   * The account that the user is logged in with on the agent's site, if the site shows it. `warning` is set
   * when this is not `own`, the account in the agent's settings. `found` is the account that the user can
   * confirm, on sites where several can have the same name.
   */
  'read-login-account': answers<
    { platform: PlatformKey; own: string; confirmedAccount?: ConfirmedAccount },
    { account: string; found?: SiteAccount; warning?: string }
  >().as('readLoginAccount'),
  /** The user confirms that the agent writes as this account. */
  'confirm-account': answers<{ agentId: string; account: SiteAccount }, object>().as('confirmAccount'),
  'agent-edit-chat': answers<{ agentId: string; history: ChatTurn[] }, AgentEditTurn>().as('agentEditChat'),
  /** With `expectedRevision`, the change is refused if the agent has changed in the meantime. */
  'apply-agent-patch': answers<
    { agentId: string; patch: AgentPatch; expectedRevision?: string },
    { agent: Agent; warning: string | null },
    { code: 'stale_revision'; currentRevision: string }
  >()
    .needs({ agentId: id, patch: record(), expectedRevision: optional(text) })
    .as('applyAgentPatch'),
  'save-onboarding-config': answers<OnboardingConfig, SavedAgent>().as('saveOnboardingConfig'),
  'complete-onboarding': answers<OnboardingConfig, SavedAgent>().needs(record()).as('completeOnboarding'),
  'scrape-product-site': answers<string, ScrapedSite>().as('scrapeProductSite'),
  /** Rejects with the reason when no profile could be written. */
  'generate-persona': answersBare<
    { name: string; bio: string; product: string; scrapedSite?: Site; platform: PlatformKey },
    VoiceProfile
  >({ persona: '', productDesc: '', topics: [], keywords: [] }).as('generatePersona'),
  'generate-icp-profile': answers<
    { productUrl: string; userIcpHint?: string; messageGoal?: string; platform: PlatformKey },
    { icpProfile: IcpProfile; scrapedSite: Pick<ScrapedSite, 'url' | 'title' | 'description'> }
  >().as('generateIcpProfile'),
  'get-default-company': answersBare<undefined, CompanyProfile | null>(null).as('getDefaultCompany'),
};
