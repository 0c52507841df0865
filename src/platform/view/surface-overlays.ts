// What the browser would draw outside the page: an open drop-down list, and dialogs. See surface.ts.

import type { ListOption, OpenList, Parts, Post, Question } from './surface-parts.ts';

export interface Overlays {
  showList(list: OpenList): void;
  ask(question: Question | null): void;
  close(): void;
}

/**
 * Holds at most one list and one question. The user's decision leaves through `post`, as a choice
 * or an answer, after the element is removed and, for a list, the focus is back on the key field.
 */
export function createOverlays({ stage, keys, element, button }: Parts, post: Post): Overlays {
  let list: HTMLElement | null = null;
  let question: HTMLElement | null = null;

  const closeList = () => {
    const open = list;
    // Cleared first: removing the list also removes its focus, and this would be called again.
    list = null;
    open?.remove();
  };
  const showList = (open: OpenList) => {
    const shown = element('ul', 'list');
    list = shown;
    // Makes the list focusable by script, which its key handling and its closing on focusout
    // depend on.
    shown.tabIndex = -1;
    shown.setAttribute('role', 'listbox');
    // Can be -1 when nothing is selected; rows[-1] is then undefined, and the optional calls skip
    // it.
    let marked = open.selected;
    let group: string | undefined;
    const rows = open.options.map((option, index) => {
      // A heading comes where the group changes: options in A, A, B get one before the first and
      // one before the third. Headings stay out of `rows`, so a row's index equals its option's
      // index.
      if (option.group !== group && option.group) shown.append(element('li', 'group', option.group));
      group = option.group;
      const row = element('li', '', option.text);
      row.setAttribute('role', 'option');
      row.ariaDisabled = String(option.disabled);
      if (!option.disabled) row.addEventListener('mousemove', () => mark(index));
      row.addEventListener('click', () => choose(index));
      shown.append(row);
      return row;
    });
    const mark = (index: number) => {
      rows[marked]?.removeAttribute('aria-selected');
      marked = index;
      rows[marked]?.setAttribute('aria-selected', 'true');
      rows[marked]?.scrollIntoView({ block: 'nearest' });
    };
    const close = () => {
      closeList();
      keys.focus({ preventScroll: true });
    };
    const choose = (index: number) => {
      // Covers a marked index of -1 as well as disabled options; the list then stays open.
      if (!open.options[index] || open.options[index].disabled) return;
      close();
      post({ type: 'choice', index });
    };
    // Skips disabled options: from 1, with 2 disabled, a step of 1 marks 3. Past either end there
    // is no option, and the mark stays. Home and End therefore start just outside the list.
    const step = (from: number, by: number) => {
      let index = from + by;
      while (open.options[index]?.disabled) index += by;
      if (open.options[index]) mark(index);
    };
    shown.addEventListener('keydown', (event) => {
      event.preventDefault();
      const { key } = event;
      if (key === 'ArrowDown') step(marked, 1);
      else if (key === 'ArrowUp') step(marked, -1);
      else if (key === 'Home') step(-1, 1);
      else if (key === 'End') step(rows.length, -1);
      else if (key === 'Enter' || key === ' ' || key === 'Tab') choose(marked);
      else if (key === 'Escape') close();
      else if (key.length === 1) {
        const starts = ({ text, disabled }: ListOption) =>
          !disabled && text.trim().toLowerCase().startsWith(key.toLowerCase());
        // Searches after the marked row, then from the start, so repeating a letter cycles: with
        // Bern, Basel and Rome, B on Basel goes back to Bern.
        const next = open.options.findIndex((option, index) => index > marked && starts(option));
        const found = next >= 0 ? next : open.options.findIndex(starts);
        if (found >= 0) mark(found);
      }
    });
    shown.addEventListener('focusout', closeList);
    stage.append(shown);
    // The list must be in the stage by now, since its offset sizes are zero before that.
    const { clientWidth, clientHeight } = stage;
    shown.style.minWidth = `${open.width}px`;
    shown.style.maxWidth = `${clientWidth}px`;
    // In a stage 400 wide, a list 150 wide at x = 300 moves left to 250.
    shown.style.left = `${Math.max(0, Math.min(open.x, clientWidth - shown.offsetWidth))}px`;
    const below = open.y + open.height;
    const fitsBelow = below + shown.offsetHeight <= clientHeight;
    // With a stage 300 high and a field from 250 to 270, a list 100 high would end at 370, so it
    // opens above, at 150.
    shown.style.top = `${Math.max(0, fitsBelow ? below : open.y - shown.offsetHeight)}px`;
    shown.focus({ preventScroll: true });
    mark(open.selected);
  };

  const closeQuestion = () => {
    question?.remove();
    question = null;
  };
  const ask = ({ kind, site, text, value }: Question) => {
    // Exists for every kind, hidden unless it is a prompt, because each answer posts its value.
    const field = element('input');
    field.value = value ?? '';
    field.hidden = kind !== 'prompt';
    field.setAttribute('aria-label', text);
    const answer = (accepted: boolean) => {
      closeQuestion();
      post({ type: 'answer', accepted, text: field.value });
      keys.focus({ preventScroll: true });
    };
    const ok = element('button', 'primary', 'OK');
    const cancel = button('Cancel', '', () => answer(false));
    cancel.hidden = kind === 'alert';
    // A dialog of a site must not look like one of the application.
    const asker = element('b', '', `${site || 'This page'} says`);
    const buttons = element('div', '', '', cancel, ok);
    const form = element('form', '', '', asker, element('p', '', text), field, buttons);
    form.addEventListener('submit', (event) => {
      // A real submit would navigate the window's own page.
      event.preventDefault();
      answer(true);
    });
    form.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      // An alert can only be acknowledged, so Escape accepts it; for other kinds it means Cancel.
      answer(kind === 'alert');
    });
    question = element('div', 'question', '', form);
    question.setAttribute('role', 'dialog');
    stage.append(question);
    (kind === 'prompt' ? field : ok).focus();
    field.select();
  };

  return {
    showList(open) {
      // An earlier list left open would lose the focus to the new one, and its focusout handler
      // would then remove the new list.
      closeList();
      showList(open);
    },
    ask(asked) {
      closeQuestion();
      // Null only takes the current question away, without posting an answer.
      if (asked) ask(asked);
    },
    close() {
      closeList();
      closeQuestion();
    },
  };
}
