// What goes into a model call and what comes out of it.

import type { AiSettings, LlmUsage } from '../../shared/shared.ts';

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant';
  /** A text, or the provider's own parts when a picture goes with it. */
  content: string | ContentPart[];
  /** Pictures in Base64, beside the text: the form of an Ollama server. */
  images?: string[];
}

export type ContentPart =
  | { type: 'text'; text: string }
  | { type: 'image_url'; image_url: { url: string } }
  | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } };

/** The settings of a call: an agent's `config` holds them all. */
export interface LlmCallConfig extends Omit<AiSettings, 'aiProvider' | 'visionEnabled'> {
  /** A key of `AI_PROVIDERS`; anything else is the local Ollama server. */
  provider?: string;

  /** Session and address of the hosted model, for an agent's calls. */
  tarvoAiToken?: string;
  apiBaseUrl?: string;
  /** What a hosted call is for; "generate" when absent. */
  purpose?: string;
  agentId?: string | null;

  /** An agent's own calls use these two only with the hosted model, `llm` with every provider. */
  maxTokens?: number;
  temperature?: number;

  /** Read by `llm` only: Claude's model when `claudeModel` is empty, and how long to wait. */
  model?: string;
  timeoutMs?: number;

  /** Called after each call of an agent, with the error when there was no answer. */
  onModelCall?(failure?: unknown): void;
  _llmStats?: LlmStats;
}

/** Running count of the calls behind one text. */
export interface LlmStats extends LlmUsage {
  /** The model that answered last. */
  model: string;
}

export interface Answer {
  text: string;
  model: string;
  usage?: { inputTokens: number; outputTokens: number; totalTokens?: number };
  /** The answer was cut off after this many tokens, because the budget was used up. */
  cutAt?: number;
}

/** A failed call. `code` is set for refusals that callers treat differently. */
export class LlmError extends Error {
  code?: 'tarvo-ai-daily-limit' | 'tarvo-ai-payload-too-large';
  status?: number;
  /** The model used up this many tokens for thinking, and had none left for an answer. */
  cutAt?: number;
}

export function llmError(message: string, facts: Pick<LlmError, 'code' | 'status' | 'cutAt'> = {}): LlmError {
  return Object.assign(new LlmError(message), facts);
}

/** Whether the hosted model refuses for the rest of the day: the run then ends as limited. */
export function isDailyLimit(error: unknown): boolean {
  return (error as LlmError | null)?.code === 'tarvo-ai-daily-limit';
}
