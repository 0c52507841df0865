// What an agent gets for its work: in runs, drafts, publications, trials and its own jobs.

import type { Page } from 'puppeteer-core';
import type { Bans } from '../../generation/generation.ts';
import type { AccountBook } from '../../outreach/outreach.ts';
import type {
  Agent,
  CommonConfig,
  ContextPersona,
  EmitAgentEvent,
  PendingDraft,
  PlatformConfigs,
  PlatformKey,
  SiteAccount,
} from '../../shared/shared.ts';
import type { Gate, GateOptions } from '../publishing/gate.ts';

/** The settings of one kind of agent, as `PlatformConfigs` lists them. */
export type AnyConfig = PlatformConfigs[PlatformKey];

/** A new draft. Its status and time are added when it is stored. */
export type NewDraft = Omit<PendingDraft, 'status' | 'generatedAt'>;

export interface Work<Config = AnyConfig> {
  persona: ContextPersona;
  config: CommonConfig & Config;
  agentId: string;
  platform: PlatformKey;
  /** The account in the agent's settings; empty if any logged-in account may be used. */
  ownAccount: string;
  /** The account that the user has confirmed as `ownAccount`. */
  confirmedAccount?: SiteAccount;
  stateFile: string;
  /** What the agent has learned. Read it before writing a text. */
  memoryFile: string;
  emit: EmitAgentEvent;
  /**
   * For a text that would have been published without review, but that the user should read after all. It is
   * put among the drafts, and its post is not offered again. False when too many drafts are waiting. Absent:
   * this agent's drafts are not reviewed.
   */
  keepForReview?(draft: NewDraft): boolean;
  /**
   * Lets the model check a text that no person reads before it is published. Returns its objection ("promises
   * something"), or an empty text.
   */
  readFirst(text: string): Promise<string>;
  /**
   * Lets the model decide which changes of the user's software the public may hear of. Undefined where it did
   * not say.
   */
  mayTell(changes: string[]): Promise<(boolean | undefined)[]>;
  /** Lets the model find what the rules of a community forbid, in whatever language they are. */
  findBans(rules: string[]): Promise<Bans>;
  /** The book of everything that the user's accounts have sent, through any agent. */
  book: AccountBook;
  /** Must be asked before anything is sent. */
  gate: Gate;
}

export interface PageWork<Config = AnyConfig> extends Work<Config> {
  page: Page;
}

/** For agents that rarely need a page. */
export interface OnDemandWork<Config = AnyConfig> extends Work<Config> {
  /** Opens the agents' shared page. The browser only starts now. */
  openPage(): Promise<Page>;
}

export interface WorkOptions extends GateOptions {
  /** If absent, log lines go to the agent's log, and the pages are told what it did. */
  emit?: EmitAgentEvent;
  shouldStop?(): boolean;
  onStall?(label: string): void;
  /** Called after each question to the agent's language model, with the error if it was not answered. */
  onModelCall?(failure?: unknown): void;
  /** Reported with calls to the hosted model. */
  purpose?: string;
}

export interface WorkDesk {
  /** The agent need not be saved: a trial uses one that is still being set up. */
  workFor(agent: Agent, options?: WorkOptions): Work;
  /** Like `workFor`, with a page of its own. The page is always closed at the end. */
  withPage<T>(agent: Agent, task: (work: PageWork) => Promise<T>, options?: WorkOptions): Promise<T>;
}
