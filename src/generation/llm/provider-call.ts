import type { Answer, ChatMessage } from './call.ts';
import type { ErrorTexts } from './error-texts.ts';

/** One call to one provider, with everything decided. */
export interface ProviderCall {
  messages: ChatMessage[];
  /** Without a slash at the end. */
  baseUrl: string;
  /** Empty for a server that asks for none. */
  apiKey: string;
  model: string;
  maxTokens: number;
  temperature: number;
  timeoutMs: number;
  texts: ErrorTexts;
}

/** Sends the request, with so many tokens for the answer. Remembers what the provider objected to. */
export type Ask = (maxTokens: number) => Promise<Answer>;

/** What models that think need before the first word of their answer. */
export const THINKING_TOKENS = 4000;

/** The system message goes apart at some providers. */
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
  // The budget cut it off.
  new RegExp(`^\\s*<${THOUGHT}>[\\s\\S]*$`, 'i'),
  // The server itself began it.
  new RegExp(`^[\\s\\S]*</${THOUGHT}>(?=\\s*(\\n|$|[{[]))`, 'i'),
  /^[\s\S]*<\|channel\|>\s*final\b[^<]*<\|message\|>/,
];

/** Some models think aloud although asked not to. */
export function withoutThoughts(text: string): string {
  return THOUGHTS.reduce((left, thought) => left.replace(thought, ''), text).trim();
}
