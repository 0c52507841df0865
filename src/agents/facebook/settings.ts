// The types that this agent's functions share, and its lines for the user.

import type { PageWork } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import type { FacebookConfig, LogLevel } from '../../shared/shared.ts';
import { say as sayTo } from '../common/common.ts';

export interface FacebookServices {
  chat: LlmChat;
}

/** A run, a draft or a trial with these settings. */
export type FacebookWork = PageWork<FacebookConfig> & FacebookServices;

export function say(work: Parameters<typeof sayTo>[0], msg: string, level?: LogLevel): void {
  sayTo(work, `[Facebook] ${msg}`, level);
}
