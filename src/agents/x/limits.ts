// How much fits into a post, and when the agent may act.

import type { Ms, XConfig } from '../../shared/shared.ts';
import type { State } from './state.ts';

export const COOLDOWN_MS = 2 * 60_000;
export const MAX_REPLIES_PER_AUTHOR = 2;

/** What the site counts for any link. */
const LINK_LENGTH = 23;
/** The link and the blank before it. */
export const LINK_RESERVE = LINK_LENGTH + 1;

type Account = Partial<Pick<XConfig, 'twitterPremium'>>;

/** What a post may have at most. Accounts with Premium may write far more, which nobody reads. */
export function charLimit({ twitterPremium }: Account = {}): number {
  return twitterPremium === true ? 400 : 280;
}

/** What the model is asked for, since it counts badly. */
export function targetLimit({ twitterPremium }: Account = {}): number {
  return twitterPremium === true ? 380 : 250;
}

/** The length as the site counts it. */
export function countedLength(text: string, link?: string): number {
  return link && text.includes(link) ? text.length - link.length + LINK_LENGTH : text.length;
}

export function cooldownLeft({ lastActionAt }: Pick<State, 'lastActionAt'>): Ms {
  return leftOf(COOLDOWN_MS, lastActionAt);
}

/** Why no post is written now; undefined when one may be. */
export function postingPause(state: State, config: XConfig): string | undefined {
  const { tweetCount, lastGenericPostAt } = state;
  const limit = config.postLimitPerDay;
  if (tweetCount >= limit) {
    return `Daily post limit reached (${tweetCount}/${limit}). Skipping until tomorrow's reset.`;
  }
  const left = config.force ? 0 : leftOf(config.postIntervalMs, lastGenericPostAt);
  return left > 0 ? `Post pacing: ${Math.round(left / 60_000)}min until next post` : undefined;
}

function leftOf(ms: Ms, since: string | null): Ms {
  return since ? Math.max(0, Date.parse(since) + ms - Date.now()) : 0;
}
