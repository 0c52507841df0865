// The name under which a text's model is shown when no model has reported its own.

import { DEFAULT_MODELS } from './default-models.ts';
import type { Agent, AiSettings } from './records/records.ts';

export const HOSTED_MODEL_LABEL = '✦ Tarvo AI';

type ModelNames = Omit<AiSettings, 'aiProvider' | 'apiKey' | 'customBaseUrl' | 'visionEnabled'>;

/** From the settings of a model call, whose provider stands under another name than an agent's. */
export function modelLabel(provider: string | undefined, names: ModelNames): string {
  switch (provider) {
    case 'tarvo-ai':
      return HOSTED_MODEL_LABEL;
    case 'openai':
      return names.openaiModelName || names.openaiModel || DEFAULT_MODELS.openai;
    case 'claude':
      return names.claudeModelName || names.claudeModel || 'claude-haiku-4-5';
    case 'openrouter':
      return names.openrouterModelName || names.openrouterModel || 'openrouter';
    case 'gemini':
      return names.geminiModelName || names.geminiModel || 'gemini';
    default:
      return names.ollamaModel || DEFAULT_MODELS.ollama;
  }
}

export function agentModelLabel(agent: Agent): string {
  return modelLabel(agent.aiProvider, agent);
}
