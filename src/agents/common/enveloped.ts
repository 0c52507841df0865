// Asks the model for replies with a reason, so that it says why when it has nothing to say.

import {
  type ChatMessage,
  parseReplyEnvelope,
  plainText,
  type StyleLimits,
  styleRetryInstruction,
} from '../../generation/generation.ts';
import { brokenRules } from './styled-text.ts';
import type { Writing } from './work.ts';

const FORM = 'Return ONLY the JSON object required above.';

export interface Enveloped {
  /** Empty when the model declines. */
  text: string;
  reason: string;
  /** See `ReplyEnvelope`. */
  kind?: string;
  /** The rules that the text still breaks, or the note that there is no text. */
  violations: string[];
  /** The model did not decline, but its answer cannot be read or breaks the rules. */
  isUnusable: boolean;
}

/** Asks for a reply, and once more when it breaks the style rules or cannot be read. */
export async function writeEnveloped(
  work: Writing<{ replyTone: string }>,
  messages: ChatMessage[],
  limits: StyleLimits,
  answered: string,
): Promise<Enveloped> {
  const { chat, config } = work;
  const check = brokenRules(work, messages, limits, { answered });
  const read = (answer: string): Enveloped => {
    const { reply, reason, kind, isUnreadable } = parseReplyEnvelope(answer);
    const text = plainText(reply);
    const violations = isUnreadable ? [reason] : check(text);
    const isDeclined = !reply && reason !== '' && !isUnreadable;
    return { text, reason, kind, violations, isUnusable: violations.length > 0 && !isDeclined };
  };

  const answer = await chat(messages, config);
  const first = read(answer);
  if (!first.isUnusable) return first;
  const again: ChatMessage[] = [
    ...messages,
    // Providers refuse empty messages, so an empty answer is left out of the second question.
    ...(answer.trim() ? [{ role: 'assistant' as const, content: answer }] : []),
    { role: 'user', content: styleRetryInstruction(first, FORM) },
  ];
  return read(await chat(again, config));
}
