// The one client for language models: it takes chat messages and settings, and returns the answer's text. It
// is created once; agents get a copy with the settings for their kind of text.

import { type Handlers, HOSTED, hasAccess, MINUTE, providerOf } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Answer, ChatMessage, LlmCallConfig, LlmError } from './call.ts';
import { callers, type LlmCaller, mainCaller } from './callers.ts';
import { type ProviderEndpoints, providerEndpoints } from './endpoints.ts';
import { hostedAgentTexts, hostedMainTexts, tarvoAiChat } from './hosted.ts';
import { providerHandlers } from './provider-requests.ts';
import { assertOllamaRuns, callProvider, refuseWithoutKey } from './providers.ts';
import { accumulateUsage } from './stats.ts';

export { effectiveAi, endedByModel, replacedAi } from './agent-model.ts';
export { type ChatMessage, isDailyLimit, type LlmCallConfig, LlmError } from './call.ts';
export { type LlmCaller, mainCaller } from './callers.ts';
export { CLAUDE_MODELS, OPENAI_MODELS } from './catalogues.ts';
export { providerEndpoints } from './endpoints.ts';
export { tooSlow } from './error-texts.ts';
export { callProvider } from './providers.ts';
export { llmStatsForEntry, resetLlmStats } from './stats.ts';

/**
 * The client of the main process. A provider is only used if it has a key or an endpoint of the user's own;
 * otherwise the local Ollama server is used. The hosted model uses the stored session. Applies `maxTokens`,
 * `temperature` and `timeoutMs` from the config. Throws the provider's error.
 */
export type Llm = (messages: ChatMessage[], config: LlmCallConfig) => Promise<string>;

/**
 * The client for agents. Also counts the call in the config's statistics. `maxTokens` is for answers that are
 * longer than the agent's usual ones. Throws the provider's error; use `isDailyLimit` to recognise the one
 * that ends the run.
 */
export type LlmChat = (
  messages: ChatMessage[],
  config: LlmCallConfig,
  options?: { maxTokens?: number },
) => Promise<string>;

const PING: ChatMessage[] = [{ role: 'user', content: 'Answer with the word "yes".' }];

/** How long a model may take while the user is waiting. A model that runs on a laptop may need this long. */
export const CONVERSATION_MS = 3 * MINUTE;

export interface LlmClient {
  llm: Llm;
  chatFor(caller: LlmCaller): LlmChat;
  /**
   * Why an agent's model will certainly give no answer, as its error. Costs nothing for a local model. Others are
   * asked for a word, but only if the agent `hadTrouble` with its model before.
   */
  findTrouble(config: LlmCallConfig, hadTrouble: boolean): Promise<unknown>;
  /** Requests for connection tests and lists of models. */
  handlers: Handlers;
}

export function createLlm(
  host: Pick<Host, 'session'>,
  options: {
    /** Called when the backend rejects the stored session. */
    onSessionExpired: () => void;
    /** Addresses of stand-ins for tests; if absent, the providers' own. */
    endpoints?: ProviderEndpoints;
  },
): LlmClient {
  const { onSessionExpired, endpoints = providerEndpoints() } = options;

  async function hostedWithStoredSession(messages: ChatMessage[], config: LlmCallConfig): Promise<Answer> {
    const { session } = host;
    const token = session.getStoredToken();
    try {
      return await tarvoAiChat(
        { ...config, messages, token, apiBaseUrl: session.apiBaseUrl },
        hostedMainTexts,
      );
    } catch (error) {
      // If the user has signed in again in the meantime, the new token is still valid.
      const refused = (error as { status?: number }).status === 401;
      if (refused && session.getStoredToken() === token) onSessionExpired();
      throw error;
    }
  }

  const llm: Llm = async (messages, config) => {
    if (config.provider === HOSTED) return (await hostedWithStoredSession(messages, config)).text;
    const settings = {
      ...config,
      provider: hasAccess(config.provider, config) ? config.provider : 'ollama',
      claudeModel: config.claudeModel || config.model,
    };
    return (await callProvider(messages, settings, mainCaller, config, endpoints)).text;
  };

  return {
    llm,

    chatFor:
      (name) =>
      async (messages, config, { maxTokens } = {}) => {
        try {
          refuseWithoutKey(config);
          const answer =
            config.provider === HOSTED
              ? await tarvoAiChat(
                  {
                    ...config,
                    messages,
                    token: config.tarvoAiToken,
                    maxTokens: maxTokens || config.maxTokens,
                  },
                  hostedAgentTexts,
                )
              : await callProvider(messages, config, callers[name], { maxTokens }, endpoints);
          accumulateUsage(config, answer);
          config.onModelCall?.();
          return answer.text;
        } catch (error) {
          config.onModelCall?.(error);
          throw error;
        }
      },

    async findTrouble(config, hadTrouble) {
      if (config.provider === HOSTED) return undefined;
      try {
        if (hadTrouble) await callProvider(PING, config, callers['first-reader'], {}, endpoints);
        else if (providerOf(config.provider) === 'ollama') await assertOllamaRuns(endpoints);
        return undefined;
      } catch (error) {
        return (error as LlmError).advice ? error : undefined;
      }
    },

    handlers: providerHandlers(host, { llm, endpoints }),
  };
}
