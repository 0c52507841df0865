// Publishes a comment below a post, and records what the agent must remember of it.

import { ACCOUNT_RESTS, type PageWork, type Publisher } from '../../engine/engine.ts';
import { DAY, type InstagramConfig, instagramHandle } from '../../shared/shared.ts';
import { instagram, SendError } from '../../sites/sites.ts';
import { withInstagramLimits } from './cooldown.ts';
import type { InstagramWork } from './settings.ts';
import { recordTarget, type State } from './state.ts';

/**
 * Characters of the post's text that an entry keeps, both as its snippet and as the parent in its
 * thread.
 */
const QUOTED_LENGTH = 1000;

/** Each post gets one comment, and other posts of the same person none for some days. */
export const ANSWERS: Required<Pick<Publisher<InstagramConfig>, 'site' | 'answers'>> = {
  site: 'instagram',
  // These keys must be built the same way as in `recordTarget`, by `postId` and `instagramHandle`,
  // because `earlier` hands over the maps which that function fills.
  answers: ({ postUrl, author }, { instagramAuthorCooldownDays: days }) => ({
    target: instagram.postId(postUrl),
    person: instagramHandle(author),
    personRest: days * DAY,
  }),
};

export function createPublisher(
  withPages: (work: PageWork<InstagramConfig>) => InstagramWork,
): Publisher<InstagramConfig, State> {
  /** Loads a page if the account has one left. */
  async function onPage<T>(work: PageWork<InstagramConfig>, task: () => Promise<T>): Promise<T> {
    const own = withPages(work);
    // The page is counted before the task starts, so a load that fails has still used it up. When
    // none is left, the task does not run at all.
    if (!own.pages.take()) {
      throw new SendError(`Not commented: ${own.pages.blockedReason(1, 0)}.`, ACCOUNT_RESTS);
    }
    return withInstagramLimits(work, task);
  }

  return {
    ...ANSWERS,
    async send(work, { context }, outgoing, own) {
      // True only for comments that a run sends by itself; any other trigger passes false.
      const mustBeSure = work.gate.trigger === 'run';
      await onPage(work, () =>
        instagram.executeComment(work.page, context.postUrl ?? '', outgoing, { own, mustBeSure }),
      );
      return {};
    },
    // Looking for a comment costs a page of the budget, just as sending one does.
    find: (work, { context }, { text, account }) =>
      onPage(work, () => instagram.findComment(work.page, context.postUrl ?? '', text, account)),

    recordSent(state, { context }, at) {
      recordTarget(state, context, at);
      // Only people already on the watchlist get the date; a comment on anyone else does not add
      // them to it.
      const profile = state.profileWatchlist[instagramHandle(context.author)];
      if (profile) profile.lastCommentedAt = at;
    },
    // Both maps come from the state, which drops their entries after 30 days.
    earlier: ({ repliedPostIds: targets, interactedUsersAt: people }) => ({ targets, people }),
    entry({ content: comment, context }) {
      const { author = '', postUrl, hashtag, postText = '' } = context;
      const captionSnippet = postText.slice(0, QUOTED_LENGTH);
      return {
        type: 'instagram-comment',
        hashtag,
        postId: instagram.postId(postUrl),
        postUrl,
        author,
        comment,
        captionSnippet,
        thread: [{ role: 'parent', author, text: captionSnippet }],
      };
    },
  };
}
