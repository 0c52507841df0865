// Tooltips: show the text in an element's `data-tip` on hover and on focus. If the tooltip only repeats the
// element's text, it appears only when that text is cut off.

import { html, render } from 'lit-html';

const DELAY = 450;

/** Call this once for each page. */
export function startTips(): void {
  const tip = document.createElement('div');
  tip.className = 'tip';
  tip.role = 'tooltip';
  tip.popover = 'manual';
  // Hidden from screen readers, since the element's name or text already contains the same.
  tip.ariaHidden = 'true';
  document.body.append(tip);

  let owner: HTMLElement | undefined;
  let waiting: ReturnType<typeof setTimeout> | undefined;

  const hide = () => {
    clearTimeout(waiting);
    owner = undefined;
    if (tip.matches(':popover-open')) tip.hidePopover();
  };
  const show = (element: HTMLElement) => {
    if (!element.isConnected || !element.dataset.tip) return;
    render(html`<p>${element.dataset.tip}</p>`, tip);
    tip.showPopover();
    const at = element.getBoundingClientRect();
    const { width, height } = tip.getBoundingClientRect();
    const top = at.top - height - 6 >= 4 ? at.top - height - 6 : at.bottom + 6;
    const left = Math.min(Math.max(4, at.left + (at.width - width) / 2), innerWidth - width - 4);
    tip.style.top = `${top}px`;
    tip.style.left = `${left}px`;
  };
  const enter = (target: EventTarget | null, delay: number) => {
    const element = target instanceof Element ? owning(target) : null;
    if (element === owner) return;
    hide();
    if (!element) return;
    owner = element;
    waiting = setTimeout(show, delay, element);
  };

  document.addEventListener('pointerover', (event) => enter(event.target, DELAY));
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof Element && target.matches(':focus-visible')) enter(target, 0);
  });
  for (const gone of ['pointerdown', 'focusout', 'keydown', 'wheel'])
    document.addEventListener(gone, hide, { passive: true });
  document.documentElement.addEventListener('pointerleave', hide);
}

/** The innermost element around `target` whose tooltip should be shown. */
function owning(target: Element): HTMLElement | null {
  const element = target.closest<HTMLElement>('[data-tip]');
  return element && showsTip(element) && element.parentElement ? owning(element.parentElement) : element;
}

function showsTip(element: HTMLElement): boolean {
  const { textContent, dataset, scrollWidth, clientWidth, scrollHeight, clientHeight } = element;
  const isWhole = scrollWidth <= clientWidth && scrollHeight <= clientHeight;
  return isWhole && textContent.includes(dataset.tip ?? '');
}
