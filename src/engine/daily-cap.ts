// What an agent's day holds already, of how much.

import type { AccountBook } from '../outreach/outreach.ts';
import {
  type Agent,
  type AgentState,
  accountOf,
  type DailyLimit,
  type DayCounts,
  type DraftType,
  dailyLimit,
  normHandle,
  platformFacts,
} from '../shared/shared.ts';
import type { Store } from '../store/store.ts';
import type { DailyCap } from './agent-services.ts';
import { type AgentModules, moduleFor } from './module.ts';

/** The limit that a text of this type counts against. */
export function dailyLimitOf(platform: string, type: DraftType): DailyLimit | undefined {
  const facts = platformFacts(platform);
  return type === 'post' ? facts?.posts : facts?.replies;
}

export interface CapServices {
  store: Pick<Store, 'getStateFile' | 'loadAgents'>;
  modules: AgentModules;
  book: Pick<AccountBook, 'sentToday'>;
}

/** Undefined where nothing limits the agent, or nobody can tell: that keeps no text from going out. */
export function dailyCapFor(
  { store, modules, book }: CapServices,
  agent: Agent,
  { type }: { type: DraftType },
): DailyCap | undefined {
  const daily = dailyLimitOf(agent.platform, type);
  if (!daily?.count) return undefined;
  const { label } = daily;
  const cap = (count: number, limit: number) => ({ count, limit, label, reached: count >= limit });
  try {
    const module = moduleFor(modules, agent.platform);
    const state = module?.loadState(store.getStateFile(agent.id, agent.platform)) as
      | (AgentState & DayCounts)
      | undefined;
    if (!state) return undefined;
    const own = cap(state[daily.count] ?? 0, dailyLimit(agent, daily));
    const site = module?.outlets?.[type === 'post' ? 'post' : 'reply']?.site;
    const account = normHandle(accountOf(agent));
    if (own.reached || !daily.ofAccount || !site || !account) return own;
    const kind = type === 'post' ? 'post' : 'reply';
    const shared = cap(
      book.sentToday({ site, account }, kind),
      limitOfAccount(store.loadAgents(), account, daily),
    );
    return shared.reached ? { ...shared, isOfAccount: true } : own;
  } catch {
    return undefined;
  }
}

/** Agents that do something else on the account have no say in it. */
function limitOfAccount(agents: Agent[], account: string, daily: DailyLimit): number {
  const limits = agents.flatMap((agent) => {
    const { today = [] } = platformFacts(agent.platform) ?? {};
    const isMeant = today.includes(daily) && normHandle(accountOf(agent)) === account;
    return (isMeant && Number(agent[daily.setting])) || [];
  });
  return Math.min(daily.ofAccount ?? Infinity, ...limits);
}
