// A proposal in a chat that the user can accept or reject. It can only be carried out once.

import { html } from 'lit-html';
import { confirmDialog } from '../modal.ts';
import type { Chat, ChatCard } from './chat.ts';

export interface Proposal {
  title: string;
  rows: [label: unknown, value: unknown][];
  /** The label of the button that accepts the proposal. */
  apply: string;
  /** Shown instead of the buttons while the proposal is being carried out. */
  waiting: string;
  /**
   * Throws a message for the user if it fails. If it succeeds, it can return something that the user should
   * know.
   */
  run(): Promise<string | null | undefined>;
}

/** Proposals of the latest answer without a decision. Those of earlier answers no longer count. */
const waitingIn = new WeakMap<Chat, { turns: number; proposals: Set<Proposal> }>();

/**
 * Options for the modal around a chat. They ask before it closes with an open proposal, since the user may
 * think that the change was made.
 */
export const untilDecided = (chat: () => Chat) => ({
  guarded: () => (waitingIn.get(chat())?.proposals.size ?? 0) > 0,
  mayClose: () =>
    confirmDialog('The proposed change is not applied yet. Close without it?', {
      yes: 'Close',
      no: 'Go back',
      careful: true,
    }),
});

function waits(chat: Chat, proposal: Proposal): void {
  const turns = chat.getHistory().length;
  const before = waitingIn.get(chat);
  if (before?.turns === turns) before.proposals.add(proposal);
  else waitingIn.set(chat, { turns, proposals: new Set([proposal]) });
}

type Outcome = { look: string; text: string; warning?: string | null };

export function addProposal(chat: Chat, proposal: Proposal): ChatCard {
  const { title, rows, apply, waiting, run } = proposal;
  let outcome: Outcome | undefined;
  waits(chat, proposal);

  const settle = (next: Outcome) => {
    outcome = next;
    waitingIn.get(chat)?.proposals.delete(proposal);
    card.draw();
  };
  const take = async () => {
    settle({ look: 'dim', text: waiting });
    try {
      const warning = await run();
      settle({ look: 'good', text: '✓ Applied', warning: warning || null });
    } catch (error) {
      settle({ look: 'bad', text: (error as Error)?.message || 'Failed' });
    }
  };

  const card = chat.addCard(
    () => html`<section class="chat-card well" aria-label=${title}>
      <h3>${title}</h3>
      <dl>${rows.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>
      ${
        outcome
          ? html`<p class="outcome ${outcome.look}" role="status">${outcome.text}</p>
              ${outcome.warning ? html`<p class="outcome waiting">${outcome.warning}</p>` : ''}`
          : html`<p class="outcome dim">Nothing is changed yet.</p>
            <footer>
              <button type="button" class="button small" @click=${() => settle({ look: 'dim', text: 'Rejected' })}>Reject</button>
              <button type="button" class="button small primary" @click=${take}>${apply}</button>
            </footer>`
      }
    </section>`,
  );
  return card;
}

/** A list that is only for reading. */
export function addListCard(chat: Chat, title: string, rows: Proposal['rows'], otherwise: string): ChatCard {
  return chat.addCard(
    () => html`<section class="chat-card well" aria-label=${title}>
      <h3>${title}</h3>
      ${
        rows.length > 0
          ? html`<dl>${rows.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`
          : html`<p>${otherwise}</p>`
      }
    </section>`,
  );
}
