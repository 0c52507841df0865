// The watchlist: people on Instagram whose posts an agent comments on.

import type { WatchProfile } from '../records/records.ts';
import { id, optional, record } from './needs.ts';
import { answers, answersBare } from './request.ts';

/**
 * Carries its agent's id and name because `agentId` is optional in `get-instagram-watchlist`, so
 * one answer can mix entries of several agents.
 */
export interface ListedProfile extends WatchProfile {
  agentId: string;
  agentName: string;
  isNextUp: boolean;
  checkedRecently: boolean;
}

/**
 * `remove-many` takes `handles`, while the other actions take one `handle`. Declaring the opposite
 * field as undefined lets code read either one before checking `action`, and makes the compiler
 * reject a change that fills both.
 */
export type WatchlistChange =
  | { action: 'remove-many'; handles: string[]; handle?: undefined }
  | { action: 'add' | 'remove' | 'pin' | 'unpin' | 'pause' | 'resume'; handle: string; handles?: undefined };

export const instagramRequests = {
  'get-instagram-watchlist': answersBare<{ agentId?: string }, ListedProfile[]>([])
    .needs({ agentId: optional(id) })
    .as('getInstagramWatchlist'),
  /** `removed` is set for `remove-many`. */
  'mutate-instagram-watchlist': answers<
    { agentId: string; feedback?: { note?: string; teach?: boolean } } & WatchlistChange,
    { removed?: number }
  >()
    .needs(record({ agentId: id }))
    .as('mutateInstagramWatchlist'),
};
