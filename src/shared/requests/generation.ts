// Language models and their default settings, material from GitHub, and what agents learn from corrections.

import type { DefaultAiSettings, FeedbackEntry, LearnedRule, LearningMode } from '../records/records.ts';
import { answers, answersBare } from './request.ts';

export interface ModelChoice {
  id: string;
  name: string;
}

export interface OpenRouterModel extends ModelChoice {
  context_length: number;
  /** Price per token, as decimal texts. */
  pricing: { prompt?: string; completion?: string } | null;
}

/**
 * A correction as the page sends it. `teach` says whether the agent should learn from it; it is not stored.
 */
export type FeedbackInput = Pick<FeedbackEntry, 'action'> &
  Partial<Omit<FeedbackEntry, 'id' | 'action'>> & { teach?: boolean };

/** Why a correction was not recorded, although there was no error. */
export type NotRecorded = 'mode_off' | 'not_opted_in' | 'opted_out' | 'no_reason_given';

export interface AgentLearnings {
  agentId: string;
  agentName: string;
  platform: string;
  feedbackCount: number;
  rules: LearnedRule[];
}

export const generationRequests = {
  'test-openai': answers<{ apiKey: string; baseUrl: string; model?: string }, { joke: string }>().as(
    'testOpenAI',
  ),
  'test-claude': answers<{ apiKey: string; baseUrl: string; model?: string }, { joke: string }>().as(
    'testClaude',
  ),
  'test-openrouter': answers<{ apiKey: string; model: string }, { joke: string }>().as('testOpenRouter'),
  'test-gemini': answers<{ apiKey: string; model: string }, { joke: string }>().as('testGemini'),
  'fetch-openai-models': answers<
    { apiKey: string; baseUrl: string },
    { models: (ModelChoice & { created?: number })[] },
    { models: ModelChoice[] }
  >().as('fetchOpenaiModels'),
  'fetch-anthropic-models': answers<
    { apiKey: string; baseUrl: string },
    { models: ModelChoice[] },
    { models: ModelChoice[] }
  >().as('fetchAnthropicModels'),
  /** The key may be empty. */
  'fetch-openrouter-models': answers<
    string,
    { models: OpenRouterModel[] },
    { models: OpenRouterModel[] }
  >().as('fetchOpenRouterModels'),
  'detect-ollama-models': answersBare<undefined, string[]>([]).as('detectOllamaModels'),
  'github-browse-repo': answers<undefined, { path: string }>().as('githubBrowseRepo'),
  'github-verify-repo': answers<
    { source: 'local' | 'remote'; repoPath: string; repoUrl: string; token: string },
    { sha: string; count?: number; private?: boolean },
    { code: 'bad_token' | 'forbidden' | 'private_no_token' | 'not_found_with_token' }
  >().as('githubVerifyRepo'),
  'save-feedback': answers<
    { agentId: string; entry: FeedbackInput },
    | { recorded: true; mode: LearningMode; feedbackId: string }
    | { recorded: false; mode: LearningMode; reason: NotRecorded },
    { recorded: false; reason: 'no_entry' }
  >().as('saveFeedback'),
  /** Without an agent: the default mode, for agents that have none of their own. */
  'get-learning-mode': answers<
    { agentId?: string },
    { mode: LearningMode; isDefault?: true; inherited?: boolean; defaultMode?: LearningMode },
    { mode: LearningMode }
  >().as('getLearningMode'),
  'set-learning-mode': answers<
    { agentId?: string; mode: LearningMode },
    { mode: LearningMode; scope: 'default' | 'agent' }
  >().as('setLearningMode'),
  'get-learnings': answers<
    { agentId?: string },
    { agents: AgentLearnings[] },
    { agents: AgentLearnings[] }
  >().as('getLearnings'),
  'update-learning': answers<
    { agentId: string; ruleId: string; status?: LearnedRule['status']; muted?: boolean },
    { rule: LearnedRule },
    { rule: null }
  >().as('updateLearning'),
  'delete-learning': answers<{ agentId: string; ruleId: string }>().as('deleteLearning'),
  'clear-learnings': answers<{ agentId?: string; scope?: 'rules' | 'all' }, { cleared: number }>().as(
    'clearLearnings',
  ),
  'undo-learning': answers<
    { agentId: string; feedbackId: string },
    { rule: LearnedRule | null },
    { reason: 'not_found' }
  >().as('undoLearning'),
  'mark-target-rejected': answers<{ agentId: string; url: string; author?: string }>().as(
    'markTargetRejected',
  ),
  'test-ollama': answers<string, { joke: string }>().as('testOllama'),
  'test-tarvo-ai': answers<undefined, { joke: string }>().as('testTarvoAi'),
  /** Refused without a message when the user is signed out. */
  'get-tarvo-ai-status': answers<undefined, { dailyCap: number; usedToday: number; model: string }>().as(
    'getTarvoAiStatus',
  ),
  'get-default-ai': answersBare<undefined, DefaultAiSettings | null>(null).as('getDefaultAi'),
  /** Replaces all stored settings. */
  'set-default-ai': answers<DefaultAiSettings>().as('setDefaultAi'),
  /**
   * Replaces the model of an agent and of all others that use the same one. If only the key is new, other
   * models with the old key get it too. Answers with the agents that were changed.
   */
  'replace-ai': answers<{ agentId: string; ai: DefaultAiSettings }, { agentIds: string[] }>().as('replaceAi'),
  'clear-default-ai': answers<undefined>().as('clearDefaultAi'),
};
