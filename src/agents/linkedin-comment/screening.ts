// Decides which posts of a search the agent may comment on, before the model is asked about them.

import { isSuppressed } from '../../outreach/outreach.ts';
import { textWeight, withoutEmpty } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { hasSecurityThreat, isTaken } from '../common/common.ts';
import { ANSWERS } from './publisher.ts';
import type { CommentWork } from './settings.ts';
import { hasRepliedToPost, postIdentityKeys, type State } from './state.ts';

const SHORTEST_TEXT = 40;

/** Reasons to skip a post, in the order of the tests, and in words for the user. */
const REASONS = {
  known: 'already engaged',
  answered: 'by people who got a comment this week',
  unsafe: 'unsafe',
  short: 'too short',
  own: 'your own',
  suppressed: 'on your suppression list',
};
export type Reason = keyof typeof REASONS;
const ALL_REASONS = Object.keys(REASONS) as Reason[];

export interface Screening {
  work: Pick<CommentWork, 'config' | 'book' | 'agentId'>;
  state: State;
  /** The logged-in account, if the page showed it. */
  account?: { name: string; id?: string };
}

/** Undefined for a post that may be commented on. */
export function objectionTo(post: linkedin.LinkedInSearchPost, screening: Screening): Reason | undefined {
  const { work, account } = screening;
  const { config } = work;
  const { text, author, authorSlug } = post;
  const { suppressedProfiles } = config;
  const tests: Record<Reason, () => boolean> = {
    known: () => isKnown(post, screening),
    answered: () => isTaken(work, ANSWERS, { authorSlug }, account?.name ?? ''),
    unsafe: () => hasSecurityThreat(text) || hasSecurityThreat(author),
    short: () => textWeight(text) < SHORTEST_TEXT,
    own: () => isOwn(post, screening),
    // An author without a name could be anybody, such as somebody on the do-not-contact list.
    suppressed: () =>
      suppressedProfiles.length > 0 && (!authorSlug || isSuppressed(authorSlug, suppressedProfiles)),
  };
  return ALL_REASONS.find((reason) => tests[reason]());
}

/** True for a post that was answered, or that the user turned down. */
export function isKnown(
  post: linkedin.LinkedInSearchPost,
  { work, state, account }: Pick<Screening, 'work' | 'state' | 'account'>,
): boolean {
  const { excludeIds = [] } = work.config;
  const names = withoutEmpty([...postIdentityKeys(post), post.postId]);
  return (
    names.some((name) => state.engagedPostIds.includes(name) || excludeIds.includes(name)) ||
    hasRepliedToPost(state, post) ||
    isTaken(work, ANSWERS, { postUrl: post.url ?? '' }, account?.name ?? '')
  );
}

/** Compares both name and slug: the user may have entered either as their account. */
function isOwn({ author, authorSlug }: linkedin.LinkedInSearchPost, { work, account }: Screening): boolean {
  const person = { name: author, id: linkedin.plainSlug(authorSlug) };
  if (account && (account.id ? account.id === person.id : account.name === author)) return true;
  const own = work.config.linkedinHandle.trim().toLowerCase();
  return own !== '' && (author.toLowerCase().includes(own) || linkedin.plainSlug(own) === person.id);
}

/**
 * A line like "2 sensitive, 1 your own", in the order of the tests. `named` selects reasons, and may rename
 * them.
 */
export function summary(objections: Reason[], named?: Partial<Record<Reason, string>>): string {
  return ALL_REASONS.flatMap((reason) => {
    const count = objections.filter((one) => one === reason).length;
    const name = (named ?? REASONS)[reason];
    return count > 0 && name ? `${count} ${name}` : [];
  }).join(', ');
}
