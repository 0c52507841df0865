// The providers of language models: which settings each one needs, how they are tested, and what is stored.

import {
  AI_PROVIDERS,
  type AiProvider,
  chosenModel,
  type DefaultAiSettings,
  type IpcResult,
  MODEL_SETTINGS,
  type ModelChoice,
  type OpenRouterModel,
  providerOf,
  replaceableAddress,
} from '../../../shared/shared.ts';

export interface ProviderSettings {
  apiKey: string;
  /** The address to use instead of the provider's own. */
  baseUrl: string;
  /** Empty while no model is selected. */
  model: ModelChoice;
}

export type CatalogueModel = ModelChoice & Partial<OpenRouterModel>;

export interface Catalogue {
  hint: string;
  read(
    settings: ProviderSettings,
  ): Promise<IpcResult<{ models: CatalogueModel[] }, { models: CatalogueModel[] }>>;
}

/** What a card can do. Facts about the providers are in `shared/`. */
interface Actions {
  /**
   * Where the models come from: a list with a search, a fixed list, or a typed name. Absent if the provider
   * chooses.
   */
  models: Catalogue | ModelChoice[] | 'typed' | 'none';
  test(settings: ProviderSettings): Promise<IpcResult<{ joke: string }>>;
}

export interface Provider extends Actions {
  key: AiProvider;
  title: string;
  tag: string;
  keyStart: string | null;
  /** The provider's own address, if the user can replace it. */
  endpoint?: string;
  /** The model that is selected at first. */
  defaultModel?: string;
}

const GEMINI_MODELS: ModelChoice[] = [
  { id: 'gemini-2.5-pro', name: 'Gemini 2.5 Pro' },
  { id: 'gemini-2.5-flash', name: 'Gemini 2.5 Flash' },
  { id: 'gemini-2.0-flash', name: 'Gemini 2.0 Flash' },
  { id: 'gemini-1.5-pro', name: 'Gemini 1.5 Pro' },
  { id: 'gemini-1.5-flash', name: 'Gemini 1.5 Flash' },
];

const ACTIONS: Record<AiProvider, Actions> = {
  'tarvo-ai': { models: 'none', test: () => tarvo.testTarvoAi() },
  openai: {
    models: {
      hint: 'Search models (e.g. gpt-4o, 4.1, o4)...',
      read: ({ apiKey, baseUrl }) => tarvo.fetchOpenaiModels({ apiKey, baseUrl }),
    },
    test: ({ apiKey, baseUrl, model }) => tarvo.testOpenAI({ apiKey, baseUrl, model: model.id }),
  },
  claude: {
    models: {
      hint: 'Search models (e.g. opus, sonnet, haiku)...',
      read: ({ apiKey, baseUrl }) => tarvo.fetchAnthropicModels({ apiKey, baseUrl }),
    },
    test: ({ apiKey, baseUrl, model }) => tarvo.testClaude({ apiKey, baseUrl, model: model.id }),
  },
  openrouter: {
    models: { hint: 'Search models...', read: ({ apiKey }) => tarvo.fetchOpenRouterModels(apiKey) },
    test: ({ apiKey, model }) => tarvo.testOpenRouter({ apiKey, model: model.id }),
  },
  gemini: {
    models: GEMINI_MODELS,
    test: ({ apiKey, model }) => tarvo.testGemini({ apiKey, model: model.id }),
  },
  ollama: { models: 'typed', test: ({ model }) => tarvo.testOllama(model.id) },
};

export const PROVIDERS = Object.entries(AI_PROVIDERS).map(([name, facts]): Provider => {
  const key = name as AiProvider;
  return { key, ...facts, endpoint: replaceableAddress(key), ...ACTIONS[key] };
});

/** A server of the user's own may not need a key. */
export function hasCredentials({ apiKey, baseUrl }: ProviderSettings): boolean {
  return Boolean(apiKey || baseUrl);
}

/** What the user still has to enter before the provider can be tested; empty when nothing is missing. */
export function nextNeed({ models, keyStart }: Provider, settings: ProviderSettings): string {
  if (models === 'none') return '';
  if (keyStart && !hasCredentials(settings)) return 'Enter the API key first';
  return settings.model.id ? '' : 'Choose a model first';
}

/** Reads the stored settings of this provider, and nothing from another one. */
export function fromStored(
  { key, endpoint, models, defaultModel }: Provider,
  stored: DefaultAiSettings | null,
): ProviderSettings {
  const own = stored?.aiProvider === key ? stored : {};
  const chosen = chosenModel(key, own);
  const offered = Array.isArray(models) ? models.find(({ id }) => id === defaultModel) : undefined;
  return {
    apiKey: own.apiKey ?? '',
    baseUrl: (endpoint && own.customBaseUrl) || '',
    model: (!chosen.id && offered) || chosen,
  };
}

export function toStored(
  provider: AiProvider,
  { apiKey, baseUrl, model }: ProviderSettings,
): DefaultAiSettings {
  const named = { [`${provider}Model`]: model.id, [`${provider}ModelName`]: model.name };
  const models = Object.entries(named).filter(([name]) => MODEL_SETTINGS.some((known) => known === name));
  return {
    aiProvider: provider,
    customBaseUrl: baseUrl,
    ...(AI_PROVIDERS[provider].keyStart && { apiKey }),
    ...Object.fromEntries(models),
  };
}

export function storedLabel(stored: DefaultAiSettings): string {
  const provider = providerOf(stored.aiProvider);
  const { name, keyStart, usualModel } = AI_PROVIDERS[provider];
  // For a provider without a key, its name alone shows what is stored.
  if (!keyStart) return usualModel.shown;
  return `${chosenModel(provider, stored).name || usualModel.shown || 'model'} (${name})`;
}
