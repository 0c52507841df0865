// X as a logged-in person uses it: reading timelines, searches and conversations, and writing posts and
// replies. All functions work on the given page, and neither open nor close pages. The agents decide whom to
// answer and what to write.

export { readAccess } from './access.ts';
export { accountId, awaitAccount, readAccount, type XAccount } from './account.ts';
export { homeUrl, postUrl, profileUrl, searchUrl, statusId } from './addresses.ts';
export { elementOf, readTweets, type TweetCard } from './cards.ts';
export { conversationWith, openConversation, openPerson } from './chat.ts';
export { isLoginPage, navigate } from './navigation.ts';
export {
  eligiblePosts,
  followBeforeDm,
  profileFollowAction,
  type RecentPost,
  readRecentProfilePosts,
} from './people.ts';
export { executePost, openHome } from './post.ts';
export { readProfile, type XProfile } from './profile.ts';
export { executeReply } from './reply.ts';
export { readNotice } from './site-words.ts';
export { readHomeTimeline, readSearch } from './timeline.ts';
export {
  readFollowers,
  readFurtherPeople,
  readUserCells,
  searchPeople,
  type UserCell,
} from './user-cells.ts';
