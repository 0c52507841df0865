// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat, WebResearch } from '../../generation/generation.ts';
import type { XRelationshipStore } from '../../outreach/outreach.ts';
import { type Agent, type ContextPersona, readSettings, type XConfig } from '../../shared/shared.ts';
import { feedSettings } from '../common/common.ts';

/** How long the site wants the account to rest, over all its agents. */
export type XLedger = Pick<XRelationshipStore, 'backoff' | 'backoffUntil' | 'clock'>;

export interface XServices {
  chat: LlmChat;
  research: WebResearch;
  ledger(): XLedger;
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
