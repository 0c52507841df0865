// Default settings for each kind of caller.

import { agentTexts, type ErrorTexts, instagramTexts, mainTexts } from './error-texts.ts';

/**
 * Holds the token limit, temperature and time limit for each kind of caller, grouped by the route
 * to the model, together with the error texts that suit the caller. Two small builders fill the
 * table, so that a caller states just what sets it apart. The local server gets the longest time
 * limits.
 */
interface Limits {
  maxTokens: number;
  temperature: number;
  timeoutMs: number;
}

export interface CallerSettings {
  /** Limits for OpenAI and Anthropic. */
  direct: Limits;
  /** Limits for OpenRouter and Gemini. */
  routed: Limits;
  /** Limits for the local Ollama server. */
  local: Limits;
  texts: ErrorTexts;
}

export type LlmCaller =
  | 'reddit'
  | 'x'
  | 'threads'
  | 'facebook'
  | 'instagram'
  | 'linkedin-comment'
  | 'linkedin-post'
  | 'direct-message'
  | 'email'
  | 'first-reader';

export const callers: Record<LlmCaller, CallerSettings> = {
  reddit: publicWriter(250),
  x: publicWriter(300),
  threads: publicWriter(300),
  facebook: publicWriter(180),
  instagram: { ...publicWriter(150), texts: instagramTexts },
  'linkedin-comment': publicWriter(400),
  'linkedin-post': publicWriter(500),
  'direct-message': agent({ maxTokens: 400, temperature: 0.6 }),
  email: agent({ maxTokens: 500, temperature: 0.6 }),
  'first-reader': agent({ maxTokens: 100, temperature: 0 }),
};

const asked = { maxTokens: 400, temperature: 0.8 };

/** For requests of the user and the application's own work. */
export const mainCaller: CallerSettings = {
  direct: { ...asked, timeoutMs: 30_000 },
  routed: { ...asked, timeoutMs: 60_000 },
  local: { ...asked, timeoutMs: 60_000 },
  texts: mainTexts,
};

/**
 * The given limit applies to direct and local calls. Reddit has 250 tokens at 0.7 there, but 400
 * at 0.8 on the routed ones, like all public writers.
 */
function publicWriter(maxTokens: number): CallerSettings {
  return agent({ maxTokens, temperature: 0.7 }, { maxTokens: 400, temperature: 0.8 });
}

/**
 * Without a second argument, routed calls use the caller's own values, as for e-mail with 500
 * tokens at 0.6.
 */
function agent(own: Omit<Limits, 'timeoutMs'>, routed = own): CallerSettings {
  return {
    direct: { ...own, timeoutMs: 60_000 },
    routed: { ...routed, timeoutMs: 60_000 },
    local: { ...own, timeoutMs: 120_000 },
    texts: agentTexts,
  };
}
