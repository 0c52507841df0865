// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import {
  type Agent,
  type ContextPersona,
  type RedditReplyConfig,
  readSettings,
} from '../../shared/shared.ts';
import type { AgentFiles } from '../common/common.ts';

export interface RedditReplyServices {
  chat: LlmChat;
  /** Tells which other agents use the account. */
  store: AgentFiles;
}

/** A run, a draft or a trial with these settings. */
export type RedditWork = PageWork<RedditReplyConfig> & RedditReplyServices;

export function settings(
  agent: Agent,
  { force = false }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: RedditReplyConfig } {
  const { persona, config } = readSettings('reddit-reply', agent);
  return { persona, config: { ...config, force } };
}
