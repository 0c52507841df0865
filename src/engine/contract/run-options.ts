// What one run is asked to do, beyond what the agent is set to.

import type { Ms } from '../../shared/shared.ts';

export interface RunOptions {
  /** The user asked for the run: it is not spaced out like scheduled runs, and the user sees it at work. */
  force?: boolean;
  /** When the user asked for it; they may have gone on to something else since. */
  askedAt?: Ms;
  triggerType?: TriggerType;

  /** How many people to take on; 0: only what is due to those it knows. */
  prospectsOverride?: number;
  /** The e-mail campaign to look for people for. */
  campaignId?: string;

  /** A Reddit thread to find people in, what it is, how many, and the user's angle for the messages. */
  threadOverride?: string;
  threadSourceType?: string;
  batchCount?: number;
  batchNote?: string;

  /** The one source of a LinkedIn run: the people around a post, topics, or a search for people. */
  linkedinPostOverride?: string;
  linkedinTopicOverride?: boolean;
  linkedinPeopleOverride?: boolean;
  linkedinPeopleUrlOverride?: string;
}

/** What started a run; absent: `manual` for a forced run, else `scheduled`. */
export type TriggerType =
  | 'manual'
  | 'scheduled'
  | 'continuation'
  | 'calendar_manual'
  | 'calendar_schedule'
  | 'temporary_schedule'
  | 'reddit_post_nurture';
