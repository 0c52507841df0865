// A text that would be published automatically has to wait while the user is editing it.

/** How many editors are open for each text. */
const open = new Map<string, number>();

/** Marks a text as being edited. The returned function ends that. */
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
