// What the user's own rules for contacts, in any words and any language, say about guessed addresses.

import type { ResearchContext } from '../candidate.ts';
import { askAbout } from './asking.ts';
import { remembered } from './remembered.ts';

const SYSTEM = [
  "You read a user's rules for whom an assistant may email at companies.",
  'Reply ONLY with JSON, no markdown: {"publishedOnly": true or false}',
  'true when they forbid addresses that are guessed from a name, or allow none but published ones. A preference is no ban: false.',
];

/** Asks the model once per text of the rules. While it does not answer, no address is guessed. */
export async function mayGuess(context: ResearchContext): Promise<boolean> {
  const rules = context.config.contactQualityRules?.trim();
  if (!rules) return true;
  const found = await remembered(`contact-rules:${rules}`, context, async (asked) => {
    const answer = await askAbout(asked, SYSTEM, rules);
    return answer === undefined ? null : { publishedOnly: answer?.publishedOnly === true };
  });
  return found?.publishedOnly === false;
}
