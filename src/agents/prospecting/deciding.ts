// The last steps for a person whose fit is known: a message if they fit, and a line for the user in any case.

import type { OutreachConfig } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { draftMessage } from './drafting.ts';
import { earlierContact, fileDraft, type NewMessage } from './filing.ts';
import type { Fit } from './fit.ts';
import { judge } from './known.ts';
import type { Verdict } from './process-candidates.ts';
import type { Prospecting } from './work.ts';

export interface Approached extends Omit<NewMessage, 'text' | 'score' | 'reasoning'> {
  fit: Pick<Fit, 'score' | 'reasoning'> & Partial<Pick<Fit, 'isPolitical'>>;
  /** Returns the result of `writeMessage`. */
  write(): Promise<string | undefined>;
  /** The outcome that is stored for a person if no message could be written. */
  outcome?: string;
  /**
   * Called after the message was written, since the user may have ruled out the person in the meantime.
   * Absent if that cannot happen.
   */
  isRuledOut?(): boolean;
}

export async function approach(
  work: Prospecting<OutreachConfig & { agentNames: Record<string, string> }>,
  { fit: { score, reasoning, isPolitical }, write, outcome, isRuledOut, ...message }: Approached,
): Promise<Verdict> {
  const { handle, more } = message;
  const { minFitScore } = work.config;
  const who = work.kind.nameOf(handle);
  if (isPolitical) {
    say(work, `${who}: what could begin a message is political — skipping.`);
    judge(work, handle, 'sensitive_content', score);
    return 'next';
  }
  if (score < minFitScore) {
    say(work, `${who}: ${score}/100 — below threshold (${minFitScore}). ${reasoning}`);
    judge(work, handle, 'low_score', score);
    return 'next';
  }
  say(work, `${who}: ${score}/100 — good fit. ${reasoning}`);
  if (work.config.shouldStop?.()) return 'stop';
  const crossAgentWarning = earlierContact(work, handle);
  const draft = await draftMessage(work, { handle, score, outcome }, write);
  if (typeof draft === 'string') return draft;
  if (isRuledOut?.()) return 'next';
  return fileDraft(work, { ...message, ...draft, score, reasoning, more: { ...more, crossAgentWarning } });
}
