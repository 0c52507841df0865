// The length of posts: limits, and how the site counts.

import { lengthOnX, type XConfig } from '../../shared/shared.ts';

/** Characters that the site counts for any link. */
const LINK_LENGTH = 23;
/** The link and the space before it. */
export const LINK_RESERVE = LINK_LENGTH + 1;

type Account = Partial<Pick<XConfig, 'twitterPremium'>>;

/** The most characters in a post. Accounts with Premium may write far more, which nobody reads. */
export function charLimit({ twitterPremium }: Account = {}): number {
  return twitterPremium === true ? 400 : 280;
}

/** The length that the model is asked for: lower than the limit, since models count badly. */
export function targetLimit({ twitterPremium }: Account = {}): number {
  return twitterPremium === true ? 380 : 250;
}

/** The length as the site counts it. */
export function countedLength(text: string, link?: string): number {
  const length = lengthOnX(text);
  return link && text.includes(link) ? length - lengthOnX(link) + LINK_LENGTH : length;
}

/**
 * What a length on the site means in characters of the language of `sample`: Chinese, Japanese and Korean ones
 * count as two there, which models do not know.
 */
export function inCharacters(length: number, sample: string): number {
  const isWide = countedLength(sample) > 1.3 * sample.length;
  return isWide ? Math.floor(length / 2) : length;
}
