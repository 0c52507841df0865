// Writes posts for communities that it has studied, for the user to review. Once they are published, it
// notices when one is taken down, learns from that, and drafts answers to people who comment.

import type { AgentModule } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import type { RedditPostConfig } from '../../shared/shared.ts';
import { generateDrafts, rewriteDraft } from './drafts.ts';
import { maintainPosts } from './maintenance.ts';
import { flawsOf, postPublisher, replyPublisher } from './publishers.ts';
import { settings } from './settings.ts';
import { loadState, type State, saveState } from './state.ts';
import { RESEARCH_TTL_MS } from './study.ts';

export function createRedditPost({ chat }: { chat: LlmChat }): AgentModule<RedditPostConfig, State> {
  return {
    settings,
    loadState,
    saveState,
    studiedPosts: {
      draft: (work, reserved) => generateDrafts({ ...work, chat }, reserved),
      rewrite: (work, draft) => rewriteDraft({ ...work, chat }, draft),
      holdsUntil: ({ context }) => (context.researchAt ?? 0) + RESEARCH_TTL_MS,
      flawsOf,
    },
    publishers: { post: postPublisher, reply: replyPublisher },
    services: (tools) => maintainPosts(tools, chat),
  };
}
