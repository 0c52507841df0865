// What a kind of agent does beside its runs: jobs by the clock and requests of its own, with what they need of
// the rest of the application.

import type { AgentBrowser } from '../browser/browser.ts';
import type { RecordFeedback } from '../generation/generation.ts';
import type { Agent, DailyLimit, DraftType, Handlers, PendingDraft } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Automations } from './automations/automations.ts';
import type { CapOptions } from './daily-cap.ts';
import type { Engine } from './engine.ts';
import type { PublishItem, PublishResult } from './publication.ts';
import type { RunQueue } from './queue.ts';
import type { NewDraft, WorkDesk } from './work.ts';

export interface AgentServices {
  jobs?: TimedJob[];
  handlers?: Handlers;
}

/** Work that happens by the clock. It never runs twice at once, and its failures harm nobody else. */
export interface TimedJob {
  /** Stands before its failures on the console. */
  name: string;
  /** Minute, hour, day, month, weekday, in local time; a sixth field in front gives the second. */
  at: string;
  /** Once more, so long after the start, in milliseconds. */
  firstAfter?: number;
  run(): unknown;
}

export interface AgentTools extends RunQueue, WorkDesk {
  host: Host;
  /** Automation waits until the user resumes it: a job leaves out its turn. */
  isPaused(): boolean;
  /** Agents drive the user's own Chrome, in which no messages to people are sent. */
  legacy: boolean;
  /** Somebody works on the agents' page, or waits for it. */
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

/** Where texts wait for the user. */
export interface DraftDesk {
  draftsOf(agentId: string): readonly PendingDraft[];
  /** False when it was not kept: there are `cap` already, or one for the same target waits. */
  persistDraft(agentId: string, draft: NewDraft, options?: { cap?: number }): boolean;
  /** Takes a draft back, whether it waits for the user or for its time. */
  cancelDraft(agentId: string, draftId: string): void;
  hasDraft(agentId: string, draftId: string): boolean;
  /** Of replies that wait for the user or for their time. */
  pendingReplyCount(agentId: string): number;
  /** Undefined where nothing limits the agent, or nobody can tell. */
  dailyCapFor(agent: Agent, item: { type: DraftType }, options?: CapOptions): DailyCap | undefined;
  /**
   * Publishes at once, within the agent's limits and with all records kept. Belongs into a job of the queue. `forbids`
   * says right before the text is sent why nobody wants it any more.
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
  /** How many more may go out now. */
  left: number;
  /** That is none. */
  reached: boolean;
  /** The limit itself is not reached: the rest is for what the user planned for today, or for later runs. */
  keptFor?: 'planned' | 'later';
  /** All agents of the account count together. */
  isOfAccount?: boolean;
}
