// A post whose page does not load is tried once more, then skipped for the day. Otherwise the best post would
// block all others.

import type { Work } from '../../engine/engine.ts';

/** Keys of the agent's state file and the post. */
const failed = new Set<string>();

/** Errors of a lost connection: no page loads then, so the post is not to blame. */
const OFFLINE = /ERR_(INTERNET_DISCONNECTED|NETWORK_\w+|NAME_NOT_RESOLVED|PROXY_\w+)/;

/** True when the page of the post has failed before. */
export function failsAgain({ stateFile }: Pick<Work, 'stateFile'>, post: string, error: unknown): boolean {
  if (OFFLINE.test(String(error))) return false;
  const key = `${stateFile} ${post}`;
  if (failed.delete(key)) return true;
  failed.add(key);
  return false;
}
