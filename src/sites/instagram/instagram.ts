// Instagram as a logged-in person uses it: reading hashtags, profiles and posts, commenting, and writing to
// people. All functions work on the given page, and neither open nor close pages. The agents decide whom to
// answer and what to write.

export { verifyLoggedInHandle } from './account.ts';
export { postId, profileUrl } from './addresses.ts';
export { conversationWith, type InstagramChat, openConversation, openPerson } from './chat.ts';
export { executeComment, findComment } from './comment.ts';
export { compactNumber } from './counts.ts';
export type { GridPost } from './grid.ts';
export { isUnreachable, openHome } from './navigation.ts';
export { type InstagramPost, readPost } from './post.ts';
export { type InstagramProfile, readProfile } from './profile.ts';
export { readFurtherPosts, readTag } from './tag.ts';

/** The post, for taking a screenshot of it. */
export const postElement = 'article';
