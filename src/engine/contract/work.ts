// What an agent works with: in a run, for a draft, a publication, a trial, and in jobs of its own alike.

import type { Page } from 'puppeteer-core';
import type { AccountBook } from '../../outreach/outreach.ts';
import type {
  Agent,
  CommonConfig,
  ContextPersona,
  EmitAgentEvent,
  PendingDraft,
  PlatformConfigs,
  PlatformKey,
} from '../../shared/shared.ts';
import type { Gate, GateOptions } from '../way-out/gate.ts';

/** The settings of one kind of agent, as `PlatformConfigs` lists them. */
export type AnyConfig = PlatformConfigs[PlatformKey];

/** A draft as its writer gives it; status and time are added when it is stored. */
export type NewDraft = Omit<PendingDraft, 'status' | 'generatedAt'>;

export interface Work<Config = AnyConfig> {
  persona: ContextPersona;
  config: CommonConfig & Config;
  agentId: string;
  platform: PlatformKey;
  /** The account that the agent's settings name; empty for whichever account is logged in. */
  ownAccount: string;
  stateFile: string;
  /** Holds what the agent learned, to be read before it writes. */
  memoryFile: string;
  emit: EmitAgentEvent;
  /**
   * For a text that was to go out unread, but that the user should read after all: it waits among the drafts,
   * and its post is not offered again. False when too many drafts wait to keep it. Absent: drafts are not
   * reviewed.
   */
  keepForReview?(draft: NewDraft): boolean;
  /** Has the model read a text that no person reads. Returns its objection ("promises something"), if any. */
  readFirst(text: string): Promise<string>;
  /** What leaves the user's accounts, for all agents together. */
  book: AccountBook;
  /** Asked before anything leaves. */
  gate: Gate;
}

export interface PageWork<Config = AnyConfig> extends Work<Config> {
  page: Page;
}

/** For an agent that seldom needs a page. */
export interface OnDemandWork<Config = AnyConfig> extends Work<Config> {
  /** The agents' shared page. The browser starts only now. */
  openPage(): Promise<Page>;
}

export interface WorkOptions extends GateOptions {
  /** Absent: log lines go to the agent's log, and the pages are told what it did. */
  emit?: EmitAgentEvent;
  shouldStop?(): boolean;
  onStall?(label: string): void;
  /** Reported with calls to the hosted model. */
  purpose?: string;
}

export interface WorkDesk {
  /** The agent need not be stored: a trial describes one that the user still sets up. */
  workFor(agent: Agent, options?: WorkOptions): Work;
  /** As `workFor`, with a page of its own, which is closed in the end, also after a failure. */
  withPage<T>(agent: Agent, task: (work: PageWork) => Promise<T>, options?: WorkOptions): Promise<T>;
}
