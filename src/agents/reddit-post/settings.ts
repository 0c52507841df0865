// The agent's settings as a draft or a check reads them: complete, cleaned, and within the limits.

import { type Agent, type RedditPostConfig, readSettings } from '../../shared/shared.ts';
import type { Browsing, Writing } from '../common/common.ts';

export type PostWork = Browsing<RedditPostConfig>;
export type PostWriting = Writing<RedditPostConfig>;

export function settings(agent: Agent) {
  const { persona, config } = readSettings('reddit-post', agent);
  return { persona, config: { ...config, agentId: agent.id } };
}
