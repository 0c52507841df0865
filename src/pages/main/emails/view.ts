// Which e-mail the user is at, and the order in which they stand.

import type { EmailQueueItem } from '../../../shared/shared.ts';
import { hasDecided } from '../bounce.ts';
import { book, emailChanged, emailsInView } from './known-emails.ts';
import { inOrder, isOpen } from './order.ts';

export const view = {
  /** As they are drawn. */
  ids: [] as string[],
  current: null as string | null,
  /** The current one was still to be decided when the list was last drawn. */
  isUndecided: false,
  /** The user has been at a row of this list, and is not taken away from it. */
  isInUse: false,
};

/** Where the current one has gone, or went out meanwhile, the one that takes its place is current. */
export function updateOrder(): void {
  const { ids: before, current, isInUse } = view;
  const items = inOrder(emailsInView(), book.filter);
  view.ids = items.map(({ id }) => id);
  const now = items.find(({ id }) => id === current);
  const hasLeft = !now || (view.isUndecided && !isOpen(now));
  if (!isInUse || !current) setCurrent(items[0]);
  else if (hasLeft) setCurrent(items[Math.min(before.indexOf(current), items.length - 1)]);
  else setCurrent(now);
}

function setCurrent(email: EmailQueueItem | undefined): void {
  view.current = email?.id ?? null;
  view.isUndecided = email !== undefined && isOpen(email);
}

export function makeCurrent(id: string | null): void {
  view.isInUse = true;
  const before = view.current;
  if (before === id) return;
  setCurrent(id ? book.emails.get(id) : undefined);
  for (const one of [before, id]) if (one) emailChanged(one);
}

/** The one so many places further. */
export function neighbour(step: 1 | -1): string | undefined {
  const at = view.current ? view.ids.indexOf(view.current) : -1;
  return view.ids[at + step];
}

export function rowOf(id: string | null): HTMLElement | null {
  return id ? document.querySelector<HTMLElement>(`.mail-row[data-key="${CSS.escape(id)}"]`) : null;
}

/** The keyboard goes there. */
export function focusIn(id: string, place: string): void {
  rowOf(id)?.querySelector<HTMLElement>(place)?.focus({ preventScroll: true });
}

export function moveTo(id: string | null | undefined): void {
  if (!id) return;
  makeCurrent(id);
  const row = rowOf(id);
  row?.focus({ preventScroll: true });
  row?.scrollIntoView({ block: 'nearest' });
}

/** The user has decided about an e-mail, and goes on with the next one. */
export function decided(id: string): void {
  hasDecided();
  if (view.current === id) moveTo(neighbour(1) ?? neighbour(-1));
}
