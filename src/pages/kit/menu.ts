// A button with a menu. Only one menu on the page can be open.

import { html, nothing } from 'lit-html';
import { type IconName, icon } from './icon.ts';
import { region } from './region.ts';

export interface MenuItem {
  label: string;
  icon?: IconName;
  id?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Tooltip, such as the reason why the item is disabled. */
  tip?: string;
  /** Shown at the right end of the item, such as a dot for something new. */
  mark?: unknown;
  run(): unknown;
}

export interface MenuButton {
  /** The content of the button. */
  content: unknown;
  /** Accessible name, when the content has no text. */
  label?: string;
  /** The classes of the button. */
  look?: string;
  id?: string;
  /** `line` separates groups of items. */
  items(): (MenuItem | 'line')[];
  /** Shown above the items. */
  head?: unknown;
  /** Opens the menu upwards and as wide as the button, instead of below its right edge. */
  upwards?: boolean;
  /** Opens the menu below the button's left edge. */
  fromLeft?: boolean;
  /** For large buttons: opens the menu next to the button, so that it is not under the mouse pointer. */
  beside?: boolean;
  /** -1 if the button is reached by other keys than Tab. */
  tabIndex?: number;
}

let open: { key: string; menu: MenuButton; button: HTMLElement; top: number } | undefined;

/** `key` identifies the menu on this page, such as `agent-menu-<id>`. */
export const menuButton = region((key: string, menu: MenuButton) => {
  const isOpen = open?.key === key;
  return html`<button
      type="button"
      id=${menu.id ?? nothing}
      class=${menu.look ?? 'icon-button quiet'}
      aria-label=${menu.label ?? nothing}
      data-tip=${(!isOpen && menu.label) || nothing}
      tabindex=${menu.tabIndex ?? nothing}
      aria-haspopup="menu"
      aria-expanded=${isOpen}
      @click=${(event: MouseEvent) => toggle(key, menu, event)}
    >${menu.content}</button>${
      isOpen
        ? html`<div class="menu" role="menu" popover="manual" aria-label=${menu.label ?? nothing} aria-labelledby=${(!menu.label && menu.id) || nothing}>
            ${menu.head ?? nothing}${menu.items().map(drawItem)}
          </div>`
        : nothing
    }`;
});

export function closeMenu(): void {
  const was = open;
  if (!was) return;
  open = undefined;
  document.removeEventListener('click', onClickBeside);
  document.removeEventListener('keydown', onKey, true);
  removeEventListener('resize', closeMenu);
  removeEventListener('wheel', onWheel, true);
  menuButton.draw(was.key);
}

function toggle(key: string, menu: MenuButton, event: MouseEvent): void {
  const wasOpen = open?.key === key;
  // The second click of a double click neither opens nor closes the menu.
  if (wasOpen && event.detail > 1) {
    event.stopPropagation();
    return;
  }
  closeMenu();
  if (wasOpen) return;
  const button = event.currentTarget as HTMLElement;
  open = { key, menu, button, top: topOf(button) };
  menuButton.draw(key);
  place(panel(), button, menu);
  requestAnimationFrame(stayBeside(open));
  // Clicks that were made with the keyboard have the count 0.
  if (event.detail === 0) items()[0]?.focus();
  event.stopPropagation();
  document.addEventListener('click', onClickBeside);
  document.addEventListener('keydown', onKey, true);
  addEventListener('resize', closeMenu);
  addEventListener('wheel', onWheel, { capture: true, passive: true });
}

const topOf = (button: HTMLElement) => button.getBoundingClientRect().top;

/** Moves the menu with its button when something above grows, or when the page is scrolled by a script. */
function stayBeside(mine: NonNullable<typeof open>): () => void {
  return function follow() {
    const { menu, button, top } = mine;
    if (open !== mine || !button.isConnected) return;
    mine.top = topOf(button);
    if (mine.top !== top) place(panel(), button, menu);
    requestAnimationFrame(follow);
  };
}

function drawItem(item: MenuItem | 'line') {
  if (item === 'line') return html`<hr />`;
  return html`<button
    type="button"
    role="menuitem"
    id=${item.id ?? nothing}
    class=${item.danger ? 'danger' : ''}
    ?disabled=${item.disabled}
    data-tip=${item.tip ?? nothing}
    @click=${() => choose(item)}
  >${item.icon ? icon(item.icon) : nothing}<span class="cut">${item.label}</span>${item.mark ?? nothing}</button>`;
}

function choose(item: MenuItem): void {
  const chosenIn = open;
  // The menu item no longer exists. When a dialog that it opened is closed, the focus returns to the button.
  chosenIn?.button.focus();
  item.run();
  if (open === chosenIn) closeMenu();
}

function panel(): HTMLElement {
  return open?.button.nextElementSibling as HTMLElement;
}

function items(): HTMLElement[] {
  return [...panel().querySelectorAll<HTMLElement>('[role="menuitem"]:enabled')];
}

function onClickBeside(event: MouseEvent): void {
  if (!panel().contains(event.target as Node)) closeMenu();
}

/** If the user scrolls the page, the menu closes. */
function onWheel(event: Event): void {
  if (!panel().contains(event.target as Node)) closeMenu();
}

function onKey(event: KeyboardEvent): void {
  if (!open?.button.isConnected) {
    closeMenu(); // the page may have removed the button in the meantime
    return;
  }
  if (event.key === 'Escape') {
    const { button } = open;
    closeMenu();
    button.focus();
  } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    const all = items();
    const step = event.key === 'ArrowDown' ? 1 : -1;
    const at = all.indexOf(document.activeElement as HTMLElement);
    const next = at < 0 && step < 0 ? all.length - 1 : at + step;
    all[(next + all.length) % all.length]?.focus();
  } else {
    return;
  }
  event.preventDefault();
  event.stopPropagation();
}

const EDGE = 8;

function place(
  menu: HTMLElement,
  button: HTMLElement,
  { upwards = false, fromLeft = upwards, beside }: Pick<MenuButton, 'upwards' | 'fromLeft' | 'beside'>,
): void {
  const at = button.getBoundingClientRect();
  if (upwards) menu.style.width = `${at.width}px`;
  menu.showPopover();
  const { width, height } = menu.getBoundingClientRect();
  const [above, below] = [at.top - height - 4, at.bottom + 4];
  const fitsBelow = below + height <= innerHeight - EDGE;
  const fitsRight = at.right + width <= innerWidth - EDGE;
  const top = beside ? at.top : upwards || !fitsBelow ? above : below;
  const left = beside ? (fitsRight ? at.right : at.left - width) : fromLeft ? at.left : at.right - width;
  menu.style.top = `${Math.max(EDGE, Math.min(top, innerHeight - height - EDGE))}px`;
  menu.style.left = `${Math.max(EDGE, Math.min(left, innerWidth - width - EDGE))}px`;
}
