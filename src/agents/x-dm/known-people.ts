// People whom the user's other agents on X have answered.

import { normHandle, type XState } from '../../shared/shared.ts';
import { type AgentFiles, agentsOn, gatherMemories, MAX_PEOPLE } from '../common/common.ts';

/** The X handles of people whom the other X agents have answered or written to, whatever their account. */
export function collectEngagedHandles(store: AgentFiles, exceptId: string): string[] {
  const others = agentsOn(store, ['twitter', 'twitter-post', 'twitter-reply'], exceptId);
  const answered = gatherMemories(store, others, (state: XState) =>
    (state.interactedUsers ?? []).map(normHandle),
  );
  return [...new Set(answered)].filter(Boolean).slice(0, MAX_PEOPLE);
}
