// Decides which posts the agent may comment on, before the model is asked about them.

import { textWeight } from '../../shared/shared.ts';
import { hasSecurityThreat, isLowContent } from '../common/common.ts';

const SHORTEST_TEXT = 40;
const SHORTEST_WORD = 4;

/** Why a post is skipped, in words for the user; undefined when it may be commented on. */
export function objectionTo(
  { text, author, key }: { text: string; author: string; key: string },
  { seen, own }: { seen: Set<string>; own: string[] },
): string | undefined {
  if (textWeight(text) < SHORTEST_TEXT) return 'too short';
  if (isLowContent(text)) return 'low content';
  // The name is checked too: people choose it freely.
  if (hasSecurityThreat(`${author}: ${text}`)) return 'security/prompt-injection text';
  if (seen.has(key)) return 'already seen/engaged';
  return own.includes(plainName(author)) ? 'your own post' : undefined;
}

/** Whether a text from a general feed is about what the user looks for. */
export function isRelevant(text: string, keywords: string[]): boolean {
  const words = keywords.flatMap((keyword) => keyword.toLowerCase().split(/\s+/));
  return words.some((word) => textWeight(word) >= SHORTEST_WORD && text.toLowerCase().includes(word));
}

export const plainName = (name: string) => name.trim().replace(/^@/, '').toLowerCase();
