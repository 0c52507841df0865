// The texts about each provider in the set-up.

import type { AiProvider } from '../../../shared/shared.ts';

/**
 * Holds the wording of the provider cards in the model step. `card` in `model.ts` looks up an
 * entry by the provider's key, hands its texts to `providerCard` and turns `keyLink` into a note
 * with a button.
 */
export interface ProviderTexts {
  title: string;
  tag: string;
  /**
   * For `tarvo-ai`, `card` adds the daily allowance below this text, so the number of tokens does
   * not belong here.
   */
  about: string;
  /**
   * Left out for `tarvo-ai` and `ollama`, whose cards then get no note about a key.
   */
  keyLink?: { text: string; url: string };
  aboutEndpoint?: string;
}

/**
 * The `Record` type demands an entry for each `AiProvider`, so a new provider without texts fails
 * the type check instead of breaking `card` when it takes the entry apart.
 */
export const PROVIDER_TEXTS: Record<AiProvider, ProviderTexts> = {
  'tarvo-ai': {
    title: '✦ Tarvo AI',
    tag: 'Free during beta',
    about: 'We handle the AI - no key needed, no setup. The best model is picked for you.',
  },
  openai: {
    title: 'OpenAI API key',
    tag: 'Fastest setup',
    about: 'Bring your OpenAI key and pick any model - GPT-4o, GPT-4.1, o-series, and more.',
    keyLink: {
      text: 'Get your key from the OpenAI developer console →',
      url: 'https://platform.openai.com/api-keys',
    },
    aboutEndpoint:
      'Point to any OpenAI-compatible endpoint (Groq, Together, Azure, LiteLLM). Leave blank to use OpenAI.',
  },
  claude: {
    title: 'Claude API key',
    tag: 'Best quality',
    about: 'Bring your Anthropic key and pick any model - Opus, Sonnet, or Haiku.',
    keyLink: {
      text: 'Get your key from the Anthropic console →',
      url: 'https://console.anthropic.com/settings/keys',
    },
    aboutEndpoint:
      'Point to any Anthropic-compatible endpoint (proxy, private deployment). Leave blank to use Anthropic.',
  },
  openrouter: {
    title: 'OpenRouter',
    tag: 'Any model',
    about: 'One key, hundreds of models - Sonnet, GPT-4o, Gemini, Llama, DeepSeek, and more.',
    keyLink: { text: 'Get your key from the OpenRouter dashboard →', url: 'https://openrouter.ai/keys' },
  },
  gemini: {
    title: 'Google Gemini',
    tag: 'Latest models',
    about: 'Google Gemini API - Gemini 2.5 Pro, 2.5 Flash, 2.0 Flash, and more.',
    keyLink: { text: 'Get your key from Google AI Studio →', url: 'https://aistudio.google.com/apikey' },
  },
  ollama: {
    title: 'Local model (Ollama)',
    tag: 'Free & private',
    about: 'Runs entirely on your machine. Nothing leaves your computer. Requires a one-time Ollama setup.',
  },
};
