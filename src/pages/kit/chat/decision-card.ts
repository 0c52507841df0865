// A proposal in a chat, for the user to accept or not. It can be carried out once.

import { html } from 'lit-html';
import { confirmDialog } from '../modal.ts';
import type { Chat, ChatCard } from './chat.ts';

export interface Proposal {
  title: string;
  rows: [label: unknown, value: unknown][];
  /** Label of the button that accepts it. */
  apply: string;
  /** Shown in place of the buttons while it is carried out. */
  waiting: string;
  /** Throws a sentence for the user; answers what they should know although it worked. */
  run(): Promise<string | null | undefined>;
}

/** Proposals of the latest answer that still wait for the user. Those of earlier answers no longer count. */
const waitingIn = new WeakMap<Chat, { turns: number; proposals: Set<Proposal> }>();

/** For the modal around a chat: asks before it closes, since the user may think that the change is made. */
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

/** A list to look at, with nothing to decide. */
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
