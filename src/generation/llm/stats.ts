// What the model calls behind one text cost, for the agent's log.

import type { LlmUsage } from '../../shared/shared.ts';
import type { Answer, LlmCallConfig, LlmStats } from './call.ts';
import { HOSTED_LABEL } from './hosted.ts';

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

/** To spread into a log entry: the model that wrote the text, and its tokens when they were reported. */
export function llmStatsForEntry(config: LlmCallConfig): { model: string; usage: LlmUsage | null } {
  const { model, ...usage } = config._llmStats ?? emptyStats();
  return { model: model || configuredModel(config), usage: usage.totalTokens ? usage : null };
}

function emptyStats(): LlmStats {
  return { model: '', calls: 0, inputTokens: 0, outputTokens: 0, totalTokens: 0 };
}

function configuredModel(config: LlmCallConfig): string {
  switch (config.provider) {
    case 'tarvo-ai':
      return HOSTED_LABEL;
    case 'openai':
      return config.openaiModelName || config.openaiModel || 'gpt-4o-mini';
    case 'claude':
      return config.claudeModelName || config.claudeModel || 'claude-haiku-4-5';
    case 'openrouter':
      return config.openrouterModelName || config.openrouterModel || 'openrouter';
    case 'gemini':
      return config.geminiModelName || config.geminiModel || 'gemini';
    default:
      return config.ollamaModel || 'qwen3:14b';
  }
}
