// Replies that come with a reason: a model that has nothing to say says why.

import {
  type ChatMessage,
  parseReplyEnvelope,
  type StyleLimits,
  styleRetryInstruction,
} from '../../generation/generation.ts';
import { plainText } from './plain-text.ts';
import { brokenRules } from './styled-text.ts';
import type { Writing } from './work.ts';

const FORM = 'Return ONLY the JSON object required above.';

export interface Enveloped {
  /** Empty when the model declines. */
  text: string;
  reason: string;
  /** What is still wrong with the text; also that there is none. */
  violations: string[];
}

/** Asks for a reply, and once more when it breaks the style rules. */
export async function writeEnveloped(
  work: Writing<{ replyTone: string }>,
  messages: ChatMessage[],
  limits: StyleLimits,
  answered: string,
): Promise<Enveloped> {
  const { chat, config } = work;
  const check = brokenRules(work, messages, limits, { answered });
  const read = (answer: string): Enveloped => {
    const { reply, reason } = parseReplyEnvelope(answer);
    const text = plainText(reply);
    return { text, reason, violations: check(text) };
  };

  const answer = await chat(messages, config);
  const first = read(answer);
  if (!first.text || first.violations.length === 0) return first;
  const again: ChatMessage[] = [
    ...messages,
    { role: 'assistant', content: answer },
    { role: 'user', content: styleRetryInstruction(first, FORM) },
  ];
  return read(await chat(again, config));
}
