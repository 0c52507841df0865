// Routes for the replies that people write below the user's own posts.

import { type ManagementServices, type Route, route } from './route.ts';

/**
 * Each route hands the ids from its path to one channel and returns that answer unchanged.
 * Segments arrive as text in the order of the path's parameters, so the agent's id comes first in
 * each.
 */
const OWN_POSTS = '/v1/agents/:id/own-post-replies';

export function ownPostRoutes({ invoke }: Pick<ManagementServices, 'invoke'>): Route[] {
  return [
    route('GET', OWN_POSTS, ({ segments: [agentId] }) =>
      invoke('get-owned-post-nurture-status', { agentId }),
    ),
    route('POST', `${OWN_POSTS}/posts/:postId/stop`, ({ segments: [agentId, postId] }) =>
      invoke('stop-owned-post', { agentId, postId }),
    ),
    route('POST', `${OWN_POSTS}/waiting/:replyId/done`, ({ segments: [agentId, replyId] }) =>
      invoke('dismiss-owned-post-needs-you', { agentId, replyId }),
    ),
  ];
}
