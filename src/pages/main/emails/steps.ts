// The position of a follow-up among the e-mails to the same person.

import { html } from 'lit-html';
import type { EmailQueueItem } from '../../../shared/shared.ts';
import { relativeDay } from './times.ts';

interface Step {
  mark: string;
  text: string;
  look: 'done' | 'now' | 'next';
}

export function sequenceSteps(email: EmailQueueItem) {
  return html`<ol class="steps">${stepsOf(email).map(
    ({ mark, text, look }) => html`<li class=${look}><b>${mark}</b><span>${text}</span></li>`,
  )}</ol>`;
}

/**
 * `sequenceStep` counts from 0, while the marks count from 1. With step 1 of 3 in total, the
 * result is "✓ Initial sent", "2 This draft" and "3 Last check-in after send".
 */
export function stepsOf({ sequenceStep, totalSteps, parentSentAt }: EmailQueueItem): Step[] {
  const total = totalSteps || sequenceStep + 1;
  // The list reaches at least to this draft, even if the total is too small: step 3 with a total
  // of 2 still gives four entries.
  return Array.from({ length: Math.max(total, sequenceStep + 1) }, (_, index) => {
    if (index === sequenceStep) return { mark: String(index + 1), text: 'This draft', look: 'now' };
    if (index > sequenceStep) {
      const what = index === total - 1 ? 'Last check-in' : 'Next bump';
      return { mark: String(index + 1), text: `${what} after send`, look: 'next' };
    }
    const sent = index === 0 ? 'Initial sent' : `Step ${index + 1} sent`;
    // `parentSentAt` belongs to the e-mail directly before this one, so earlier steps are shown
    // without a day.
    const isParent = index === sequenceStep - 1 && parentSentAt;
    return {
      mark: '✓',
      text: isParent ? `${sent} ${relativeDay(parentSentAt)} · no reply` : sent,
      look: 'done',
    };
  });
}
