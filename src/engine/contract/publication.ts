// Texts that are ready to be published, and the result of publishing them.

import type { IpcResult, Iso, ScheduledItem } from '../../shared/shared.ts';

export type PublishItem = Pick<ScheduledItem, 'id' | 'type' | 'content' | 'context'> & Partial<ScheduledItem>;

/** If it was refused, `error` is a message for the user. */
export type PublishResult = IpcResult<Published, { mayBeOut: true }>;

/** What was published, by this attempt or an earlier one. */
export interface Published {
  postUrl?: string;
  /** An earlier attempt had already published the text, at `postedAt` if that is known. */
  alreadyPosted?: boolean;
  postedAt?: Iso;
  /** The user had already answered by hand, so nothing was posted. */
  skipped?: 'owner_already_replied';
}
