// How agents learn from their user: a correction is stored, turned into one short rule in the
// background, and the rule is applied once the same lesson came up often enough. Everything here can be
// looked at, changed and taken back.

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
  /** The only way for a signal of the user to get into an agent's memory. */
  record: RecordFeedback;
  handlers: Handlers;
}

export function createLearning(
  host: Host,
  options: {
    llm: Llm;
    /** Keeps a post that the user turned down out of the agent's later searches, but not its author. */
    markTargetRejected?(agent: Agent, url: string): void;
  },
): Learning {
  const record = createGate(host, createDistiller(host, options.llm));
  return { record, handlers: learningHandlers(host, record, options.markTargetRejected) };
}
