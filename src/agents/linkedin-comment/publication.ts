// Brings out comments that the user approved.

import type { Publication } from '../../engine/engine.ts';
import { isSuppressed } from '../../outreach/outreach.ts';
import { type LinkedinCommentConfig, linkedinProfileUrl } from '../../shared/shared.ts';
import { heedLinkedIn, type LinkedInAccount } from '../common/common.ts';
import { keysOf } from './drafts.ts';
import { sendComment } from './sending.ts';
import { engage, enterPerson, type State } from './state.ts';

export const createPublication = (account: LinkedInAccount): Publication<LinkedinCommentConfig, State> => ({
  // Suppression is checked before anything is sent, and a refusal leaves LinkedIn untouched.
  async publish(work, { content: text, context, _firstAttemptAt: firstAttemptAt }) {
    // The person may have been listed after the comment was written.
    if (isSuppressed(context.authorSlug, work.config.suppressedProfiles)) {
      return { ok: false, error: 'On your LinkedIn do-not-contact list', reason: 'suppressed' };
    }
    // The address is set after the spread, so a missing one becomes an empty text.
    const post = { ...keysOf(context), url: context.postUrl ?? '', text: context.postText };
    // Only an explicit true marks a comment as automatic; a context without the flag counts as
    // reviewed.
    const isReviewed = context.automatic !== true;
    return heedLinkedIn(account, () => sendComment(work, { post, text, isReviewed, firstAttemptAt }));
  },

  canFind: () => true,

  // Enters the post and the person in the state, then returns the entry for the record. All three
  // get the same time `at`.
  record(state, _agent, { type, content: comment, context }, at) {
    const { author = '', authorSlug, postUrl = '', postText = '' } = context;
    // Without a slug there is no address, and the entry has no `profileUrl` key at all.
    const profileUrl = authorSlug ? linkedinProfileUrl(authorSlug) : undefined;
    // A post of 1,400 characters is kept as its first 1,000.
    const targetText = postText.slice(0, 1000);
    engage(state, keysOf(context), at);
    enterPerson(state, { name: author, profileUrl, text: targetText, postUrl }, at);
    return { type, author, comment, postUrl, ...(profileUrl && { profileUrl }), targetText, at };
  },
});
