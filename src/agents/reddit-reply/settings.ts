// The agent's settings as a run reads them: complete, cleaned, and within the limits.

import type { RunOptions } from '../../engine/engine.ts';
import {
  type Agent,
  type ContextPersona,
  dailyLimit,
  PLATFORMS,
  type RedditReplyConfig,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { type Browsing, withoutEmpty, writingStyle } from '../common/common.ts';

/** A run, a draft or a trial with these settings. */
export type RedditWork = Browsing<RedditReplyConfig>;

export function settings(
  agent: Agent,
  { force = false }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: RedditReplyConfig } {
  const keywords = withoutEmpty(agent.keywords);
  const triggerKeywords = withoutEmpty(agent.triggerKeywords);
  const [repliesPerDay] = PLATFORMS['reddit-reply'].today;
  return {
    persona: { redditUsername: agent.redditUsername || '', productDesc: agent.productDesc || '' },
    config: {
      subreddits: withoutEmpty(withoutEmpty(agent.subreddits).map(reddit.subredditName)),
      useGlobalSearch: agent.useGlobalSearch === true,
      keywords,
      triggerKeywords: triggerKeywords.length > 0 ? triggerKeywords : keywords,

      replyTarget: placeOf(agent.replyTarget),
      rootReplyMaxComments: positive(agent.rootReplyMaxComments, 25),
      minPostAgeMinutes: agent.minPostAgeMinutes || 30,
      maxPostAgeDays: agent.maxPostAgeDays || 7,

      ...writingStyle(agent),
      brandMentionMode: agent.brandMentionMode || (agent.productMentionEnabled === true ? 'relevant' : 'off'),

      commentLimitPerDay: dailyLimit(agent, repliesPerDay),
      commentsPerCycle: atLeastOne(agent.commentsPerCycle || 3),
      perSubredditPerDay: atLeastOne(agent.perSubredditPerDay || 3),
      repliesPerSubredditPerDay: atLeastOne(agent.repliesPerSubredditPerDay || 5),
      force,
    },
  };
}

function placeOf(wanted: string | null | undefined): RedditReplyConfig['replyTarget'] {
  const place = wanted?.toLowerCase();
  return place === 'posts' || place === 'comments' ? place : 'auto';
}

const positive = (value = 0, fallback: number) => (value > 0 ? value : fallback);
const atLeastOne = (value: number) => Math.max(1, value);
