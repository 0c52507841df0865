// Threads as a logged-in person uses it: reading the feed, searches and conversations, and writing posts and
// replies. All functions work on the given page, and neither open nor close pages. The agents decide whom to
// answer and what to write.

export { homeUrl, postId, searchUrl } from './addresses.ts';
export { isLoginPage, navigate } from './navigation.ts';
export { ensurePostReady } from './post-page.ts';
export { fetchPostText, readHomeFeed, readSearch, type ThreadsPost } from './posts.ts';
export { executePost, executeReply, openHome } from './publishing.ts';

/**
 * A certain post on a page. It is found by the link around its time, since the page may show another post
 * above it.
 */
export const elementOf = (id: string) =>
  `div[data-pressable-container="true"]:has(a[href*="/post/${id}"] time)`;
