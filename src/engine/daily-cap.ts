// The daily limit for an agent's texts, and how much of it is used.

import type { AccountBook } from '../outreach/outreach.ts';
import {
  type Agent,
  type AgentState,
  accountOf,
  type DailyLimit,
  type DayCounts,
  type DraftType,
  dailyLimit,
  HOUR,
  normHandle,
  platformFacts,
  readSettings,
} from '../shared/shared.ts';
import type { Store } from '../store/store.ts';
import { recurringRule, runsOf, runsOfDay } from './automations/automations.ts';
import type { DailyCap } from './contract/agent-services.ts';
import { type AgentModules, moduleFor } from './contract/module.ts';
import { isAsleep, shareOfRun } from './day-share.ts';

/** The limit that applies to a text of this type. */
export function dailyLimitOf(platform: string, type: DraftType): DailyLimit | undefined {
  const facts = platformFacts(platform);
  return type === 'post' ? facts?.posts : facts?.replies;
}

/** The largest number of texts that one run writes. */
export function textsPerRun(agent: Agent): number {
  const { config } = readSettings(agent.platform, agent);
  return (config as { commentsPerCycle?: number }).commentsPerCycle ?? 1;
}

export interface CapServices {
  store: Pick<Store, 'getStateFile' | 'loadAgents' | 'loadScheduledRuns'>;
  modules: AgentModules;
  book: Pick<AccountBook, 'sentToday'>;
  /** How many texts of this type the user has planned for the rest of today. */
  plannedToday(agentId: string, type: DraftType): number;
}

/** Only for texts of the agent's own. A text that the user sends may use up the whole limit. */
export interface CapOptions {
  /** For what the text must leave room: `planned` texts of the user for today, or also for `later` runs. */
  leaves?: 'planned' | 'later';
}

/** Undefined when the agent has no limit, or when the limit is unknown. Then nothing is held back. */
export function dailyCapFor(
  services: CapServices,
  agent: Agent,
  { type }: { type: DraftType },
  { leaves }: CapOptions = {},
): DailyCap | undefined {
  const { store, modules, book, plannedToday } = services;
  const daily = dailyLimitOf(agent.platform, type);
  if (!daily?.count) return undefined;
  const { label } = daily;
  const now = Date.now();
  const cap = (count: number, limit: number, agents: Agent[]): DailyCap => {
    const all = Math.max(0, limit - count);
    const planned = leaves ? agents.reduce((sum, { id }) => sum + plannedToday(id, type), 0) : 0;
    const beside = Math.max(0, all - planned);
    const plan = leaves === 'later' ? { limit, sent: count, planned, ...runs() } : undefined;
    const left = plan ? shareOfRun(plan, now) : beside;
    const later = plan && isAsleep(plan, now) ? 'morning' : 'later';
    const keptFor = all === 0 || left > 0 ? undefined : beside === 0 ? 'planned' : later;
    return { count, limit, label, left, reached: left === 0, ...(keptFor && { keptFor }) };
  };
  const runs = () => {
    const planned = runsOf(store, agent.id);
    // The user has chosen the hours of a schedule, and those of single runs.
    const isChosen =
      recurringRule(agent) !== undefined || planned.some(({ runAt }) => runAt <= now && now - runAt < HOUR);
    return {
      runs: runsOfDay(agent, now, planned),
      perRun: textsPerRun(agent),
      isChosen,
      // Strangers would notice that whoever answers them never sleeps.
      sleepsAtNight: type !== 'post' && !isChosen,
    };
  };
  try {
    const module = moduleFor(modules, agent.platform);
    const state = module?.loadState(store.getStateFile(agent.id, agent.platform)) as
      | (AgentState & DayCounts)
      | undefined;
    if (!state) return undefined;
    const own = cap(state[daily.count] ?? 0, dailyLimit(agent, daily), [agent]);
    const site = module?.publishers?.[type === 'post' ? 'post' : 'reply']?.site;
    const account = normHandle(accountOf(agent));
    if (own.reached || !daily.ofAccount || !site || !account) return own;
    const kind = type === 'post' ? 'post' : 'reply';
    const sharing = store
      .loadAgents()
      .filter((other) => countsAgainst(other, daily) && normHandle(accountOf(other)) === account);
    const shared = cap(book.sentToday({ site, account }, kind), limitOfAccount(sharing, daily), sharing);
    return shared.left < own.left ? { ...shared, isOfAccount: true } : own;
  } catch {
    return undefined;
  }
}

/** Only agents whose texts count for this limit. Agents that do something else on the account do not. */
const countsAgainst = ({ platform }: Agent, daily: DailyLimit) =>
  platformFacts(platform)?.today.includes(daily) === true;

function limitOfAccount(agents: Agent[], daily: DailyLimit): number {
  const limits = agents.flatMap((agent) => (agent[daily.setting] ? dailyLimit(agent, daily) : []));
  return Math.min(daily.ofAccount ?? Infinity, ...limits);
}
