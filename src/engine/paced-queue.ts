// Work that is done one item at a time, with a pause after each: messages leave at a human pace. Items are
// known by their keys, and none waits twice.

import { setTimeout as pause } from 'node:timers/promises';

export interface PacedQueue<Item> {
  /** False when an item with this key waits or is in hand. If that one was stopped, it is wanted again. */
  add(item: Item): boolean;
  /**
   * Takes up one item after the other, also those that come meanwhile, until none waits. `work` returns the
   * pause before the next one in ms; after the last there is none. Calls made meanwhile wait for the same
   * end. An error of `work` ends it, and what waits stays.
   */
  workOff(work: (item: Item) => Promise<number>): Promise<void>;
  /** From the first item to the end of the last, pauses included. */
  isWorking(): boolean;
  /** Takes out and returns what waits, or what passes the test. The item in hand and a pause go on. */
  withdraw(test?: (item: Item) => boolean): Item[];
  /** Takes out and returns what waits. The item in hand is not wanted any more: `work` checks that. */
  stop(): Item[];
  /** Whether the item in hand was stopped. */
  isStopped(): boolean;
  /** The waiting items, the next one first. */
  waiting(): readonly Item[];
  inHand(): Item | undefined;
}

/** Where `ownerOf` is given, owners take turns: the second one does not wait for all items of the first. */
export function createPacedQueue<Item>(
  keyOf: (item: Item) => string | number,
  ownerOf?: (item: Item) => string,
): PacedQueue<Item> {
  let items: Item[] = [];
  let current: Item | undefined;
  let isStopped = false;
  let working: Promise<void> | undefined;
  const withdraw = (test: (item: Item) => boolean = () => true) => {
    const withdrawn = items.filter(test);
    items = items.filter((item) => !withdrawn.includes(item));
    return withdrawn;
  };

  /** Owners take turns: an owner's second item comes after the first items of all others. */
  function placeFor(item: Item): number {
    if (!ownerOf) return items.length;
    const before = new Map<string, number>();
    const count = (other: Item) => {
      const owner = ownerOf(other);
      const turns = before.get(owner) ?? 0;
      before.set(owner, turns + 1);
      return turns;
    };
    if (current !== undefined) count(current);
    const turns = items.map(count);
    const own = before.get(ownerOf(item)) ?? 0;
    const place = turns.findIndex((turn) => turn > own);
    return place < 0 ? items.length : place;
  }

  async function workThrough(work: (item: Item) => Promise<number>): Promise<void> {
    try {
      for (current = items.shift(); current !== undefined; current = items.shift()) {
        isStopped = false;
        const ms = await work(current);
        current = undefined;
        if (items.length > 0) await pause(ms);
      }
    } finally {
      current = undefined;
      working = undefined;
    }
  }

  return {
    add(item) {
      const key = keyOf(item);
      if (current !== undefined && keyOf(current) === key) isStopped = false;
      if ([current, ...items].some((other) => other !== undefined && keyOf(other) === key)) return false;
      items.splice(placeFor(item), 0, item);
      return true;
    },
    workOff(work) {
      // Begun a moment later, so that `working` is set before the end can clear it.
      working ??= Promise.resolve().then(() => workThrough(work));
      return working;
    },
    isWorking: () => working !== undefined,
    withdraw,
    stop() {
      isStopped = current !== undefined;
      return withdraw();
    },
    isStopped: () => isStopped && current !== undefined,
    waiting: () => items,
    inHand: () => current,
  };
}
