// The user's own posts on X and Threads: reading them from the profile, finding out who answered, and
// checking whether a post was published.

export { type OwnPostSite, postIdFromUrl } from './addresses.ts';
export {
  type ConversationOutcome,
  interpretConversation,
  interpretReplyThread,
  type ReplyCandidate,
} from './conversation.ts';
export { assertNoReply, findOwnPost, findOwnReply } from './finding.ts';
export { pickProfilePosts, profileScanDiagnostics, WATCHED_MS } from './profile.ts';
export { inspectOwnedPost, inspectReply, readProfilePosts } from './reading.ts';
export { mergePasses, type PageRead, type PostRow } from './rows.ts';
