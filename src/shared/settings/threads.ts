// Agents on Threads, which read the same settings.

import { PLATFORMS } from '../platforms.ts';
import { GITHUB, IDENTITY, perDay, REPLY_STYLE } from './common.ts';
import { aside, flag, list, persona, text } from './setting.ts';

const facts = PLATFORMS['threads-post'];

export const threadsFeed = {
  ...IDENTITY,
  threadsHandle: persona(text()),
  topics: list(),
  keywords: list(),
  ...REPLY_STYLE,
  replyTone: text('dry-witty'),
  replyLimitPerDay: perDay(facts.replies),
  postLimitPerDay: perDay(facts.posts),
  ...GITHUB,
  watchOwnPostReplies: aside(flag()),
};
