// A text that could leave by itself stays here while the user writes in it.

/** Several places may have the same text open; by text, how many. */
const open = new Map<string, number>();

/** Gives what lets it go again. */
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
