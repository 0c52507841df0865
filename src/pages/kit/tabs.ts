// A choice between a few views, as a row of tabs or as a segmented control.

import { html, nothing, type TemplateResult } from 'lit-html';

export interface Tab<Key extends string> {
  key: Key;
  label: string;
  /** Shown before the label, such as a logo. */
  mark?: unknown;
  /** A second line. */
  text?: string;
  count?: number;
  /** Id of the element that holds the count. */
  countId?: string;
}

/** Lets a mouse wheel scroll a row of tabs that is too wide. */
const WHEEL = {
  passive: false,
  handleEvent(event: WheelEvent) {
    const row = event.currentTarget as HTMLElement;
    if (event.deltaX !== 0 || row.scrollWidth <= row.clientWidth) return;
    row.scrollLeft += event.deltaY;
    event.preventDefault();
  },
};

export function tabs<Key extends string>(options: {
  label: string;
  tabs: Tab<Key>[];
  selected: Key;
  select(key: Key): void;
  look?: 'segments';
}): TemplateResult {
  const { selected, select } = options;
  const onKey = (event: KeyboardEvent) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const all = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>('[role="tab"]')];
    const next = all.at((all.indexOf(event.target as HTMLElement) + step) % all.length);
    next?.focus();
    next?.click();
  };
  return html`<div @wheel=${WHEEL} class="tabs ${options.look ?? ''}" role="tablist" aria-label=${options.label} @keydown=${onKey}>
    ${options.tabs.map(
      ({ key, label, mark, text, count, countId }) => html`<button
        type="button"
        role="tab"
        aria-selected=${key === selected}
        tabindex=${key === selected ? 0 : -1}
        data-tip=${label}
        @click=${() => key !== selected && select(key)}
      >${mark ?? nothing}<span class="cut">${label}</span>${count === undefined ? nothing : html`<span class="count" id=${countId ?? nothing}>${count}</span>`}${text ? html`<small>${text}</small>` : nothing}</button>`,
    )}
  </div>`;
}
