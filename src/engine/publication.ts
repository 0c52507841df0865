// What waits for the user, and how it is brought out.

import type { Agent, AgentState, IpcResult, Iso, ScheduledItem, StateLogEntry } from '../shared/shared.ts';
import type { PageWork } from './work.ts';

export interface Publication<Config, State extends AgentState> {
  /**
   * Brings the text out exactly as it stands, and never twice: an item with `_firstAttemptAt` is looked for
   * before anything is typed. `config.mayPublish` is asked right before the key or click that sends; who
   * says yes knows that from then on the text may be out.
   */
  publish(work: PageWork<Config>, item: PublishItem): Promise<PublishResult>;
  /** Whether such an item can be looked for. Where it cannot, an attempt that was cut off is not repeated. */
  canFind(item: PublishItem): boolean;
  /** Enters what went out into the state, but for the counters and the log, whose entry it gives. */
  record(state: State, agent: Agent, item: PublishItem, at: Iso): StateLogEntry;
}

export type PublishItem = Pick<ScheduledItem, 'id' | 'type' | 'content' | 'context'> & Partial<ScheduledItem>;

/** A refusal has a sentence for the user. */
export type PublishResult = IpcResult<Published, { mayBeOut: true }>;

/** What became public, or had before. */
export interface Published {
  postUrl?: string;
  /** An earlier attempt had reached the site, at `postedAt` where that is known. */
  alreadyPosted?: boolean;
  postedAt?: Iso;
  /** The user had answered by hand, so nothing was posted. */
  skipped?: 'owner_already_replied';
}
