// The state of the queue: its items, and which one is current.

import { recordDecision } from '../just-decided.ts';
import { itemsOf, otherView, type QueueItem, queueAgents } from './sources.ts';

export const view = {
  /** False until the user opens the queue for the first time. */
  isOpen: false,
  /** True until everything was loaded once. */
  isLoading: false,
  /** `all` or an agent's id. */
  filter: 'all',
  /** The items by key, in the order on the page. */
  items: new Map<string, QueueItem>(),
  current: null as string | null,
  /** The user has moved from the first item to another one. */
  hasMoved: false,
  /** The item under the mouse pointer. */
  pointed: null as string | null,
  /** The position where the current item was before it was removed, but not by the user. */
  gap: 0,
};

export function agentsInView() {
  const agents = queueAgents();
  return view.filter === 'all' ? agents : agents.filter(({ id }) => id === view.filter);
}

/**
 * Loads the list from its sources. If the current item was removed, but not by the user, no item is current.
 * Otherwise a key press could hit the wrong one.
 */
export function updateItems(): void {
  if (view.filter !== 'all' && agentsInView().length === 0) view.filter = 'all';
  const before = [...view.items.keys()];
  const other = otherView(view.filter);
  const items = itemsOf(agentsInView()).filter(({ key }) => !other || other.keys.includes(key));
  view.items = new Map(items.map((item) => [item.key, item]));
  if (view.current && !view.items.has(view.current)) {
    view.gap = before.indexOf(view.current);
    view.current = null;
  }
  // While sources are still loading, another item may become the first one.
  if (before.length === 0 || (view.isLoading && !view.hasMoved)) view.current = firstKey();
}

function firstKey(): string | null {
  return view.items.keys().next().value ?? null;
}

/** The item before or after the current one. */
export function neighbour(step: 1 | -1): string | undefined {
  const keys = [...view.items.keys()];
  const at = view.current ? keys.indexOf(view.current) + step : view.gap + (step > 0 ? 0 : -1);
  return keys[Math.min(Math.max(at, 0), keys.length - 1)];
}

let moveOn: (from: string) => void = () => {};

/** After a decision about an item, the next one becomes current. */
export function decided(key: string): void {
  recordDecision();
  if (view.current === key) moveOn(key);
}

/** `listener` makes the next item current after a decision. */
export function onDecided(listener: typeof moveOn): void {
  moveOn = listener;
}
