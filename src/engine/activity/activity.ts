// The permanent activity log: every action of the agents, every run and its log lines. Agents do not write to
// it; it copies their logs and the sent messages, and answers the Analytics page.

import { setImmediate as nextTask } from 'node:timers/promises';
import type { Outreach } from '../../outreach/outreach.ts';
import { type Agent, type Handlers, type Ms, tryOrLog } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { analyticsRequests } from './analytics.ts';
import { createReader } from './reader.ts';
import { type KnownAgent, loggedActions } from './search.ts';
import { usesDurableOutreachHistory } from './sent.ts';
import { type ActivityFile, openActivityStore } from './store.ts';

export type { SentFrom } from './search.ts';
export type { SentEmail } from './sent.ts';
export { openActivityStore, type RunContext, type RunEnd, type RunStart } from './store.ts';

export interface ActivityOptions {
  outreach: Pick<Outreach, 'getDb'>;
  emailOutreachDb?: { getDb(): unknown };
  /**
   * The path of a module whose `openSentEmails(userDataDir)` returns a `SentFrom<SentEmail>`. It is loaded by
   * the reading thread and must not write.
   */
  sentEmails?: string;
}

export interface Activity extends ActivityFile {
  /**
   * Copies what the agent has done since the last copy. Its own state may forget that after a day. Actions
   * from `since` on belong to the run. Never fails.
   */
  persistAgentActivity(agent: Agent, runId?: string, since?: Ms): void;
  /** Copies everything that is still missing. Never rejects. */
  syncAllAgents(): Promise<void>;
  handlers: Handlers;
}

export function createActivity(host: Host, options: ActivityOptions): Activity {
  const { store } = host;
  const { outreach, emailOutreachDb, sentEmails } = options;
  const file = openActivityStore(store.userDataDir);
  const openReader = () => createReader({ userDataDir: store.userDataDir, sentEmails });
  const reader = openReader();
  let importing = Promise.resolve();

  const known = (): KnownAgent[] =>
    store.loadAgents().map((agent) => ({
      agent,
      stateFile: usesDurableOutreachHistory(agent) ? undefined : store.getStateFile(agent.id, agent.platform),
    }));

  /** Another thread does the reading. The main thread stores the results between its other tasks. */
  async function copyAll(): Promise<void> {
    let found = await reader.ask('search', tryOrLog('agents for the activity log', known) ?? []);
    while (found.length > 0) {
      tryOrLog('actions on file', () => file.recordMany(found));
      await nextTask();
      found = await reader.ask('more');
    }
  }

  function syncAllAgents(): Promise<void> {
    // Opening the databases here upgrades files of earlier versions, since the other thread may only read.
    tryOrLog('messages for the activity log', outreach.getDb);
    tryOrLog('e-mails for the activity log', () => emailOutreachDb?.getDb());
    importing = importing.then(copyAll).catch(() => {});
    return importing;
  }

  return {
    ...file,
    persistAgentActivity(agent, runId, since = Infinity) {
      if (!agent?.id || usesDurableOutreachHistory(agent)) return;
      tryOrLog('actions on file', () => {
        const actions = loggedActions(store.getStateFile(agent.id, agent.platform), agent);
        // If Analytics was opened during the run, some actions were already copied without the run's id. They
        // are copied again.
        const first = Math.min(file.latestActionTs(agent.id), since);
        const fresh = actions.filter(({ ts }) => Number(ts) >= first);
        file.recordMany(fresh.map((action) => (Number(action.ts) >= since ? { ...action, runId } : action)));
      });
    },
    syncAllAgents,
    close() {
      file.close();
      reader.close();
    },
    handlers: analyticsRequests(host, { file, reader, openReader, syncAllAgents }),
  };
}
