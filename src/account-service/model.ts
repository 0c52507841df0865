// The hosted model: here it is the server that the user names, or Ollama on this computer.

import {
  type ChatMessage,
  CONVERSATION_MS,
  callProvider,
  type LlmCallConfig,
  type LlmError,
  mainCaller,
  providerEndpoints,
  tooSlow,
} from '../generation/generation.ts';
import { normalizeBaseUrl } from '../shared/shared.ts';
import type { Records } from './records.ts';

interface Completion {
  system?: unknown;
  messages?: unknown;
  maxTokens?: unknown;
  temperature?: unknown;
}

export function createModel(env: NodeJS.ProcessEnv, records: Pick<Records, 'countTokens' | 'tokensToday'>) {
  const { TARVO_MODEL_URL, TARVO_MODEL_KEY, TARVO_MODEL } = env;
  const endpoints = providerEndpoints();
  const model = TARVO_MODEL || (TARVO_MODEL_URL ? 'gpt-4o-mini' : 'qwen3:14b');
  const config: LlmCallConfig = TARVO_MODEL_URL
    ? { provider: 'openai', customBaseUrl: TARVO_MODEL_URL, apiKey: TARVO_MODEL_KEY, openaiModel: model }
    : { provider: 'ollama', ollamaModel: model };
  const server = normalizeBaseUrl(TARVO_MODEL_URL) || endpoints.ollama;
  const toMessage = TARVO_MODEL_URL ? withImageUrls : withImagesBeside;

  return {
    /** The model's provider sets the limits, so there is no daily limit here. */
    status: () => ({ ok: true, usedToday: records.tokensToday(), dailyCap: 0, model }),

    /** Settings for texts that are written before the user has chosen a model for an agent. */
    personaSettings: {
      provider: 'tarvo-ai',
      purpose: 'persona',
      maxTokens: 4000,
      timeoutMs: CONVERSATION_MS,
    },

    async complete({ system, messages, maxTokens, temperature }: Completion) {
      if (!Array.isArray(messages)) return { status: 400, error: 'There are no messages in the request.' };
      const chat: ChatMessage[] = messages.map(toMessage);
      if (system) chat.unshift({ role: 'system', content: String(system) });
      const limits = {
        maxTokens: Number(maxTokens),
        temperature: Number(temperature ?? 0.8),
        timeoutMs: CONVERSATION_MS,
      };
      try {
        const { text, usage } = await callProvider(chat, config, mainCaller, limits, endpoints);
        if (usage) records.countTokens(usage.totalTokens ?? usage.inputTokens + usage.outputTokens);
        return { text };
      } catch (error) {
        const { message, status } = error as LlmError;
        // Other errors of the model, such as a wrong key, must not look as if the user's session had ended.
        return { status: status === 413 ? 413 : 502, error: explain(message, status) };
      }
    },
  };

  function explain(message: string, status?: number): string {
    if (message === 'timeout') return tooSlow(CONVERSATION_MS);
    if (!TARVO_MODEL_URL && status === 404) {
      return `Ollama does not have the language model "${model}" yet. Run "ollama pull ${model}" in a terminal, or name one of yours in TARVO_MODEL and restart Tarvo AI.`;
    }
    if (!TARVO_MODEL_URL && !status) {
      return `No language model runs on this computer. Install Ollama from ollama.com, or start it, and run "ollama pull ${model}" in a terminal. Or give your agent another AI model, with a key of your own for OpenAI, Claude, OpenRouter or Gemini: manual setup asks for it.`;
    }
    const host = URL.parse(server)?.host ?? server;
    const advice = TARVO_MODEL_URL
      ? 'Look at TARVO_MODEL_URL, TARVO_MODEL_KEY and TARVO_MODEL, then restart Tarvo AI.'
      : 'Restart Ollama, then try again.';
    return `The language model "${model}" at ${host} did not answer: ${message.replace(/\.$/, '')}. ${advice}`;
  }
}

/** Converts pictures in a message to the form that this kind of server expects. */
function withImageUrls({ role, content }: ChatMessage): ChatMessage {
  if (typeof content === 'string') return { role, content };
  return {
    role,
    content: content.map((part) => {
      if (part.type !== 'image') return part;
      const { media_type, data } = part.source;
      return { type: 'image_url', image_url: { url: `data:${media_type};base64,${data}` } };
    }),
  };
}

function withImagesBeside({ role, content }: ChatMessage): ChatMessage {
  if (typeof content === 'string') return { role, content };
  return {
    role,
    content: content.map((part) => (part.type === 'text' ? part.text : '')).join(''),
    images: content.flatMap((part) => (part.type === 'image' ? [part.source.data] : [])),
  };
}
