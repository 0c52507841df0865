// The providers of language models and the basic facts about each. `ARCHITECTURE.md` says what else a new
// provider needs; the compiler reports what is missing.

import type { Agent, AiProvider, AiSettings, ModelSettings } from './records/records.ts';

export type MessageForm = 'chat completions' | 'messages' | 'ollama';

interface CommonFacts {
  /** Name of the provider within a sentence. */
  name: string;
  /** Title of the provider's card in the settings. */
  title: string;
  tag: string;
  /** Format of messages with pictures and, except for the hosted model, of whole requests. */
  form: MessageForm;
  /** How the provider's keys begin; null when it needs no key. */
  keyStart: string | null;
  /** Names shown while the user has chosen no model: in the log, and on the pages. */
  usualModel: { logged: string; shown: string };
  /**
   * Whether a model can read images. Model names change with every release, so this looks for parts of them.
   */
  readsImages(model: string): boolean;
}

/** Facts about providers that the user reaches with their own account, or runs on their own computer. */
interface OwnFacts extends CommonFacts {
  address: string;
  /** The user may enter another address with the same API, which may need no key. */
  takesEndpoint: boolean;
  /** Decides how long agents wait for an answer, and how much they ask for at once. */
  limits: 'direct' | 'routed' | 'local';
  defaultModel: string;
}

/**
 * The model behind the maker's backend. It comes with the user's account, and the backend chooses the model.
 */
export const HOSTED = 'tarvo-ai';
export const HOSTED_MODEL_LABEL = '✦ Tarvo AI';
export type OwnProvider = Exclude<AiProvider, typeof HOSTED>;

export const AI_PROVIDERS: Record<typeof HOSTED, CommonFacts> & Record<OwnProvider, OwnFacts> = {
  [HOSTED]: {
    name: 'Tarvo AI',
    title: HOSTED_MODEL_LABEL,
    tag: 'Free during beta',
    form: 'messages',
    keyStart: null,
    usualModel: { logged: HOSTED_MODEL_LABEL, shown: HOSTED_MODEL_LABEL },
    readsImages: () => true,
  },
  openai: {
    name: 'OpenAI',
    title: 'OpenAI',
    tag: 'Any model',
    keyStart: 'sk-…',
    form: 'chat completions',
    address: 'https://api.openai.com/v1',
    takesEndpoint: true,
    limits: 'direct',
    defaultModel: 'gpt-4o-mini',
    usualModel: { logged: 'gpt-4o-mini', shown: 'GPT-4o mini' },
    readsImages: (model) => !/gpt-3\.5|text-|davinci|babbage/.test(model),
  },
  claude: {
    name: 'Claude',
    title: 'Claude',
    tag: 'Any model',
    keyStart: 'sk-ant-…',
    form: 'messages',
    address: 'https://api.anthropic.com',
    takesEndpoint: true,
    limits: 'direct',
    defaultModel: 'claude-haiku-4-5-20251001',
    usualModel: { logged: 'claude-haiku-4-5', shown: 'Claude Haiku' },
    readsImages: () => true,
  },
  openrouter: {
    name: 'OpenRouter',
    title: 'OpenRouter',
    tag: 'Any model',
    keyStart: 'sk-or-…',
    form: 'chat completions',
    address: 'https://openrouter.ai/api/v1',
    takesEndpoint: false,
    limits: 'routed',
    defaultModel: 'openai/gpt-4o-mini',
    usualModel: { logged: 'openrouter', shown: '' },
    readsImages: (model) =>
      /gpt-4o|gpt-4\.1|claude-3|claude-sonnet|claude-opus|claude-haiku|gemini|llama-3\.2-vision|pixtral|qwen2\.5-vl|vision|internvl|molmo|o[134]|-vl(?!\w)/.test(
        model,
      ),
  },
  gemini: {
    name: 'Gemini',
    title: 'Google Gemini',
    tag: 'Latest models',
    keyStart: 'AIza…',
    form: 'chat completions',
    address: 'https://generativelanguage.googleapis.com/v1beta/openai',
    takesEndpoint: false,
    limits: 'routed',
    defaultModel: 'gemini-2.5-flash',
    usualModel: { logged: 'gemini', shown: 'Gemini' },
    readsImages: () => true,
  },
  ollama: {
    name: 'Ollama',
    title: 'Local (Ollama)',
    tag: 'Free',
    keyStart: null,
    form: 'ollama',
    address: 'http://127.0.0.1:11434',
    takesEndpoint: false,
    limits: 'local',
    defaultModel: 'qwen3:14b',
    usualModel: { logged: 'qwen3:14b', shown: 'ollama' },
    readsImages: (model) =>
      /llava|bakllava|moondream|minicpm-v|llama4|gemma3|granite3\.2-vision|qwen2\.5-?vl|llama3?\.?2-vision/.test(
        model,
      ),
  },
};

/** The provider with this stored name. The name may be empty, or unknown to this version. */
export function providerOf(stored: string | null | undefined): AiProvider {
  return stored && Object.hasOwn(AI_PROVIDERS, stored) ? (stored as AiProvider) : 'ollama';
}

/** The settings with the model's id and display name, for every provider. */
export const MODEL_SETTINGS = Object.keys(AI_PROVIDERS)
  .filter((provider) => provider !== HOSTED)
  .flatMap((provider) => [`${provider}Model`, `${provider}ModelName`])
  .filter((name) => name !== 'ollamaModelName') as (keyof ModelSettings)[];

/** The model chosen in the settings for a provider; empty when the provider chooses. */
export function chosenModel(provider: AiProvider, settings: ModelSettings): { id: string; name: string } {
  const { [`${provider}Model`]: id = '', [`${provider}ModelName`]: name } = settings as Record<
    string,
    string
  >;
  return { id, name: name || id };
}

/** The provider's default address; undefined when the user cannot change it. */
export function replaceableAddress(provider: AiProvider): string | undefined {
  return provider !== HOSTED && AI_PROVIDERS[provider].takesEndpoint
    ? AI_PROVIDERS[provider].address
    : undefined;
}

/** Whether the settings are complete enough to call the provider. The user's own server may need no key. */
export function hasAccess(stored: string | undefined, { apiKey, customBaseUrl }: AiSettings): boolean {
  const provider = providerOf(stored);
  const isElsewhere = customBaseUrl && replaceableAddress(provider);
  return !AI_PROVIDERS[provider].keyStart || Boolean(apiKey || isElsewhere);
}

export function settingsReadImages(settings: AiSettings): boolean {
  const provider = providerOf(settings.aiProvider);
  const usual = provider === HOSTED ? '' : AI_PROVIDERS[provider].defaultModel;
  const { id } = chosenModel(provider, settings);
  return AI_PROVIDERS[provider].readsImages((id || usual).toLowerCase());
}

/** The model name shown for a text when the provider has not reported one. */
export function modelLabel(provider: string | undefined, names: ModelSettings): string {
  const key = providerOf(provider);
  return chosenModel(key, names).name || AI_PROVIDERS[key].usualModel.logged;
}

export function agentModelLabel(agent: Agent): string {
  return modelLabel(agent.aiProvider, agent);
}
