// Anthropic's message format, which compatible endpoints also use.

import { errorCodes, errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { llmError } from './call.ts';
import type { Service } from './error-texts.ts';
import {
  type Ask,
  type ProviderCall,
  splitSystem,
  THINKING_TOKENS,
  withoutThoughts,
} from './provider-call.ts';

interface Message {
  error?: unknown;
  model?: string;
  stop_reason?: string;
  content?: { type: string; text?: string }[];
  usage?: { input_tokens?: number; output_tokens?: number };
}

export const ANTHROPIC_VERSION = { 'anthropic-version': '2023-06-01' };

export function claudeChat(service: Service, call: ProviderCall): Ask {
  const { texts, model } = call;
  // Done once for all calls of the returned function. Without system messages the text is empty,
  // and the request then leaves out the `system` member.
  const { system, rest } = splitSystem(call.messages);
  return async (asked) => {
    // These models get at least `THINKING_TOKENS`: a request for 600 is sent as 4000, one for 6000
    // stays as it is. `cutAt` therefore reports the raised limit, not the one asked for.
    const maxTokens = /sonnet|opus/i.test(model) ? Math.max(asked, THINKING_TOKENS) : asked;
    const { status, text } = await exchange(`${call.baseUrl}/v1/messages`, {
      headers: { ...ANTHROPIC_VERSION, ...(call.apiKey && { 'x-api-key': call.apiKey }) },
      body: { model, max_tokens: maxTokens, system: system || undefined, messages: rest },
      timeoutMs: call.timeoutMs,
      timeoutText: texts.timeout(service),
    });
    const message = parseJson(text) as Message | null | undefined;
    if (message?.error) {
      const reason = errorMessage(message.error, `${service} error`);
      throw llmError(texts.refused(service, status, reason), { status, codes: errorCodes(message.error) });
    }
    if (!Array.isArray(message?.content)) {
      throw llmError(texts.unreadable(service, status, text), { status });
    }
    // False unless the limit ended the answer, and spreading false adds nothing. Both the error
    // for a missing text and the normal result carry it.
    const cut = message.stop_reason === 'max_tokens' && { cutAt: maxTokens };
    // Takes the first text block, as blocks of other types may come before it. A block with only
    // white space counts as no text.
    const written = message.content.find((block) => block.type === 'text')?.text;
    if (!written?.trim())
      throw llmError(texts.noText(message.stop_reason || 'unknown', text), { status, ...cut });
    return {
      text: withoutThoughts(written),
      model: message.model || 'claude-haiku-4-5',
      usage: message.usage && {
        inputTokens: message.usage.input_tokens ?? 0,
        outputTokens: message.usage.output_tokens ?? 0,
      },
      ...cut,
    };
  };
}
