// Sites limit an account, not an agent. Each agent enters into its own state what the site told it, and the others of the
// account look there.

import { loginPlatform } from '../../browser/browser.ts';
import { accountKey } from '../../outreach/outreach.ts';
import { type AgentState, accountOf, type Iso, type Ms } from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { type AgentFiles, gatherMemories } from './other-agents.ts';
import { leftUntil } from './pacing.ts';

type Resting = AgentState & { rateLimitedUntil?: Iso | Ms | null };

const LONGEST_MS = 60 * 60_000;

/** Until when the site wants the account to be left alone, as another of its agents heard; 0 when none did. */
export function accountRestsUntil(store: AgentFiles, agentId: string): Ms {
  const own = findAgent(store, agentId);
  if (!own) return 0;
  const [site, account] = [loginPlatform(own.platform), accountKey(accountOf(own))];
  const others = store.loadAgents().filter((agent) => {
    const isThere = agent.id !== agentId && loginPlatform(agent.platform) === site;
    return isThere && accountKey(accountOf(agent)) === account;
  });
  const times = gatherMemories(store, others, ({ rateLimitedUntil }: Resting) => [
    new Date(rateLimitedUntil ?? 0).getTime(),
  ]);
  return Math.max(0, ...times.filter((until) => leftUntil(until, LONGEST_MS) > 0));
}
