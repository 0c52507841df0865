// Which of the user's own providers a call goes to, and with which settings.

import {
  AI_PROVIDERS,
  chosenModel,
  HOSTED,
  hasAccess,
  type MessageForm,
  normalizeBaseUrl,
  providerOf,
} from '../../shared/shared.ts';
import { withoutSecret } from '../http.ts';
import { type Answer, type ChatMessage, type LlmCallConfig, llmError } from './call.ts';
import type { CallerSettings } from './callers.ts';
import { chatCompletions } from './chat-completions.ts';
import { claudeChat } from './claude.ts';
import type { ProviderEndpoints } from './endpoints.ts';
import type { Service } from './error-texts.ts';
import { ollamaChat } from './ollama.ts';
import type { Ask, ProviderCall } from './provider-call.ts';
import { wholeAnswer } from './whole-answer.ts';

export interface OwnLimits {
  maxTokens?: number;
  temperature?: number;
  timeoutMs?: number;
}

const FORMS: Record<MessageForm, (service: Service, call: ProviderCall) => Ask> = {
  'chat completions': chatCompletions,
  messages: claudeChat,
  ollama: ollamaChat,
};

/** One call with the settings as they are: the provider decides whether it needs a key. */
export async function callProvider(
  messages: ChatMessage[],
  config: LlmCallConfig,
  caller: CallerSettings,
  own: OwnLimits,
  endpoints: ProviderEndpoints,
): Promise<Answer> {
  const provider = providerOf(config.provider);
  if (provider === HOSTED) throw llmError('The hosted model is reached through the account.');
  const { name, form, takesEndpoint, limits: kind, defaultModel } = AI_PROVIDERS[provider];
  const limits = caller[kind];
  const apiKey = config.apiKey?.trim() ?? '';
  const customUrl = takesEndpoint ? normalizeBaseUrl(config.customBaseUrl) : '';
  // A custom endpoint may not have the default model, so there every caller uses the agent's choice.
  const isFixed = caller.defaultModels && kind === 'direct' && !customUrl;
  const call = {
    messages,
    apiKey,
    baseUrl: customUrl || endpoints[provider],
    model: (!isFixed && chosenModel(provider, config).id) || defaultModel,
    texts: caller.texts,
    maxTokens: own.maxTokens || limits.maxTokens,
    temperature: own.temperature ?? limits.temperature,
    timeoutMs: own.timeoutMs || limits.timeoutMs,
  };
  try {
    return await wholeAnswer(FORMS[form](name, call), call.maxTokens);
  } catch (error) {
    const { message, status } = error as Error & { status?: number };
    throw llmError(withoutSecret(message, apiKey), { status });
  }
}

/** Throws when an agent names a provider without a key: it must not silently run on another one. */
export function refuseWithoutKey(config: LlmCallConfig): void {
  if (hasAccess(config.provider, config)) return;
  const { name } = AI_PROVIDERS[providerOf(config.provider)];
  throw llmError(`${name} is selected but no API key is set on this agent.`);
}
