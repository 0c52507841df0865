// A post whose page does not load is tried once more, then skipped for the day. Otherwise the best post would
// block all others.

import type { Work } from '../../engine/engine.ts';

/** Keys of the agent's state file and the post. */
const failed = new Set<string>();

/**
 * Whether the connection failed, and not the page. A large site does not cause that, but a train or the login page
 * of a hotel does. So it says nothing about the post or the person.
 */
export const isConnectionLost = (error: unknown): boolean =>
  /net::ERR_(INTERNET|NETWORK|NAME|ADDRESS|CONNECTION|TIMED_OUT|PROXY|TUNNEL|CERT|SSL)/.test(String(error));

/** True when the page of the post has failed before. */
export function failsAgain({ stateFile }: Pick<Work, 'stateFile'>, post: string, error: unknown): boolean {
  if (isConnectionLost(error)) return false;
  const key = `${stateFile} ${post}`;
  if (failed.delete(key)) return true;
  failed.add(key);
  return false;
}
