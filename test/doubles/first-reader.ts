// A stand-in for the model in the review of finished texts. It refuses the bad ones in `finished-texts.ts`,
// and accepts everything else.

import { createFirstReader, type FirstReader } from '../../src/generation/generation.ts';
import { FINISHED_TEXTS } from './finished-texts.ts';

/** Undefined when the prompt is about something else. */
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
