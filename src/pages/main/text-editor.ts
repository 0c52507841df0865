// A text field for a post or a reply of an agent. It counts characters like the agent's site, and can let the
// model rewrite the text in the agent's voice.
//
//   const editor = createTextEditor({ text, agent: () => agent, draw: modal.draw });
//   html`${editor.field({ id: 'post-text', label: 'Your post' })} ${editor.counter()} ${editor.improveButton()}
//     <button class="button primary" ?disabled=${!editor.fits()} @click=${() => save(editor.text)}>Save</button>`

import { html, nothing } from 'lit-html';
import { answerTo, effectiveLength, type LiveAgent, textLimitOf } from '../../shared/shared.ts';
import { icon } from '../kit/kit.ts';
import './text-editor.css';

interface TextEditorOptions {
  text: string;
  /** The agent whose rules apply. It can change. */
  agent(): LiveAgent | undefined;
  /** Draws the template that contains the parts of the editor. */
  draw(): void;
  /** Called after the user has typed, and after the text was rewritten. */
  changed?(text: string): void;
  /** Called before that if it was rewritten. */
  improved?(text: string): void;
  /** Called with the reason why the text could not be rewritten. */
  failed?(message: string): void;
}

export function createTextEditor({ text, agent, draw, changed, improved, failed }: TextEditorOptions) {
  let isImproving = false;

  const change = (now: string) => {
    editor.text = now;
    changed?.(now);
    draw();
  };

  /** The field is read-only meanwhile, since the result replaces its text. */
  async function improve(): Promise<void> {
    const { id: agentId } = agent() ?? {};
    const before = editor.text.trim();
    if (!agentId || !before || isImproving) return;
    isImproving = true;
    draw();
    const answer = await answerTo(tarvo.improvePost({ agentId, text: before }));
    isImproving = false;
    if (answer.ok && answer.improved) {
      improved?.(answer.improved);
      return change(answer.improved);
    }
    failed?.((!answer.ok && answer.error) || 'Could not improve. Try again.');
    draw();
  }

  const editor = {
    text,
    /** Whether the site accepts a text of this length. */
    fits: () => effectiveLength(editor.text, agent()) <= (textLimitOf(agent()) ?? Infinity),
    field: ({ id, label, rows = 6 }: { id: string; label: string; rows?: number }) => html`<textarea
      id=${id}
      class="input"
      rows=${rows}
      aria-label=${label}
      spellcheck="true"
      ?readonly=${isImproving}
      .value=${editor.text}
      @input=${(event: Event) => change((event.target as HTMLTextAreaElement).value)}
    ></textarea>`,
    counter: () => charCounter(effectiveLength(editor.text, agent()), textLimitOf(agent())),
    improveButton: () => html`<button
      type="button"
      class="button small improve"
      aria-label="Improve with my voice"
      data-tip="Improve with my voice"
      ?disabled=${isImproving}
      aria-busy=${isImproving}
      @click=${improve}
    >${isImproving ? nothing : icon('sparkle')}<span class="words">${isImproving ? 'Improving…' : 'Improve with my voice'}</span></button>`,
  };
  return editor;
}

/** Without a limit, shows only the length. Screen readers say it while the text is too long, not after each letter. */
export function charCounter(length: number, limit: number | undefined) {
  const isOver = limit !== undefined && length > limit;
  return html`<output class="char-counter ${isOver ? 'over' : ''}" aria-live=${isOver ? 'polite' : 'off'}>${
    limit === undefined ? `${length} chars` : `${length} / ${limit}`
  }</output>`;
}
