// The entry of what was published for an agent outside its runs, in the same places where its runs look: for kinds of
// agents that have no outlets yet.

import { type AgentModules, dailyLimitOf, moduleFor, type PublishItem } from '../engine/engine.ts';
import type { Agent, AgentState, DayCounts, Ms, StateLogEntry } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

type CountedState = AgentState & DayCounts & { lastGenericPostAt?: string | null };

export type Books = ReturnType<typeof createBooks>;

export function createBooks({ store }: Pick<Host, 'store'>, modules: AgentModules) {
  return {
    /** Gives the entry of the agent's log. Never fails: the text is out, whatever the record says. */
    recordBacklogAction(
      agent: Agent,
      item: PublishItem,
      more: Pick<StateLogEntry, 'isTrial'> = {},
    ): StateLogEntry | undefined {
      const module = moduleFor(modules, agent.platform);
      if (!module?.publication) return undefined;
      try {
        const file = store.getStateFile(agent.id, agent.platform);
        const state = module.loadState(file) as CountedState;
        const at = new Date().toISOString();
        const known = entryOf(state, item);
        if (known) return known;
        const count = dailyLimitOf(agent.platform, item.type)?.count;
        const entry = { ...module.publication.record(state, agent, item, at), ...more };
        if (count) state[count] = (state[count] ?? 0) + 1;
        state.lastActionAt = at;
        if (item.type === 'post') state.lastGenericPostAt = at;
        state.log.push(entry);
        module.saveState(file, state);
        return entry;
      } catch (error) {
        console.error(`[backlog] ${agent.id}: ${(error as Error).message}`);
        return undefined;
      }
    },
  };
}

/** Of an attempt that was cut off after it had been entered. */
function entryOf(
  { log }: AgentState,
  { content, _firstAttemptAt: since }: PublishItem,
): StateLogEntry | undefined {
  const isSame = ({ post, reply, comment, at }: StateLogEntry) =>
    [post, reply, comment].includes(content) && Date.parse(at) >= (since as Ms);
  return since === undefined ? undefined : log.findLast(isSame);
}
