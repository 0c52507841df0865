// Instagram as a logged-in person uses it: what hashtags, profiles and posts show, commenting, and writing to
// people. Everything works on the page it is given and neither opens nor closes pages. Whom to answer and
// what to write is decided elsewhere.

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

/** The post, for taking its picture. */
export const postElement = 'article';
