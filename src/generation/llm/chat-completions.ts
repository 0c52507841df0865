// The chat form that OpenAI, OpenRouter, Gemini and most custom endpoints share.

import { bearer, errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Answer, llmError } from './call.ts';
import type { Service } from './error-texts.ts';
import { type ProviderCall, THINKING_TOKENS, withoutThoughts } from './provider-call.ts';

interface Request {
  model: string;
  messages: unknown;
  max_tokens?: number;
  max_completion_tokens?: number;
  temperature?: number;
}

interface Completion {
  error?: unknown;
  model?: string;
  choices?: { finish_reason?: string; message?: { content?: unknown } }[];
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    total_tokens?: number;
    completion_tokens_details?: { reasoning_tokens?: number };
  };
}

export async function chatCompletions(
  service: Extract<Service, 'OpenAI' | 'OpenRouter' | 'Gemini'>,
  call: ProviderCall,
): Promise<Answer> {
  const { texts } = call;
  let request: Request = {
    model: call.model,
    messages: call.messages,
    max_tokens: call.maxTokens,
    temperature: call.temperature,
  };
  for (;;) {
    const { status, text } = await exchange(`${call.baseUrl}/chat/completions`, {
      headers: {
        ...bearer(call.apiKey),
        ...(service === 'OpenRouter' && { 'http-referer': 'https://tarvo.ai', 'x-title': 'Tarvo AI' }),
      },
      body: request,
      timeoutMs: call.timeoutMs,
      timeoutText: texts.timeout(service),
    });
    const completion = readCompletion(text);
    if (!completion) {
      throw llmError(texts.unreadable(service, status, text.trim() || 'empty response'), { status });
    }
    // Some servers send the error itself, without a member around it.
    const error = completion.error || (status >= 400 && completion);
    if (error) {
      const message = errorMessage(error);
      const adapted = status === 400 && withoutRefusedMember(request, message);
      if (!adapted) throw llmError(texts.refused(service, status, message), { status });
      request = adapted;
      continue;
    }
    const larger = thinkingUsedTheBudget(completion) && withThinkingTokens(request);
    if (larger) {
      request = larger;
      continue;
    }
    const content = completion.choices?.[0]?.message?.content;
    if (typeof content !== 'string') {
      const answer = `unexpected response ${JSON.stringify(completion)}`;
      throw llmError(texts.unreadable(service, status, answer), { status });
    }
    return {
      text: withoutThoughts(content),
      model: completion.model || call.model,
      usage: readUsage(completion),
    };
  }
}

function readCompletion(text: string): Completion | null {
  const parsed = parseJson(text);
  // Gemini wraps its errors in a list.
  const completion = Array.isArray(parsed) ? parsed[0] : parsed;
  return completion && typeof completion === 'object' ? completion : null;
}

/** Newer models know the budget by another name or take no temperature. Null when that is not the complaint. */
function withoutRefusedMember(request: Request, message: string): Request | null {
  const { max_tokens, temperature, ...rest } = request;
  if (max_tokens !== undefined && /max_tokens/i.test(message)) {
    return { ...rest, temperature, max_completion_tokens: max_tokens };
  }
  if (temperature !== undefined && /temperature/i.test(message)) return { ...rest, max_tokens };
  return null;
}

/** The answer was cut off, or never began, because the model's thoughts count as output. */
function thinkingUsedTheBudget({ choices, usage }: Completion): boolean {
  if (choices?.[0]?.finish_reason !== 'length') return false;
  const { prompt_tokens = 0, completion_tokens = 0, total_tokens = 0 } = usage ?? {};
  const thoughts =
    usage?.completion_tokens_details?.reasoning_tokens || total_tokens - prompt_tokens - completion_tokens;
  return thoughts > 0 || !withoutThoughts(String(choices[0].message?.content ?? ''));
}

function withThinkingTokens(request: Request): Request | null {
  const member = request.max_tokens === undefined ? 'max_completion_tokens' : 'max_tokens';
  return (request[member] ?? 0) < THINKING_TOKENS ? { ...request, [member]: THINKING_TOKENS } : null;
}

function readUsage({ usage }: Completion): Answer['usage'] {
  return (
    usage && {
      inputTokens: usage.prompt_tokens ?? 0,
      outputTokens: usage.completion_tokens ?? 0,
      totalTokens: usage.total_tokens,
    }
  );
}
