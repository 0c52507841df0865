// Decides whether a model can see pictures, and adds pictures to prompts.

import {
  type Agent,
  AI_PROVIDERS,
  type CommonConfig,
  type MessageForm,
  providerOf,
  settingsReadImages,
} from '../../shared/shared.ts';
import type { ChatMessage, LlmCallConfig } from '../llm/llm.ts';

export type VisionConfig = LlmCallConfig &
  Partial<Pick<CommonConfig, 'visionEnabled' | 'visionCacheDir' | 'onStall'>>;

/** Whether pictures are sent to the model: it must be able to see them, and the user can switch that off. */
export function visionEnabled(config: VisionConfig): boolean {
  const settings = { ...config, aiProvider: config.provider as Agent['aiProvider'] };
  return config.visionEnabled !== false && settingsReadImages(settings);
}

/** The user message of a prompt, with the picture in the provider's format. */
export function buildUserMessage(
  { provider }: Pick<LlmCallConfig, 'provider'>,
  text: string,
  image?: { data?: string; mediaType?: string } | null,
): ChatMessage {
  if (!image?.data) return { role: 'user', content: text };
  const { data, mediaType = 'image/jpeg' } = image;
  return { role: 'user', ...FORMS[AI_PROVIDERS[providerOf(provider)].form](text, data, mediaType) };
}

type Content = Pick<ChatMessage, 'content' | 'images'>;

const FORMS: Record<MessageForm, (text: string, data: string, mediaType: string) => Content> = {
  messages: (text, data, media_type) => ({
    content: [
      { type: 'text', text },
      { type: 'image', source: { type: 'base64', media_type, data } },
    ],
  }),
  'chat completions': (text, data, mediaType) => ({
    content: [
      { type: 'text', text },
      { type: 'image_url', image_url: { url: `data:${mediaType};base64,${data}` } },
    ],
  }),
  ollama: (text, data) => ({ content: text, images: [data] }),
};
