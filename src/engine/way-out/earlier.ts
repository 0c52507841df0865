// What agents answered before there was a book of the accounts stands in their own states, and goes on counting.

import type { AccountBook } from '../../outreach/outreach.ts';
import { type Agent, quietly } from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import { type AgentModules, moduleFor } from '../module.ts';
import { accountFor } from './outlet.ts';

/** Gives what takes over the states of all agents of a site, once each, before one of them goes to work. */
export function adoptStates(
  store: Pick<Store, 'loadAgents' | 'getStateFile'>,
  modules: AgentModules,
  book: AccountBook,
): (agent: Pick<Agent, 'platform'>) => void {
  const adopted = new Set<string>();
  const outletOf = (platform: string) => moduleFor(modules, platform)?.outlets?.reply;

  return ({ platform }) => {
    const site = outletOf(platform)?.site;
    if (!site) return;
    for (const agent of store.loadAgents()) {
      const outlet = outletOf(agent.platform);
      if (adopted.has(agent.id) || outlet?.site !== site) continue;
      adopted.add(agent.id);
      const claim = { site, account: accountFor(outlet, agent), agentId: agent.id };
      quietly('what an agent answered earlier', () =>
        book.adopt(claim, () => {
          const file = store.getStateFile(agent.id, agent.platform);
          const state = moduleFor(modules, agent.platform)?.loadState(file);
          return (state && outlet.earlier?.(state)) ?? {};
        }),
      );
    }
  };
}
