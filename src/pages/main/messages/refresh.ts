// Updates what changes with each message: the queue, and the numbers on the agents' cards.

import { view } from '../queue/queue.ts';
import { readMessages } from './known-messages.ts';
import { writers } from './people.ts';
import { readStanding } from './standing.ts';

const AFTER_BURST = 250;

export async function refreshMessages(): Promise<void> {
  await readMessages();
  await Promise.allSettled(writers().map(({ id }) => readStanding(id)));
}

/** Until the queue was opened once, only this agent's card needs new numbers. */
export function messagesChanged(agentId?: string): void {
  if (view.isOpen) refreshSoon();
  else if (agentId) readStanding(agentId);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Many changes at once lead to a single update. */
export function refreshSoon(): void {
  clearTimeout(waiting);
  waiting = setTimeout(refreshMessages, AFTER_BURST);
}
