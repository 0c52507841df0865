// What agents answered before there was a book of the accounts stands in their own states, and keeps others
// away. Drafts from that time count too: their agents may still answer those posts.

import type { AccountBook } from '../../outreach/outreach.ts';
import { type Agent, type PendingDraft, quietly, type ScheduledItem } from '../../shared/shared.ts';
import { isUnreadable, type Store } from '../../store/store.ts';
import { type AgentModules, moduleFor } from '../contract/module.ts';
import { claimOfDraft } from './claims.ts';
import { accountFor } from './outlet.ts';

/** Returns a function that takes over the states of a site's agents, once each, before one of them works. */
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
      // Saving marks the file as one that has a book.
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
          // The file may be readable again after the next start.
          if (isUnreadable(file)) throw new Error(`${file} cannot be read`);
          return { ...(state && outlet.earlier?.(state)), drafts: draftsOf(agent) };
        }),
      );
    }
  };
}
