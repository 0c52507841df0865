// Addresses and names on Reddit.

import { redditUserName as userName } from '../../shared/shared.ts';

export { subredditName } from '../../shared/shared.ts';
export { userName };

export const homeUrl = 'https://www.reddit.com/';

/** The community that an address lies in, as it is written there. */
export function subredditOf(url: string): string | undefined {
  return /\/r\/([^/?#]+)/.exec(url)?.[1];
}

/** Whether both addresses lead to one post, whatever else they say. */
export function isSamePost(one: string, other: string): boolean {
  const [id, otherId] = [one, other].map((url) => /\/comments\/([^/?#]+)/.exec(url)?.[1]);
  return id !== undefined && id === otherId;
}

/** The user whose profile, or a part of it, an address leads to. */
export function userOf(url: string): string | undefined {
  return /\/user\/([^/?#]+)/.exec(url)?.[1];
}

/** Nobody is the same as nobody else. */
export function sameUser(one: string | null | undefined, other: string | null | undefined): boolean {
  const name = userName(one).toLowerCase();
  return name !== '' && name === userName(other).toLowerCase();
}
