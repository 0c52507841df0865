// The user's own posts on X and Threads: what the profile shows, who answered, and whether a post is out.

export { type OwnPostSite, postAddress, postIdFromUrl } from './addresses.ts';
export {
  type ConversationOutcome,
  interpretConversation,
  interpretReplyThread,
  type ReplyCandidate,
  type ReplyThreadOutcome,
} from './conversation.ts';
export { findOwnPost, findOwnReply } from './finding.ts';
export { type ProfilePost, pickProfilePosts, profileScanDiagnostics, WATCHED_MS } from './profile.ts';
export {
  hasAnswered,
  inspectOwnedPost,
  inspectReply,
  type ProfileRead,
  readProfilePosts,
} from './reading.ts';
export { mergePasses, type PageRead, type PostRow } from './rows.ts';
