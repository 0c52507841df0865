// The Actions queue contains no e-mails, but has a button with the number of those that wait in the Outreach
// tab.

import { html, nothing } from 'lit-html';
import { several } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { drawQueueBar, type QueueSource, view } from '../queue/queue.ts';
import { book, onEmailsChange } from './known-emails.ts';
import { openEmailOutreachTab, showEmailAgent } from './refresh.ts';

export const emailSource: QueueSource = {
  agents: () => [],
  count: () => 0,
  items: () => [],
  // Loaded once. After that, events keep the campaigns up to date.
  load: async () => book.agentId ?? showEmailAgent(),
  tools() {
    const count = book.campaigns.reduce((sum, { awaiting_review: waiting = 0 }) => sum + waiting, 0);
    if (count === 0 || view.filter !== 'all') return nothing;
    const text = `${several(count, 'email')} waiting in Outreach`;
    return html`<button class="button small quiet" aria-label=${text} data-tip=${text} @click=${() => openEmailOutreachTab()}>${icon('mail')}${count}</button>`;
  },
};

export function startWaiting(): void {
  onEmailsChange((ids) => {
    if (!ids) drawQueueBar();
  });
}
