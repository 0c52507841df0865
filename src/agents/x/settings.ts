// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat, WebResearch } from '../../generation/generation.ts';
import { type Agent, type ContextPersona, readSettings, type XConfig } from '../../shared/shared.ts';
import { feedSettings } from '../common/common.ts';

export interface XServices {
  chat: LlmChat;
  research: WebResearch;
}

/** A run, a draft or a trial with these settings. */
export type XWork = PageWork<XConfig> & XServices;

export function settings(
  agent: Agent,
  options: RunOptions = {},
): { persona: Partial<ContextPersona>; config: XConfig } {
  const { persona, config } = readSettings('twitter', agent);
  return { persona, config: { ...config, ...feedSettings(agent, options) } };
}
