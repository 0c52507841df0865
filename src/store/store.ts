// Where the application keeps its files, and the only writer of the agent store.

import type {
  Agent,
  AgentDefaults,
  PendingDraft,
  PlatformKey,
  ScheduledItem,
  ScheduledRun,
} from '../shared/shared.ts';

export {
  type Database,
  type DatabaseOptions,
  type Migration,
  openDatabase,
  type SqlParams,
  type SqlValue,
} from './database.ts';
export { type AccountUser, findAgent, type Host, type LogInput, type Session } from './host.ts';

/** The flags of `flags.json`. */
export type FlagName = 'hasSeenIntro' | 'reviewSchedulerMigrated' | 'browserProfileMigrated' | 'mcpEnabled';

type ByAgent<T> = Record<string, T[]>;

export interface Store {
  /** Per-user data folder; the databases lie directly in it. */
  userDataDir: string;
  /** The folder `tarvo-ai` inside it. */
  dataDir: string;

  loadAgents(): Agent[];
  saveAgents(agents: Agent[]): void;
  loadDefaults(): AgentDefaults;
  saveDefaults(defaults: AgentDefaults): void;

  getStateFile(agentId: string, platform?: PlatformKey | string): string;
  getMemoryFile(agentId: string): string;

  getFlag(name: FlagName): unknown;
  setFlag(name: FlagName, value: unknown): void;

  loadPendingBacklog(): ByAgent<PendingDraft>;
  savePendingBacklog(backlog: ByAgent<PendingDraft>): void;
  loadScheduledBacklog(): ByAgent<ScheduledItem>;
  saveScheduledBacklog(backlog: ByAgent<ScheduledItem>): void;
  loadScheduledRuns(): ByAgent<ScheduledRun>;
  saveScheduledRuns(runs: ByAgent<ScheduledRun>): void;
}
