// The page's copy of the messages, and which of them are being sent. The main process reports every change.

import { answerTo, type LiveAgent, type OutreachMessage } from '../../../shared/shared.ts';
import { agentsInView, drawItems, drawQueue, drawQueueBar } from '../queue/queue.ts';
import { isOpen, visibleMessages } from './order.ts';
import { writers } from './people.ts';

/** All messages, newest first. */
let messages: ReadonlyMap<number, OutreachMessage> = new Map();

export const sending = {
  /** The message that is being sent right now. */
  current: null as number | null,
  queued: new Set<number>(),
  isActive: false,
  activeSince: 0,
  /** Messages sent since the page was loaded. */
  done: new Set<number>(),
};

/**
 * Removes all messages from the queue; they stay approved. The pause after the last message may still run.
 */
export function emptySendQueue(): void {
  const ids = [...sending.queued];
  sending.queued.clear();
  drawItems(...ids.map(keyOf));
}

export const keyOf = (messageId: number) => `message ${messageId}`;

export function findMessage(messageId: number): OutreachMessage | undefined {
  return messages.get(messageId);
}

/** By default, the messages of the agents that the queue shows. */
export function messagesOf(agents: LiveAgent[] = agentsInView()): OutreachMessage[] {
  return visibleMessages(messages.values(), agents);
}

export function openMessages(agentId: string): number {
  return [...messages.values()].filter((one) => one.agentId === agentId && isOpen(one)).length;
}

let reads = 0;
let isUnread = false;

/** True when the last reading failed. */
export const messagesFailed = () => isUnread && writers().length > 0;

/** Of several requests at once, only the last answer counts. If it fails, the page keeps what it knows. */
export async function readMessages(): Promise<void> {
  const read = ++reads;
  if (writers().length === 0) return setMessages([]);
  const answer = await answerTo(tarvo.getOutreachQueue({}));
  if (read !== reads) return;
  isUnread = !answer.ok;
  if (answer.ok) setMessages(answer.messages);
  else drawQueue();
}

/** Shows a change at once, without waiting for the next reading. */
export function changeMessage(messageId: number, changes: Partial<OutreachMessage>): void {
  const message = messages.get(messageId);
  if (!message) return;
  reads++;
  setMessages([...messages.values()].map((one) => (one === message ? { ...one, ...changes } : one)));
}

function setMessages(all: OutreachMessage[]): void {
  const before = messages;
  messages = new Map(all.map((message) => [message.id, message]));
  drawQueue();
  for (const [id, message] of messages) {
    const known = before.get(id);
    if (known && known !== message && JSON.stringify(known) !== JSON.stringify(message)) {
      drawItems(keyOf(id));
    }
  }
}

export function drawMessage(messageId: number): void {
  drawItems(keyOf(messageId));
  drawQueueBar();
}
