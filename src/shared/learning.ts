// When a lesson becomes a rule.

import type { LearnedRule, LearningMode } from './records/records.ts';

/** How often it must come up before the rule is applied. */
export const NEEDED_HITS: Record<LearningMode, number> = { adaptive: 2, cautious: 3, off: Infinity };

/** Of a rule that is not applied yet. */
export function missingExamples({ hits }: Pick<LearnedRule, 'hits'>, mode: LearningMode): number {
  return Math.max(1, NEEDED_HITS[mode] - (hits ?? 1));
}
