// The Actions queue holds no e-mails, but whoever clears it hears that some wait in the Outreach tab.

import { html, nothing } from 'lit-html';
import { several } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { drawQueueBar, type QueueSource, view } from '../queue/queue.ts';
import { book, onEmailsChange } from './known-emails.ts';
import { bulkCounts } from './order.ts';
import { openEmailOutreachTab, showEmailAgent } from './refresh.ts';

export const emailSource: QueueSource = {
  agents: () => [],
  count: () => 0,
  items: () => [],
  // Events keep them fresh from then on.
  load: async () => book.agentId ?? showEmailAgent(),
  tools() {
    const { length } = bulkCounts([...book.emails.values()]).pending;
    if (length === 0 || view.filter !== 'all') return nothing;
    const text = `${several(length, 'email')} to review in Outreach`;
    return html`<button class="button small quiet" aria-label=${text} data-tip=${text} @click=${() => openEmailOutreachTab()}>${icon('mail')}${length}</button>`;
  },
};

export function startWaiting(): void {
  onEmailsChange((id) => {
    if (!id) drawQueueBar();
  });
}
