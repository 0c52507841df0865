/** Items of agents, kept in memory until the process ends. */
export interface ItemSet {
  has(agentId: string, itemId: string): boolean;
  /** False when the item was there already. */
  add(agentId: string, itemId: string): boolean;
  delete(agentId: string, itemId: string): void;
}

export function createItemSet(): ItemSet {
  const items = new Set<string>();
  const keyOf = (...ids: string[]) => JSON.stringify(ids);
  const has: ItemSet['has'] = (agentId, itemId) => items.has(keyOf(agentId, itemId));
  return {
    has,
    add(agentId, itemId) {
      if (has(agentId, itemId)) return false;
      items.add(keyOf(agentId, itemId));
      return true;
    },
    delete: (agentId, itemId) => void items.delete(keyOf(agentId, itemId)),
  };
}
