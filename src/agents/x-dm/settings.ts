// The agent's settings as a run reads them, with what it knows of the user's other agents on X.

import type { RunOptions } from '../../engine/engine.ts';
import { suppressedXHandles } from '../../outreach/outreach.ts';
import {
  type Agent,
  type ContextPersona,
  normHandle,
  readSettings,
  type XDmConfig,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import type { Prospecting, ProspectingServices } from '../prospecting/prospecting.ts';
import { collectEngagedHandles } from './known-people.ts';

export interface XDmServices extends ProspectingServices {
  store: Store;
}

/** A run, or a search for one person. */
export type XDmWork = Prospecting<XDmConfig> & Pick<XDmServices, 'store'>;

const MAX_PAGES_A_DAY = 70;

export function settings(
  store: XDmServices['store'],
  agent: Agent,
  { force = false, prospectsOverride }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: XDmConfig } {
  const { persona, config } = readSettings('twitter-dm', agent);
  const agents = store.loadAgents();
  return {
    persona,
    config: {
      ...config,
      agentId: agent.id,
      force,
      prospectsOverride,
      maxPagesPerDay: pagesADay([agent, ...onAccount(agents, agent.twitterHandle)]),
      engagedHandles: collectEngagedHandles(store, agent.id),
      suppressedXHandles: suppressedXHandles(store.loadDefaults().xSuppression),
      agentNames: Object.fromEntries(agents.map(({ id, personaName }) => [id, personaName || id])),
    },
  };
}

export function onAccount(agents: Agent[], handle: string | undefined): Agent[] {
  const account = normHandle(handle);
  return account ? agents.filter(({ twitterHandle }) => normHandle(twitterHandle) === account) : [];
}

/** The account's pages a day: the lowest limit among its agents. */
export function pagesADay(agents: Agent[]): number {
  return Math.min(
    MAX_PAGES_A_DAY,
    ...agents.map(({ maxPagesPerDay }) => Number(maxPagesPerDay) || MAX_PAGES_A_DAY),
  );
}
