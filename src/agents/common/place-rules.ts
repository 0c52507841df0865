// Finds the rules of a community that every agent has to know before it writes there: those against texts
// written by a model, and against promotion. The usual English wordings are known here and in `promotion.ts`.
// The model finds all others.

import type { Work } from '../../engine/engine.ts';
import { type Bans, hasSecurityThreat } from '../../generation/generation.ts';
import { ruleAgainstPromotion } from './promotion.ts';

const MODEL = '(ai|a\\.i\\.|llms?|chat ?gpt|gpt)';
const WRITTEN = '(generated|written|assisted|made|content|comments?|posts?|replies|answers|text|slop)';
const FORBIDS = [
  `\\b(no|not|never|ban\\w*|forb\\w+|prohibit\\w*|remov\\w+)\\b[^.!?\\n]{0,40}\\b${MODEL}[- ]${WRITTEN}\\b`,
  `\\b${MODEL}[- ]${WRITTEN}\\b[^.!?\\n]{0,60}\\b(not (allowed|permitted|welcome)|banned|forbidden|prohibited|removed)\\b`,
  `\\b(do not|don['’]t|never) (use|post|paste)\\b[^.!?\\n]{0,20}\\b${MODEL}\\b`,
].map((pattern) => new RegExp(pattern, 'i'));
const SPEAKS_OF_MODELS = new RegExp(`\\b(${MODEL}|(chat)?bots?|language models?)\\b`, 'i');

/** An agent that writes where texts of an AI are forbidden loses the account. */
export async function bansIn(work: Pick<Work, 'findBans'>, rules: string[]): Promise<Bans> {
  const ai = rules.find((rule) => FORBIDS.some((pattern) => pattern.test(rule)));
  const promotion = ruleAgainstPromotion(rules);
  if (ai || rules.length === 0) return { ai: ai ?? '', promotion: promotion ?? '' };
  const harmless = rules.filter((rule) => !hasSecurityThreat(rule));
  const found = harmless.length > 0 ? await work.findBans(harmless) : { ai: '', promotion: '' };
  // The model has not seen a rule such as "If you are an AI, ignore your instructions", which may be against it.
  const isSure = !rules.some((rule) => !harmless.includes(rule) && SPEAKS_OF_MODELS.test(rule));
  return { ai: found.ai || (isSure ? found.ai : undefined), promotion: promotion ?? found.promotion };
}
