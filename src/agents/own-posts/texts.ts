// Lines for the user about the replies to their own posts.

import type { NeedsYouEntry } from '../../shared/shared.ts';
import type { SkipReason } from './screening.ts';

const STOPPED: Record<string, string> = {
  age_72h: 'the post is more than 72 hours old',
  inactive_72h: '72 hours without a new reply',
  post_unavailable: 'the post is deleted or unavailable',
  replies_disabled: 'replies are turned off or limited',
  linked_agent_unavailable: 'the linked reply agent was deleted or unlinked',
  account_mismatch: "the agent's account changed",
  disabled: 'replies on your posts were turned off',
  evicted: 'more than 20 posts are being watched',
  manual: 'you stopped it',
};

/** State files of other versions can have other reasons. */
export const stopText = (reason: string) => STOPPED[reason] ?? reason;

export const EXCLUDED: Partial<Record<SkipReason, string>> = {
  own_account: 'it is from one of your own accounts',
  do_not_contact: 'they are on your do-not-contact list',
  hostile: 'it was hostile',
  author_already_answered: 'you already answered them on this post',
};

export const NEEDS_YOU: Record<NeedsYouEntry['reason'], string> = {
  sensitive_topic: 'it is on a sensitive topic',
  asks_for_commitment: 'it asks for pricing, support, a call, or a DM',
};

export const LEFT_OUT = {
  paused: 'this agent is paused',
  no_handle: 'this agent has no account handle',
  not_set_up: 'this agent has not finished setup',
  resting: 'the site asked this agent to rest',
};

export const count = (amount: number, one: string, many = `${one}s`) =>
  `${amount} ${amount === 1 ? one : many}`;
