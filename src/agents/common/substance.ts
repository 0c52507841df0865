// Decides whether a post gives people something to react to.

import { countWords } from '../../generation/generation.ts';
import { textWeight } from '../../shared/shared.ts';

const SHORTEST_SUBSTANCE = 15;
const FEWEST_WORDS = 3;

/** The words of a post, without hashtags, mentions, links and emoji. */
export function textSubstance(text: string): string {
  return text
    .replace(/#[\p{L}\p{M}\p{N}_]+|@[\p{L}\p{M}\p{N}_.]+|https?:\/\/\S+/gu, ' ')
    .replace(/\p{Extended_Pictographic}|\u200d|\ufe0f/gu, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

export function isLowContent(text: string): boolean {
  const substance = textSubstance(text);
  return textWeight(substance) < SHORTEST_SUBSTANCE || countWords(substance) < FEWEST_WORDS;
}
