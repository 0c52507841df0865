// Counts the tokens of all model calls for one text, for the agent's log.

import { type LlmUsage, modelLabel } from '../../shared/shared.ts';
import type { Answer, LlmCallConfig, LlmStats } from './call.ts';

/** Starts a new count: writers for each text, agents that look for people for each run. */
export function resetLlmStats(config: LlmCallConfig | null | undefined): void {
  if (config) config._llmStats = emptyStats();
}

export function accumulateUsage(
  config: LlmCallConfig,
  { model, usage }: Pick<Answer, 'model' | 'usage'>,
): void {
  config._llmStats ??= emptyStats();
  const stats = config._llmStats;
  const { inputTokens = 0, outputTokens = 0, totalTokens } = usage ?? {};
  stats.calls += 1;
  stats.model = model || stats.model;
  stats.inputTokens += inputTokens;
  stats.outputTokens += outputTokens;
  stats.totalTokens += totalTokens ?? inputTokens + outputTokens;
}

/** Fields for a log entry: the model that wrote the text, and its tokens if the provider reported them. */
export function llmStatsForEntry(config: LlmCallConfig): { model: string; usage: LlmUsage | null } {
  const { model, ...usage } = config._llmStats ?? emptyStats();
  return { model: model || modelLabel(config.provider, config), usage: usage.totalTokens ? usage : null };
}

function emptyStats(): LlmStats {
  return { model: '', calls: 0, inputTokens: 0, outputTokens: 0, totalTokens: 0 };
}
