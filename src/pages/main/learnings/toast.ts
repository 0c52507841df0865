// Tells the user that an agent has learned something, with an undo button.

import { html, nothing, render } from 'lit-html';
import { icon, isDone, showSimpleToast, toastPlace } from '../../kit/kit.ts';
import { openLearningsModal, redrawLearnings } from './modal.ts';

export interface LearningToast {
  message: string;
  agentId?: string;
  /** The id of the lesson that can be undone. */
  feedbackId?: string | null;
  timeToLive?: number;
}

let place: HTMLElement | undefined;
let hiding: ReturnType<typeof setTimeout> | undefined;

/** Replaces the current notice. It stays while the mouse pointer or the focus is on it. */
export function showLearningToast({ message, agentId, feedbackId, timeToLive = 5000 }: LearningToast): void {
  place ??= toastPlace('learning-toast');
  const see = () => {
    hide();
    openLearningsModal(agentId);
  };
  const undo = async (feedback: string) => {
    hide();
    const undone = tarvo.undoLearning({ agentId: agentId ?? '', feedbackId: feedback });
    if (await isDone(undone, 'This could not be undone.')) {
      showSimpleToast('Reverted. Tarvo did not learn from that one.');
    }
    redrawLearnings();
  };
  const stay = () => clearTimeout(hiding);
  const hideLater = () => {
    stay();
    hiding = setTimeout(hide, timeToLive);
  };
  render(
    html`<div class="toast" @pointerenter=${stay} @pointerleave=${hideLater} @focusin=${stay} @focusout=${hideLater}>
      <span>${message}</span>
      ${feedbackId ? html`<button class="link" @click=${() => undo(feedbackId)}>Undo</button>` : nothing}
      <button class="link" @click=${see}>See what it learned</button>
      <button class="icon-button quiet small" aria-label="Close" @click=${hide}>${icon('close')}</button>
    </div>`,
    place,
  );
  hideLater();
}

function hide(): void {
  clearTimeout(hiding);
  if (place) render(nothing, place);
}
