// Changes that the user makes to planned items. Every change can be undone. If the chosen time has passed,
// the user has to confirm, since the item then starts immediately.

import {
  answerTo,
  type CalendarEvent,
  type IpcResult,
  type LiveAgent,
  MINUTE,
} from '../../../shared/shared.ts';
import { confirmDialog, dateTimeLabel, orWaits } from '../../kit/kit.ts';
import { accountName, accountText, agentName } from '../agent-name.ts';
import { state } from '../state.ts';
import { carry } from './block-mark.ts';
import { refreshCalendar } from './feed.ts';
import { isUndone, showCalendarToast } from './toasts.ts';
import { view } from './view.ts';

/** The current minute has not passed yet. */
const hasPassed = (at: number) => at <= Date.now() - MINUTE;

export async function agreesToTime(at: number): Promise<boolean> {
  if (!hasPassed(at)) return true;
  return confirmDialog(`${dateTimeLabel(at)} has passed, so this would start at once.`, { yes: 'Start now' });
}

/** Returns whether the event was moved. */
export async function moveEvent(event: CalendarEvent, to: number): Promise<boolean> {
  const mark = `[data-event="${CSS.escape(event.id)}"]`;
  const hasFocus = document.activeElement?.matches(mark);
  const isNews = to !== event.ts && (await agreesToTime(to));
  const answer = isNews ? await answerTo(reschedule(event, to)) : undefined;
  const { carried } = view;
  await refreshCalendar();
  if (view.carried === carried) carry(null);
  // If the day has changed, the event's element is a new one and needs the focus.
  if (hasFocus && document.activeElement === document.body)
    document.querySelector<HTMLElement>(mark)?.focus();
  if (!answer) return false;
  if (!answer.ok) {
    showCalendarToast(answer.error || 'Could not move this.');
    return false;
  }
  const back = async () => {
    await isUndone(reschedule(event, event.ts));
    await refreshCalendar();
  };
  // There is no "Undo" if the old time has passed, since the event would start immediately.
  showCalendarToast(
    (hasPassed(to) ? 'Starts now.' : `Moved to ${dateTimeLabel(to)}${whoseEvent(event)}.`) +
      orWaits(answer.heldBack),
    event.ts > Date.now() ? back : undefined,
  );
  return true;
}

/** Continues a sentence about an event: ", as @northwind on X". */
export function whoseEvent(event: CalendarEvent): string {
  if (event.kind === 'scheduled-email') return `, to ${event.context.toEmail}`;
  const agent = state.agentsMap.get(event.agentId);
  return agent ? `, as ${accountName(agent)}` : '';
}

/** Changes the time of an event. A failed one is tried again at that time. */
export function reschedule(event: CalendarEvent, to: number): Promise<IpcResult<{ heldBack?: string }>> {
  const { kind, id, agentId, context, status } = event;
  if (kind === 'scheduled-run') return tarvo.rescheduleScheduledRun({ agentId, id, runAt: to });
  if (kind === 'scheduled-email')
    return tarvo.rescheduleEmail({ agentId, messageId: context.messageId, whenMs: to });
  // The user has agreed to publish it now. With its old time, a very late text would wait for a decision
  // again.
  const scheduledAt = Math.max(to, Date.now());
  if (status === 'failed') return tarvo.retryScheduledItem({ agentId, itemId: id, scheduledAt });
  return tarvo.rescheduleScheduledItem({ agentId, id, scheduledAt });
}

/** "Maya runs at noon, as @northwind on X." */
export const ofRun = (agent: LiveAgent, when: string): string =>
  `${agentName(agent)} ${when}${accountText(agent) && `, as ${accountName(agent)}`}.`;

export async function planRun(agent: LiveAgent, runAt: number): Promise<void> {
  const agentId = agent.id;
  if (!(await agreesToTime(runAt))) return;
  const answer = await answerTo(tarvo.scheduleAgentRun({ agentId, runAt }));
  await refreshCalendar();
  if (!answer.ok) return showCalendarToast(answer.error || 'Could not plan this run.');
  const when = hasPassed(runAt) ? 'starts now' : `runs ${dateTimeLabel(runAt)}`;
  showCalendarToast(ofRun(agent, when), async () => {
    await isUndone(tarvo.cancelScheduledRun({ agentId, id: answer.run.id }));
    await refreshCalendar();
  });
}
