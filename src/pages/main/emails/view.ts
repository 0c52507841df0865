// The current e-mail and the order of the list.

import { removeSpacer } from '../../kit/kit.ts';
import { recordDecision } from '../just-decided.ts';
import { book, emailsChanged, emailsInView } from './known-emails.ts';
import { heldOrder, inOrder, isOpen } from './order.ts';

export const view = {
  /** The ids in the order in which they were drawn. */
  ids: [] as string[],
  /** The ids of new e-mails that are not in the list yet. */
  heldBack: [] as string[],
  /** The campaign and the filter for which the list was last drawn. */
  scope: '',
  current: null as string | null,
  /** Whether the current e-mail was still undecided when the list was last drawn. */
  isUndecided: false,
  /** The user has worked in this list, so the current row stays current. */
  isInUse: false,
};

/**
 * `isHeld`: the mouse pointer or the focus is in the list. The current e-mail stays current. If it has
 * disappeared or was sent, the next one becomes current, unless the mouse pointer is on it: a click that was
 * meant for the old one could hit the new one.
 */
export function updateOrder(isHeld = false): void {
  const { ids: before, current } = view;
  const wanted = inOrder(emailsInView(), book.filter).map(({ id }) => id);
  const scope = `${book.campaignId} ${book.filter}`;
  const isSame = scope === view.scope && before.length > 0;
  view.scope = scope;
  view.ids = isHeld && isSame ? heldOrder(before, wanted) : wanted;
  const shown = new Set(view.ids);
  view.heldBack = wanted.filter((id) => !shown.has(id));
  const isRead = isSame && rowOf(current)?.checkVisibility() === true;
  const now = view.ids.find((id) => id === current);
  const email = now && book.emails.get(now);
  if (!(view.isInUse || isRead) || (!current && !isSame)) setCurrent(view.ids[0]);
  else if (email && !(view.isUndecided && !isOpen(email))) setCurrent(now);
  else if (current && !isPointedAt(current))
    setCurrent(view.ids[Math.min(before.indexOf(current), view.ids.length - 1)]);
  else {
    view.isInUse = true;
    setCurrent(undefined);
  }
}

const isPointedAt = (id: string) => rowOf(id)?.matches(':hover') === true;

function setCurrent(id: string | undefined): void {
  const email = book.emails.get(id ?? '');
  view.current = email?.id ?? null;
  view.isUndecided = email !== undefined && isOpen(email);
}

export function makeCurrent(id: string | null): void {
  view.isInUse = true;
  const before = view.current;
  if (before === id) return;
  setCurrent(id ?? undefined);
  emailsChanged([before, id].filter((one) => one !== null));
}

/** The e-mail before or after the current one. */
export function neighbour(step: 1 | -1): string | undefined {
  const at = view.current ? view.ids.indexOf(view.current) : -1;
  return view.ids[at + step];
}

export function rowOf(id: string | null): HTMLElement | null {
  return id ? document.querySelector<HTMLElement>(`.mail-row[data-key="${CSS.escape(id)}"]`) : null;
}

/** Moves the focus to an element in a row. */
export function focusIn(id: string, place: string): void {
  // The browser itself draws no focus ring after a mouse click and Ctrl+Enter.
  const options = { preventScroll: true, focusVisible: true };
  rowOf(id)?.querySelector<HTMLElement>(place)?.focus(options);
}

export function moveTo(id: string | null | undefined): void {
  if (!id) return;
  makeCurrent(id);
  const row = rowOf(id);
  removeSpacer(document.querySelector('.mail-rows'));
  row?.focus({ preventScroll: true });
  row?.scrollIntoView({ block: 'nearest' });
}

/** After a decision about an e-mail, the next one becomes current. */
export function decided(id: string): void {
  recordDecision();
  if (view.current === id) moveTo(neighbour(1) ?? neighbour(-1));
}
