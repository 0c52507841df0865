// The agent's settings as a run reads them, with what it knows of the user's other agents on Reddit.

import type { RunOptions } from '../../engine/engine.ts';
import {
  type Agent,
  type ContextPersona,
  type RedditDmConfig,
  readSettings,
  redditUserName,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import type { Prospecting, ProspectingServices } from '../prospecting/prospecting.ts';
import { collectEngagedRedditUsers } from './known-people.ts';

export interface RedditDmServices extends ProspectingServices {
  store: Store;
}

/** A run, or a search for one person. */
export type RedditDmWork = Prospecting<RedditDmConfig> & Pick<RedditDmServices, 'store'>;

const USUAL_BATCH = 5;
const LARGEST_BATCH = 100;

export function settings(
  store: Store,
  agent: Agent,
  options: RunOptions = {},
): { persona: Partial<ContextPersona>; config: RedditDmConfig } {
  const { force = false, prospectsOverride, threadOverride, threadSourceType, batchNote } = options;
  const { persona, config } = readSettings('reddit-dm', agent);
  const batchCount = Math.min(Math.max(Math.round(options.batchCount || USUAL_BATCH), 1), LARGEST_BATCH);
  return {
    persona,
    config: {
      ...config,
      agentId: agent.id,
      force,
      prospectsOverride,
      engagedRedditUsers: collectEngagedRedditUsers(store, agent.id),
      agentNames: Object.fromEntries(
        store.loadAgents().map(({ id, personaName }) => [id, personaName || id]),
      ),
      accountAgents: onAccount(store, agent),
      ...(threadOverride && { threadOverride, threadSourceType, batchCount, batchNote }),
    },
  };
}

/** The ids of all agents that look for people through the same login, this one included. */
export function onAccount(store: Store, { id, redditUsername }: Agent): string[] {
  const nameOf = (name = '') => redditUserName(name).toLowerCase();
  const account = nameOf(redditUsername);
  const others = store
    .loadAgents()
    .filter((agent) => agent.platform === 'reddit-dm' && nameOf(agent.redditUsername) === account);
  return [...new Set([id, ...others.map((agent) => agent.id)])];
}
