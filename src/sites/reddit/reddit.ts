// Reddit as a logged-in person uses it: reading lists, posts and comments, typing at a human pace, answering,
// and checking that the answer appears. All functions work on the given page, and neither open nor close
// pages. The agents decide whom to answer and what to write.

export { ACCOUNT_BARS, checkAccountEligibility } from './account.ts';
export {
  homeUrl,
  isSamePost,
  normalizeRedditUrl,
  postIdOf,
  sameUser,
  subredditName,
  subredditOf,
  subredditUrl,
  userName,
} from './addresses.ts';
export { detectBlockPage, SoftLimitError, wantsUser } from './blocks.ts';
export {
  type ChatAddress,
  chatUrlOf,
  findChatUrl,
  openConversation,
  profileUrl,
  takesMessages,
} from './chat.ts';
export {
  findOwnCommentSince,
  hasAnswered,
  isBotAuthor,
  type ScrapedComment,
  scrapeComments,
} from './comments.ts';
export {
  parseRulesPayload,
  readRules,
  type SubmitPageReading,
  scrapeRules,
  scrapeSubmitPage,
} from './community.ts';
export { postCommentReply } from './composer.ts';
export { type HarvestedComment, scrapeAllCommenters } from './harvest.ts';
export {
  browseSubreddit,
  type ListingRow,
  readFurtherPosts,
  scrapeHomeFeed,
  scrapeListing,
  searchAllReddit,
  searchInSubreddit,
  searchTimeWindow,
  searchUrl,
} from './listings.ts';
export { classifyModerationText, type ModerationVerdict, readModeration } from './moderation.ts';
export { joinSubreddit, navigate, visit } from './navigation.ts';
export { findRecentOwnPost, type NewPost, submitPost } from './new-post.ts';
export { findRecentReply, readOwnComments } from './own-comments.ts';
export {
  inspectPost,
  type PostInspection,
  type PostLinkSignals,
  type PostSkip,
  postElement,
  scrapePostSignals,
  scrapeSubredditRules,
  waitForPost,
} from './post.ts';
export { isGone, type RedditProfile, readProfile } from './profile.ts';
export {
  type CommentTargetRef,
  executeReply,
  newestFirst,
  openPost,
  resolveCommentTarget,
  returnToPost,
} from './reply.ts';
export { submitComposer } from './submit.ts';
export { canonicalThreadUrl, parseThreadLink, resolveShareUrl } from './thread-links.ts';
export { humanType, typePaceMultiplier } from './typing.ts';
