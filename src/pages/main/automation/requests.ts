// Requests about schedules. The main process checks each change, and refuses those that are based on an
// outdated version.

import { type CatalogItem, type IpcResult, messageOf, StaleError } from '../../../shared/shared.ts';
import { alertDialog } from '../../kit/kit.ts';
import { readAgent } from '../state.ts';
import { readWindows } from './windows.ts';

/** Turns a refusal into an error with a message for the user. */
export async function valueOrThrow<T>(request: Promise<IpcResult<T>>): Promise<T> {
  const answer = await request;
  if (!answer.ok) {
    const error = answer.error || 'Could not update automation';
    throw answer.isStale ? new StaleError(error) : new Error(error);
  }
  return answer;
}

export type Schedules = Pick<CatalogItem, 'recurring' | 'temporary' | 'schedulerOn'>;

export async function readSchedules(agentId: string): Promise<Schedules> {
  const { catalog } = await valueOrThrow(tarvo.getAutomationCatalog(agentId));
  return catalog.items[0] ?? { recurring: null, temporary: [], schedulerOn: false };
}

export type ScheduleAction = 'pause' | 'resume' | 'cancel';

export function changeSchedule(
  agentId: string,
  schedule: { id: string; revision: number },
  action: ScheduleAction,
): Promise<unknown> {
  const { id: scheduleId, revision: expectedRevision } = schedule;
  return valueOrThrow(tarvo.mutateAutomationSchedule({ agentId, scheduleId, action, expectedRevision }));
}

export async function sayRefusal(request: Promise<unknown>): Promise<void> {
  await request.catch((error) => alertDialog(messageOf(error)));
}

/** Updates the card even after a refusal, so that the next attempt is based on the current version. */
export async function attempt(agentId: string, change: Promise<unknown>): Promise<void> {
  await sayRefusal(change);
  await refreshAutomation(agentId);
}

export async function refreshAutomation(agentId: string): Promise<void> {
  await readWindows(agentId);
  await readAgent(agentId);
}
