// A local Ollama server.

import { errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Answer, llmError } from './call.ts';
import { type ProviderCall, withoutThoughts } from './provider-call.ts';

interface Reply {
  error?: unknown;
  model?: string;
  message?: { content?: unknown };
  prompt_eval_count?: number;
  eval_count?: number;
}

export async function ollamaChat(call: ProviderCall): Promise<Answer> {
  const { texts, model } = call;
  const { status, text } = await exchange(`${call.baseUrl}/api/chat`, {
    headers: {},
    body: {
      model,
      messages: call.messages,
      stream: false,
      think: false,
      options: { temperature: call.temperature, num_predict: call.maxTokens },
    },
    timeoutMs: call.timeoutMs,
    timeoutText: texts.timeout('Ollama'),
  });
  const reply = parseJson(text) as Reply | null | undefined;
  if (reply?.error) {
    throw llmError(texts.refused('Ollama', status, errorMessage(reply.error)), { status });
  }
  if (typeof reply?.message?.content !== 'string') {
    throw llmError(texts.unreadable('Ollama', status, text), { status });
  }
  return {
    text: withoutThoughts(reply.message.content),
    model: reply.model || model,
    usage: { inputTokens: reply.prompt_eval_count ?? 0, outputTokens: reply.eval_count ?? 0 },
  };
}
