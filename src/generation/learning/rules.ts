// What happens to a rule when a lesson is repeated or withdrawn.

import { type LearnedRule, type LearningMode, NEEDED_HITS } from '../../shared/shared.ts';
import { newId } from '../memory/memory.ts';

/** What one correction teaches. */
export interface Lesson extends Pick<LearnedRule, 'platform' | 'scope' | 'source' | 'text'> {
  /** The id of the existing rule with the same meaning. */
  knownId?: string;
  feedbackId: string;
}

/** Confirms the existing rule or adds a new one; undefined when the user has just deleted the rule. */
export function learn(rules: LearnedRule[], lesson: Lesson, mode: LearningMode): LearnedRule | undefined {
  const { knownId, feedbackId, ...said } = lesson;
  const known = rules.find((rule) => (knownId ? rule.id === knownId : saysTheSame(rule, said)));
  if (known) {
    known.hits = hitsOf(known) + 1;
    known.evidence = [...(known.evidence ?? []), feedbackId];
    applyWhenProven(known, mode);
    return known;
  }
  if (knownId) return undefined;
  const rule: LearnedRule = {
    id: newId(),
    ...said,
    status: 'observed',
    hits: 1,
    muted: false,
    evidence: [feedbackId],
  };
  rules.push(rule);
  return rule;
}

/** Withdraws one correction. Returns the remaining rules, and the changed one if it still exists. */
export function unlearn(rules: LearnedRule[], feedbackId: string, mode: LearningMode) {
  const rule = rules.find(({ evidence }) => evidence?.includes(feedbackId));
  if (!rule) return { rules, rule: null };
  rule.hits = hitsOf(rule) - 1;
  rule.evidence = rule.evidence.filter((id) => id !== feedbackId);
  if (rule.hits < NEEDED_HITS[mode]) rule.status = 'observed';
  return rule.hits > 0 ? { rules, rule } : { rules: rules.filter((other) => other !== rule), rule: null };
}

/** Applies a rule that was confirmed often enough. A muted rule stays muted until the user changes that. */
export function applyWhenProven(rule: LearnedRule, mode: LearningMode): void {
  if (!rule.muted && hitsOf(rule) >= NEEDED_HITS[mode]) rule.status = 'active';
}

function hitsOf({ hits }: LearnedRule): number {
  return hits ?? 1;
}

function saysTheSame(rule: LearnedRule, said: Pick<LearnedRule, 'platform' | 'scope' | 'text'>): boolean {
  const words = (text: string) =>
    text
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu)
      ?.join(' ');
  return (
    rule.platform === said.platform && rule.scope === said.scope && words(rule.text) === words(said.text)
  );
}
