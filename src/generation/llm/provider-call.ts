import type { Answer, ChatMessage } from './call.ts';
import type { ErrorTexts } from './error-texts.ts';

/** A call to a provider, with all settings resolved. */
export interface ProviderCall {
  messages: ChatMessage[];
  /** The address without a slash at the end. */
  baseUrl: string;
  /** The key; empty for a server that needs none. */
  apiKey: string;
  model: string;
  maxTokens: number;
  temperature: number;
  timeoutMs: number;
  texts: ErrorTexts;
}

/**
 * Sends the request with this token limit. If the provider rejects a part of the request, that is remembered
 * for the next call.
 */
export type Ask = (maxTokens: number) => Promise<Answer>;

/** The tokens that thinking models need before the first word of their answer. */
export const THINKING_TOKENS = 4000;

/** Separates the system message, which some providers expect in a field of its own. */
export function splitSystem(messages: ChatMessage[]): { system: string; rest: ChatMessage[] } {
  const isSystem = (message: ChatMessage) => message.role === 'system';
  return {
    system: messages
      .filter(isSystem)
      .map((message) => message.content)
      .join('\n\n'),
    rest: messages.filter((message) => !isSystem(message)),
  };
}

const THOUGHT = '(think(?:ing)?|reasoning|thoughts?|scratchpad)';
const THOUGHTS = [
  new RegExp(`<${THOUGHT}>[\\s\\S]*?</\\1>`, 'gi'),
  // The token limit cut off the thought, so it has no end tag.
  new RegExp(`^\\s*<${THOUGHT}>[\\s\\S]*$`, 'i'),
  // The server itself added the start tag, so the thought has none.
  new RegExp(`^[\\s\\S]*</${THOUGHT}>(?=\\s*(\\n|$|[{[]))`, 'i'),
  /^[\s\S]*<\|channel\|>\s*final\b[^<]*<\|message\|>/,
];

/** Removes the thoughts that some models write although they were asked not to. */
export function withoutThoughts(text: string): string {
  return THOUGHTS.reduce((left, thought) => left.replace(thought, ''), text).trim();
}
