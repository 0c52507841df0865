import type { Trouble } from '../facebook.ts';

/** Who is looking at the page, and what goes wrong. */
export const settings: Trouble & { name?: string } = JSON.parse(document.body.dataset.settings ?? '{}');

export function button(label: string, onclick: () => void, name?: string): HTMLElement {
  const element = document.createElement('div');
  element.setAttribute('role', 'button');
  element.tabIndex = 0;
  element.textContent = label;
  if (name) element.ariaLabel = name;
  element.onclick = onclick;
  return element;
}
