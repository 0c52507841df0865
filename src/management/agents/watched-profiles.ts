// The people whose posts an Instagram agent comments on.

import type { PayloadOf } from '../../shared/shared.ts';
import { type Input, type ManagementServices, type Route, route } from '../route.ts';

/**
 * Lets a program read and change the watchlist of one agent through `invoke`. The GET route wraps
 * the list in an answer with `ok`, while the other three build an action and pass on whatever
 * `change` returns. Each takes just the named fields from the body, and `change` sets `agentId`
 * last, so the agent in the path wins.
 */
const PROFILES = '/v1/agents/:id/instagram/profiles';

export function watchedProfileRoutes({ invoke }: Pick<ManagementServices, 'invoke'>): Route[] {
  // The request itself checks action and handle.
  const change = (agentId: string, given: Input) =>
    invoke('mutate-instagram-watchlist', { ...given, agentId } as PayloadOf<'mutate-instagram-watchlist'>);

  return [
    route('GET', PROFILES, async ({ segments: [agentId] }) => ({
      ok: true,
      profiles: await invoke('get-instagram-watchlist', { agentId }),
    })),
    route('POST', PROFILES, ({ segments: [agentId], body: { handle } }) =>
      change(agentId, { action: 'add', handle }),
    ),
    route('PATCH', `${PROFILES}/:handle`, ({ segments: [agentId, handle], body: { action } }) =>
      change(agentId, { action, handle }),
    ),
    route('DELETE', PROFILES, ({ segments: [agentId], body: { handles } }) =>
      change(agentId, { action: 'remove-many', handles }),
    ),
  ];
}
