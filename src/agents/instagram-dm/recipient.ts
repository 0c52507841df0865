// The person a stored message is for, with what the agent knows of them.

import type { SocialRelationship, StoredMessage } from '../../outreach/outreach.ts';
import type { InstagramCandidate } from '../../shared/shared.ts';
import type { Research } from './research.ts';
import type { InstagramDmWork } from './settings.ts';
import { kind } from './state.ts';
import type { Recipient } from './writing.ts';

/** The data stored with the person. */
export type StoredProfile = Research['profile'] &
  Omit<Research, 'profile'> & { relationship: SocialRelationship };

export function recipientOf(
  { outreach }: Pick<InstagramDmWork, 'outreach'>,
  { handle, account_key, agent_id, source_type, source_context }: StoredMessage,
): Recipient {
  const prospect = outreach.getProspect(handle, kind.platform, account_key, agent_id);
  const stored: Partial<StoredProfile> = JSON.parse(prospect?.profile_json || '{}');
  const { name = '', bio = '', followers = null, posts = [], candidate, relationship } = stored;
  const source = (source_type ?? 'engaged') as InstagramCandidate['source'];
  return {
    profile: { name, bio, followers },
    posts,
    candidate: candidate ?? { handle, source },
    conversation: relationship ?? { state: 'no_conversation', latestInboundText: null },
    reasoning: prospect?.score_reasoning ?? '',
    hook: source_context ?? '',
  };
}
