/** What a provider uses when the settings name no model; the hosted model's backend chooses itself. */
export const DEFAULT_MODELS = {
  openai: 'gpt-4o-mini',
  openrouter: 'openai/gpt-4o-mini',
  gemini: 'gemini-2.5-flash',
  claude: 'claude-haiku-4-5-20251001',
  ollama: 'qwen3:14b',
};
