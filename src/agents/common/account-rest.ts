// Sites limit an account, not an agent. Each agent enters into its own state what the site told it, and the others of the
// account look there.

import { loginPlatform } from '../../browser/browser.ts';
import { accountKey } from '../../outreach/outreach.ts';
import { type AgentState, accountOf, type Iso, type Ms } from '../../shared/shared.ts';
import { findAgent } from '../../store/store.ts';
import { type AgentFiles, gatherMemories } from './other-agents.ts';
import { leftUntil } from './pacing.ts';

type Until = Iso | Ms | null;
type Resting = { rateLimitedUntil?: Until; restingAccount?: string };

const LONGEST_MS = 60 * 60_000;

/** The latest of these ends of rests that sites asked for; 0 when all are over. */
export function latestRest(...ends: (Until | undefined)[]): Ms {
  const times = ends.map((end) => new Date(end ?? 0).getTime());
  return Math.max(0, ...times.filter((until) => leftUntil(until, LONGEST_MS) > 0));
}

/**
 * Until when the site wants the account to be left alone, as the agent itself or another one heard; 0 when none did. What
 * an agent heard for an account that it worked for before holds for that one.
 */
export function accountRestsUntil(store: AgentFiles, agentId: string, own: Resting = {}): Ms {
  const agent = findAgent(store, agentId);
  if (!agent) return latestRest(own.rateLimitedUntil);
  const site = loginPlatform(agent.platform);
  const account = accountKey(accountOf(agent));
  const others = store
    .loadAgents()
    .filter(({ id, platform }) => id !== agentId && loginPlatform(platform) === site);
  const heard = others.flatMap((other) =>
    gatherMemories(store, [other], (state: AgentState & Resting) => [{ ...state, usual: accountOf(other) }]),
  );
  const ours = [{ ...own, usual: account }, ...heard].filter(
    ({ restingAccount, usual }) => accountKey(restingAccount || usual) === account,
  );
  return latestRest(...ours.map(({ rateLimitedUntil }) => rateLimitedUntil));
}
