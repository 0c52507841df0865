// A post whose page does not load is tried once more. After that it rests for the day: as long as it is the best one, no
// other post would get its turn.

import type { Work } from '../../engine/engine.ts';

/** By the agent's file and the post. */
const failed = new Set<string>();

/** Without a connection no page loads, and none is to blame for it. */
const OFFLINE = /ERR_(INTERNET_DISCONNECTED|NETWORK_\w+|NAME_NOT_RESOLVED|PROXY_\w+)/;

/** True when the page of the post has failed before. */
export function failsAgain({ stateFile }: Pick<Work, 'stateFile'>, post: string, error: unknown): boolean {
  if (OFFLINE.test(String(error))) return false;
  const key = `${stateFile} ${post}`;
  if (failed.delete(key)) return true;
  failed.add(key);
  return false;
}
