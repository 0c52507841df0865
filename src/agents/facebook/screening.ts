// Which posts the agent may comment on. What fails here costs no question to the model.

import { textWeight } from '../../shared/shared.ts';
import { hasSecurityThreat, isDivisiveTopic, isLowContent } from '../common/common.ts';

const SHORTEST_TEXT = 40;
const SHORTEST_WORD = 4;

/** As the user reads it; undefined for a post that may be commented on. */
export function objectionTo(
  { text, author, key }: { text: string; author: string; key: string },
  { seen, own }: { seen: Set<string>; own: string[] },
): string | undefined {
  if (textWeight(text) < SHORTEST_TEXT) return 'too short';
  if (isLowContent(text)) return 'low content';
  // People choose their names freely, too.
  if (hasSecurityThreat(`${author}: ${text}`)) return 'security/prompt-injection text';
  if (isDivisiveTopic(text)) return 'sensitive/political topic';
  if (seen.has(key)) return 'already seen/engaged';
  return own.includes(plainName(author)) ? 'your own post' : undefined;
}

/** Whether a text of a general feed has to do with what the user looks for. */
export function isRelevant(text: string, keywords: string[]): boolean {
  const words = keywords.flatMap((keyword) => keyword.toLowerCase().split(/\s+/));
  return words.some((word) => textWeight(word) >= SHORTEST_WORD && text.toLowerCase().includes(word));
}

export const plainName = (name: string) => name.trim().replace(/^@/, '').toLowerCase();
