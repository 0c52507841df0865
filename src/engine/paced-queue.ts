// A queue that handles one item at a time, with a pause after each, so that messages are sent at a human
// pace. Items are identified by their keys; a key can only be waiting once.

import { setTimeout as pause, setImmediate as turn } from 'node:timers/promises';

/** Calls `handle` once, not before the pause of this length has passed. */
export type InTurn = (handle: () => Promise<void>, pauseMs: number) => Promise<unknown>;

export interface PacedQueue<Item> {
  /**
   * False when an item with this key is already waiting or being handled. If that one was stopped, it is
   * wanted again.
   */
  add(item: Item): boolean;
  /**
   * Handles all items one after the other, including those that are added meanwhile. `work` returns the pause
   * before the next item in ms; there is no pause after the last. Further calls return the same promise. If
   * `work` throws, it ends, and the remaining items stay in the queue. With `inTurn`, each item waits there for
   * its turn, and can still be withdrawn.
   */
  workOff(work: (item: Item) => Promise<number>, inTurn?: InTurn): Promise<void>;
  /** True from the first item to the end of the last one, including pauses. */
  isWorking(): boolean;
  /**
   * Removes and returns the waiting items, or those that pass the test. The current item and a pause
   * continue.
   */
  withdraw(test?: (item: Item) => boolean): Item[];
  /**
   * Removes and returns the waiting items, and marks the current one as stopped. `work` has to check that.
   */
  stop(): Item[];
  /** Whether the current item was stopped. */
  isStopped(): boolean;
  /** The waiting items, the next one first. */
  waiting(): readonly Item[];
  inHand(): Item | undefined;
}

/** With `ownerOf`, owners take turns: the second owner does not have to wait for all items of the first. */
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

  async function workThrough(work: (item: Item) => Promise<number>, inTurn: InTurn): Promise<void> {
    let ms = 0;
    const handle = async () => {
      current = items.shift();
      if (current === undefined) return;
      isStopped = false;
      ms = await work(current);
      current = undefined;
    };
    try {
      while (items.length > 0) await inTurn(handle, ms);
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
    workOff(work, inTurn = afterPause) {
      // Started asynchronously, so that `working` is set before the end resets it.
      working ??= Promise.resolve().then(() => workThrough(work, inTurn));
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

const afterPause: InTurn = async (handle, ms) => {
  if (ms > 0) await pause(ms);
  await handle();
  // Thousands of items can be refused one after the other, without a pause. Everything else gets its turn, too.
  await turn();
};
