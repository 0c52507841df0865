// The agent's settings as a run reads them, and what its functions hand on.

import type { PageWork, RunOptions } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import {
  type Agent,
  type ContextPersona,
  type FacebookConfig,
  type LogLevel,
  readSettings,
} from '../../shared/shared.ts';
import { say as sayTo } from '../common/common.ts';

export interface FacebookServices {
  chat: LlmChat;
}

/** A run, a draft or a trial with these settings. */
export type FacebookWork = PageWork<FacebookConfig> & FacebookServices;

export function settings(
  agent: Agent,
  { force = false }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: FacebookConfig } {
  const { persona, config } = readSettings('facebook', agent);
  return { persona, config: { ...config, force } };
}

export function say(work: Parameters<typeof sayTo>[0], msg: string, level?: LogLevel): void {
  sayTo(work, `[Facebook] ${msg}`, level);
}
