// Cards for schedules in a chat: changes that the model proposes, and the current schedules.

import {
  type AgentEditTurn,
  type AutomationOperation,
  type CatalogItem,
  MINUTE,
  type ScheduleCatalog,
  several,
  type TemporaryWindow,
} from '../../../shared/shared.ts';
import {
  addListCard,
  addProposal,
  type Chat,
  dayLabel,
  frequencyLabel,
  recurringSummary,
  timeLabel,
  windowSummary,
} from '../../kit/kit.ts';
import { state } from '../state.ts';
import { valueOrThrow } from './requests.ts';

/** `applied` is called after the changes were applied. */
export function proposeSchedules(
  chat: Chat,
  { operations }: NonNullable<AgentEditTurn['automationChanges']>,
  catalog: ScheduleCatalog,
  applied: () => Promise<unknown>,
): void {
  // The operations come from the model's answer, so their shape is checked at run time. Without
  // any there is nothing to apply, and no card is added.
  if (!Array.isArray(operations) || operations.length === 0) return;
  addProposal(chat, {
    title: 'Proposed automation change',
    rows: operations.flatMap((operation): [string, string][] => [
      ['Current', currentOperationSummary(operation, catalog)],
      ['Proposed', operationSummary(operation, catalog)],
    ]),
    apply: 'Apply changes',
    waiting: 'Applying…',
    // If the changes are refused, valueOrThrow throws and `applied` is not called.
    async run() {
      await valueOrThrow(tarvo.applyAutomationChanges({ operations }));
      await applied();
      return null;
    },
  });
}

/** Shows the schedules of these agents; without any, those of all agents. */
export function showSchedules(chat: Chat, agentIds: string[], { items }: ScheduleCatalog): void {
  // Agents without a rule or a window pass this filter but add no rows. When no rows remain, the
  // card gets the text for an empty list.
  const wanted = items.filter(({ agentId }) => agentIds.length === 0 || agentIds.includes(agentId));
  const rows = wanted.flatMap((item): [string, string][] => [
    ...(item.recurring ? [[item.agentName, ruleSummary(item)] as [string, string]] : []),
    ...item.temporary.map((window): [string, string] => [item.agentName, windowSummary(window)]),
  ]);
  addListCard(chat, 'Scheduled automations', rows, 'No automations are currently scheduled.');
}

function ruleSummary({ agentId, platform, recurring, schedulerOn }: CatalogItem): string {
  // Prefers the agent from the page's state. One that is not in the map is described with the
  // platform and scheduler state from the catalog.
  return recurringSummary(recurring, state.agentsMap.get(agentId) ?? { platform, schedulerOn });
}

const itemFor = ({ agentId }: AutomationOperation, { items }: ScheduleCatalog) =>
  items.find((item) => item.agentId === agentId);

function operationSummary(operation: AutomationOperation, catalog: ScheduleCatalog): string {
  const { type, agentId, scheduleId = '' } = operation;
  const agent = state.agentsMap.get(agentId);
  // Falls through on empty names too, and ends with the id, so that a row always has something to
  // call the agent.
  const name = itemFor(operation, catalog)?.agentName || agent?.personaName || agentId;
  // The details may sit in a nested `schedule` or directly on the operation; both are read the
  // same way from here on.
  const schedule = operation.schedule ?? operation;
  const { frequencyMinutes = 0, startsAt = 0, endsAt = 0 } = schedule;
  if (type.includes('temporary')) {
    // Both ends count as runs, hence the 1. From 9:00 to 10:00 every 20 minutes is 60 / 20 + 1 = 4
    // runs: 9:00, 9:20, 9:40 and 10:00. With an end at 10:10 it is still 4, because the remainder
    // is cut off.
    const count = Math.floor((endsAt - startsAt) / (frequencyMinutes * MINUTE)) + 1;
    const window: Pick<TemporaryWindow, 'startsAt' | 'endsAt' | 'frequencyMinutes'> = {
      startsAt,
      endsAt,
      frequencyMinutes,
    };
    return `${name}: ${windowSummary(window)} · ${several(count, 'run')}`;
  }
  if (type.includes('recurring')) {
    const { daysOfWeek = [], startTime = '', endTime = '' } = schedule;
    const hours = `${timeLabel(startTime)}–${timeLabel(endTime)}`;
    return `${name}: ${dayLabel(daysOfWeek)} · ${hours} · ${frequencyLabel(frequencyMinutes)}`;
  }
  if (type === 'cancel_occurrence') return `${name}: cancel one scheduled occurrence`;
  if (type === 'start_continuous') {
    // The agent's own interval is in hours, the label needs minutes: 2 hours give 120. An interval
    // that is missing, 0 or not a number counts as 4 hours, so 240. It is used only if the
    // operation names none.
    const own = (Number(agent?.postFreqHrs) || 4) * 60;
    return `${name}: start now and run ${frequencyLabel(operation.frequencyMinutes ?? own)}`;
  }
  // Any other type is shown by its own words, with underscores as spaces. The trim removes the
  // space that is left when there is no schedule id.
  return `${name}: ${type.replaceAll('_', ' ')} ${scheduleId}`.trim();
}

function currentOperationSummary(operation: AutomationOperation, catalog: ScheduleCatalog): string {
  const item = itemFor(operation, catalog);
  const { type, scheduleId } = operation;
  // Starting continuously affects the agent's rule whatever id it carries, so it is matched by
  // type; other operations must name the rule's id. Failing that, the id is looked up among the
  // windows.
  if (item?.recurring && (type === 'start_continuous' || item.recurring.id === scheduleId))
    return ruleSummary(item);
  const window = item?.temporary.find(({ id }) => id === scheduleId);
  return window ? windowSummary(window) : 'No existing schedule';
}
