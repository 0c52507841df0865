// Generation: language models, prompts, style rules, and what agents learn. Everything the system
// writes passes through here.

export * from './llm/llm.ts';
