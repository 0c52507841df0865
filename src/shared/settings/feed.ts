// Settings that agents on X and on Threads have in common, whether they post or reply.

import type { PlatformFacts } from '../platforms.ts';
import { perDay } from './common.ts';
import { identity } from './identity.ts';
import { GITHUB, RESEARCH } from './posts.ts';
import { REPLY_STYLE } from './replies.ts';
import { flag, list, notInRunConfig, text } from './setting.ts';

export const feed = <Accounts extends object>(
  accounts: Accounts,
  { posts, replies }: Pick<PlatformFacts, 'posts' | 'replies'>,
) => ({
  ...identity(accounts),
  topics: list(),
  keywords: list(),
  ...REPLY_STYLE,
  replyTone: text('dry-witty'),
  replyLimitPerDay: perDay(replies),
  postLimitPerDay: perDay(posts),
  ...GITHUB,
  ...RESEARCH,
  watchOwnPostReplies: notInRunConfig(flag()),
});
