// A local Ollama server.

import { errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { llmError } from './call.ts';
import type { Service } from './error-texts.ts';
import { type Ask, type ProviderCall, withoutThoughts } from './provider-call.ts';

interface Reply {
  error?: unknown;
  model?: string;
  message?: { content?: unknown };
  done_reason?: string;
  prompt_eval_count?: number;
  eval_count?: number;
}

/**
 * The timeout doubles when a call asks for more tokens than the `maxTokens` of the settings. With
 * settings of 600 tokens and one minute, a call for 1200 may take two minutes.
 */
export function ollamaChat(service: Service, call: ProviderCall): Ask {
  const { texts, model } = call;
  return async (maxTokens) => {
    const { status, text } = await exchange(`${call.baseUrl}/api/chat`, {
      headers: {},
      body: {
        model,
        messages: call.messages,
        stream: false,
        think: false,
        options: {
          temperature: call.temperature,
          num_predict: maxTokens,
          ...roomFor(call.messages, maxTokens),
        },
      },
      // A local model needs more time for longer answers.
      timeoutMs: maxTokens > call.maxTokens ? 2 * call.timeoutMs : call.timeoutMs,
      timeoutText: texts.timeout(service),
    });
    const reply = parseJson(text) as Reply | null | undefined;
    // The status alone does not decide: an HTTP error without an `error` member falls through to
    // the next check and is reported as unreadable.
    if (reply?.error) {
      throw llmError(texts.refused(service, status, errorMessage(reply.error)), { status });
    }
    if (typeof reply?.message?.content !== 'string') {
      throw llmError(texts.unreadable(service, status, text), { status });
    }
    return {
      text: withoutThoughts(reply.message.content),
      model: reply.model || model,
      usage: { inputTokens: reply.prompt_eval_count ?? 0, outputTokens: reply.eval_count ?? 0 },
      ...(reply.done_reason === 'length' && { cutAt: maxTokens }),
    };
  };
}

/**
 * In tokens. If a prompt is longer than the context size, the server silently drops its beginning, so a
 * larger size is requested for long prompts.
 */
const USUAL_ROOM = 4_096;
/**
 * A low estimate of the bytes in a token gives a high estimate of the tokens, so the requested
 * context is more likely too large than too small.
 */
const MIN_BYTES_A_TOKEN = 3;

/**
 * The context has to hold the prompt and the answer together. 12,000 bytes with a limit of 600
 * need 4000 + 600 = 4600 tokens, which is rounded up to the next power of two, 8192. 2400 bytes
 * need 1400, so the option is left out and the server keeps its own size. Bytes are counted
 * instead of characters because many scripts take several bytes for each character.
 */
function roomFor(messages: ProviderCall['messages'], maxTokens: number): { num_ctx?: number } {
  const bytes = Buffer.byteLength(messages.map(({ content }) => content).join('\n'));
  const needed = bytes / MIN_BYTES_A_TOKEN + maxTokens;
  return needed > USUAL_ROOM ? { num_ctx: 2 ** Math.ceil(Math.log2(needed)) } : {};
}
