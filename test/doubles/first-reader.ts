// A stand-in for the model that decides what the public may read. It refuses the bad texts in
// `finished-texts.ts` and commits that ask for silence, and accepts everything else. Of the rules of communities
// it understands a few words.

import { createFirstReader, type FirstReader } from '../../src/generation/generation.ts';
import { FINISHED_TEXTS } from './finished-texts.ts';

/** Undefined when the prompt is about something else. */
export function answerFirstReader(prompt: string): string | undefined {
  const changes = /\nThe changes, [\s\S]*\n\nWhich word is true of each change\?/.exec(`\n${prompt}`)?.[0];
  if (changes) {
    const notes = changes.split(/^\d+\. (?=Commit: |New release)/m).slice(1);
    return notes
      .map((note, n) => `${n + 1}: ${/do not announce/i.test(note) ? 'SILENT' : 'PUBLIC'}`)
      .join('\n');
  }
  const rules = /\nThe rules of the community:\n([\s\S]*)\n<\/material>\n\nLook for two rules/
    .exec(`\n${prompt}`)?.[1]
    .split('\n- ');
  if (rules) {
    const [ai, promotion] = [/\b(AI|KI|IA)\b/, /promotion|werbung/i].map((word) =>
      rules.find((rule) => word.test(rule)),
    );
    return JSON.stringify({ ai: ai ?? '', promotion: promotion ?? '' });
  }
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
