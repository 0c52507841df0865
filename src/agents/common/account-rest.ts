// Sites limit an account, not an agent. Each agent enters into its own state what the site told it, and the others of the
// account look there.

import { loginPlatform } from '../../browser/browser.ts';
import type { Work } from '../../engine/engine.ts';
import { accountKey } from '../../outreach/outreach.ts';
import { type AgentState, accountOf, type Iso, type Ms } from '../../shared/shared.ts';
import { type AgentFiles, gatherMemories } from './other-agents.ts';
import { leftUntil } from './pacing.ts';

type Resting = AgentState & { rateLimitedUntil?: Iso | Ms | null };

const LONGEST_MS = 60 * 60_000;

/** Until when the site wants the account to be left alone, as another of its agents heard; 0 when none did. */
export function accountRestsUntil(
  store: AgentFiles,
  { agentId, platform, ownAccount }: Pick<Work, 'agentId' | 'platform' | 'ownAccount'>,
): Ms {
  const others = store.loadAgents().filter((agent) => {
    const isNeighbour = agent.id !== agentId && loginPlatform(agent.platform) === loginPlatform(platform);
    return isNeighbour && accountKey(accountOf(agent)) === accountKey(ownAccount);
  });
  const times = gatherMemories(store, others, ({ rateLimitedUntil }: Resting) => [
    new Date(rateLimitedUntil ?? 0).getTime(),
  ]);
  return Math.max(0, ...times.filter((until) => leftUntil(until, LONGEST_MS) > 0));
}
