// A list of short texts: each has a field and a button to remove it. If the order matters, it also has a
// handle to move it, with the mouse or the arrow keys.

import { html, nothing } from 'lit-html';
import { icon } from './icon.ts';

export interface ListInput {
  id: string;
  /** What screen readers call an entry. */
  label: string;
  entries: readonly string[];
  placeholder?: string;
  /** The label of the button that adds an entry. */
  add: string;
  sortable?: boolean;
  change(entries: string[]): void;
}

/** The row that is being dragged, and its list. */
let dragged: { id: string; index: number } | undefined;

export function listInput({ id, label, entries, placeholder = '', add, sortable, change }: ListInput) {
  const rows = () => [...(document.getElementById(id)?.children ?? [])] as HTMLElement[];
  const focus = (index: number, selector: string) =>
    rows()[index]?.querySelector<HTMLElement>(selector)?.focus();

  const append = () => {
    change([...entries, '']);
    focus(entries.length, 'input');
  };
  const remove = (index: number) => {
    change(entries.toSpliced(index, 1));
    // Moves the focus to the next entry. Without one, to the button that adds entries.
    if (entries.length > 1) focus(Math.min(index, entries.length - 2), '.remove');
    else document.getElementById(`${id}-add`)?.focus();
  };
  const move = (from: number, to: number) => {
    if (from === to || to < 0 || to >= entries.length) return;
    change(entries.toSpliced(from, 1).toSpliced(to, 0, entries[from]));
  };

  const handle = (index: number) => {
    const onKey = (event: KeyboardEvent) => {
      const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
      if (!step) return;
      event.preventDefault();
      move(index, index + step);
      focus(Math.min(Math.max(index + step, 0), entries.length - 1), '.handle');
    };
    const start = (event: DragEvent) => {
      const row = rows()[index];
      dragged = { id, index };
      if (event.dataTransfer) {
        event.dataTransfer.effectAllowed = 'move';
        event.dataTransfer.setDragImage(row, 12, row.offsetHeight / 2);
      }
      // Delayed, so that the browser's drag image does not have this class.
      setTimeout(() => row.classList.add('dragged'));
    };
    const end = () => {
      dragged = undefined;
      for (const row of rows()) row.classList.remove('dragged', 'target');
    };
    return html`<button
      type="button"
      class="handle"
      draggable="true"
      aria-label="Move ${label} ${index + 1}"
      data-tip="Drag to reorder"
      @keydown=${onKey}
      @dragstart=${start}
      @dragend=${end}
    >⠿</button>`;
  };

  const row = (entry: string, index: number) => {
    const over = (event: DragEvent) => {
      if (dragged?.id !== id) return;
      event.preventDefault();
      for (const [at, one] of rows().entries()) one.classList.toggle('target', at === index);
    };
    const drop = (event: DragEvent) => {
      if (dragged?.id !== id) return;
      event.preventDefault();
      const from = dragged.index;
      dragged = undefined;
      for (const one of rows()) one.classList.remove('dragged', 'target');
      move(from, index);
    };
    const typed = ({ target }: InputEvent) => change(entries.with(index, (target as HTMLInputElement).value));
    return html`<li data-index=${index} @dragover=${over} @drop=${drop}>
      ${sortable ? handle(index) : nothing}
      <input
        class="input"
        aria-label="${label} ${index + 1}"
        placeholder=${placeholder}
        autocomplete="off"
        .value=${entry}
        @input=${typed}
      />
      <button
        type="button"
        class="icon-button quiet remove"
        aria-label="Remove ${label} ${index + 1}"
        data-tip="Remove"
        @click=${() => remove(index)}
      >${icon('close')}</button>
    </li>`;
  };

  return html`<div class="list-input">
    <ul id=${id}>${entries.map(row)}</ul>
    <button type="button" id="${id}-add" class="button small" @click=${append}>${add}</button>
  </div>`;
}
