// Describes the state of a message with a few words and a colour.

import { html } from 'lit-html';
import type { OutreachMessage } from '../../../shared/shared.ts';
import { sending } from './known-messages.ts';

/** A text, and the class of its `dot`. */
type Chip = [text: string, look: string];

/**
 * The first match wins, so the order matters. A sent message with an error still reads "Sent", and
 * `notesOf` shows the error. A relationship hides both the follow-back state and the error: an
 * approved message whose relationship is paused reads "Relationship paused", not "Ready to send".
 */
function outreachStatusChip(message: OutreachMessage): Chip {
  const { status, relationship, followState, lastError } = message;
  if (status === 'sent') return ['Sent', 'good'];
  if (status === 'skipped') return ['Skipped', ''];
  if (relationship) {
    return [relationship.paused ? 'Relationship paused' : sentence(relationship.state), 'waiting'];
  }
  if (followState === 'waiting') return ['Waiting for follow-back', 'waiting'];
  if (lastError) return ['Not sent', 'bad'];
  return status === 'approved' ? ['Ready to send', 'accent'] : ['Pending', 'waiting'];
}

/**
 * What the sender is doing right now comes before the stored status, which may still say approved
 * while the message is going out.
 */
export function statusMark(message: OutreachMessage) {
  const [text, look] = liveChip(message) ?? outreachStatusChip(message);
  return html`<span class="status"><i class="dot ${look}"></i>${text}</span>`;
}

function liveChip({ id }: OutreachMessage): Chip | undefined {
  if (sending.current === id) return ['Sending…', 'waiting live'];
  return sending.queued.has(id) ? ['In send queue', 'accent'] : undefined;
}

/** Turns `follow_pending` into "Follow pending". */
function sentence(key: string): string {
  // Replaces every underscore, but raises only the first letter.
  const words = key.replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
