// The one-time windows in which agents still have runs to come. The agents' own records do not tell of them.

import type { TemporaryWindow } from '../../../shared/shared.ts';
import { agentChanged, onAgentsChange } from '../state.ts';

const ahead = new Map<string, TemporaryWindow[]>();

export function windowsAhead(agentId: string): TemporaryWindow[] {
  return ahead.get(agentId) ?? [];
}

export function startWindows(): void {
  onAgentsChange((agentId) => {
    if (agentId === null) readWindows();
  });
  // A planned run began or ended.
  tarvo.onCalendarUpdate(({ agentId, agentsChanged }) => {
    if (!agentsChanged) readWindows(agentId);
  });
}

/** Of one agent or of all. While they cannot be read, the cards show what the agents' records tell. */
export async function readWindows(agentId?: string): Promise<void> {
  const answer = await tarvo.getAutomationCatalog(agentId).catch(() => null);
  if (!answer?.ok) return;
  for (const { agentId, temporary } of answer.catalog.items) {
    const windows = temporary.filter(({ nextRunAt }) => nextRunAt);
    const concerned = windows.length > 0 || ahead.has(agentId);
    if (windows.length > 0) ahead.set(agentId, windows);
    else ahead.delete(agentId);
    if (concerned) agentChanged(agentId);
  }
}
