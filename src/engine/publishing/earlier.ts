// Copies old answers into the book of the accounts. Earlier versions stored them only in each agent's state.
// Their drafts are included too, since those agents may still answer the posts.

import type { AccountBook } from '../../outreach/outreach.ts';
import { type Agent, type PendingDraft, type ScheduledItem, tryOrLog } from '../../shared/shared.ts';
import { isUnreadable, type Store } from '../../store/store.ts';
import { type AgentModules, moduleFor } from '../contract/module.ts';
import { claimOfDraft } from './claims.ts';
import { accountFor } from './publisher.ts';

/**
 * Returns a function to call before an agent works. It copies the states of all agents on that site, once.
 */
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
    tryOrLog('what agents answered in an earlier version', () => {
      book.forgetAdopted();
      // Saving the file marks it as converted.
      store.saveAgents(store.loadAgents());
    });
  }
  const adopted = new Set<string>();
  const draftsOf = (agent: Agent) =>
    [store.loadPendingBacklog(), store.loadScheduledBacklog()]
      .flatMap<ScheduledItem | PendingDraft>((all) => all[agent.id] ?? [])
      .flatMap((draft) => claimOfDraft(moduleFor(modules, agent.platform), agent, draft) ?? []);
  const publisherOf = (platform: string) => moduleFor(modules, platform)?.publishers?.reply;

  return ({ platform }) => {
    const site = publisherOf(platform)?.site;
    if (!site) return;
    for (const agent of store.loadAgents()) {
      const publisher = publisherOf(agent.platform);
      if (adopted.has(agent.id) || publisher?.site !== site) continue;
      adopted.add(agent.id);
      const claim = { site, account: accountFor(publisher, agent), agentId: agent.id };
      tryOrLog('what an agent answered earlier', () =>
        book.adopt(claim, () => {
          const file = store.getStateFile(agent.id, agent.platform);
          const state = moduleFor(modules, agent.platform)?.loadState(file);
          // The file may be readable after the next start.
          if (isUnreadable(file)) throw new Error(`${file} cannot be read`);
          return { ...(state && publisher.earlier?.(state)), drafts: draftsOf(agent) };
        }),
      );
    }
  };
}
