// What of the queue is shown, and the item that the user is at.

import { hasDecided } from '../bounce.ts';
import { itemsOf, otherView, type QueueItem, queueAgents } from './sources.ts';

export const view = {
  /** Hidden until the user opens it for the first time. */
  isOpen: false,
  /** Until everything was read once. */
  isLoading: false,
  /** `all` or an agent's id. */
  filter: 'all',
  /** As they are drawn, by key. */
  items: new Map<string, QueueItem>(),
  current: null as string | null,
  /** The user has chosen another one than the first. */
  hasMoved: false,
  /** Under the pointer. */
  pointed: null as string | null,
  /** Where the current item stood that somebody else took away. */
  gap: 0,
};

export function agentsInView() {
  const agents = queueAgents();
  return view.filter === 'all' ? agents : agents.filter(({ id }) => id === view.filter);
}

/** Reads the list from its sources. What was taken away under the user's hands leaves nothing current. */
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
  // One source answers before the other.
  if (before.length === 0 || (view.isLoading && !view.hasMoved)) view.current = firstKey();
}

function firstKey(): string | null {
  return view.items.keys().next().value ?? null;
}

/** The item so many places from the current one. */
export function neighbour(step: 1 | -1): string | undefined {
  const keys = [...view.items.keys()];
  const at = view.current ? keys.indexOf(view.current) + step : view.gap + (step > 0 ? 0 : -1);
  return keys[Math.min(Math.max(at, 0), keys.length - 1)];
}

let moveOn: (from: string) => void = () => {};

/** The user has decided about an item, and goes on with the next one. */
export function decided(key: string): void {
  hasDecided();
  if (view.current === key) moveOn(key);
}

/** Who draws the rows says how the next one becomes current. */
export function onDecided(listener: typeof moveOn): void {
  moveOn = listener;
}
