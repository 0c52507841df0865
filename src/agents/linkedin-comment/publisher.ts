// Publishes a comment below a post, and records what the agent must remember of it.

import type { Publisher } from '../../engine/engine.ts';
import { isSuppressed } from '../../outreach/outreach.ts';
import { type DraftContext, type LinkedinCommentConfig, linkedinProfileAt } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { ANSWERED_PERSON_REST_MS, linkedInRest, onLinkedIn, withLinkedInLimits } from '../common/common.ts';
import type { LinkedInCommentServices } from './settings.ts';
import { keysOf, recordEngaged, recordPerson, type State } from './state.ts';

/**
 * Counted in UTF-16 units by `slice`, so a longer post is cut without any mark, both in the
 * remembered person and in the log entry.
 */
const QUOTED_LENGTH = 1000;

/**
 * Screening passes this same object to `isTaken`, so a post or person must be named here exactly
 * as `earlier` names them, or past answers would not match.
 */
export const ANSWERS = {
  site: 'linkedin',
  // A post whose address yields no id goes by its `postKey` instead.
  answers: ({ postUrl = '', postKey, authorSlug = '' }: DraftContext) => ({
    target: linkedin.postIdFromUrl(postUrl) || postKey,
    person: linkedin.plainSlug(authorSlug),
    personRest: ANSWERED_PERSON_REST_MS,
  }),
} as const;

export const createPublisher = ({
  account,
  store,
}: Pick<LinkedInCommentServices, 'account' | 'store'>): Publisher<LinkedinCommentConfig, State> => ({
  ...ANSWERS,
  hasFullNames: true,
  rest: () => linkedInRest(account),
  onSite: (task) => withLinkedInLimits(account, task),

  async send(work, { context }, outgoing, own) {
    const { page, gate } = work;
    const { authorSlug, postUrl = '', postText } = context;
    // The user may have added the person to the do-not-contact list after the comment was written.
    if (isSuppressed(authorSlug, store.loadDefaults().linkedinSuppression)) {
      // Thrown before `onLinkedIn` is entered, so a refused comment never touches the page.
      throw new SendError('On your LinkedIn do-not-contact list', 'suppressed');
    }
    // Wraps `release` so that the page is compared with the chosen post at the last moment. If the
    // check throws, the inner `release` is not reached. Without a stored post text there is
    // nothing to compare, and the check is skipped.
    const checked = {
      ...outgoing,
      async release() {
        if (postText && !(await linkedin.showsPost(page, postText))) {
          throw new SendError('LinkedIn shows another post than the one that was chosen', 'other-post');
        }
        await outgoing.release();
      },
    };
    const isRun = gate.trigger === 'run';
    const options = { own, mustBeSure: isRun, mayBeOpen: isRun };
    await onLinkedIn(account, work, () => linkedin.executeComment(page, postUrl, checked, options));
    return {};
  },
  find: (work, { context }, { text, account: own }) =>
    onLinkedIn(account, work, () => linkedin.findComment(work.page, context.postUrl ?? '', text, own)),

  recordSent(state, { context }, at) {
    const { author: name = '', authorSlug, postUrl = '', postText = '' } = context;
    const profileUrl = profileOf(authorSlug);
    // With an address of id 7 and the key `abc`, this stores `act:7` and `abc` for today and in
    // `repliedPostKeys`, and plain `7` in `repliedPostIds`.
    recordEngaged(state, keysOf(context), at);
    // Stores nobody if the address yields no slug; the post stays recorded all the same.
    recordPerson(state, { name, profileUrl, text: postText.slice(0, QUOTED_LENGTH), postUrl }, at);
  },
  // Turns the stored state into the names that `ANSWERS` gives: `act:7` becomes `7`, while a key
  // made from text stays as it is.
  earlier: ({ repliedPostKeys, repliedPostIds, interactedProfiles }) => {
    // Some posts are only known by their text.
    const keys = Object.entries(repliedPostKeys).map(([key, at]) => [key.replace(/^act:/, ''), at]);
    const people = Object.entries(interactedProfiles).map(([slug, { at }]) => [linkedin.plainSlug(slug), at]);
    // The order matters: for an id in both maps, the time from `repliedPostIds` wins.
    return {
      targets: { ...Object.fromEntries(keys), ...repliedPostIds },
      people: Object.fromEntries(people),
    };
  },
  entry({ type, content: comment, context }) {
    const { author = '', authorSlug = '', postUrl, postText = '' } = context;
    const profileUrl = profileOf(authorSlug);
    const targetText = postText.slice(0, QUOTED_LENGTH);
    return {
      type,
      author,
      authorSlug,
      profileUrl,
      comment,
      postUrl,
      targetText,
      thread: [{ role: 'parent', author, profileUrl, text: targetText }],
    };
  },
});

/** The profile's address. The slug is used exactly as LinkedIn wrote it. */
const profileOf = (slug = '') => linkedinProfileAt(`linkedin.com/in/${slug}`);
