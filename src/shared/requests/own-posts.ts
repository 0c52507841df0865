// Answering replies to the user's own posts on X and Threads.

import type { NeedsYouEntry, OwnedPostCounts, OwnedPostRecord } from '../records/records.ts';
import { id } from './needs.ts';
import { answers } from './request.ts';

export interface OwnPostsStatus extends Omit<OwnedPostCounts, 'needsYou'> {
  watching: boolean;
  /** Why no post is watched although the user wants it. */
  problem: 'disabled' | 'not_set_up' | 'no_handle' | 'paused' | null;
  /** The watched posts, latest first. Long texts are shortened. */
  posts: Pick<
    OwnedPostRecord,
    'postId' | 'postUrl' | 'postText' | 'publishedAt' | 'lastCheckedAt' | 'nextCheckAt' | 'counts'
  >[];
  active: number;
  nextCheckAt: number | null;
  needsYou: NeedsYouEntry[];
  lastStopReason: string | null;
}

export const ownPostsRequests = {
  'stop-owned-post': answers<{ agentId: string; postId: string }>()
    .needs({ agentId: id, postId: id })
    .as('stopOwnedPost'),
  /** Refused without a message when there is no such reply. */
  'dismiss-owned-post-needs-you': answers<{ agentId: string; replyId: string }>()
    .needs({ agentId: id, replyId: id })
    .as('dismissOwnedPostNeedsYou'),
  'get-owned-post-nurture-status': answers<{ agentId: string }, OwnPostsStatus>()
    .needs({ agentId: id })
    .as('getOwnedPostNurtureStatus'),
};
