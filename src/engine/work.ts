// What an agent works with: in a run, for a draft, a publication, a trial, and in jobs of its own alike.

import type { Page } from 'puppeteer-core';
import type {
  Agent,
  CommonConfig,
  ContextPersona,
  EmitAgentEvent,
  PlatformConfigs,
  PlatformKey,
} from '../shared/shared.ts';
import type { RunOptions } from './run-options.ts';

/** The settings of one kind of agent, as `PlatformConfigs` lists them. */
export type AnyConfig = PlatformConfigs[PlatformKey];

export interface Work<Config = AnyConfig> {
  persona: ContextPersona;
  config: CommonConfig & Config;
  agentId: string;
  stateFile: string;
  /** Holds what the agent learned, to be read before it writes. */
  memoryFile: string;
  emit: EmitAgentEvent;
}

export interface PageWork<Config = AnyConfig> extends Work<Config> {
  page: Page;
}

export interface WorkOptions {
  /** As for a run. */
  options?: RunOptions;
  /** Absent: its lines reach the agent's log, and nobody hears of anything else. */
  emit?: EmitAgentEvent;
  shouldStop?(): boolean;
  /** Absent: until the agent is deleted or stopped. */
  mayPublish?(): boolean;
  onStall?(label: string): void;
  /** Reported with calls to the hosted model. */
  purpose?: string;
}

export interface WorkDesk {
  /** The agent need not be stored: a trial describes one that the user still sets up. */
  workFor(agent: Agent, options?: WorkOptions): Work;
  /** The same with a page of its own, which is closed in the end, also after a failure. */
  withPage<T>(agent: Agent, task: (work: PageWork) => Promise<T>, options?: WorkOptions): Promise<T>;
}
