// The working copy of the wizard that creates and edits agents, as the page sends it.

import type { Agent, AgentAutomation, AgentIdentity, AgentSettings } from './agent.ts';
import type { KeptSite, ScrapedSite } from './defaults.ts';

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
    PassedOver {
  /** Absent: a new agent is created. Never stored. */
  agentId?: string;
  /** Names of the members to merge; absent: all that were sent. Never stored. */
  _changedFields?: string[];
  /** The voice card that the editor opened with. Never stored. */
  _voiceBefore?: string;
  [more: string]: unknown;
}

interface WizardSteps {
  step?: number;
  buildMode?: 'ai' | 'manual' | null;
  scrapedSite?: ScrapedSite | KeptSite | null;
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

/** Posts that the user passed over while the agent was tried out. */
interface PassedOver {
  trialSkipTweetIds?: string[];
  trialSkipInstagramIds?: string[];
  trialSkipFacebookKeys?: string[];
  trialSkipLinkedinIds?: string[];
  trialSkipThreadIds?: string[];
  trialSkipRedditIds?: string[];
}
