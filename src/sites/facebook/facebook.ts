// Facebook as a logged-in person uses it: reading groups, searches, the home feed and reels, and commenting.
// All functions work on the given page, and neither open nor close pages. The agents decide whom to answer
// and what to write.

export { postKey } from './addresses.ts';
export { executeComment, findComment } from './comment.ts';
export {
  type FacebookPost,
  type ReadOptions,
  readGroup,
  readHomeFeed,
  readReels,
  readSearch,
} from './feed.ts';

/** The post, for taking a screenshot of it. It may be in a dialog above other posts. */
export const postElement = ['[role="dialog"] [role="article"]', '[role="article"]'];
