// Reads again what changes with each message: the queue, and what the agents' cards say.

import { view } from '../queue/queue.ts';
import { readMessages } from './known-messages.ts';
import { writers } from './people.ts';
import { readStanding } from './standing.ts';

const AFTER_BURST = 250;

export async function refreshMessages(): Promise<void> {
  await readMessages();
  await Promise.allSettled(writers().map(({ id }) => readStanding(id)));
}

/** Nobody sees the queue before it was opened once; a card may concern one agent alone. */
export function messagesChanged(agentId?: string): void {
  if (view.isOpen) refreshSoon();
  else if (agentId) readStanding(agentId);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Many changes at once are read together. */
export function refreshSoon(): void {
  clearTimeout(waiting);
  waiting = setTimeout(refreshMessages, AFTER_BURST);
}
