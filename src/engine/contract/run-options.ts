// Options for a single run, in addition to the agent's settings.

import type { Ms } from '../../shared/shared.ts';

export interface RunOptions {
  /** The user asked for the run. It ignores the pauses between scheduled runs, and the browser is shown. */
  force?: boolean;
  /** When the user asked for it. They may be doing something else by now. */
  askedAt?: Ms;
  triggerType?: TriggerType;

  /**
   * How many new people to look for. 0 means none: the agent only does what is due for people it already
   * knows.
   */
  prospectsOverride?: number;
  /** The e-mail campaign that the run works for. */
  campaignId?: string;

  /**
   * A Reddit thread in which to find people, its title, how many people, and the user's notes for the
   * messages.
   */
  threadOverride?: string;
  threadSourceType?: string;
  batchCount?: number;
  batchNote?: string;

  /**
   * For a LinkedIn run that uses only one source: the people around a post, topics, or a search for people.
   */
  linkedinPostOverride?: string;
  linkedinTopicOverride?: boolean;
  linkedinPeopleOverride?: boolean;
  linkedinPeopleUrlOverride?: string;
}

/** What started the run. Absent: `manual` for a run with `force`, and otherwise `scheduled`. */
export type TriggerType =
  | 'manual'
  | 'scheduled'
  | 'continuation'
  | 'calendar_manual'
  | 'calendar_schedule'
  | 'temporary_schedule'
  | 'reddit_post_nurture';
