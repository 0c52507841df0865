// Which language models look at pictures. Names change with every release, so this goes by parts of them.

import { DEFAULT_MODELS } from './default-models.ts';
import type { AiSettings } from './records/records.ts';

const TEXT_ONLY_OPENAI = /gpt-3\.5|text-|davinci|babbage/;
const OPENROUTER_WITH_IMAGES =
  /gpt-4o|gpt-4\.1|claude-3|claude-sonnet|claude-opus|claude-haiku|gemini|llama-3\.2-vision|pixtral|qwen2\.5-vl|vision|internvl|molmo|o[134]|-vl(?!\w)/;
const OLLAMA_WITH_IMAGES =
  /llava|bakllava|moondream|minicpm-v|llama4|gemma3|granite3\.2-vision|qwen2\.5-?vl|llama3?\.?2-vision/;

export function readsImages(provider: string | undefined, model: string | undefined): boolean {
  const id = (model || DEFAULT_MODELS[provider as keyof typeof DEFAULT_MODELS] || '').toLowerCase();
  switch (provider) {
    case 'tarvo-ai':
    case 'claude':
    case 'gemini':
      return true;
    case 'openai':
      return !TEXT_ONLY_OPENAI.test(id);
    case 'openrouter':
      return OPENROUTER_WITH_IMAGES.test(id);
    default:
      return OLLAMA_WITH_IMAGES.test(id || DEFAULT_MODELS.ollama);
  }
}

/** The same for stored settings, which keep one model for each provider. */
export function settingsReadImages(settings: AiSettings): boolean {
  const provider = settings.aiProvider || 'ollama';
  const model = (settings as Record<string, unknown>)[`${provider}Model`];
  return readsImages(provider, typeof model === 'string' ? model : undefined);
}
