// Loads the one-time windows that still have runs left.

import { agentChanged, onAgentsChange, state } from '../state.ts';

export function startWindows(): void {
  onAgentsChange((agentId) => {
    if (agentId === null) readWindows();
  });
  // A planned run has started or ended.
  tarvo.onCalendarUpdate(({ agentId, agentsChanged }) => {
    if (!agentsChanged) readWindows(agentId);
  });
}

/** Loads the windows of one agent or of all. If that fails, the cards use what is stored with the agents. */
export async function readWindows(agentId?: string): Promise<void> {
  const answer = await tarvo.getAutomationCatalog(agentId).catch(() => null);
  if (!answer?.ok) return;
  for (const { agentId, temporary } of answer.catalog.items) {
    const windows = temporary.filter(({ nextRunAt }) => nextRunAt);
    const concerned = windows.length > 0 || state.windows.has(agentId);
    if (windows.length > 0) state.windows.set(agentId, windows);
    else state.windows.delete(agentId);
    if (concerned) agentChanged(agentId);
  }
}
