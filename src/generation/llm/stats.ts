// The tokens used by the model calls behind one text, for the agent's log.

import { type LlmUsage, modelLabel } from '../../shared/shared.ts';
import type { Answer, LlmCallConfig, LlmStats } from './call.ts';

/** Begins a new count. Writers call it for each text, prospecting agents for each cycle. */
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

/** Members for a log entry: the model that wrote the text, and its tokens if they were reported. */
export function llmStatsForEntry(config: LlmCallConfig): { model: string; usage: LlmUsage | null } {
  const { model, ...usage } = config._llmStats ?? emptyStats();
  return { model: model || modelLabel(config.provider, config), usage: usage.totalTokens ? usage : null };
}

function emptyStats(): LlmStats {
  return { model: '', calls: 0, inputTokens: 0, outputTokens: 0, totalTokens: 0 };
}
