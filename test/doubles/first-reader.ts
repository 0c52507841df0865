// Stands in for the model where it is the first reader of a finished text: it knows the unfit ones in `finished-texts.ts`, and
// finds any other ready.

import { createFirstReader, type FirstReader } from '../../src/generation/generation.ts';
import { FINISHED_TEXTS } from './finished-texts.ts';

/** Undefined when the model is asked something else. */
export function answerFirstReader(prompt: string): string | undefined {
  const text = /\nThe finished text:\n([\s\S]*)\nWhich word is true of the finished text\?/.exec(
    `\n${prompt}`,
  )?.[1];
  const verdicts = Object.entries(FINISHED_TEXTS);
  return (
    text && (verdicts.find(([, texts]) => texts.some((one) => text.includes(`\n${one}\n`)))?.[0] ?? 'READY')
  );
}

export const firstReader: FirstReader = createFirstReader(
  async (messages) => answerFirstReader(String(messages.at(-1)?.content)) ?? '',
);
