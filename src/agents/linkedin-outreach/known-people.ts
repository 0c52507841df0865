// People whom the comment agents of the account answered.

import {
  type EngagedLinkedInProfile,
  excerpt,
  type LinkedinCommentState,
  linkedinProfileAt,
  linkedinSlug,
  momentOf,
  normHandle,
} from '../../shared/shared.ts';
import { type AgentFiles, agentsOn, gatherMemories, latestOfEach, MAX_PEOPLE } from '../common/common.ts';

const MONTH = 30 * 24 * 3600 * 1000;

/**
 * People whose posts the comment agents of a LinkedIn account answered in the last 30 days, newest
 * first; those of every account when no handle is given.
 */
export function collectEngagedLinkedInProfiles(
  store: AgentFiles,
  account: string,
  exceptId: string,
): EngagedLinkedInProfile[] {
  const slug = (handle: unknown) => linkedinSlug(handle) ?? normHandle(handle);
  const others = agentsOn(store, ['linkedin-comment'], exceptId).filter(
    (agent) => !slug(account) || slug(agent.linkedinHandle) === slug(account),
  );
  const answered = gatherMemories(store, others, (state: LinkedinCommentState) =>
    [
      // Older versions kept only the day's log.
      ...state.log.map(({ at, author, targetText, postUrl, profileUrl, thread }) => ({
        at,
        name: author,
        text: targetText || thread?.[0]?.text,
        postUrl,
        profileUrl: profileUrl || thread?.[0]?.profileUrl,
      })),
      ...Object.values(state.interactedProfiles ?? {}),
    ].flatMap(({ at, profileUrl, name, text, postUrl }) => {
      const address = linkedinProfileAt(profileUrl);
      if (!address || momentOf(at) < Date.now() - MONTH) return [];
      return {
        at,
        slug: linkedinSlug(address),
        profileUrl: address,
        name: name ?? '',
        hook: excerpt(text ?? '', 1000),
        sourceUrl: postUrl || null,
        engagedAt: at,
      };
    }),
  );
  return latestOfEach(answered, 'slug')
    .slice(0, MAX_PEOPLE)
    .map(({ at: _at, slug: _slug, ...person }) => person);
}
