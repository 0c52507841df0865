// The form for feedback to the makers of Tarvo AI.

import { html, nothing } from 'lit-html';
import { icon, type Overlay, openModal } from '../kit/kit.ts';
import './feedback.css';

const STARS = [1, 2, 3, 4, 5];

/**
 * The state lives in this call's variables, so every opening starts with an empty form. Nothing
 * redraws by itself: code that changes what is shown has to call modal.draw() afterwards.
 */
export function openFeedback(): void {
  let rating = 0;
  // 0 means that the pointer is on no star. With a rating of 2 and the pointer on star 4, four
  // stars are lit; when the pointer leaves the group, two are.
  let pointedAt = 0;
  let message = '';
  let warning = '';
  let sending: 'no' | 'under way' | 'done' = 'no';

  // Returns a handler instead of acting at once, so modal is only read on an event, after it has
  // been assigned.
  const change = (apply: () => void) => () => {
    apply();
    modal.draw();
  };

  const send = async () => {
    const text = message.trim();
    warning = text ? '' : 'Please write a message before sending.';
    if (text) sending = 'under way';
    modal.draw();
    if (!text) return;
    // A rejected call gets the same shape as a refusal, so the lines below handle both. A rating
    // of 0 is sent as null.
    const answer = await tarvo
      .submitFeedback({ rating: rating || null, message: text })
      .catch((error: Error) => ({ ok: false as const, error: error.message }));
    // After a failure, 'no' enables the button for another try. 'done' keeps it disabled until the
    // dialog closes, so the message is not sent twice.
    sending = answer.ok ? 'done' : 'no';
    if (!answer.ok) warning = `Failed to send — please try again.${answer.error ? ` (${answer.error})` : ''}`;
    modal.draw();
    if (!answer.ok) return;
    tarvo.trackEvent({ event: 'feedback_submitted', properties: { rating: rating || null } });
    setTimeout(modal.close, 900);
  };

  const modal: Overlay = openModal({
    id: 'feedback-modal',
    title: 'Give Feedback',
    size: 'narrow',
    // Typing only stores the message without a redraw, because nothing drawn depends on it.
    body: () => html`
      <div class="rating">
        <p id="rating-question">How are you finding Tarvo AI?</p>
        <div role="radiogroup" aria-labelledby="rating-question" @pointerleave=${change(() => (pointedAt = 0))}>
          ${STARS.map(
            (
              value,
            ) => html`<label class=${value <= (pointedAt || rating) ? 'lit' : ''} @pointerenter=${change(() => (pointedAt = value))}>
              <input type="radio" name="rating" value=${value} aria-label="${value} of 5" .checked=${value === rating} @change=${change(() => (rating = value))} />
              ${icon('star')}
            </label>`,
          )}
        </div>
      </div>
      <textarea
        class="input"
        rows="4"
        aria-label="Your message"
        placeholder="What's on your mind? Bugs, ideas, anything…"
        autofocus
        @input=${(event: InputEvent) => (message = (event.target as HTMLTextAreaElement).value)}
      ></textarea>`,
    actions: () => html`${warning ? html`<p class="error" role="alert">${warning}</p>` : nothing}<button
      class="button primary"
      ?disabled=${sending !== 'no'}
      aria-busy=${sending === 'under way'}
      @click=${send}
    >${{ no: 'Send Feedback', 'under way': 'Sending…', done: 'Sent ✓' }[sending]}</button>`,
  });
}
