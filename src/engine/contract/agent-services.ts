// What a kind of agent does apart from its runs (timed jobs and requests), and the services that it gets for
// this.

import type { AgentBrowser } from '../../browser/browser.ts';
import type { RecordFeedback } from '../../generation/generation.ts';
import type { Agent, DailyLimit, DraftType, Handlers, PendingDraft } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Automations } from '../automations/automations.ts';
import type { CapOptions } from '../daily-cap.ts';
import type { Engine } from '../engine.ts';
import type { RunQueue } from '../queue.ts';
import type { PublishItem, PublishResult } from './publication.ts';
import type { NewDraft, WorkDesk } from './work.ts';

export interface AgentServices {
  jobs?: TimedJob[];
  handlers?: Handlers;
}

/**
 * A job that runs regularly. It never runs twice at the same time, and its errors do not affect other jobs.
 */
export interface TimedJob {
  /** Printed before its errors on the console. */
  name: string;
  /**
   * A cron pattern in local time: minute, hour, day, month, weekday. An optional sixth field at the front is
   * the second.
   */
  at: string;
  /**
   * The job also runs once this long after the user has signed in, in milliseconds. A start with a valid
   * session counts as signing in.
   */
  firstAfter?: number;
  run(): unknown;
}

export interface AgentTools extends RunQueue, WorkDesk {
  host: Host;
  /** The user has paused automation. Jobs should do nothing then. */
  isPaused(): boolean;
  /** Agents control the user's own Chrome. No messages to people can be sent there. */
  legacy: boolean;
  /** An agent or the user is using the agents' page, or waiting for it. */
  isBusy(): boolean;
  /** The user wants this agent to stop. */
  isStopRequested(agentId: string): boolean;
  startAgentScheduler: Automations['start'];
  /** Starts a run that the user asked for, now or after the current work. */
  searchNow: Engine['searchNow'];
  missingLogin: AgentBrowser['missingLogin'];
  recordFeedback: RecordFeedback;
  drafts: DraftDesk;
}

/** The drafts that wait for review. */
export interface DraftDesk {
  draftsOf(agentId: string): readonly PendingDraft[];
  /** False when the draft was not stored: `cap` drafts are waiting already, or one for the same post. */
  persistDraft(agentId: string, draft: NewDraft, options?: { cap?: number }): boolean;
  /** Deletes a draft, whether it waits for review or for its planned time. */
  cancelDraft(agentId: string, draftId: string): void;
  hasDraft(agentId: string, draftId: string): boolean;
  /** The number of replies that wait for review or for their planned time. */
  pendingReplyCount(agentId: string): number;
  /** Undefined when the agent has no limit, or when the limit is unknown. */
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
  /**
   * Publishes a text now, within the agent's limits, and updates all records. Call this in a job of the run
   * queue. `forbids` is asked right before the text is sent; it returns a reason if the text is no longer
   * wanted.
   */
  publishNow(
    agent: Agent,
    item: PublishItem,
    options?: { forbids?(): string | undefined },
  ): Promise<PublishResult>;
}

/** The daily limit for a type of text, and how many were published today. */
export interface DailyCap {
  count: number;
  limit: number;
  label: DailyLimit['label'];
  /** How many more texts may be published now. */
  left: number;
  /** True when `left` is 0. */
  reached: boolean;
  /**
   * If set, the limit is not reached yet, but the rest is reserved: for texts that the user planned for
   * today, for later runs, or at night for those of the day.
   */
  keptFor?: 'planned' | 'later' | 'morning';
  /** The limit is for all agents of the account together. */
  isOfAccount?: boolean;
}
