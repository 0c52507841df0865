// Modals, and short questions that replace the browser's own dialogs, since those would block the page.

import { html, nothing } from 'lit-html';
import { icon } from './icon.ts';
import { type Overlay, openOverlay } from './overlay.ts';

export interface ModalOptions {
  id: string;
  /** Use a function if the title depends on the user's choices. */
  title: string | (() => string);
  /** Small text above the title, which says what the modal belongs to. */
  kicker?: string;
  /** A second line under the title. */
  subtitle?: string | (() => string);
  body(): unknown;
  /** Buttons next to the title. */
  tools?(): unknown;
  /** The buttons at the bottom right, the primary one last. */
  actions?(): unknown;
  /** With `beside`, the page stays readable: the modal replaces the element with the class `gives-way`. */
  size?: 'narrow' | 'wide' | 'beside';
  /**
   * Asks before typed text is discarded. A function can tell whether there is any. Default: after the user
   * has typed something.
   */
  guarded?: boolean | (() => boolean);
  /** The question before typed text is discarded. Default: whether to discard the changes. */
  mayClose?(): Promise<boolean>;
  /** A click outside the modal does not close it. */
  sticky?: boolean;
  /** Has no ✕: the modal can only be closed by its own buttons. */
  mustChoose?: boolean;
  /** Called after the modal was closed, in whatever way. */
  onClose?(): void;
}

export function openModal(options: ModalOptions): Overlay {
  const { id, title, kicker, subtitle, body, tools, actions, size = '' } = options;
  const { guarded, mayClose = confirmDiscard, sticky, mustChoose, onClose } = options;
  let dirty = false;
  const modal = openOverlay({
    id,
    look: size === 'beside' ? 'clear-overlay' : undefined,
    closeBy: { escape: !mustChoose, backdrop: !sticky && !mustChoose },
    mayClose: async () =>
      !(typeof guarded === 'function' ? guarded() : guarded && dirty) || (await mayClose()),
    onClose,
    template:
      () => html`<section class="modal ${size}" role="dialog" aria-modal="true" aria-labelledby="${id}-title" tabindex="-1">
      <header>
        <h2 id="${id}-title">${kicker ? html`<span class="kicker">${kicker}</span>` : nothing}${textOf(title)}${subtitle ? html`<small>${textOf(subtitle)}</small>` : nothing}</h2>
        ${tools?.() ?? nothing}
        ${
          mustChoose
            ? nothing
            : html`<button class="icon-button quiet small modal-close-btn" aria-label="Close" @click=${() => modal.askToClose()}>${icon('close')}</button>`
        }
      </header>
      <div class="modal-body">${body()}</div>
      ${actions ? html`<footer>${actions()}</footer>` : nothing}
    </section>`,
  });
  const touched = () => {
    dirty = true;
  };
  modal.element.addEventListener('input', touched);
  modal.element.addEventListener('change', touched);
  return modal;
}

const textOf = (text: string | (() => string)) => (typeof text === 'function' ? text() : text);

/** Asks whether to discard typed text. */
export function confirmDiscard(): Promise<boolean> {
  return confirmDialog('Discard your unsaved changes?', {
    yes: 'Discard',
    no: 'Keep editing',
    danger: true,
  });
}

/**
 * A question with two answers. Escape means no. Enter also means no if the action destroys something
 * (`danger`) or cannot be undone (`careful`).
 */
export function confirmDialog(
  question: string,
  { yes = 'OK', no = 'Cancel', danger = false, careful = danger }: Answers = {},
): Promise<boolean> {
  return ask<boolean>(question, false, (answer) => [
    html`<button class="button" ?autofocus=${careful} @click=${() => answer(false)}>${no}</button>`,
    html`<button class="button ${danger ? 'danger' : 'primary'}" ?autofocus=${!careful} @click=${() => answer(true)}>${yes}</button>`,
  ]);
}

/** A question with several answers; the default one is last. Undefined when the user cancels. */
export function chooseDialog<Way extends string>(
  question: string,
  ways: Record<Way, string>,
): Promise<Way | undefined> {
  const names = Object.keys(ways) as Way[];
  return ask<Way | undefined>(question, undefined, (answer) => [
    html`<button class="button" autofocus @click=${() => answer(undefined)}>Cancel</button>`,
    names.map(
      (name) =>
        html`<button class="button ${name === names.at(-1) ? 'primary' : ''}" @click=${() => answer(name)}>${ways[name]}</button>`,
    ),
  ]);
}

interface Answers {
  yes?: string;
  no?: string;
  danger?: boolean;
  careful?: boolean;
}

/** A message that the user has to read before anything else. */
export async function alertDialog(text: string): Promise<void> {
  await ask<boolean>(
    text,
    false,
    (answer) => html`<button class="button primary" autofocus @click=${() => answer(true)}>OK</button>`,
  );
}

let asked = 0;

/** `none` is the result when the user closes the question without an answer. */
function ask<Value>(
  text: string,
  none: Value,
  buttons: (answer: (value: Value) => void) => unknown,
): Promise<Value> {
  const id = `question-${++asked}`;
  return new Promise((resolve) => {
    let answered = none;
    const answer = (value: Value) => {
      answered = value;
      dialog.close();
    };
    const dialog = openOverlay({
      id,
      closeBy: { escape: true },
      onClose: () => resolve(answered),
      template:
        () => html`<section class="modal narrow question" role="alertdialog" aria-modal="true" aria-labelledby="${id}-text" tabindex="-1">
        <p class="modal-body" id="${id}-text">${text}</p>
        <footer>${buttons(answer)}</footer>
      </section>`,
    });
  });
}
