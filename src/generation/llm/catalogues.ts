// Lists the models that a provider offers. If the provider cannot be asked, built-in lists are used.

import {
  type AnswerOf,
  type ModelChoice,
  normalizeBaseUrl,
  type OpenRouterModel,
} from '../../shared/shared.ts';
import { bearer, errorMessage, exchange, withoutSecret } from '../http.ts';
import { parseJson } from '../json.ts';
import { ANTHROPIC_VERSION } from './claude.ts';
import type { ProviderEndpoints } from './endpoints.ts';

/**
 * Asks each provider for its models and brings the different answers into the form that the pages
 * expect. The three hosted catalogues share one request function, which throws on any failure;
 * their callers turn that into an answer with ok set to false. OpenAI and Claude then still offer
 * a built-in list, unless the user has set an address of their own. Ollama has its own request,
 * because its answer has another shape.
 */
export const CLAUDE_MODELS: ModelChoice[] = [
  { id: 'claude-opus-4-8', name: 'Claude Opus 4.8' },
  { id: 'claude-sonnet-4-6', name: 'Claude Sonnet 4.6' },
  { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5' },
  { id: 'claude-opus-4-7', name: 'Claude Opus 4.7' },
  { id: 'claude-opus-4-6', name: 'Claude Opus 4.6' },
];

export const OPENAI_MODELS: ModelChoice[] = [
  { id: 'gpt-4o-mini', name: 'GPT-4o mini' },
  { id: 'gpt-4o', name: 'GPT-4o' },
  { id: 'gpt-4.1', name: 'GPT-4.1' },
  { id: 'gpt-4.1-mini', name: 'GPT-4.1 mini' },
  { id: 'o4-mini', name: 'o4-mini' },
];

const CHAT_MODEL = /^(gpt-|o1|o3|o4|chatgpt-)/;
/**
 * Applied after CHAT_MODEL, because a matching start is not enough: "gpt-4o-audio-preview" begins
 * like a chat model but is dropped for "audio".
 */
const OTHER_USE =
  /embedding|whisper|tts|dall-e|audio|moderation|realtime|transcribe|image|search|davinci|babbage|instruct/;

interface Listed {
  id: string;
  name?: string;
  display_name?: string;
  created?: number;
  created_at?: string;
  context_length?: number;
  pricing?: OpenRouterModel['pricing'];
}

export interface Credentials {
  apiKey: string;
  baseUrl: string;
}

export async function fetchOpenaiModels(
  { apiKey, baseUrl }: Credentials,
  endpoints: ProviderEndpoints,
): Promise<AnswerOf<'fetch-openai-models'>> {
  const customUrl = normalizeBaseUrl(baseUrl);
  // The built-in names say nothing about what a server at the user's own address offers, so there
  // is no fallback for it.
  const builtIn = customUrl ? [] : OPENAI_MODELS;
  try {
    const listed = await list(`${customUrl || endpoints.openai}/models`, bearer(apiKey), 'OpenAI error');
    // A server at the user's own address may name its models freely, so its list is not filtered.
    // The newest come first, and models without a date count as 0 and go last.
    const models = listed
      .filter(({ id }) => customUrl || (CHAT_MODEL.test(id) && !OTHER_USE.test(id)))
      .map(({ id, created }) => ({ id, name: id, created }))
      .sort((a, b) => (b.created ?? 0) - (a.created ?? 0));
    return { ok: true, models: models.length ? models : builtIn };
  } catch (error) {
    return { ok: false, error: failure(error, apiKey), models: builtIn };
  }
}

export async function fetchAnthropicModels(
  { apiKey, baseUrl }: Credentials,
  endpoints: ProviderEndpoints,
): Promise<AnswerOf<'fetch-anthropic-models'>> {
  const customUrl = normalizeBaseUrl(baseUrl);
  const builtIn = customUrl ? [] : CLAUDE_MODELS;
  const headers = { ...ANTHROPIC_VERSION, ...(apiKey && { 'x-api-key': apiKey }) };
  try {
    // The version is part of the path here, whereas the OpenAI request adds just "/models" to its
    // address.
    const url = `${customUrl || endpoints.claude}/v1/models?limit=100`;
    // Sorting comes before the mapping, which drops the date. The dates are compared as text, and
    // a missing one sorts last.
    const models = (await list(url, headers, 'Claude error'))
      .sort((a, b) => (b.created_at ?? '').localeCompare(a.created_at ?? ''))
      .map(({ id, display_name }) => ({ id, name: display_name || id }));
    return { ok: true, models: models.length ? models : builtIn };
  } catch (error) {
    return { ok: false, error: failure(error, apiKey), models: builtIn };
  }
}

export async function fetchOpenRouterModels(
  apiKey: string,
  endpoints: ProviderEndpoints,
): Promise<AnswerOf<'fetch-openrouter-models'>> {
  try {
    const listed = await list(`${endpoints.openrouter}/models`, bearer(apiKey), 'OpenRouter error');
    // The order of the provider is kept. A context length of 0 and a price of null mean that the
    // provider gave none.
    const models = listed.map(({ id, name, context_length, pricing }) => ({
      id,
      name: name || id,
      context_length: context_length || 0,
      pricing: pricing ? { prompt: pricing.prompt, completion: pricing.completion } : null,
    }));
    return { ok: true, models };
  } catch (error) {
    return { ok: false, error: failure(error, apiKey), models: [] };
  }
}

/** The models of the local Ollama server; empty when it is not running. */
export const detectOllamaModels = (endpoints: ProviderEndpoints): Promise<string[]> =>
  listOllamaModels(endpoints).catch(() => []);

/**
 * Throws when the server cannot be reached, so that a caller can tell this from a server without
 * models. detectOllamaModels gives an empty list for both.
 */
export async function listOllamaModels({ ollama }: ProviderEndpoints): Promise<string[]> {
  const { text } = await exchange(`${ollama}/api/tags`, { headers: {}, timeoutMs: 3000 });
  const { models } = JSON.parse(text) as { models: { name: string }[] };
  return models.map(({ name }) => name);
}

async function list(url: string, headers: Record<string, string>, unexplained: string): Promise<Listed[]> {
  const { status, text } = await exchange(url, { headers, timeoutMs: 8000 });
  const answer = parseJson(text) as { data?: Listed[]; error?: unknown } | null | undefined;
  if (!answer || typeof answer !== 'object') throw new Error('Parse error');
  // An error in the body counts even with a status of 200. With a status of 400 or more and no
  // error field, the whole body is searched for a message.
  if (answer.error || status >= 400) throw new Error(errorMessage(answer.error ?? answer, unexplained));
  // Entries without a text as id are dropped, since the callers test and show the id. If nothing
  // is left, OpenAI and Claude use their fallback.
  return Array.isArray(answer.data) ? answer.data.filter((model) => typeof model?.id === 'string') : [];
}

function failure(error: unknown, apiKey: string): string {
  // The message is shown to the user and may repeat the key that was sent, so it passes through
  // withoutSecret first. An empty message gets a fixed text.
  return withoutSecret((error as Error).message, apiKey) || 'could not reach that endpoint';
}
