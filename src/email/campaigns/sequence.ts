// The e-mails of a campaign: a first one, and up to two that follow when nobody answers.

import { clampInt, type EmailSequenceStep } from '../../shared/shared.ts';

export const MAX_STEPS = 3;

/** Each follow-up waits for at least a day: two e-mails on the same day would look like a mistake. */
export function readSteps(given: unknown[]): Partial<EmailSequenceStep>[] {
  return given.slice(0, MAX_STEPS).map((step, index) => {
    const { waitDays, promptHint } = (step ?? {}) as Partial<EmailSequenceStep>;
    return {
      waitDays: index === 0 ? 0 : clampInt(waitDays || 1, 1, 1, 30),
      promptHint: typeof promptHint === 'string' ? promptHint : undefined,
    };
  });
}
