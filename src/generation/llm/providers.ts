// Decides which of the user's own providers a call uses, and with which settings.

import {
  AI_PROVIDERS,
  chosenModel,
  HOSTED,
  hasAccess,
  type MessageForm,
  messageOf,
  normalizeBaseUrl,
  providerOf,
} from '../../shared/shared.ts';
import { isUnreachable, withoutSecret } from '../http.ts';
import { adviceFor } from './advice.ts';
import { type Answer, type ChatMessage, type LlmCallConfig, type LlmError, llmError } from './call.ts';
import type { CallerSettings } from './callers.ts';
import { listOllamaModels } from './catalogues.ts';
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

/**
 * Makes one call with these settings, even without a key: the provider itself decides whether it needs one.
 */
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
  const call = {
    messages,
    apiKey,
    baseUrl: customUrl || endpoints[provider],
    model: chosenModel(provider, config).id || defaultModel,
    texts: caller.texts,
    maxTokens: own.maxTokens || limits.maxTokens,
    temperature: own.temperature ?? limits.temperature,
    timeoutMs: own.timeoutMs || limits.timeoutMs,
  };
  try {
    return await wholeAnswer(FORMS[form](name, call), call.maxTokens);
  } catch (error) {
    const { message, status } = error as LlmError;
    const advice = adviceFor(error, { provider, isCustom: customUrl !== '', ...call });
    // Some places show only the message, and "the server" tells nobody which one to start.
    const told = isUnreachable(error) && advice ? advice : withoutSecret(message, apiKey);
    throw llmError(told, { status, advice });
  }
}

/** Throws if the local Ollama server certainly does not run. */
export async function assertOllamaRuns(endpoints: ProviderEndpoints): Promise<void> {
  const place = { provider: 'ollama', model: '', baseUrl: endpoints.ollama, isCustom: false } as const;
  await listOllamaModels(endpoints).catch((error) => {
    throw llmError(messageOf(error), { advice: adviceFor(error, place) });
  });
}

/** Throws when the chosen provider has no key. Otherwise the agent would silently use another one. */
export function refuseWithoutKey(config: LlmCallConfig): void {
  if (hasAccess(config.provider, config)) return;
  const { name } = AI_PROVIDERS[providerOf(config.provider)];
  const message = `${name} is selected but no API key is set on this agent.`;
  throw llmError(message, { advice: message });
}
