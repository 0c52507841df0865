// The draft of an agent in the set-up wizard, as the page sends it.

import type { Agent, AgentAutomation, AgentIdentity, AgentSettings } from './agent.ts';
import type { KeptSite, ScrapedSite } from './defaults.ts';

/** Fields to change, each with its new value. */
export type AgentPatch = Partial<Agent>;

/** An agent as the model proposes it. Fields that the model did not fill in are missing. */
export type AgentConfigDraft = Partial<Agent>;

export interface OnboardingConfig
  extends Partial<Omit<AgentIdentity, 'id'>>,
    AgentSettings,
    AgentAutomation,
    WizardSteps,
    OneShotFlags,
    PassedOver {
  /** Undefined for a new agent. Never stored. */
  agentId?: string;
  /** Names of the members to save. Default: all that were sent. Never stored. */
  _changedFields?: string[];
  /** The description of the voice when the editor was opened. Never stored. */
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

/** Read once when the set-up is finished, and never stored with the agent. */
export interface OneShotFlags {
  resetLearning?: boolean;
  trialSkipped?: boolean;
  trialNotApplicable?: boolean;
  trialExecutionOk?: boolean;
  trialReviewCompleted?: boolean;
}

/** Posts that the user skipped while trying out the agent. */
interface PassedOver {
  trialSkipTweetIds?: string[];
  trialSkipInstagramIds?: string[];
  trialSkipFacebookKeys?: string[];
  trialSkipLinkedinIds?: string[];
  trialSkipThreadIds?: string[];
  trialSkipRedditIds?: string[];
}
