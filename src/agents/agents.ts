// The kinds of agents that can work. Each is a folder of its own, which brings everything along that runs,
// drafts and publications need, and has its line here.

import type { AgentModules } from '../engine/engine.ts';
import type { LlmClient } from '../generation/generation.ts';
import { createRedditReply } from './reddit-reply/reddit-reply.ts';

export function createAgents({ chatFor }: Pick<LlmClient, 'chatFor'>): AgentModules {
  return {
    'reddit-reply': createRedditReply({ chat: chatFor('reddit') }),
  };
}
