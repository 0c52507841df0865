// Facebook as a logged-in person uses it: what groups, searches, the home feed and reels show, and
// commenting. Everything works on the page it is given and neither opens nor closes pages. Whom to answer and
// what to write is decided elsewhere.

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

/** The post, for taking its picture: it may have opened above others. */
export const postElement = ['[role="dialog"] [role="article"]', '[role="article"]'];
