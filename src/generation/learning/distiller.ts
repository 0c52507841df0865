// Derives one short rule from a stored correction, in the background. If the model fails, only the rule is
// missing; the correction is never lost.

import { type AiSettings, type FeedbackEntry, messageOf } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { effectiveAi, type Llm, type LlmCallConfig } from '../llm/llm.ts';
import { changeLearned, loadMemory } from '../memory/memory.ts';
import { distillerPrompt, lessonKind, readLesson } from './distiller-prompt.ts';
import { learningModeOf } from './mode.ts';
import { learn } from './rules.ts';

/** A smaller edit only corrects a typing error, and teaches nothing. */
const MIN_CHANGE = 0.05;

export interface Distiller {
  /** Learns from a correction. Never rejects, so nobody needs to wait for it. */
  distill(agentId: string, feedback: FeedbackEntry): Promise<void>;
}

export function createDistiller({ store, emit, sendLog }: Host, llm: Llm): Distiller {
  async function distill(agentId: string, feedback: FeedbackEntry): Promise<void> {
    const kind = lessonKind(feedback);
    if (!kind || (kind === 'edit' && !isRealEdit(feedback))) return;
    const file = store.getMemoryFile(agentId);
    const { platform, id: feedbackId } = feedback;
    const known = loadMemory(file).rules.filter((rule) => rule.platform === platform);
    const { messages, choices } = distillerPrompt(kind, feedback, known);
    const lesson = readLesson(await llm(messages, modelOf(agentId)), kind, choices);
    if (!lesson) return;

    const rule = changeLearned(file, (learned) => {
      // The user may have withdrawn the correction in the meantime.
      const stands = learned.feedback.some(({ id }) => id === feedbackId);
      const mode = learningModeOf(store, agentId);
      return stands ? learn(learned.rules, { ...lesson, platform, feedbackId }, mode) : undefined;
    });
    if (rule) emit('learnings-updated', { agentId, rule, feedbackId });
  }

  /** The model that writes for the agent, or otherwise the hosted one. */
  function modelOf(agentId: string): LlmCallConfig {
    const agent = findAgent(store, agentId);
    const { aiProvider, ...settings }: AiSettings = agent ? effectiveAi({ store }, agent) : {};
    return { ...settings, provider: aiProvider || 'tarvo-ai', agentId, temperature: 0.2 };
  }

  return {
    distill: (agentId, feedback) =>
      distill(agentId, feedback).catch((error) => {
        const msg = `Could not learn from that correction: ${messageOf(error)}`;
        sendLog({ level: 'warn', agentId, msg });
      }),
  };
}

function isRealEdit({ original, final }: FeedbackEntry): boolean {
  return Boolean(final) && changeRatio(original, final ?? '') >= MIN_CHANGE;
}

/**
 * How much of a text an edit has changed, from 0 to 1, measured by pairs of neighbouring words and
 * punctuation.
 */
export function changeRatio(before: string, after: string): number {
  const [old, fresh] = [pairsOf(before), pairsOf(after)];
  if (old.length + fresh.length === 0) return 0;
  const left = new Map<string, number>();
  for (const pair of old) left.set(pair, (left.get(pair) ?? 0) + 1);
  let kept = 0;
  for (const pair of fresh) {
    const count = left.get(pair) ?? 0;
    if (count > 0) kept++;
    left.set(pair, count - 1);
  }
  return 1 - (2 * kept) / (old.length + fresh.length);
}

function pairsOf(text: string): string[] {
  const parts = text.trim().match(/\n+|[\p{L}\p{M}\p{N}'’]+|[^\s]/gu) ?? [];
  return parts.map((part, index) => `${parts[index - 1] ?? ''} ${part}`);
}
