// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork } from '../../engine/engine.ts';
import type { LlmChat, WebResearch } from '../../generation/generation.ts';
import {
  type Agent,
  type ContextPersona,
  type LinkedinPostConfig,
  readSettings,
} from '../../shared/shared.ts';
import type { LinkedInAccount } from '../common/common.ts';

export interface LinkedInPostServices {
  chat: LlmChat;
  research: WebResearch;
  account: LinkedInAccount;
}

/** A run, a draft or a trial with these settings. */
export type PostWork = PageWork<LinkedinPostConfig> & LinkedInPostServices;

export const settings = (agent: Agent): { persona: Partial<ContextPersona>; config: LinkedinPostConfig } =>
  readSettings('linkedin-post', agent);
