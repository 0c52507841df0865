// Settings that most kinds of agents have.

import type { DailyLimit } from '../platforms.ts';
import type { AskingStep, Question } from './question.ts';
import { number, type SettingFacts } from './setting.ts';

/** The daily limit shown on the agent's card. */
export const perDay = (limit: DailyLimit | undefined, question?: Question): SettingFacts<number> =>
  number(limit?.fallback ?? 0, { max: limit?.ceiling, ask: question });

export const keywords = (step: AskingStep, id: string, placeholder = 'e.g. founder led sales'): Question =>
  entries(step, id, 'keyword', placeholder);

/** A list whose entries are typed one by one. */
export const entries = (step: AskingStep, id: string, adds: string, placeholder: string): Question => ({
  step,
  id,
  adds,
  placeholder,
  sortable: true,
});
