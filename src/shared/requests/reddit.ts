// What happens after a Reddit post is published: checking its comments, and the agent that writes to the
// commenters.

import type { PublishedRedditPost } from '../records/records.ts';
import { answers } from './request.ts';

export const redditRequests = {
  'set-reddit-post-nurture': answers<
    { agentId: string; postUrl: string; active: boolean },
    {
      agentId: string;
      postUrl: string;
      active: boolean;
      reason: 'resumed' | 'manual';
      post: PublishedRedditPost;
    }
  >().as('setRedditPostNurture'),
  'ensure-reddit-dm-companion': answers<
    string,
    {
      created: boolean;
      agentId: string;
      agentName: string;
      needsSetup: boolean;
      linkedRedditDmAgentId: string;
    }
  >().as('ensureRedditDmCompanion'),
};
