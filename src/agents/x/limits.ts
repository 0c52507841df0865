// How much fits into a post.

import { lengthOnX, type XConfig } from '../../shared/shared.ts';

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
  const length = lengthOnX(text);
  return link && text.includes(link) ? length - lengthOnX(link) + LINK_LENGTH : length;
}
