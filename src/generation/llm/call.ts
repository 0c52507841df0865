// The input and output of a call to a language model.

import type { AiSettings, LlmUsage } from '../../shared/shared.ts';

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant';
  /** A text. If there is a picture, the content parts in the provider's format. */
  content: string | ContentPart[];
  /** Pictures in Base64 next to the text, as Ollama expects them. */
  images?: string[];
}

export type ContentPart =
  | { type: 'text'; text: string }
  | { type: 'image_url'; image_url: { url: string } }
  | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } };

/** The settings of a call. An agent's `config` contains all of them. */
export interface LlmCallConfig extends Omit<AiSettings, 'aiProvider' | 'visionEnabled'> {
  /** A key of `AI_PROVIDERS`. Anything else means the local Ollama server. */
  provider?: string;

  /** The session token and address of the hosted model, for an agent's calls. */
  tarvoAiToken?: string;
  apiBaseUrl?: string;
  /** What a hosted call is for. Default: "generate". */
  purpose?: string;
  agentId?: string | null;

  /**
   * For an agent's calls, only the hosted model uses these two. For calls through `llm`, all providers do.
   */
  maxTokens?: number;
  temperature?: number;

  /** Only for calls through `llm`: the model for Claude if `claudeModel` is empty, and the time limit. */
  model?: string;
  timeoutMs?: number;

  /** Called after each call of an agent, with the error if there was no answer. */
  onModelCall?(failure?: unknown): void;
  _llmStats?: LlmStats;
}

/** Counts the calls that were needed for one text. */
export interface LlmStats extends LlmUsage {
  /** The model that answered last. */
  model: string;
}

export interface Answer {
  text: string;
  model: string;
  usage?: { inputTokens: number; outputTokens: number; totalTokens?: number };
  /** If set, the answer was cut off after this many tokens. */
  cutAt?: number;
}

/** A failed call. `code` is set for refusals that callers handle differently. */
export class LlmError extends Error {
  code?: 'tarvo-ai-daily-limit' | 'tarvo-ai-payload-too-large';
  status?: number;
  /** The provider's own names for the error. */
  codes?: string[];
  /** If set, the model used up this many tokens for thinking, and had none left for the answer. */
  cutAt?: number;
  /** What the user has to do before the model can answer again, if only they can end the problem. */
  advice?: string;
}

export function llmError(message: string, facts: Omit<Partial<LlmError>, keyof Error> = {}): LlmError {
  return Object.assign(new LlmError(message), facts);
}

/** Whether the hosted model refuses for the rest of the day. The run then ends as "limited". */
export function isDailyLimit(error: unknown): boolean {
  return (error as LlmError | null)?.code === 'tarvo-ai-daily-limit';
}
