// A text that could be published by itself waits while the user is editing it.

/** How often each text is open: several places may have the same one. */
const open = new Map<string, number>();

/** Answers a function that ends it. */
export function keepOpenText(agentId: string, textId: string): () => void {
  const key = `${agentId} ${textId}`;
  const count = (change: 1 | -1) => {
    const now = (open.get(key) ?? 0) + change;
    open.set(key, now);
    return now;
  };
  if (count(1) === 1) tarvo.setTextOpen({ agentId, textId, isOpen: true });
  let isOpen = true;
  return () => {
    if (!isOpen) return;
    isOpen = false;
    if (count(-1) === 0) tarvo.setTextOpen({ agentId, textId, isOpen: false });
  };
}
