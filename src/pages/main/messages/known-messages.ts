// The page's copy of the messages, and which of them are being sent. The main process reports every change.

import {
  answerTo,
  type LiveAgent,
  type MessageStatus,
  type OutreachMessage,
} from '../../../shared/shared.ts';
import { agentsInView, drawItems, drawQueue, drawQueueBar } from '../queue/queue.ts';
import { isOpen, visibleMessages } from './order.ts';
import { writers } from './people.ts';

/** All messages, newest first. */
let messages: ReadonlyMap<number, OutreachMessage> = new Map();

export const sending = {
  /** The message that is currently being sent. */
  current: null as number | null,
  queued: new Set<number>(),
  isActive: false,
  activeSince: 0,
  /** The messages that were sent since the page was loaded, each with its status before that. */
  done: new Map<number, MessageStatus>(),
};

/** Call this when a message is sent, before its status changes. */
export function keepPlace(messageId: number): void {
  const message = findMessage(messageId);
  if (message && !sending.done.has(messageId)) sending.done.set(messageId, message.status);
}

/**
 * Removes all messages from the queue. They stay approved. The pause after the last message may still be
 * running.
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

/** Default: the messages of the agents that are shown in the queue. */
export function messagesOf(agents: LiveAgent[] = agentsInView()): OutreachMessage[] {
  return visibleMessages(messages.values(), agents);
}

export function openMessages(agentId: string): number {
  return [...messages.values()].filter((one) => one.agentId === agentId && isOpen(one)).length;
}

let reads = 0;
let isUnread = false;

/** True when the messages could not be loaded the last time. */
export const messagesFailed = () => isUnread && writers().length > 0;

/**
 * If several requests are running, only the result of the last one is used. If it fails, the known messages
 * stay.
 */
export async function readMessages(): Promise<void> {
  const read = ++reads;
  if (writers().length === 0) return setMessages([]);
  const answer = await answerTo(tarvo.getOutreachQueue({}));
  if (read !== reads) return;
  isUnread = !answer.ok;
  if (answer.ok) setMessages(answer.messages);
  else drawQueue();
}

/** Shows a change at once, before the messages are loaded again. */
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
