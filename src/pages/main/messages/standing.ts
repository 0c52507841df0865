// How many messages each agent has sent today, and how many more it may send.

import { answerTo, type LiveAgent, type OutreachStats } from '../../../shared/shared.ts';
import { drawQueueBar } from '../queue/queue.ts';
import { agentChanged, onAgentsChange, state } from '../state.ts';
import { isWriter } from './people.ts';

const standings = new Map<string, OutreachStats>();

export function standingOf(agentId: string): OutreachStats | undefined {
  return standings.get(agentId);
}

/** Without an answer, the card stays unchanged. */
export async function readStanding(agentId: string): Promise<void> {
  const answer = await answerTo(tarvo.getOutreachStats({ agentId }));
  if (!answer.ok || !state.agentsMap.has(agentId)) return;
  const before = standings.get(agentId);
  standings.set(agentId, answer);
  if (JSON.stringify(before) === JSON.stringify(answer)) return;
  agentChanged(agentId);
  drawQueueBar();
}

/**
 * An agent's limits depend on its settings, and are used up by its runs. Its data changes in both cases, so
 * the numbers are loaded again then.
 */
export function startStanding(): void {
  const known = new Map<string, LiveAgent>();
  onAgentsChange((agentId) => {
    const changed = agentId ? [state.agentsMap.get(agentId)] : [...state.agentsMap.values()];
    for (const agent of changed) {
      if (!agent || !isWriter(agent) || known.get(agent.id) === agent) continue;
      known.set(agent.id, agent);
      readStanding(agent.id);
    }
  });
}

/** How many more messages an Instagram account can send today. */
export function leftToday({ platform, id }: LiveAgent): number | undefined {
  const { sendCap, sentToday = 0, remainingSends } = standings.get(id) ?? {};
  if (platform !== 'instagram-dm' || !sendCap) return undefined;
  return remainingSends ?? Math.max(0, sendCap - sentToday);
}
