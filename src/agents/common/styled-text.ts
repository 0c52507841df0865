// Writing a text that keeps to the style rules.

import {
  type ChatMessage,
  type StyleLimits,
  styleRetryInstruction,
  validateReplyStyle,
} from '../../generation/generation.ts';
import type { Writing } from './work.ts';

/**
 * Asks for a text, and once more when it breaks the rules; empty when it breaks them again. `read` gives
 * the text in an answer. Limits that the user wrote into the tone replace the given ones.
 */
export async function writeInStyle(
  { chat, config }: Pick<Writing<{ replyTone: string }>, 'chat' | 'config'>,
  messages: ChatMessage[],
  limits: StyleLimits,
  read: (answer: string) => string,
): Promise<string> {
  const first = await chat(messages, config);
  const text = read(first);
  const check = validateReplyStyle(text, config.replyTone, limits);
  if (check.ok) return text;

  const second = await chat(
    [
      ...messages,
      { role: 'assistant', content: first },
      { role: 'user', content: styleRetryInstruction(check) },
    ],
    config,
  );
  const rewritten = read(second);
  return validateReplyStyle(rewritten, config.replyTone, limits).ok ? rewritten : '';
}
