// Opens the queue, and keeps it up to date while it is open.

import type { LiveAgent } from '../../../shared/shared.ts';
import { onAgentsChange, state } from '../state.ts';
import { startKeys } from './keys.ts';
import { age, queueRow } from './rows.ts';
import { drawQueue, queueSection, revealTab, show } from './section.ts';
import { queueSources } from './sources.ts';
import { view } from './view.ts';

const AGES_EVERY = 30_000;

export function startQueue(): void {
  startKeys();
  onAgentsChange((agentId) => {
    const changed = [...state.agentsMap.values()].filter(
      (agent) => (!agentId || agent.id === agentId) && known.get(agent.id) !== shownOf(agent),
    );
    if (agentId && changed.length === 0) return; // most of these events are about runs
    for (const agent of changed) known.set(agent.id, shownOf(agent));
    drawQueue();
    const ids = new Set(changed.map(({ id }) => id));
    for (const [key, item] of view.items) if (ids.has(item.agentId)) queueRow.draw(key);
  });
  setInterval(() => age.draw(), AGES_EVERY);
}

/** The part of each agent's data on which the queue depends. */
const known = new Map<string, string>();
const shownOf = ({ personaName, platform, isDraft, approvalMode, reviewDraftCap }: LiveAgent) =>
  JSON.stringify([personaName, platform, isDraft, approvalMode, reviewDraftCap]);

/** Opens the queue for one agent, or for all. Shows the known items at once, and loads everything again. */
export async function openQueue(agentId: string): Promise<void> {
  view.isLoading ||= !view.isOpen;
  view.isOpen = true;
  queueSection.draw();
  show(state.agentsMap.has(agentId) ? agentId : 'all');
  await Promise.all(queueSources().map((source) => source.load()));
  view.isLoading = false;
  drawQueue();
  revealTab(); // only possible now, since the tabs were hidden before
}
