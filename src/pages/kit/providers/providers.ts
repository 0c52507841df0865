// The six ways to get texts written: what each asks for, how it is tried out, and what is kept of it.

import type {
  AiProvider,
  DefaultAiSettings,
  IpcResult,
  ModelChoice,
  OpenRouterModel,
} from '../../../shared/shared.ts';

export interface ProviderSettings {
  apiKey: string;
  /** An address in place of the provider's own. */
  baseUrl: string;
  /** Its id is empty while none is chosen. */
  model: ModelChoice;
}

export type CatalogueModel = ModelChoice & Partial<OpenRouterModel>;

export interface Provider {
  key: AiProvider;
  title: string;
  tag: string;
  /** How its keys begin; without it there is none to enter. */
  keyStart?: string;
  /** The provider's own address, when another can take its place. */
  endpoint?: string;
  /** Its models are asked for and searched. */
  catalogue?: {
    hint: string;
    read(
      settings: ProviderSettings,
    ): Promise<IpcResult<{ models: CatalogueModel[] }, { models: CatalogueModel[] }>>;
  };
  test(settings: ProviderSettings): Promise<IpcResult<{ joke: string }>>;
}

export const PROVIDERS: Provider[] = [
  {
    key: 'tarvo-ai',
    title: '✦ Tarvo AI',
    tag: 'Free during beta',
    test: () => tarvo.testTarvoAi(),
  },
  {
    key: 'openai',
    title: 'OpenAI',
    tag: 'Any model',
    keyStart: 'sk-…',
    endpoint: 'https://api.openai.com/v1',
    catalogue: {
      hint: 'Search models (e.g. gpt-4o, 4.1, o4)...',
      read: ({ apiKey, baseUrl }) => tarvo.fetchOpenaiModels({ apiKey, baseUrl }),
    },
    test: ({ apiKey, baseUrl, model }) => tarvo.testOpenAI({ apiKey, baseUrl, model: model.id }),
  },
  {
    key: 'claude',
    title: 'Claude',
    tag: 'Any model',
    keyStart: 'sk-ant-…',
    endpoint: 'https://api.anthropic.com',
    catalogue: {
      hint: 'Search models (e.g. opus, sonnet, haiku)...',
      read: ({ apiKey, baseUrl }) => tarvo.fetchAnthropicModels({ apiKey, baseUrl }),
    },
    test: ({ apiKey, baseUrl, model }) => tarvo.testClaude({ apiKey, baseUrl, model: model.id }),
  },
  {
    key: 'openrouter',
    title: 'OpenRouter',
    tag: 'Any model',
    keyStart: 'sk-or-…',
    catalogue: {
      hint: 'Search models...',
      read: ({ apiKey }) => tarvo.fetchOpenRouterModels(apiKey),
    },
    test: ({ apiKey, model }) => tarvo.testOpenRouter({ apiKey, model: model.id }),
  },
  {
    key: 'gemini',
    title: 'Google Gemini',
    tag: 'Latest models',
    keyStart: 'AIza…',
    test: ({ apiKey, model }) => tarvo.testGemini({ apiKey, model: model.id }),
  },
  {
    key: 'ollama',
    title: 'Local (Ollama)',
    tag: 'Free',
    test: ({ model }) => tarvo.testOllama(model.id),
  },
];

export const GEMINI_MODELS: ModelChoice[] = [
  { id: 'gemini-2.5-pro', name: 'Gemini 2.5 Pro' },
  { id: 'gemini-2.5-flash', name: 'Gemini 2.5 Flash' },
  { id: 'gemini-2.0-flash', name: 'Gemini 2.0 Flash' },
  { id: 'gemini-1.5-pro', name: 'Gemini 1.5 Pro' },
  { id: 'gemini-1.5-flash', name: 'Gemini 1.5 Flash' },
];

/** A server of one's own may need no key. */
export function hasCredentials({ apiKey, baseUrl }: ProviderSettings): boolean {
  return Boolean(apiKey || baseUrl);
}

/** Whether there is enough to try it out. */
export function isComplete({ key, keyStart }: Provider, settings: ProviderSettings): boolean {
  return key === 'tarvo-ai' || ((!keyStart || hasCredentials(settings)) && Boolean(settings.model.id));
}

/** What was stored for a provider; nothing of another one's. */
export function fromStored({ key, endpoint }: Provider, stored: DefaultAiSettings | null): ProviderSettings {
  const own = stored?.aiProvider === key ? stored : {};
  const model = storedModel(key, own);
  return {
    apiKey: own.apiKey ?? '',
    baseUrl: (endpoint && own.customBaseUrl) || '',
    model: key === 'gemini' && !model.id ? GEMINI_MODELS[1] : model,
  };
}

function storedModel(provider: AiProvider, stored: DefaultAiSettings): ModelChoice {
  const fields = stored as Record<string, string | undefined>;
  const id = fields[`${provider}Model`] ?? '';
  return { id, name: fields[`${provider}ModelName`] || id };
}

export function toStored(
  provider: AiProvider,
  { apiKey, baseUrl, model }: ProviderSettings,
): DefaultAiSettings {
  const common = { aiProvider: provider, customBaseUrl: baseUrl };
  if (provider === 'tarvo-ai') return common;
  if (provider === 'ollama') return { ...common, ollamaModel: model.id };
  return { ...common, apiKey, [`${provider}Model`]: model.id, [`${provider}ModelName`]: model.name };
}

/** Of providers whose models have names: what it is called in short, and the model when none was chosen. */
const NAMES: Partial<Record<string, [provider: string, usualModel: string]>> = {
  openrouter: ['OpenRouter', ''],
  gemini: ['Gemini', 'Gemini'],
  claude: ['Claude', 'Claude Haiku'],
  openai: ['OpenAI', 'GPT-4o mini'],
};

export function storedLabel(stored: DefaultAiSettings): string {
  const provider = stored.aiProvider as AiProvider;
  if (provider === 'tarvo-ai') return '✦ Tarvo AI';
  const [name, usualModel] = NAMES[provider] ?? [];
  return name ? `${storedModel(provider, stored).name || usualModel} (${name})` : provider;
}
