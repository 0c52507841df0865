// What a kind of agent does beside its runs: jobs by the clock and requests of its own, and what these need
// of the rest of the application.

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

/** Work that happens by the clock. A job never runs twice at once, and its failures harm no other job. */
export interface TimedJob {
  /** The job's name, put in front of its failures on the console. */
  name: string;
  /** Minute, hour, day, month, weekday, in local time; a sixth field in front gives the second. */
  at: string;
  /** One more run this long after the start, in milliseconds. */
  firstAfter?: number;
  run(): unknown;
}

export interface AgentTools extends RunQueue, WorkDesk {
  host: Host;
  /** The user has paused automation: a job skips its turn. */
  isPaused(): boolean;
  /** Agents drive the user's own Chrome, where no messages to people are sent. */
  legacy: boolean;
  /** An agent or the user works on the agents' page, or waits for it. */
  isBusy(): boolean;
  /** The user wants this agent to stop. */
  isStopRequested(agentId: string): boolean;
  startAgentScheduler: Automations['start'];
  /** A run that the user asked for, at once or after what is going on. */
  searchNow: Engine['searchNow'];
  checkAgentLoginOnPage: AgentBrowser['checkAgentLoginOnPage'];
  recordFeedback: RecordFeedback;
  drafts: DraftDesk;
}

/** The drafts that wait for the user. */
export interface DraftDesk {
  draftsOf(agentId: string): readonly PendingDraft[];
  /** False when the draft was not kept: there are `cap` already, or one for the same target waits. */
  persistDraft(agentId: string, draft: NewDraft, options?: { cap?: number }): boolean;
  /** Takes a draft back, whether it waits for the user or for its time. */
  cancelDraft(agentId: string, draftId: string): void;
  hasDraft(agentId: string, draftId: string): boolean;
  /** The number of replies that wait for the user or for their time. */
  pendingReplyCount(agentId: string): number;
  /** Undefined where nothing limits the agent, or the limit cannot be told. */
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
  /**
   * Publishes at once, within the agent's limits and with all records kept. Call it in a job of the queue.
   * `forbids` is asked right before the text is sent, and says why it is no longer wanted.
   */
  publishNow(
    agent: Agent,
    item: PublishItem,
    options?: { forbids?(): string | undefined },
  ): Promise<PublishResult>;
}

/** How many texts of a kind went out today, of how many. */
export interface DailyCap {
  count: number;
  limit: number;
  label: DailyLimit['label'];
  /** How many more texts may go out now. */
  left: number;
  /** `left` is 0. */
  reached: boolean;
  /** The limit itself is not reached: the rest is for what the user planned for today, or for later runs. */
  keptFor?: 'planned' | 'later';
  /** All agents of the account count together. */
  isOfAccount?: boolean;
}
