import type { Answer, ChatMessage } from './call.ts';
import type { ErrorTexts } from './error-texts.ts';

/** One call to one provider, with all settings decided. */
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

/** Sends the request with this budget for the answer. Remembers what the provider objected to. */
export type Ask = (maxTokens: number) => Promise<Answer>;

/** The tokens that thinking models need before the first word of their answer. */
export const THINKING_TOKENS = 4000;

/** Separates the system message, which some providers take apart from the others. */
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
  // The budget cut the thought off, so it has no end.
  new RegExp(`^\\s*<${THOUGHT}>[\\s\\S]*$`, 'i'),
  // The server itself began the thought, so it has no beginning.
  new RegExp(`^[\\s\\S]*</${THOUGHT}>(?=\\s*(\\n|$|[{[]))`, 'i'),
  /^[\s\S]*<\|channel\|>\s*final\b[^<]*<\|message\|>/,
];

/** Removes the thoughts that some models write although asked not to. */
export function withoutThoughts(text: string): string {
  return THOUGHTS.reduce((left, thought) => left.replace(thought, ''), text).trim();
}
