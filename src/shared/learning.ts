// When a lesson becomes a rule.

import type { LearnedRule, LearningMode } from './records/records.ts';

/** How often a lesson must occur before it is applied as a rule. */
export const NEEDED_HITS: Record<LearningMode, number> = { adaptive: 2, cautious: 3, off: Infinity };

/** How many more examples a rule needs before it is applied. */
export function missingExamples({ hits }: Pick<LearnedRule, 'hits'>, mode: LearningMode): number {
  return Math.max(1, NEEDED_HITS[mode] - (hits ?? 1));
}
