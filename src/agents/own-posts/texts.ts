// Lines for the user about the replies to their own posts.

import type { NeedsYouEntry } from '../../shared/shared.ts';
import type { SkipReason } from './screening.ts';

/**
 * Partial: a reason that is not listed gives undefined, which the caller has to handle.
 */
export const EXCLUDED: Partial<Record<SkipReason, string>> = {
  own_account: 'it is from one of your own accounts',
  do_not_contact: 'they are on your do-not-contact list',
  author_already_answered: 'you already answered them on this post',
};

/**
 * A full record, so a new reason does not compile until it has a text here.
 */
export const NEEDS_YOU: Record<NeedsYouEntry['reason'], string> = {
  sensitive_topic: 'it is on a sensitive topic',
  asks_for_commitment: 'it asks for pricing, support, a call, or a DM',
  may_need_help: 'somebody may need help',
  hostile: 'it is hostile',
  open_question: 'it is a question that the agent leaves open',
  unclear: 'the agent does not know what to answer',
};

/**
 * Has the results of `reasonToWait` as keys, except `disabled` and null.
 */
export const LEFT_OUT = {
  paused: 'this agent is paused',
  no_handle: 'this agent has no account handle',
  not_set_up: 'this agent has not finished setup',
  resting: 'the site asked this agent to rest',
};

/**
 * Pass `many` where adding an "s" is wrong: `count(2, 'reply', 'replies')` gives "2 replies". Zero
 * takes the plural.
 */
export const count = (amount: number, one: string, many = `${one}s`) =>
  `${amount} ${amount === 1 ? one : many}`;
