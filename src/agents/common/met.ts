// Whom and what an agent has answered, as agents on feeds remember it.

import type { Iso } from '../../shared/shared.ts';

interface Met {
  interactedUsers: string[];
  interactedUsersAt: Record<string, Iso>;
  repliedPostIds: Record<string, Iso>;
}

export interface MetTarget {
  id?: string;
  /** As the site writes it. Of a post that the user turned down, nobody is named. */
  author?: string;
}

/**
 * The post is not offered again, neither today, for which `engaged` stands, nor later; its author is left alone
 * for a while.
 */
export function enterTarget(state: Met, engaged: string[], { id, author }: MetTarget, at: Iso): void {
  if (id) {
    if (!engaged.includes(id)) engaged.push(id);
    state.repliedPostIds[id] = at;
  }
  const handle = author?.replace(/^@/, '');
  if (!handle) return;
  if (!state.interactedUsers.includes(handle)) state.interactedUsers.push(handle);
  state.interactedUsersAt[handle] = at;
}
