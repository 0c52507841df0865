// The hosted model. The maker's backend chooses which one it is.

import { HOSTED_MODEL_LABEL, MINUTE } from '../../shared/shared.ts';
import { bearer, errorMessage, exchange, withoutSecret } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Answer, type ChatMessage, llmError } from './call.ts';
import { tooSlow } from './error-texts.ts';
import { splitSystem, withoutThoughts } from './provider-call.ts';

export interface HostedCall {
  messages: ChatMessage[];
  token: string | null | undefined;
  apiBaseUrl?: string;
  maxTokens?: number;
  temperature?: number;
  purpose?: string;
  agentId?: string | null;
  timeoutMs?: number;
}

/** The messages for refusals, for one kind of caller. */
export interface HostedTexts {
  /**
   * `signedOut` is thrown before any request is made, `expired` when the backend answers with 401.
   */
  signedOut: string;
  expired: string;
  unreadable(status: number, answer: string): string;
}

export const hostedMainTexts: HostedTexts = {
  signedOut: 'Sign in to use Tarvo AI.',
  expired: 'session_expired',
  // The answer arrives here already shortened to 200 characters by `tarvoAiChat`.
  unreadable: (_status, answer) => `Tarvo AI parse: ${answer}`,
};

export const hostedAgentTexts: HostedTexts = {
  signedOut: 'Tarvo AI not signed in.',
  expired: 'Tarvo AI session expired.',
  unreadable: (status, answer) => `Tarvo AI unexpected response (${status}): ${answer}`,
};

/**
 * Missing settings are refused before anything is sent. Afterwards the special statuses are
 * handled before the general `error` member, so that their codes and texts are not lost to
 * whatever the body says.
 */
export async function tarvoAiChat(call: HostedCall, texts: HostedTexts): Promise<Answer> {
  if (!call.token) throw llmError(texts.signedOut);
  if (!call.apiBaseUrl) throw llmError('Tarvo AI API base URL missing.');
  // The same value sets the timeout and the text about it, so the default of one minute is
  // reported as "60 seconds".
  const { timeoutMs = MINUTE } = call;
  const { system, rest } = splitSystem(call.messages);
  const answer = await exchange(`${call.apiBaseUrl}/llm/complete`, {
    headers: bearer(call.token),
    body: {
      system,
      messages: rest,
      maxTokens: call.maxTokens || 600,
      temperature: call.temperature ?? 0.8,
      purpose: call.purpose || 'generate',
      agentId: call.agentId ?? null,
    },
    timeoutMs,
    timeoutText: tooSlow(timeoutMs),
  });
  const { status } = answer;
  // Comes before parsing, so that the reply and the error texts below are built from the result of
  // `withoutSecret` and not from the raw answer.
  const text = withoutSecret(answer.text, call.token);
  const reply = parseJson(text) as { text?: unknown; message?: unknown; error?: unknown } | null | undefined;
  // The status must stay on the error: the main client compares it with 401 to decide whether the
  // stored session has expired.
  if (status === 401) throw llmError(texts.expired, { status });
  if (status === 413) {
    throw llmError(
      'Tarvo AI request too large: the prompt exceeded the server size limit. Try shortening research/feedback context.',
      { status, code: 'tarvo-ai-payload-too-large' },
    );
  }
  // Prefers the backend's `message`, then its `error`, then a fixed text. `String` is needed
  // because `message` can be any JSON value.
  if (status === 429) {
    const reason = reply?.message || (reply?.error && errorMessage(reply.error));
    throw llmError(String(reason || 'Tarvo AI token limit reached. Change AI model for the agent.'), {
      status,
      code: 'tarvo-ai-daily-limit',
    });
  }
  if (reply?.error) throw llmError(errorMessage(reply.error), { status });
  // An empty string passes this check and is returned as an empty answer; only a missing text or
  // one of another type is an error.
  if (typeof reply?.text !== 'string') {
    throw llmError(texts.unreadable(status, text.slice(0, 200)), { status });
  }
  // Carries neither `usage` nor `cutAt`, and names the model by a fixed label instead of one from
  // the reply.
  return { text: withoutThoughts(reply.text), model: HOSTED_MODEL_LABEL };
}
