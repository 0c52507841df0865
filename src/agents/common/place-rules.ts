// Finds rules of communities against texts written by a model.

const MODEL = '(ai|a\\.i\\.|llms?|chat ?gpt|gpt)';
const WRITTEN = '(generated|written|assisted|made|content|comments?|posts?|replies|answers|text|slop)';
const FORBIDS = [
  `\\b(no|not|never|ban\\w*|forb\\w+|prohibit\\w*|remov\\w+)\\b[^.!?\\n]{0,40}\\b${MODEL}[- ]${WRITTEN}\\b`,
  `\\b${MODEL}[- ]${WRITTEN}\\b[^.!?\\n]{0,60}\\b(not (allowed|permitted|welcome)|banned|forbidden|prohibited|removed)\\b`,
  `\\b(do not|don['’]t|never) (use|post|paste)\\b[^.!?\\n]{0,20}\\b${MODEL}\\b`,
].map((pattern) => new RegExp(pattern, 'i'));

/** True for rules like "No AI-generated comments". An agent that writes there anyway loses the account. */
export const forbidsModels = (rules: string): boolean => FORBIDS.some((pattern) => pattern.test(rules));
