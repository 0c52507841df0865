// Asks the model one question about texts from outside.

import { readJsonObject } from '../../../generation/generation.ts';
import { messageOf } from '../../../shared/shared.ts';
import type { ResearchContext } from '../candidate.ts';

/**
 * The object in the model's answer; null if the answer contains none; undefined if the model did not answer.
 */
export async function askAbout(
  { chat, config, unanswered }: ResearchContext,
  system: string[],
  user: string,
  note: (...what: unknown[]) => void = () => {},
): Promise<Record<string, unknown> | null | undefined> {
  try {
    const messages = [
      { role: 'system' as const, content: system.join('\n') },
      { role: 'user' as const, content: user },
    ];
    const answer = readJsonObject(await chat(messages, config));
    note('answer', answer);
    return answer;
  } catch (error) {
    note('no answer', messageOf(error));
    unanswered();
    return undefined;
  }
}

const LONGEST_ROLE = 80;

/** A person's role in an answer. */
export const roleIn = (value: unknown): string | null =>
  (typeof value === 'string' && value.trim().slice(0, LONGEST_ROLE)) || null;
