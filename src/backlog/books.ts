// What an agent's day holds already, and the entry of what was published for it outside its runs: in the same
// places where its runs look.

import { type AgentModules, type DailyCap, moduleFor, type PublishItem } from '../engine/engine.ts';
import {
  type Agent,
  type AgentState,
  type DayCounts,
  dailyLimit,
  type Ms,
  platformFacts,
  type StateLogEntry,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

type CountedState = AgentState & DayCounts & { lastGenericPostAt?: string | null };

export type Books = ReturnType<typeof createBooks>;

export function createBooks({ store }: Pick<Host, 'store'>, modules: AgentModules) {
  const limitOf = ({ platform }: Agent, { type }: Pick<PublishItem, 'type'>) => {
    const facts = platformFacts(platform);
    return type === 'post' ? facts?.posts : facts?.replies;
  };

  return {
    /** Undefined where nothing limits the agent, or nobody can tell: that keeps no text from going out. */
    dailyCapFor(agent: Agent, item: Pick<PublishItem, 'type'>): DailyCap | undefined {
      const daily = limitOf(agent, item);
      if (!daily?.count) return undefined;
      try {
        const state = moduleFor(modules, agent.platform)?.loadState(
          store.getStateFile(agent.id, agent.platform),
        ) as CountedState | undefined;
        if (!state) return undefined;
        const count = state[daily.count] ?? 0;
        const limit = dailyLimit(agent, daily);
        return { count, limit, label: daily.label, reached: count >= limit };
      } catch {
        return undefined;
      }
    },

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
        const count = limitOf(agent, item)?.count;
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
