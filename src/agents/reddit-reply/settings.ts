// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { RunOptions } from '../../engine/engine.ts';
import {
  type Agent,
  type ContextPersona,
  type RedditReplyConfig,
  readSettings,
} from '../../shared/shared.ts';
import type { Browsing } from '../common/common.ts';

/** A run, a draft or a trial with these settings. */
export type RedditWork = Browsing<RedditReplyConfig>;

export function settings(
  agent: Agent,
  { force = false }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: RedditReplyConfig } {
  const { persona, config } = readSettings('reddit-reply', agent);
  return { persona, config: { ...config, force } };
}
