// Makes sure that an answer is complete. The token limit can cut it off in the middle of a sentence, or be
// used up by thoughts before the first word. Such a text must not be published.

import type { Answer, LlmError } from './call.ts';
import { type Ask, THINKING_TOKENS } from './provider-call.ts';

/**
 * If the answer was cut off, asks once more with a higher limit. If that answer is cut off too, it ends after
 * its last whole sentence, or is empty if it has none.
 */
export async function wholeAnswer(ask: Ask, maxTokens: number): Promise<Answer> {
  const first = await ask(maxTokens).catch(onlyThoughts);
  if (!first.cutAt) return first;
  const more = Math.max(2 * first.cutAt, THINKING_TOKENS);
  // Some models refuse such a high limit; then the first answer is used.
  const second = await ask(more).catch((error) => {
    if (first.text) return undefined;
    throw error;
  });
  const { text, cutAt, ...rest } = second ?? first;
  return {
    ...rest,
    text: cutAt ? withoutHalfSentence(text) : text,
    usage: second ? sum(first.usage, second.usage) : first.usage,
  };
}

function onlyThoughts(error: LlmError): Answer {
  if (!error.cutAt) throw error;
  return { text: '', model: '', cutAt: error.cutAt };
}

const SENTENCE_END =
  /(?<!\b(?:e\.g|i\.e|vs|etc|approx|no|mr|mrs|dr))[.!?…]["'”’)\]*_]*(?=\s|$)|[。！？]|\n/gi;

/** Removes an incomplete last sentence. JSON stays as it is, since the code that reads it can use a part. */
function withoutHalfSentence(text: string): string {
  if (/^\s*(```\w*\s*)?[{[]/.test(text)) return text;
  const last = [...text.matchAll(SENTENCE_END)].at(-1);
  return last ? text.slice(0, last.index + last[0].length).trim() : '';
}

function sum(one: Answer['usage'], other: Answer['usage']): Answer['usage'] {
  if (!one || !other) return one ?? other;
  const total = (usage: NonNullable<Answer['usage']>) =>
    usage.totalTokens ?? usage.inputTokens + usage.outputTokens;
  return {
    inputTokens: one.inputTokens + other.inputTokens,
    outputTokens: one.outputTokens + other.outputTokens,
    totalTokens: total(one) + total(other),
  };
}
