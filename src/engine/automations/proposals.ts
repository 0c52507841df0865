// Changes to schedules that are proposed together: the model suggests them in a chat, and they are applied
// when the user agrees. All of them are checked against the current schedules before the first one is
// applied.

import type { AutomationOperation, CatalogItem, IpcResult, ScheduleCatalog } from '../../shared/shared.ts';
import {
  expectRevision,
  normalizeRecurring,
  normalizeTemporary,
  validatePlatformFrequency,
} from './rules.ts';
import type { ScheduleAction, Schedules } from './schedules.ts';

/**
 * Called without an id to check operations that may concern several agents, and with one to read a
 * single agent's item.
 */
export type ReadCatalog = (agentId?: string | null) => ScheduleCatalog;

/** Applies nothing. Throws a message about the first mistake. */
export function validateOperations(
  operations: AutomationOperation[],
  getCatalog: ReadCatalog,
): ScheduleCatalog {
  // An empty list is refused as well, so that agreeing to a proposal without changes is not
  // reported as a success.
  if (!Array.isArray(operations) || operations.length === 0) {
    throw new Error('No automation changes supplied');
  }
  // One catalog serves all the checks, so each operation is compared with the state before the
  // proposal, not with the effects of the operations ahead of it.
  const catalog = getCatalog();
  const targets = new Set<string>();
  for (const operation of operations) {
    const item = catalog.items.find(({ agentId }) => agentId === operation?.agentId);
    if (!item) throw new Error('Automation operation targets an unknown agent');
    if (operation.scheduleId) {
      // Two operations on one schedule would name the same revision, but the first raises it when
      // applied, so the second would fail halfway through the proposal. Operations without a
      // `scheduleId`, such as creating ones, are not compared.
      const target = `${operation.agentId}:${operation.scheduleId}`;
      if (targets.has(target)) throw new Error('A proposal cannot modify the same schedule more than once');
      targets.add(target);
    }
    validate(operation, item);
  }
  return catalog;
}

function validate(operation: AutomationOperation, item: CatalogItem): void {
  const { type, agentId, scheduleId, runId } = operation;
  const { platform, recurring, temporary } = item;
  const current = [recurring, ...temporary].find((schedule) => schedule && schedule.id === scheduleId);
  // Cancelling an occurrence is exempt because it is identified by its `runId`, which is checked
  // at the end.
  if (scheduleId && !current && type !== 'cancel_occurrence') {
    throw new Error('A proposed schedule no longer exists');
  }
  // `Number` turns a missing revision into NaN, which equals no revision and is refused. Passed on
  // as undefined, it would be accepted by `expectRevision`.
  if (current) expectRevision(current.revision, Number(operation.expectedRevision));
  // The catalog's `recurring` entry can be of another type, and such an entry does not stop the
  // agent from getting a rule.
  if (type === 'create_recurring' && recurring?.type === 'recurring') {
    throw new Error('This agent already has a recurring schedule; update it instead');
  }

  // The settings may be nested in `schedule` or stand directly on the operation. `apply` reads
  // them in the same way.
  const input = operation.schedule ?? operation;
  if (type === 'create_recurring' || type === 'update_recurring') {
    // The normalizer is called for the errors it throws. Of its result only the frequency is used,
    // for the platform's own limit; the rule itself is built again when it is saved.
    validatePlatformFrequency(platform, normalizeRecurring(input, agentId).frequencyMinutes);
  } else if (type === 'create_temporary_window' || type === 'update_temporary_window') {
    validatePlatformFrequency(platform, normalizeTemporary(input, agentId).frequencyMinutes);
  } else if (type === 'start_continuous') {
    // The 60 serves this check only. `apply` passes the frequency on as it was given, so without
    // one the agent keeps its pace.
    validatePlatformFrequency(platform, operation.frequencyMinutes ?? 60);
  } else if (type === 'cancel_occurrence') {
    const isPending = temporary.some(({ futureRunIds }) => futureRunIds.includes(runId ?? ''));
    if (!isPending) throw new Error('A proposed occurrence no longer exists');
  }
}

/** Stops at the first change that fails. Earlier ones stay applied. */
export function applyOperations(
  operations: AutomationOperation[],
  schedules: Schedules,
  getCatalog: ReadCatalog,
): IpcResult<{ results: unknown[]; catalog: ScheduleCatalog }> {
  // Checked again here because schedules may have changed between the suggestion and the user's
  // consent.
  validateOperations(operations, getCatalog);
  const results = operations.map((operation) => apply(operation, schedules, getCatalog));
  // The catalog is read anew, so that it shows the schedules after all changes.
  return { ok: true, results, catalog: getCatalog() };
}

const ACTIONS: Record<string, ScheduleAction> = {
  pause_schedule: 'pause',
  resume_schedule: 'resume',
  cancel_schedule: 'cancel',
};

function apply(operation: AutomationOperation, schedules: Schedules, getCatalog: ReadCatalog): unknown {
  const { type, agentId, runId = '', frequencyMinutes } = operation;
  const input = operation.schedule ?? operation;
  switch (type) {
    case 'create_recurring':
      // Revision 0 stands for "no rule yet". If the agent has received one in the meantime, with
      // revision 1 or higher, `saveRecurring` refuses instead of overwriting it.
      return schedules.saveRecurring(agentId, input, 0);
    case 'update_recurring':
      return schedules.saveRecurring(agentId, input, target(operation).revision);
    case 'create_temporary_window':
      return schedules.saveTemporary(agentId, input);
    case 'update_temporary_window': {
      const { scheduleId, revision } = target(operation);
      // The `scheduleId` makes this an update. Without it, `saveTemporary` would create a second
      // window.
      return schedules.saveTemporary(agentId, input, scheduleId, revision);
    }
    case 'pause_schedule':
    case 'resume_schedule':
    case 'cancel_schedule': {
      const { scheduleId, revision } = target(operation);
      return schedules.mutateSchedule(agentId, scheduleId, ACTIONS[type], revision);
    }
    case 'cancel_occurrence':
      return schedules.cancelOccurrence(agentId, runId);
    case 'start_continuous':
      return schedules.startContinuous(agentId, frequencyMinutes);
    case 'pause_all':
      return pauseAll(agentId, schedules, getCatalog);
    default:
      throw new Error(`Unsupported automation operation: ${type}`);
  }
}

/** The schedule that an operation changes, with the revision on which the proposal is based. */
function target({ type, scheduleId, expectedRevision }: AutomationOperation) {
  if (!scheduleId) throw new Error(`${type} requires a scheduleId`);
  const revision = Number(expectedRevision);
  // `expectRevision` accepts everything when no revision is given, so a proposal has to name one
  // before it may change an existing schedule.
  if (!Number.isInteger(revision)) {
    throw new Error(`${type} requires the schedule revision shown in the proposal`);
  }
  return { scheduleId, revision };
}

/**
 * Passes no revisions, so it pauses the schedules as they are now. Taking `mutateSchedule` out of
 * its object works because it does not use `this`.
 */
function pauseAll(agentId: string, { mutateSchedule }: Schedules, getCatalog: ReadCatalog): void {
  const [{ recurring, temporary }] = getCatalog(agentId).items;
  if (recurring) mutateSchedule(agentId, recurring.id, 'pause');
  for (const { id, enabled } of temporary) {
    // Windows that are already paused are left out, since pausing them again would only raise
    // their revision.
    if (enabled) mutateSchedule(agentId, id, 'pause');
  }
}
