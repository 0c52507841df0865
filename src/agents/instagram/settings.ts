// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import {
  type Agent,
  type ContextPersona,
  type InstagramConfig,
  instagramCommentDiscoveryTerms,
  type LogLevel,
  readSettings,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import { countInstagramPeerAgents, say as sayTo } from '../common/common.ts';
import type { Pages } from './pages.ts';

/** The most pages that an account loads in an hour, whatever the user sets. */
const PAGES_PER_HOUR = 50;

export interface InstagramServices {
  chat: LlmChat;
  /** Tells which other agents use the account. */
  store: Pick<Store, 'loadAgents' | 'getStateFile'>;
  pageBudget: Outreach['pageBudget'];
}

/** A run, a draft or a trial with these settings. */
export type InstagramWork = PageWork<InstagramConfig> & InstagramServices & { pages: Pages };

export function settings(
  store: InstagramServices['store'],
  agent: Agent,
  { force = false }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: InstagramConfig } {
  const { persona, config } = readSettings('instagram', agent);
  return {
    persona,
    config: {
      ...config,
      hashtags: instagramCommentDiscoveryTerms(agent, store.loadAgents()),
      agentId: agent.id,
      force,
      maxPagesPerHour: PAGES_PER_HOUR,
      instagramPeerAgents: countInstagramPeerAgents(store, agent.instagramHandle ?? '', agent.id),
    },
  };
}

export function say(work: Parameters<typeof sayTo>[0], msg: string, level?: LogLevel): void {
  sayTo(work, `[Instagram] ${msg}`, level);
}
