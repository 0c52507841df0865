// Language models, prompts, style rules, and what agents learn. Everything that the system writes is
// generated here.

export { createBadHours } from './bad-hours.ts';
export * from './company/company.ts';
export { createFirstReader, type FirstReader } from './first-reader.ts';
export * from './github/github.ts';
export { bearer, exchange, withoutSecret } from './http.ts';
export * from './json.ts';
export * from './learning/learning.ts';
export * from './llm/llm.ts';
export * from './memory/memory.ts';
export * from './one-line.ts';
export * from './pictures/pictures.ts';
export { type Bans, ruleIn } from './place-rules.ts';
export * from './prompts/prompts.ts';
export * from './research/research.ts';
export * from './screens/screens.ts';
export * from './style/style.ts';
export * from './subjects.ts';
export * from './vision/vision.ts';
