// The tools next to the queue's title: buttons for all messages, and a menu for rare actions.

import { html, nothing } from 'lit-html';
import { type LiveAgent, several } from '../../../shared/shared.ts';
import { icon, type MenuItem, menuButton } from '../../kit/kit.ts';
import { openLinkedinSuppression, openXSuppression } from '../do-not-contact/do-not-contact.ts';
import { openAiEditModal } from '../edit-chat/edit-chat.ts';
import { openFindProspectsModal } from '../prospects/prospects.ts';
import { agentsInView, view } from '../queue/queue.ts';
import { isLiveAgent, state } from '../state.ts';
import { approveAll, clearResolved, sendApproved, stopSending } from './bulk.ts';
import { messagesOf, sending } from './known-messages.ts';
import { bulkCounts, isOpen } from './order.ts';
import { isWriter } from './people.ts';

/**
 * A click within this time was meant for the previous button, since nobody can read a new one that quickly.
 */
const READ_MS = 500;

/** The agent, if only one is shown. With several, the user might change the wrong one. */
function onlyWriter(): LiveAgent | undefined {
  const [agent, ...others] = agentsInView().filter(isWriter);
  return others.length === 0 ? agent : undefined;
}

export function messageTools() {
  const items = menuItems();
  return html`${bulkButtons()}${
    items.length > 0
      ? menuButton('queue-tools', {
          content: icon('more'),
          label: 'More about messages',
          look: 'icon-button quiet small',
          id: 'outreach-more',
          items: menuItems,
        })
      : nothing
  }`;
}

function bulkButtons() {
  const messages = messagesOf();
  const { pending, sendable } = bulkCounts(messages);
  if (sending.isActive) return html`<span class="bulk">${stopButton()}</span>`;
  if (!messages.some(isOpen)) return nothing;
  return html`<span class="bulk">
    ${
      pending > 0
        ? html`<button id="outreach-approve-all" class="button small quiet" @click=${approveAll}>Approve all${view.filter === 'all' ? ' DMs' : ''} (${pending})</button>`
        : nothing
    }
    <button
      id="outreach-send-all"
      class="button small ${sendable > 0 ? '' : 'quiet'}"
      ?disabled=${sendable === 0}
      aria-disabled=${sendable === 0}
      data-tip=${sendable === 0 ? 'Approve drafts to send them' : nothing}
      @click=${sendApproved}
    >${sendable > 0 ? `Send ${several(sendable, 'approved DM')}` : 'Send approved DMs'}</button>
  </span>`;
}

/** A separate element, so that it does not take over the focus from the button that was there before. */
function stopButton() {
  const stop = () => {
    if (performance.now() - sending.activeSince < READ_MS) return;
    stopSending();
  };
  return html`<button id="outreach-stop" class="button small" @click=${stop}>Stop DM sending</button>`;
}

function menuItems(): (MenuItem | 'line')[] {
  const agent = onlyWriter();
  const { resolved } = bulkCounts(messagesOf());
  const live = [...state.agentsMap.values()].filter(isLiveAgent);
  const groups: MenuItem[][] = [
    agent
      ? [
          { label: 'Find another', icon: 'plus', run: () => openFindProspectsModal(agent.id) },
          { label: 'Edit agent', icon: 'sparkle', run: () => openAiEditModal(agent) },
        ]
      : [],
    resolved > 0 ? [{ label: `Clear resolved (${resolved})`, icon: 'check', run: clearResolved }] : [],
    [
      ...(live.some(({ platform }) => platform.startsWith('linkedin'))
        ? [{ label: 'LinkedIn do not contact list', icon: 'hand', run: openLinkedinSuppression } as const]
        : []),
      ...(live.some(({ platform }) => platform === 'twitter-dm')
        ? [{ label: 'X do not contact list', icon: 'hand', run: openXSuppression } as const]
        : []),
    ],
  ];
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index > 0 ? ['line' as const, ...group] : group));
}
