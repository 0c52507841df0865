// The two files behind the backlog, each with one list per agent. Every change reads, changes and writes the
// file in one step, since runs, the clock and the user all write there.

import type { PendingDraft, ScheduledItem } from '../shared/shared.ts';
import type { KeptByAgent, Store } from '../store/store.ts';

export interface Lists<Item extends { id: string }> {
  /** Agents that have a list, empty ones included. */
  agentIds(): string[];
  of(agentId: string): readonly Item[];
  find(agentId: string, id: string): Item | undefined;
  set(agentId: string, items: readonly Item[]): void;
  /** Returns the changed item; undefined when none has this id, and then nothing is written. */
  change(agentId: string, id: string, change: (item: Item) => Item): Item | undefined;
  /** False when the item was not there. */
  remove(agentId: string, id: string): boolean;
  /** Deletes the whole list of a deleted agent. */
  forget(agentId: string): void;
}

export type PendingDrafts = Lists<PendingDraft>;
export type ScheduledItems = Lists<ScheduledItem>;

/** Texts of the agent that are not public yet. */
export const waitingTexts = (
  { drafts, items }: { drafts: PendingDrafts; items: ScheduledItems },
  agentId: string,
): readonly (PendingDraft | ScheduledItem)[] => [...drafts.of(agentId), ...items.of(agentId)];

/** Called with the items that have left a list, for whatever reason. */
export type OnLeft = (agentId: string, ids: string[]) => void;

export const pendingDrafts = (store: Store, onLeft?: OnLeft): PendingDrafts =>
  createLists(store.loadPendingBacklog, store.savePendingBacklog, onLeft);

export const scheduledItems = (store: Store, onLeft?: OnLeft): ScheduledItems =>
  createLists(store.loadScheduledBacklog, store.saveScheduledBacklog, onLeft);

function createLists<Item extends { id: string }>(
  load: () => KeptByAgent<Item>,
  save: (all: KeptByAgent<Item>) => void,
  onLeft: OnLeft = () => {},
): Lists<Item> {
  const of = (agentId: string): readonly Item[] => {
    const all = load();
    return Object.hasOwn(all, agentId) ? all[agentId] : [];
  };
  const tellLeft = (agentId: string, before: readonly Item[], items: readonly Item[]) => {
    const kept = new Set(items.map(({ id }) => id));
    const left = before.map(({ id }) => id).filter((id) => !kept.has(id));
    if (left.length > 0) onLeft(agentId, left);
  };
  const set = (agentId: string, items: readonly Item[]) => {
    const before = of(agentId);
    save({ ...load(), [agentId]: items });
    tellLeft(agentId, before, items);
  };
  const find = (agentId: string, id: string) => of(agentId).find((item) => item.id === id);

  return {
    agentIds: () => Object.keys(load()),
    of,
    find,
    set,
    change(agentId, id, change) {
      const item = find(agentId, id);
      if (!item) return undefined;
      const changed = change(item);
      if (changed !== item) {
        const items = of(agentId).map((other) => (other === item ? changed : other));
        set(agentId, items);
      }
      return changed;
    },
    remove(agentId, id) {
      const items = of(agentId);
      const left = items.filter((item) => item.id !== id);
      if (left.length === items.length) return false;
      set(agentId, left);
      return true;
    },
    forget(agentId) {
      const { [agentId]: gone = [], ...others } = load();
      save(others);
      tellLeft(agentId, gone, []);
    },
  };
}
