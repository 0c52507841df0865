// Writing as the user: who that is, the style rules, and what models put around their texts.

import {
  type ChatMessage,
  isRefusal,
  type StyleLimits,
  stripEmDashes,
  styleRetryInstruction,
  validateReplyStyle,
} from '../../generation/generation.ts';
import type { ContextPersona } from '../../shared/shared.ts';
import type { Writing } from './work.ts';

/** The first line of every prompt for a text. */
export function introduction({ name, bio }: ContextPersona): string {
  return `You are ${[name, bio].filter(Boolean).join(' — ')}`;
}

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
      // Providers refuse messages that say nothing.
      ...(first ? [{ role: 'assistant' as const, content: first }] : []),
      { role: 'user', content: styleRetryInstruction(check) },
    ],
    config,
  );
  const rewritten = read(second);
  return validateReplyStyle(rewritten, config.replyTone, limits).ok ? rewritten : '';
}

/**
 * Models wrap their texts in quotes, set words in bold, and write dashes where people write commas. Empty
 * when they decline to write.
 */
export function plainText(answer: string): string {
  const text = answer.replace(/\*\*(.+?)\*\*/g, '$1').trim();
  return isRefusal(text) ? '' : stripEmDashes(text.replace(WRAPPED, '$2'));
}

/** In quotes as a whole: a text may also begin or end with a word in quotes. */
const WRAPPED = /^(["'])((?:(?!\1).)*(?:\s\1.*)?)\1$/s;
