// The chat format that OpenAI, OpenRouter, Gemini and most custom endpoints share.

import { bearer, errorCodes, errorMessage, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Answer, llmError } from './call.ts';
import type { Service } from './error-texts.ts';
import { type Ask, type ProviderCall, withoutThoughts } from './provider-call.ts';

/**
 * In the requests that go out, one of the two limit members holds a value and the other is
 * undefined. `withoutRefusedMember` moves the value from `max_tokens` to `max_completion_tokens`,
 * and drops `temperature` if the provider objects to it.
 */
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
  };
}

export function chatCompletions(service: Service, call: ProviderCall): Ask {
  const { texts } = call;
  // Lives outside the returned function, so what one call learns about refused members still holds
  // for the next. The limit of 0 is never sent: it only marks `max_tokens` as the name in use
  // until `maxTokens` replaces it.
  let request: Request = {
    model: call.model,
    messages: call.messages,
    max_tokens: 0,
    temperature: call.temperature,
  };
  return async (maxTokens) => {
    const budget = request.max_tokens === undefined ? 'max_completion_tokens' : 'max_tokens';
    request = { ...request, [budget]: maxTokens };
    // Ends after three requests at the latest: each adaptation removes a member that was still
    // set, and there are only two to remove.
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
      // Some servers send the error itself, without an `error` member around it.
      const error = completion.error || (status >= 400 && completion);
      if (error) {
        const message = errorMessage(error);
        // Only status 400 leads to another attempt. Other errors are thrown at once, even if their
        // text mentions one of the members.
        const adapted = status === 400 && withoutRefusedMember(request, message);
        if (!adapted)
          throw llmError(texts.refused(service, status, message), { status, codes: errorCodes(error) });
        request = adapted;
        continue;
      }
      const [choice] = completion.choices ?? [];
      const isCut = choice?.finish_reason === 'length';
      // A model can use up its whole limit before it writes anything. That counts as an empty
      // answer with `cutAt`, not as an unreadable one; without the `length` reason, missing
      // content is an error.
      const content = choice?.message?.content ?? (isCut ? '' : undefined);
      if (typeof content !== 'string') {
        const answer = `unexpected response ${JSON.stringify(completion)}`;
        throw llmError(texts.unreadable(service, status, answer), { status });
      }
      return {
        text: withoutThoughts(content),
        model: completion.model || call.model,
        usage: readUsage(completion),
        ...(isCut && { cutAt: maxTokens }),
      };
    }
  };
}

function readCompletion(text: string): Completion | null {
  const parsed = parseJson(text);
  // Gemini wraps its errors in a list.
  const completion = Array.isArray(parsed) ? parsed[0] : parsed;
  // An empty list, a bare number or string, and text that is not JSON all end as null, which the
  // caller reports as unreadable.
  return completion && typeof completion === 'object' ? completion : null;
}

/**
 * Adapts the request for newer models, which use another name for the token limit or refuse a temperature;
 * null for other errors.
 */
function withoutRefusedMember(request: Request, message: string): Request | null {
  const { max_tokens, temperature, ...rest } = request;
  // Checked before the temperature, so a message that names both first renames the limit. A limit
  // of 600 keeps its value under the new name. The pattern does not match `max_completion_tokens`,
  // so a complaint about that name alone changes nothing here.
  if (max_tokens !== undefined && /max_tokens/i.test(message)) {
    return { ...rest, temperature, max_completion_tokens: max_tokens };
  }
  if (temperature !== undefined && /temperature/i.test(message)) return { ...rest, max_tokens };
  return null;
}

/**
 * Without usage in the response the result stays undefined, which differs from zero tokens. A
 * missing total is passed on as undefined, not added up here.
 */
function readUsage({ usage }: Completion): Answer['usage'] {
  return (
    usage && {
      inputTokens: usage.prompt_tokens ?? 0,
      outputTokens: usage.completion_tokens ?? 0,
      totalTokens: usage.total_tokens,
    }
  );
}
