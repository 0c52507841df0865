// Makes sure that an answer is complete. The budget can end in the middle of a sentence, or be used up by
// thoughts before the first word, and such a text must not become public.

import type { Answer, LlmError } from './call.ts';
import { type Ask, THINKING_TOKENS } from './provider-call.ts';

/**
 * Asks once more, with a larger budget, when the answer was cut off. A second answer that is cut off as well
 * ends after its last whole sentence; it is empty when it has none.
 */
export async function wholeAnswer(ask: Ask, maxTokens: number): Promise<Answer> {
  const first = await ask(maxTokens).catch(onlyThoughts);
  if (!first.cutAt) return first;
  const more = Math.max(2 * first.cutAt, THINKING_TOKENS);
  // Some models refuse so large a budget: then the first answer is used.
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

/** Drops a last half sentence. Data in brackets stays as it is: the code that reads it can use a part. */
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
