// Threads as a logged-in person uses it: reading the feed, searches and conversations, and writing posts and
// replies. Everything works on the page it is given and neither opens nor closes pages. Whom to answer and
// what to write is decided elsewhere.

export { homeUrl, postId, searchUrl } from './addresses.ts';
export { isLoginPage, navigate } from './navigation.ts';
export { ensurePostReady } from './post-page.ts';
export { fetchPostText, readHomeFeed, readSearch, type ThreadsPost } from './posts.ts';
export { executePost, executeReply, openHome } from './publishing.ts';

/** One post on a page, found by the link around its time: the post that it answers may stand above it. */
export const elementOf = (id: string) =>
  `div[data-pressable-container="true"]:has(a[href*="/post/${id}"] time)`;
