// Finds actions and sent messages that are missing in the activity log. Runs in another thread; the main
// thread stores the results.

import { statSync } from 'node:fs';
import type { SentMessage } from '../../outreach/outreach.ts';
import {
  type ActivityInput,
  type Agent,
  DAY,
  logFailure,
  type Ms,
  normalizeRunEntry,
} from '../../shared/shared.ts';
import { type Database, readLog, readState } from '../../store/store.ts';
import { notOnFile } from './actions.ts';
import { type Agents, emailAnalyticsRow, outreachAnalyticsRow, type SentEmail } from './sent.ts';

/** An agent and its state file. There is none for agents that only log drafts. */
export interface KnownAgent {
  agent: Agent;
  stateFile?: string;
}

/** A database with sent messages. */
export interface SentFrom<Message> {
  getDb(): Pick<Database, 'get'>;
  /** All messages, or at least those since the given time. */
  listSentForAnalytics(since?: string): Message[];
}

export interface SentSources {
  messages: SentFrom<SentMessage>;
  emails?: SentFrom<SentEmail>;
}

interface Source {
  name: string;
  /** A text that changes whenever any data behind the actions changes. */
  version(): string;
  /** Actions before `since` may be left out. */
  actions(since?: string): ActivityInput[];
}

export function createSearch(getDb: () => Database, { messages, emails }: SentSources) {
  /** For each source, the version that was completely copied, and when. */
  const settled = new Map<string, { version: string; at: Ms }>();

  return function* search(known: KnownAgent[]): Generator<ActivityInput> {
    const agents = new Map(known.map(({ agent }) => [agent.id, agent]));
    const sources = [
      ...known.flatMap(({ agent, stateFile }) => (stateFile ? [loggedIn(stateFile, agent)] : [])),
      sentFrom('messages', messages, agents, outreachAnalyticsRow),
      ...(emails ? [sentFrom('emails', emails, agents, emailAnalyticsRow)] : []),
    ];
    for (const { name, version, actions } of sources) {
      try {
        const present = { version: version(), at: Date.now() };
        const last = settled.get(name);
        if (last && last.version === present.version) continue;
        // Reads one day more than needed, in case the clock was set back.
        const missing = notOnFile(getDb(), actions(last && new Date(last.at - DAY).toISOString()));
        if (missing.length === 0) settled.set(name, present);
        yield* missing;
      } catch (error) {
        // An unreadable source does not stop the others. An agent that never ran has no state file yet.
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') logFailure('activity log', error);
      }
    }
  };
}

/** The actions in an agent's state file. */
export function loggedActions(stateFile: string, agent: Agent): ActivityInput[] {
  const log = readState(stateFile)?.log ?? [];
  return log.map((entry) => normalizeRunEntry(entry, agent));
}

function loggedIn(stateFile: string, agent: Agent): Source {
  return {
    name: stateFile,
    version() {
      const { mtimeNs, size, ino } = statSync(stateFile, { bigint: true });
      return `${mtimeNs} ${size} ${ino} ${JSON.stringify(agent)}`;
    },
    actions: () => readLog(stateFile).map((entry) => normalizeRunEntry(entry, agent)),
  };
}

function sentFrom<Message>(
  name: string,
  { getDb, listSentForAnalytics }: SentFrom<Message>,
  agents: Agents,
  toAction: (message: Message, agents: Agents) => ActivityInput,
): Source {
  const names = [...agents].map(([id, { platform, personaName }]) => [id, platform, personaName]);
  return {
    // Each action contains its agent's name. When an agent is renamed, all its messages have to be copied
    // again.
    name: JSON.stringify([name, names]),
    version: () => JSON.stringify(getDb().get('PRAGMA data_version')),
    actions: (since) => listSentForAnalytics(since).map((message) => toAction(message, agents)),
  };
}
