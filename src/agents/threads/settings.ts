// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat, WebResearch } from '../../generation/generation.ts';
import { type Agent, type ContextPersona, readSettings, type ThreadsConfig } from '../../shared/shared.ts';
import { feedSettings } from '../common/common.ts';

export interface ThreadsServices {
  chat: LlmChat;
  research: WebResearch;
}

/** A run, a draft or a trial with these settings. */
export type ThreadsWork = PageWork<ThreadsConfig> & ThreadsServices;

export function settings(
  agent: Agent,
  options: RunOptions = {},
): { persona: Partial<ContextPersona>; config: ThreadsConfig } {
  const { persona, config } = readSettings('threads-reply', agent);
  return { persona, config: { ...config, ...feedSettings(agent, options) } };
}
