// The kinds of agents that can work, one line for each. Each has a folder of its own, with everything that
// its runs, drafts and publications need.

import type { AgentModules, AgentTools } from '../engine/engine.ts';
import {
  type LlmClient,
  readStrangersSite,
  type WebResearch,
  type WebSearch,
} from '../generation/generation.ts';
import type { Outreach } from '../outreach/outreach.ts';
import type { Store } from '../store/store.ts';
import { createEmailOutreach, type EmailAgentServices } from './email-outreach/email-outreach.ts';
import { createFacebook } from './facebook/facebook.ts';
import { createInstagram } from './instagram/instagram.ts';
import { createInstagramDm } from './instagram-dm/instagram-dm.ts';
import { createLinkedInComment } from './linkedin-comment/linkedin-comment.ts';
import { createLinkedInOutreach } from './linkedin-outreach/linkedin-outreach.ts';
import { createLinkedInPost } from './linkedin-post/linkedin-post.ts';
import { watchOwnPosts } from './own-posts/own-posts.ts';
import { createRedditDm } from './reddit-dm/reddit-dm.ts';
import { createRedditPost } from './reddit-post/reddit-post.ts';
import { createRedditReply } from './reddit-reply/reddit-reply.ts';
import { createThreads } from './threads/threads.ts';
import { createX } from './x/x.ts';
import { createReplyGate, createXDm } from './x-dm/x-dm.ts';

/**
 * The fields picked from `EmailAgentServices` are used by the email agent alone; the other agents
 * are built from `chatFor` and the four fields below.
 */
export interface AgentsOptions
  extends Pick<LlmClient, 'chatFor'>,
    Pick<EmailAgentServices, 'emails' | 'integrations' | 'listDrains' | 'stopCampaign' | 'hasNetwork'> {
  research: WebResearch;
  search: WebSearch;
  outreach: Outreach;
  store: Store;
}

/**
 * Each agent receives only the services it needs. The rest pattern `...email` takes every option
 * not named before it, so a new option that is not named here ends up with the email agent.
 */
export function createAgents({
  chatFor,
  research,
  search,
  outreach,
  store,
  ...email
}: AgentsOptions): AgentModules {
  // Kept in a constant because it is used three times: as the base of `x`, by the watcher of own
  // posts, and as `replies` of the direct messages on X.
  const xFeed = createX({
    chat: chatFor('x'),
    research,
    preparing: createReplyGate({ outreach, store }),
  });
  const threads = createThreads({ chat: chatFor('threads'), research });
  const account = outreach.linkedinSafety;
  // Shared by the four agents that write to people directly, on X, Reddit, Instagram and LinkedIn,
  // so they all use the same `direct-message` chat.
  const prospecting = { chat: chatFor('direct-message'), outreach, readSite: readStrangersSite };
  // One job watches the user's own posts on X and Threads together.
  const x = {
    ...xFeed,
    // Stands after the spread, so it replaces any `services` that `xFeed` brings along. `xFeed`
    // itself stays unchanged. The `first-reader` chat is requested only when `services` is called.
    services: (tools: AgentTools) =>
      watchOwnPosts(tools, { twitter: xFeed, threads }, chatFor('first-reader')),
  };
  // Several kinds may point to one module: the four X feed kinds share `x`, and both Threads kinds
  // share `threads`, so anything such a module keeps in memory is common to its kinds.
  return {
    'reddit-reply': createRedditReply({ chat: chatFor('reddit'), store }),
    'reddit-post': createRedditPost({ chat: chatFor('reddit') }),
    twitter: x,
    'twitter-post': x,
    'twitter-reply': x,
    'github-twitter': x,
    'twitter-dm': createXDm({ ...prospecting, store, replies: xFeed }),
    'reddit-dm': createRedditDm({ ...prospecting, store }),
    'threads-post': threads,
    'threads-reply': threads,
    instagram: createInstagram({ chat: chatFor('instagram'), store, pageBudget: outreach.pageBudget }),
    'instagram-dm': createInstagramDm({ ...prospecting, store }),
    facebook: createFacebook({ chat: chatFor('facebook') }),
    'linkedin-post': createLinkedInPost({ chat: chatFor('linkedin-post'), research, account }),
    'linkedin-comment': createLinkedInComment({ chat: chatFor('linkedin-comment'), account, store }),
    'linkedin-outreach': createLinkedInOutreach({ ...prospecting, store }),
    'email-outreach': createEmailOutreach({ ...email, chat: chatFor('email'), search }),
  };
}
