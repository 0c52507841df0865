// What agents answered before there was a book of the accounts stands in their own states, and keeps others away. So does
// what they had only drafted by then: that is still theirs to answer.

import type { AccountBook } from '../../outreach/outreach.ts';
import { type Agent, type PendingDraft, quietly, type ScheduledItem } from '../../shared/shared.ts';
import { isUnreadable, type Store } from '../../store/store.ts';
import { type AgentModules, moduleFor } from '../module.ts';
import { claimOfDraft } from './claims.ts';
import { accountFor } from './outlet.ts';

/** Gives what takes over the states of all agents of a site, once each, before one of them goes to work. */
export function adoptStates(
  store: Pick<
    Store,
    | 'loadAgents'
    | 'saveAgents'
    | 'getStateFile'
    | 'loadPendingBacklog'
    | 'loadScheduledBacklog'
    | 'wasWithoutBook'
  >,
  modules: AgentModules,
  book: AccountBook,
): (agent: Pick<Agent, 'platform'>) => void {
  if (store.wasWithoutBook) {
    quietly('what agents answered in an earlier version', () => {
      book.forgetAdopted();
      // From now on the file says that there is a book.
      store.saveAgents(store.loadAgents());
    });
  }
  const adopted = new Set<string>();
  const draftsOf = (agent: Agent) =>
    [store.loadPendingBacklog(), store.loadScheduledBacklog()]
      .flatMap<ScheduledItem | PendingDraft>((all) => all[agent.id] ?? [])
      .flatMap((draft) => claimOfDraft(moduleFor(modules, agent.platform), agent, draft) ?? []);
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
          // It may be there again after the next start.
          if (isUnreadable(file)) throw new Error(`${file} cannot be read`);
          return { ...(state && outlet.earlier?.(state)), drafts: draftsOf(agent) };
        }),
      );
    }
  };
}
