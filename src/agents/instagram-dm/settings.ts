// The agent's settings as a run reads them, with what it knows of the other agents on its account.

import type { RunOptions } from '../../engine/engine.ts';
import {
  type Agent,
  type ContextPersona,
  type InstagramDmConfig,
  instagramHandle,
  readSettings,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import {
  collectEngagedInstagramUsers,
  collectInstagramWatchlist,
  countInstagramPeerAgents,
} from '../common/common.ts';
import type { Prospecting, ProspectingServices } from '../prospecting/prospecting.ts';
import { mergeInstagramDmWatchlist } from './watchlist.ts';

export interface InstagramDmServices extends ProspectingServices {
  store: Pick<Store, 'loadAgents' | 'getStateFile'>;
}

/** A run, or a search for one person, with the account that writes. */
export type InstagramDmWork = Prospecting<InstagramDmConfig> &
  Pick<InstagramDmServices, 'store'> & { account: string };

/** The most pages that an account loads in an hour, whatever the user sets. */
const PAGES_PER_HOUR = 50;

export function settings(
  store: InstagramDmServices['store'],
  agent: Agent,
  { force = false, prospectsOverride }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: InstagramDmConfig } {
  const { persona, config } = readSettings('instagram-dm', agent);
  const account = instagramHandle(config.instagramHandle);
  const watched = collectInstagramWatchlist(store, account);
  return {
    persona,
    config: {
      ...config,
      agentId: agent.id,
      force,
      prospectsOverride,
      maxPagesPerHour: PAGES_PER_HOUR,
      instagramPeerAgents: countInstagramPeerAgents(store, account, agent.id),
      engagedInstagramUsers: collectEngagedInstagramUsers(store, account, agent.id),
      instagramWatchlist: mergeInstagramDmWatchlist(watched, agent.instagramSeedProfiles, account),
      agentNames: Object.fromEntries(
        store.loadAgents().map(({ id, personaName }) => [id, personaName || id]),
      ),
    },
  };
}
