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

/** The settings, with the account that the agent writes as. */
export type PostConfig = LinkedinPostConfig & { linkedinHandle: string };

/** A run, a draft or a trial with these settings. */
export type PostWork = PageWork<PostConfig> & LinkedInPostServices;

export function settings(agent: Agent): { persona: Partial<ContextPersona>; config: PostConfig } {
  const { persona, config } = readSettings('linkedin-post', agent);
  return { persona, config: { ...config, linkedinHandle: agent.linkedinHandle || '' } };
}
