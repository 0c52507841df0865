// Finds what agents did and what was sent that is not on file yet. Runs beside the main thread, which
// then stores it.

import { statSync } from 'node:fs';
import type { SentMessage } from '../../outreach/outreach.ts';
import {
  type ActivityInput,
  type Agent,
  DAY,
  leaveTrace,
  type Ms,
  normalizeRunEntry,
} from '../../shared/shared.ts';
import { type Database, readLog, readState } from '../../store/store.ts';
import { notOnFile } from './actions.ts';
import { type Agents, emailAnalyticsRow, outreachAnalyticsRow, type SentEmail } from './sent.ts';

/** An agent, and the state where it logs what it did; none when its log tells of drafts. */
export interface KnownAgent {
  agent: Agent;
  stateFile?: string;
}

/** A database from which messages are sent. */
export interface SentFrom<Message> {
  getDb(): Pick<Database, 'get'>;
  /** All messages, or at least those since a time. */
  listSentForAnalytics(since?: string): Message[];
}

export interface SentSources {
  messages: SentFrom<SentMessage>;
  emails?: SentFrom<SentEmail>;
}

interface Source {
  name: string;
  /** A text that changes with everything that the actions are made of. */
  version(): string;
  /** What came before `since` may be left out. */
  actions(since?: string): ActivityInput[];
}

export function createSearch(getDb: () => Database, { messages, emails }: SentSources) {
  /** The version of each source at which all of it was on file, and when that was. */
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
        // One day more than needed, since clocks are set back now and then.
        const missing = notOnFile(getDb(), actions(last && new Date(last.at - DAY).toISOString()));
        if (missing.length === 0) settled.set(name, present);
        yield* missing;
      } catch (error) {
        // One unreadable source does not stop the others. An agent that never ran has no state yet.
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') leaveTrace('activity log', error);
      }
    }
  };
}

/** What an agent did lately, as its state tells. */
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
    // A renamed agent changes the actions of all its messages, so names are part of the key.
    name: JSON.stringify([name, names]),
    version: () => JSON.stringify(getDb().get('PRAGMA data_version')),
    actions: (since) => listSentForAnalytics(since).map((message) => toAction(message, agents)),
  };
}
