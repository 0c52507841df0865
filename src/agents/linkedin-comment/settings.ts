// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { PageWork } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import { suppressedSlugs } from '../../outreach/outreach.ts';
import {
  type Agent,
  type ContextPersona,
  type LinkedinCommentConfig,
  readSettings,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import type { LinkedInAccount } from '../common/common.ts';

export interface LinkedInCommentServices {
  chat: LlmChat;
  account: LinkedInAccount;
  /** Contains the list of people who want to be left alone. */
  store: Pick<Store, 'loadDefaults'>;
}

/** A run, a draft or a trial with these settings. */
export type CommentWork = PageWork<LinkedinCommentConfig> & LinkedInCommentServices;

export const createSettings =
  ({ store }: { store: Pick<Store, 'loadDefaults'> }) =>
  (agent: Agent): { persona: Partial<ContextPersona>; config: LinkedinCommentConfig } => {
    const { persona, config } = readSettings('linkedin-comment', agent);
    const suppressedProfiles = suppressedSlugs(store.loadDefaults().linkedinSuppression);
    return { persona, config: { ...config, suppressedProfiles } };
  };
