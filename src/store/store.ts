// Where the application stores its files. Only this module writes the agents.

import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { SecretBox } from '../platform/platform.ts';
import {
  type Agent,
  type AgentDefaults,
  type PendingDraft,
  type PlatformKey,
  type ScheduledItem,
  type ScheduledRun,
  stateFileKey,
} from '../shared/shared.ts';
import { createConfig } from './config.ts';
import { fileStamp, readRecord, writeJson, writeWhole } from './json-file.ts';
import { draftInShape, type KeptByAgent, keptLists } from './kept-lists.ts';
import { runInShape, textInShape } from './plans.ts';

export { configRevision } from './config-revision.ts';
export { PROTECTION_LOST } from './damaged.ts';
export { type Database, keepDatabase, type Migration, openDatabase, type SqlValue } from './database.ts';
export { onceReadable } from './disk-trouble.ts';
export { type AccountUser, changeAgent, changeAgents, findAgent, type Host, type Session } from './host.ts';
export { inChunks } from './in-chunks.ts';
export {
  fileStamp,
  isUnreadable,
  keepAside,
  leaveAlone,
  PARTLY_READABLE,
  readJson,
  readRecord,
  UNREADABLE_FILE,
  writeJson,
  writeWhole,
} from './json-file.ts';
export type { KeptByAgent } from './kept-lists.ts';
export { shortenOldLogs } from './old-logs.ts';
export { isoTime, localDay, rowLimit } from './row-values.ts';
export { readLog, readState, shortenLog } from './state-log.ts';

/** The flags in `flags.json`. */
export type FlagName =
  | 'hasSeenIntro'
  | 'reviewSchedulerMigrated'
  | 'browserProfileMigrated'
  | 'mcpEnabled'
  /**
   * Some people who must not be written to may be missing from the list, and the user has not resumed
   * automation since.
   */
  | 'protectionLost';

export interface Store {
  /** The user's data folder. The databases are directly in it. */
  userDataDir: string;
  /** The folder `tarvo-ai` inside it. */
  dataDir: string;

  /**
   * Since the last start, agents may have run in an earlier version, which did not record what each account
   * has sent.
   */
  wasWithoutBook: boolean;
  loadAgents(): Agent[];
  /**
   * False when the file with the agents cannot be read. An agent that `loadAgents` does not return may still
   * exist.
   */
  knowsAgents(): boolean;
  saveAgents(agents: Agent[]): void;
  loadDefaults(): AgentDefaults;
  saveDefaults(defaults: AgentDefaults): void;

  getStateFile(agentId: string, platform?: PlatformKey | string): string;
  getMemoryFile(agentId: string): string;
  /** Deletes the files of a deleted agent. */
  forgetAgent(agentId: string): void;

  getFlag(name: FlagName): unknown;
  setFlag(name: FlagName, value: unknown): void;

  loadPendingBacklog(): KeptByAgent<PendingDraft>;
  savePendingBacklog(backlog: KeptByAgent<PendingDraft>): void;
  loadScheduledBacklog(): KeptByAgent<ScheduledItem>;
  saveScheduledBacklog(backlog: KeptByAgent<ScheduledItem>): void;
  loadScheduledRuns(): KeptByAgent<ScheduledRun>;
  saveScheduledRuns(runs: KeptByAgent<ScheduledRun>): void;
}

export function createStore({ userDataDir, secrets }: { userDataDir: string; secrets: SecretBox }): Store {
  const dataDir = join(userDataDir, 'tarvo-ai');
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const inDataDir = (name: string) => join(dataDir, name.replace(/[^\w.-]/g, '_'));
  const record = <T>(name: string) => readRecord<T>(inDataDir(name)) ?? ({} as T);

  const pending = keptLists<PendingDraft>(inDataDir('pending-backlog.json'), draftInShape);
  const scheduled = keptLists<ScheduledItem>(inDataDir('scheduled-backlog.json'), (item) =>
    textInShape(draftInShape(item)),
  );
  const runs = keptLists(inDataDir('scheduled-runs.json'), runInShape);

  return {
    userDataDir,
    dataDir,
    ...createConfig(inDataDir('config.json'), secrets),

    getStateFile(agentId, platform = '') {
      const key = stateFileKey(platform);
      const file = inDataDir(`${key}-state-${agentId}.json`);
      if (key === 'twitter' && agentId === 'agent-default' && !fileStamp(file)) {
        try {
          // The state file from the time when there was only one agent, without an id.
          writeWhole(file, readFileSync(inDataDir('twitter-state.json')));
        } catch {} // there may be no such file
      }
      return file;
    },
    getMemoryFile: (agentId) => inDataDir(`agent-memory-${agentId}.json`),
    forgetAgent(agentId) {
      const own = [`agent-memory-${agentId}.json`, `-state-${agentId}.json`].map((name) =>
        basename(inDataDir(name)),
      );
      const files = readdirSync(dataDir).filter((file) => own.some((name) => file.endsWith(name)));
      for (const file of files) rmSync(join(dataDir, file), { force: true });
    },

    getFlag: (name) => record<Record<string, unknown>>('flags.json')[name] ?? false,
    setFlag: (name, value) => writeJson(inDataDir('flags.json'), { ...record('flags.json'), [name]: value }),

    loadPendingBacklog: pending.load,
    savePendingBacklog: pending.save,
    loadScheduledBacklog: scheduled.load,
    saveScheduledBacklog: scheduled.save,
    loadScheduledRuns: runs.load,
    saveScheduledRuns: runs.save,
  };
}
