// A snapshot of all schedules, for users and for the model that proposes changes.

import { createHash } from 'node:crypto';
import {
  type Agent,
  type CatalogItem,
  type Ms,
  runMode,
  type ScheduleCatalog,
  type ScheduledRun,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import { cadenceMinutes, recurringRule } from './next-run.ts';
import { readRuns } from './runs-file.ts';
import { temporaryGroups } from './windows.ts';

/** The schedules of one agent, or of every agent when none is named. */
export function readCatalog(
  store: Pick<Store, 'loadAgents' | 'loadScheduledRuns'>,
  agentId?: string | null,
): ScheduleCatalog {
  const now = Date.now();
  const runsOf = readRuns(store);
  // An empty id counts as none, and an id that matches no agent gives an empty list, not an error.
  const items = store
    .loadAgents()
    .filter(({ id }) => !agentId || id === agentId)
    .map((agent) => itemOf(agent, runsOf(agent.id), now));
  // The revision hashes the items only. `now` stays outside the hash, so the passing of time alone
  // changes the revision only where it changes an item, such as its next run. Reading one agent
  // and reading several give different revisions, so compare only catalogs of the same scope.
  return {
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'local',
    now,
    items,
    revision: createHash('sha256').update(JSON.stringify(items)).digest('hex').slice(0, 16),
  };
}

function itemOf(agent: Agent, runs: ScheduledRun[], now: Ms): CatalogItem {
  return {
    agentId: agent.id,
    agentName: agent.personaName || 'Agent',
    platform: agent.platform,
    mode: runMode(agent),
    schedulerOn: Boolean(agent.schedulerOn),
    recurring: recurringEntry(agent),
    temporary: temporaryGroups(runs, now),
  };
}

export const continuousId = (agentId: string) => `continuous-${agentId}`;

function recurringEntry(agent: Agent): CatalogItem['recurring'] {
  // A missing time and 0 both become null.
  const nextRunAt = agent.nextRunAt || null;
  const rule = recurringRule(agent);
  // Comes before the check of `schedulerOn`, so a rule stays listed while its agent is switched
  // off. Without a rule, a switched-off agent has no recurring entry.
  if (rule) return { ...rule, nextRunAt };
  if (!agent.schedulerOn) return null;
  return {
    id: continuousId(agent.id),
    type: 'continuous',
    enabled: true,
    frequencyMinutes: cadenceMinutes(agent),
    revision: agent.automationRevision || 1,
    nextRunAt,
  };
}
