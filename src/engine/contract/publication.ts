// What waits for the user, and how it is published.

import type { IpcResult, Iso, ScheduledItem } from '../../shared/shared.ts';

export type PublishItem = Pick<ScheduledItem, 'id' | 'type' | 'content' | 'context'> & Partial<ScheduledItem>;

/** A refusal has a sentence for the user. */
export type PublishResult = IpcResult<Published, { mayBeOut: true }>;

/** What was published, now or by an earlier attempt. */
export interface Published {
  postUrl?: string;
  /** An earlier attempt had reached the site, at `postedAt` where that is known. */
  alreadyPosted?: boolean;
  postedAt?: Iso;
  /** The user had answered by hand, so nothing was posted. */
  skipped?: 'owner_already_replied';
}
