// Shows the progress while messages are being sent.

import type { OutreachSendProgress } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { drawItems, drawQueueBar } from '../queue/queue.ts';
import { changeMessage, findMessage, keepPlace, keyOf, sending } from './known-messages.ts';
import { addressOf } from './people.ts';
import { messagesChanged, refreshSoon } from './refresh.ts';

export function startProgress(): void {
  // `follow` changes the shared `sending` state at once, so the rows react immediately. The reload
  // comes after the burst, through the timer in `refreshSoon`.
  tarvo.onOutreachSendProgress((progress) => {
    follow(progress);
    refreshSoon();
  });
  tarvo.onDmSentDetected(({ agentId, messageId, handle, unconfirmed }) => {
    // Comes before the reload that `messagesChanged` may start, so that the message already holds
    // its place when its new status arrives.
    keepPlace(messageId);
    const message = findMessage(messageId);
    const who = message ? addressOf(message) : `@${handle}`;
    const sent = unconfirmed
      ? `Sent to ${who}, but not confirmed. Check the conversation.`
      : `DM to ${who} sent ✓`;
    showSimpleToast(sent);
    messagesChanged(agentId);
  });
  tarvo.onOutreachUpdated(({ agentId }) => messagesChanged(agentId));
}

function follow({ phase, messageId = 0, handle = '', error }: OutreachSendProgress): void {
  // Copied before the idle branch empties the state. Those rows must be drawn once more to lose
  // their sending marks.
  const before = [sending.current, ...sending.queued];
  if (phase === 'idle') {
    sending.current = null;
    sending.queued.clear();
    sending.isActive = false;
  } else {
    // Each phase takes the message out of the waiting set first, and only "queued" puts it back.
    // So it is never both waiting and current.
    sending.queued.delete(messageId);
    if (phase === 'queued') sending.queued.add(messageId);
    if (phase === 'sending') sending.current = messageId;
    else if (sending.current === messageId) sending.current = null;
    if (phase === 'queued' || phase === 'sending') begin();
  }
  if (phase === 'sent') {
    // Must precede the status change: `rankOf` sorts by the earlier status, so an approved message
    // stays at rank 1 instead of moving to 2.
    keepPlace(messageId);
    changeMessage(messageId, { status: 'sent' });
  }
  // If the user has skipped the message while it was waiting, they know why it was not sent.
  const isNews = findMessage(messageId)?.status !== 'skipped';
  if (phase === 'failed' && error && isNews) showSimpleToast(`@${handle.replace(/^@/, '')}: ${error}`);
  // Id 0 stands for an event without a message, and null for no current one. Both are skipped. If
  // 7 was being sent while 8 and 9 waited, idle marks all three.
  for (const id of phase === 'idle' ? before : [messageId]) if (id) changed.add(id);
  if (frame === undefined) frame = requestAnimationFrame(drawChanged);
}

/**
 * Collects ids until the next frame. As a set, it draws a message once even after several events.
 */
const changed = new Set<number>();
let frame: number | undefined;

/** Hundreds of messages can be queued at once, so they are drawn together. */
function drawChanged(): void {
  // Cleared so that the next event can request a frame again. Otherwise `follow` would find one
  // pending forever and draw nothing more.
  frame = undefined;
  drawItems(...[...changed].map(keyOf));
  changed.clear();
  drawQueueBar();
}

function begin(): void {
  // Set only when sending starts. The Stop button ignores clicks shortly after this time, so
  // renewing it with each event would keep that button dead during a burst.
  if (!sending.isActive) sending.activeSince = performance.now();
  sending.isActive = true;
}
