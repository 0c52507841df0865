// The confirmation before a draft is rejected, with an optional reason. A rejection is about the post or
// person and not about the wording; agents learn the wording from edits.

import { html, nothing } from 'lit-html';
import { showSimpleToast } from '../../kit/kit.ts';
import './skip-panel.css';

const REASONS: [label: string, note: string][] = [
  ['Not my audience', 'not my audience'],
  ['Wrong topic', 'wrong topic for this agent'],
  ['Nothing to add', 'nothing useful to add here'],
  ['Dead thread', 'dead or stale thread'],
];

/** What the user has entered so far. Kept by the caller, so that drawing the page again does not lose it. */
export interface SkipAnswer {
  isTeaching: boolean;
  reasons: string[];
  note: string;
}

export const newSkipAnswer = (): SkipAnswer => ({ isTeaching: false, reasons: [], note: '' });

export interface SkipPanel {
  /** Call this after the answer has changed. */
  draw(): void;
  /** The note is empty if the agent should not learn anything. */
  done(note: string): void;
  cancel(): void;
}

export function skipPanel(answer: SkipAnswer, { draw, done, cancel }: SkipPanel) {
  const { isTeaching } = answer;
  const teach = (event: Event) => {
    const panel = (event.currentTarget as Element).closest('.skip-panel');
    answer.isTeaching = true;
    draw();
    panel?.querySelector('textarea')?.focus();
  };
  return html`<div
    class="well skip-panel"
    role="group"
    aria-label="Skip this draft?"
    @click=${(event: Event) => event.stopPropagation()}
    @keydown=${(event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      cancel();
    }}
  >
    <div class="question">
      <p><b>Skip this draft?</b> Skipping just removes it. It will not change how Tarvo writes or what it picks next.</p>
      <span class="buttons">
        <button class="button small quiet" @click=${cancel}>Cancel</button>
        ${isTeaching ? nothing : html`<button class="button small" @click=${teach}>Tell Tarvo why</button>`}
        <button class="button small skip ${isTeaching ? '' : 'primary'}" @click=${() => done('')}>Skip this one</button>
      </span>
    </div>
    ${isTeaching ? teaching(answer, { draw, done }) : nothing}
  </div>`;
}

function teaching(answer: SkipAnswer, { draw, done }: Pick<SkipPanel, 'draw' | 'done'>) {
  const choose = (note: string) => {
    const { reasons } = answer;
    answer.reasons = reasons.includes(note) ? reasons.filter((one) => one !== note) : [...reasons, note];
    draw();
  };
  const finish = () => {
    const chosen = REASONS.map(([, note]) => note).filter((note) => answer.reasons.includes(note));
    const note = [...chosen, answer.note.trim()].filter(Boolean).join('; ');
    if (note) done(note);
    else showSimpleToast('Pick a reason, or use Skip this one.');
  };
  return html`<div class="teaching">
    <p>Pick what was wrong and Tarvo will stop choosing targets like this one. If the post was fine but the writing was off, edit the draft instead.</p>
    <div class="chips">${REASONS.map(
      ([label, note]) =>
        html`<button class="chip" aria-pressed=${answer.reasons.includes(note)} @click=${() => choose(note)}>${label}</button>`,
    )}</div>
    <div class="note">
      <textarea
        class="input"
        rows="2"
        aria-label="What makes this a bad fit"
        placeholder="Optional: what makes this a bad fit?"
        .value=${answer.note}
        @input=${(event: Event) => (answer.note = (event.target as HTMLTextAreaElement).value)}
      ></textarea>
      <button class="button small primary" @click=${finish}>Skip and learn from this</button>
    </div>
  </div>`;
}
