// Whether a model sees, and how a picture reaches it.

import { type Agent, type CommonConfig, settingsReadImages } from '../../shared/shared.ts';
import type { ChatMessage, LlmCallConfig } from '../llm/llm.ts';

export type VisionConfig = LlmCallConfig &
  Partial<Pick<CommonConfig, 'visionEnabled' | 'visionCacheDir' | 'onStall'>>;

/** Whether pictures go to the model: it must read them, and the user can switch that off. */
export function visionEnabled(config: VisionConfig): boolean {
  const settings = { ...config, aiProvider: config.provider as Agent['aiProvider'] };
  return config.visionEnabled !== false && settingsReadImages(settings);
}

/** The user's part of a prompt, with the picture in the form that the provider reads. */
export function buildUserMessage(
  { provider }: Pick<LlmCallConfig, 'provider'>,
  text: string,
  image?: { data?: string; mediaType?: string } | null,
): ChatMessage {
  if (!image?.data) return { role: 'user', content: text };
  const { data, mediaType = 'image/jpeg' } = image;
  const words = { type: 'text' as const, text };
  switch (provider) {
    case 'claude':
    case 'tarvo-ai': {
      const source = { type: 'base64' as const, media_type: mediaType, data };
      return { role: 'user', content: [words, { type: 'image', source }] };
    }
    case 'openai':
    case 'openrouter':
    case 'gemini': {
      const url = `data:${mediaType};base64,${data}`;
      return { role: 'user', content: [words, { type: 'image_url', image_url: { url } }] };
    }
    default:
      return { role: 'user', content: text, images: [data] };
  }
}
