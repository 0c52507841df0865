// How agents learn from their user: a correction is stored, and a short rule is derived from it in the
// background. The rule is applied once the same lesson has come up often enough. The user can see, change and
// withdraw everything.

import type { Agent, AnswerOf, FeedbackInput, Handlers } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Llm } from '../llm/llm.ts';
import { createDistiller } from './distiller.ts';
import { createGate } from './gate.ts';
import { learningHandlers } from './requests.ts';

export { changeRatio } from './distiller.ts';

/** Stores a signal of the user. Returns at once; never throws. */
export type RecordFeedback = (agentId: string, entry: FeedbackInput) => AnswerOf<'save-feedback'>;

export interface Learning {
  /** All signals of the user must be stored through this function. */
  record: RecordFeedback;
  handlers: Handlers;
}

export function createLearning(
  host: Host,
  options: {
    llm: Llm;
    /** Excludes a post that the user turned down from the agent's later searches, but not its author. */
    markTargetRejected?(agent: Agent, url: string): void;
  },
): Learning {
  const record = createGate(host, createDistiller(host, options.llm));
  return { record, handlers: learningHandlers(host, record, options.markTargetRejected) };
}
