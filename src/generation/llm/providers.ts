// Which of the user's own providers a call goes to, and with what.

import { DEFAULT_MODELS, normalizeBaseUrl } from '../../shared/shared.ts';
import { withoutSecret } from '../http.ts';
import { type Answer, type ChatMessage, type LlmCallConfig, llmError } from './call.ts';
import type { CallerSettings } from './callers.ts';
import { chatCompletions } from './chat-completions.ts';
import { claudeChat } from './claude.ts';
import type { ProviderEndpoints } from './endpoints.ts';
import { ollamaChat } from './ollama.ts';

export interface OwnLimits {
  maxTokens?: number;
  temperature?: number;
  timeoutMs?: number;
}

/** One call with the settings as they are: whether a key is needed is the provider's decision. */
export async function callProvider(
  messages: ChatMessage[],
  config: LlmCallConfig,
  caller: CallerSettings,
  own: OwnLimits,
  endpoints: ProviderEndpoints,
): Promise<Answer> {
  const apiKey = config.apiKey?.trim() ?? '';
  const customUrl = normalizeBaseUrl(config.customBaseUrl);
  const call = (limits: CallerSettings['direct']) => ({
    messages,
    apiKey,
    texts: caller.texts,
    maxTokens: own.maxTokens || limits.maxTokens,
    temperature: own.temperature ?? limits.temperature,
    timeoutMs: own.timeoutMs || limits.timeoutMs,
  });
  /** A custom endpoint need not have the default model, so there the agent's choice holds for every caller. */
  const chosen = (model?: string) => (caller.defaultModels && !customUrl ? '' : model);

  try {
    switch (config.provider) {
      case 'openai':
        return await chatCompletions('OpenAI', {
          ...call(caller.direct),
          baseUrl: customUrl || endpoints.openai,
          model: chosen(config.openaiModel) || DEFAULT_MODELS.openai,
        });
      case 'claude':
        return await claudeChat({
          ...call(caller.direct),
          baseUrl: customUrl || endpoints.claude,
          model: chosen(config.claudeModel) || DEFAULT_MODELS.claude,
        });
      case 'openrouter':
        return await chatCompletions('OpenRouter', {
          ...call(caller.routed),
          baseUrl: endpoints.openrouter,
          model: config.openrouterModel || DEFAULT_MODELS.openrouter,
        });
      case 'gemini':
        return await chatCompletions('Gemini', {
          ...call(caller.routed),
          baseUrl: endpoints.gemini,
          model: config.geminiModel || DEFAULT_MODELS.gemini,
        });
      default:
        return await ollamaChat({
          ...call(caller.local),
          baseUrl: endpoints.ollama,
          model: config.ollamaModel || DEFAULT_MODELS.ollama,
        });
    }
  } catch (error) {
    const { message, status } = error as Error & { status?: number };
    throw llmError(withoutSecret(message, apiKey), { status });
  }
}

/** An agent that names a provider without the means to use it must not run on another one unnoticed. */
export function refuseWithoutKey({ provider, apiKey, customBaseUrl }: LlmCallConfig): void {
  const name = { openai: 'OpenAI', claude: 'Claude', openrouter: 'OpenRouter', gemini: 'Gemini' }[
    provider ?? ''
  ];
  if (!name || apiKey) return;
  if (customBaseUrl && (provider === 'openai' || provider === 'claude')) return;
  throw llmError(`${name} is selected but no API key is set on this agent.`);
}
