// Anthropic's messages form, also spoken by compatible endpoints.

import { errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Answer, llmError } from './call.ts';
import { type ProviderCall, splitSystem, THINKING_TOKENS } from './provider-call.ts';

interface Message {
  error?: unknown;
  model?: string;
  stop_reason?: string;
  content?: { type: string; text?: string }[];
  usage?: { input_tokens?: number; output_tokens?: number };
}

export const ANTHROPIC_VERSION = { 'anthropic-version': '2023-06-01' };

export async function claudeChat(call: ProviderCall): Promise<Answer> {
  const { texts, model, maxTokens } = call;
  const { system, rest } = splitSystem(call.messages);
  const { status, text } = await exchange(`${call.baseUrl}/v1/messages`, {
    headers: { ...ANTHROPIC_VERSION, ...(call.apiKey && { 'x-api-key': call.apiKey }) },
    body: {
      model,
      max_tokens: /sonnet|opus/i.test(model) ? Math.max(maxTokens, THINKING_TOKENS) : maxTokens,
      system: system || undefined,
      messages: rest,
    },
    timeoutMs: call.timeoutMs,
    timeoutText: texts.timeout('Claude'),
  });
  const message = parseJson(text) as Message | null | undefined;
  if (message?.error) {
    throw llmError(texts.refused('Claude', status, errorMessage(message.error, 'Claude error')), { status });
  }
  if (!Array.isArray(message?.content)) {
    throw llmError(texts.unreadable('Claude', status, text), { status });
  }
  const written = message.content.find((block) => block.type === 'text')?.text?.trim();
  if (!written) throw llmError(texts.noText(message.stop_reason || 'unknown', text), { status });
  return {
    text: written,
    model: message.model || 'claude-haiku-4-5',
    usage: message.usage && {
      inputTokens: message.usage.input_tokens ?? 0,
      outputTokens: message.usage.output_tokens ?? 0,
    },
  };
}
