// The working copy of the wizard that creates and edits agents, as the page sends it.

import type { Agent, AgentAutomation, AgentIdentity, AgentSettings } from './agent.ts';
import type { PendingDraft } from './backlog.ts';
import type { CompanyProfile, KeptSite, ScrapedSite } from './defaults.ts';

/** Fields to change, each with its new value. */
export type AgentPatch = Partial<Agent>;

/** An agent as the model proposes it; fields it did not fill are absent. */
export type AgentConfigDraft = Partial<Agent>;

export interface OnboardingConfig
  extends Partial<Omit<AgentIdentity, 'id'>>,
    AgentSettings,
    AgentAutomation,
    WizardSteps,
    OneShotFlags,
    TrialResults {
  /** Absent: a new agent is created. Never stored. */
  agentId?: string;
  /** Only these are merged; absent: every member sent. Never stored. */
  _changedFields?: string[];
  /** The voice card that the editor opened with. Never stored. */
  _voiceBefore?: string;
  [more: string]: unknown;
}

interface WizardSteps {
  step?: number;
  aiStep?: string;
  buildMode?: 'ai' | 'manual' | null;
  aiBuilderHistory?: { role: string; content: string }[];
  aiBuilderDone?: boolean;
  aiBuilderDraft?: AgentConfigDraft | null;
  scrapedSite?: ScrapedSite | KeptSite | null;
  companyProfile?: CompanyProfile | null;
  companyReused?: boolean;
  aiConfigured?: boolean;
  aiProviderUserSet?: boolean;
  connectionRequestDailyCapTouched?: boolean;
  agentGoalKey?: string;
  agentGoalText?: string;
}

/** Read once when the agent is completed, never stored with it. */
export interface OneShotFlags {
  resetLearning?: boolean;
  trialSkipped?: boolean;
  trialNotApplicable?: boolean;
  trialExecutionOk?: boolean;
  trialReviewCompleted?: boolean;
}

/** What a trial found, as the request that looked for it answered: its type stands with that request. */
type Found = object | null;
type Draft = string | null;

/** What the wizard's trial run found and wrote, per kind of agent. */
export interface TrialResults {
  trialTweet?: Found;
  trialReply?: Draft;
  trialReplyApproved?: boolean;
  trialSkipTweetIds?: string[];

  trialIgPost?: Found;
  trialIgComment?: Draft;
  trialIgCommentApproved?: boolean;
  trialSkipInstagramIds?: string[];

  trialFbPost?: Found;
  trialFbComment?: Draft;
  trialFbCommentApproved?: boolean;
  trialSkipFacebookKeys?: string[];

  trialLiFoundPost?: Found;
  trialLiComment?: Draft;
  trialLiCommentApproved?: boolean;
  trialSkipLinkedinIds?: string[];

  trialThFoundPost?: Found;
  trialThReply?: Draft;
  trialThReplyApproved?: boolean;
  trialSkipThreadIds?: string[];

  trialRdPost?: Found;
  trialRdIsRoot?: boolean;
  trialRdTargetComment?: Found;
  trialRdReply?: Draft;
  trialRdReplyApproved?: boolean;
  trialSkipRedditIds?: string[];

  trialPost?: Draft;
  trialPostOptions?: string[];
  trialPostSel?: number;
  trialPostApproved?: boolean;

  trialLiPost?: Draft;
  trialLiPostOptions?: string[];
  trialLiPostSel?: number;
  trialLiPostApproved?: boolean;

  trialThPost?: Draft;
  trialThPostOptions?: string[];
  trialThPostSel?: number;
  trialThPostApproved?: boolean;

  trialRdPostDraft?: PendingDraft;
  trialRdPostApproved?: boolean;

  trialDmMessage?: Found;
  trialDmApproved?: boolean;

  trialEoMessage?: Found;
  trialEoOriginal?: { subject: string; body: string };
  trialEoApproved?: boolean;
}
