// Requests of the pages to test a connection and list a provider's models. They never throw.

import type { Handlers, IpcResult } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { ChatMessage, LlmCallConfig } from './call.ts';
import { mainCaller } from './callers.ts';
import {
  detectOllamaModels,
  fetchAnthropicModels,
  fetchOpenaiModels,
  fetchOpenRouterModels,
} from './catalogues.ts';
import type { ProviderEndpoints } from './endpoints.ts';
import { callProvider } from './providers.ts';

const JOKE: ChatMessage[] = [
  { role: 'user', content: 'Tell me a short joke. Just the joke, no intro or commentary.' },
];

export function providerHandlers(
  { session }: Pick<Host, 'session'>,
  needs: {
    /**
     * Used for the hosted test alone: `callProvider` refuses the hosted provider, while `llm` adds
     * the token of the stored session.
     */
    llm: (messages: ChatMessage[], config: LlmCallConfig) => Promise<string>;
    endpoints: ProviderEndpoints;
  },
): Handlers {
  const { llm, endpoints } = needs;

  /**
   * Calls the provider with the settings on the page, even without a key: `llm` would silently use Ollama
   * instead.
   */
  const tell = (config: LlmCallConfig) =>
    joke(async () => (await callProvider(JOKE, config, mainCaller, {}, endpoints)).text);

  // The tests rename the page's fields to the config members that belong to the provider. They set
  // no limits of their own, so those of `mainCaller` apply, except in the hosted test, which asks
  // for 200 tokens.
  return {
    'test-openai': ({ apiKey, baseUrl, model }) =>
      tell({ provider: 'openai', apiKey, customBaseUrl: baseUrl, openaiModel: model }),
    'test-claude': ({ apiKey, baseUrl, model }) =>
      tell({ provider: 'claude', apiKey, customBaseUrl: baseUrl, claudeModel: model }),
    'test-openrouter': ({ apiKey, model }) =>
      tell({ provider: 'openrouter', apiKey, openrouterModel: model }),
    'test-gemini': ({ apiKey, model }) => tell({ provider: 'gemini', apiKey, geminiModel: model }),
    'test-ollama': (model) => tell({ provider: 'ollama', ollamaModel: model }),
    'test-tarvo-ai': () =>
      joke(() => llm(JOKE, { provider: 'tarvo-ai', purpose: 'joke_test', maxTokens: 200 })),

    // Being signed out gives `ok: false` without an `error`, and no request is made. A failed
    // request adds its message, so the two cases can be told apart.
    async 'get-tarvo-ai-status'() {
      const token = session.getStoredToken();
      if (!token) return { ok: false };
      try {
        const { ok, dailyCap, usedToday, model } = await session.apiGet<{
          ok: boolean;
          dailyCap: number;
          usedToday: number;
          model: string;
        }>('/llm/ping', token);
        // The type given to `apiGet` is not checked at run time, so a missing `ok` is turned into
        // false here.
        return { ok: Boolean(ok), dailyCap, usedToday, model };
      } catch (error) {
        return { ok: false, error: (error as Error).message };
      }
    },

    'fetch-openai-models': (credentials) => fetchOpenaiModels(credentials, endpoints),
    'fetch-anthropic-models': (credentials) => fetchAnthropicModels(credentials, endpoints),
    'fetch-openrouter-models': (apiKey) => fetchOpenRouterModels(apiKey, endpoints),
    'detect-ollama-models': () => detectOllamaModels(endpoints),
  };
}

/**
 * Takes a function instead of a promise, so that the call starts inside the `try`. The `await`
 * there is needed too: returning the promise directly would let a rejection pass the `catch`.
 */
async function joke(tell: () => Promise<string>): Promise<IpcResult<{ joke: string }>> {
  try {
    const joke = await tell();
    // The text can be empty although the provider answered, for example when `withoutThoughts`
    // removed everything the model wrote. The test then counts as failed.
    return joke ? { ok: true, joke } : { ok: false, error: 'The model answered, but with an empty text.' };
  } catch (error) {
    // Only the message reaches the page. For an unreachable server `callProvider` has already
    // replaced it with its advice, if there is any.
    return { ok: false, error: (error as Error).message };
  }
}
