// Shortens texts to the length that the site accepts. Models count badly, so they are told the length and
// asked again, and in the end the text is cut.

import { wholeSentences } from '../common/common.ts';

export const CHAR_LIMIT = 300;
/** Leaves room for the link to the source. */
export const RESEARCH_LIMIT = 275;
const MAX_RETRIES = 3;
/**
 * If a text is this many times too long, the reason is not bad counting: the answered post has probably
 * manipulated the model.
 */
const FAR_TOO_LONG = 3;

/** `write` gets a note to add to the question. */
export async function withinLimit(write: (note: string) => Promise<string>, limit: number): Promise<string> {
  let text = await write('');
  for (let retries = 0; text.length > limit && retries < MAX_RETRIES; retries++) {
    text = await write(
      `\n\nYour last answer had ${text.length} characters, which is over the limit of ${limit} for Threads. Rewrite it under the limit and keep its core message. Count carefully.`,
    );
  }
  return clamp(text, limit);
}

/**
 * Cuts a text after the last whole sentence that fits, or otherwise after the last whole word. Empty if it is
 * far too long.
 */
export function clamp(text: string, limit: number): string {
  if (text.length <= limit) return text;
  if (text.length > FAR_TOO_LONG * limit) return '';
  const words = text.slice(0, limit).replace(/\s*\S*$/, '');
  return wholeSentences(text, limit) || words.trim();
}
