// The dialog for a planned run, or for its result.

import { html, nothing } from 'lit-html';
import { answerTo, type CalendarEvent, MINUTE, messageOf, platformLabel } from '../../../../shared/shared.ts';
import {
  dateTimeLabel,
  hasUserMovedOnSince,
  icon,
  type Overlay,
  platformBrand,
  workButton,
} from '../../../kit/kit.ts';
import { activateTab } from '../../tabs.ts';
import { refreshCalendar } from '../feed.ts';
import { isUndone, showCalendarToast } from '../toasts.ts';
import { isReplyAgent } from '../writers.ts';
import { closeButton, type EventOf, openDetail, scheduledMeta } from './frame.ts';

type Run = EventOf<'scheduled-run'>;
type Open = (event: CalendarEvent) => void;

/**
 * Statuses without an entry, such as a run that is still planned, show no banner in the dialog.
 */
const OUTCOMES: Partial<Record<Run['status'], string>> = {
  failed: 'This run failed.',
  'no-action': 'The agent looked around and found nothing worth a post.',
  fired: 'The agent is at work on it right now.',
};

export function openRun(run: Run, open: Open): void {
  const { status, title, platform, context } = run;
  const label = platformLabel(platform);
  // A failed run does not count as over, so it can still be cancelled and, for a reply agent, Find
  // Target stays available. Only these two statuses reduce the dialog to a close button.
  const isOver = status === 'no-action' || status === 'fired';
  const findsTarget = isReplyAgent(run) && !isOver;
  const outcome = () =>
    status === 'no-action'
      ? context.note || OUTCOMES[status]
      : `${OUTCOMES[status]} ${context.error || context.note}`;
  // The callbacks reach the dialog through closures because `modal` has no value until
  // `openDetail` returns. Reading it directly in these options would throw.
  const modal: Overlay = openDetail({
    title,
    look: status === 'failed' ? 'bad' : 'accent',
    meta: isOver
      ? () =>
          html`<b>${run.agentName}</b> <span>${platformBrand(platform).name}</span> <span>${dateTimeLabel(run.ts)}</span>`
      : scheduledMeta(run, () => modal.draw()),
    body: () => html`
      ${OUTCOMES[status] ? html`<p class="banner ${status === 'failed' ? 'bad' : ''}"><span>${outcome()}</span></p>` : nothing}
      ${
        findsTarget
          ? html`<p>Scheduled ${label} run. Click <b>Find Target</b> to find a post to reply to and draft content you can review before it goes out at this time.</p>`
          : isOver
            ? nothing
            : html`<p>Scheduled ${label} run.</p>`
      }`,
    actions: () =>
      isOver
        ? closeButton(() => modal)
        : html`${workButton({ label: 'Cancel run', look: 'quiet', run: () => cancelRun(run, () => modal.close()) })}
          ${
            findsTarget
              ? html`<button class="button primary" @click=${() => {
                  modal.close();
                  generateForRun(run, open);
                }}>${icon('sparkle')}Find Target</button>`
              : closeButton(() => modal)
          }`,
  });
}

/**
 * Closes the dialog only if the cancellation succeeded. After a failure it stays open behind the
 * toast, so the user can try again.
 */
export async function cancelRun({ agentId, agentName, id, ts }: Run, close: () => void): Promise<void> {
  const answer = await answerTo(tarvo.cancelScheduledRun({ agentId, id }));
  // Runs before the answer is checked, so the calendar is read again after a failed attempt too.
  await refreshCalendar();
  if (!answer.ok) return showCalendarToast(answer.error || 'Could not cancel this run.');
  close();
  const again = async () => {
    await isUndone(tarvo.scheduleAgentRun({ agentId, runAt: ts }));
    await refreshCalendar();
  };
  // Undo schedules a new run for the same agent and time, so it is offered only while that time is
  // still ahead.
  showCalendarToast(`${agentName} will not run then.`, ts > Date.now() ? again : undefined);
}

/** The time for the user to read the draft before it is published. */
const READING_MS = 15 * MINUTE;

/**
 * The agent looks for a post to answer while the user can watch. The user can then read the reply before it
 * is published.
 */
async function generateForRun(run: Run, open: Open): Promise<void> {
  const { id: runId, agentId, agentName, platform, title, ts } = run;
  // A function, because the limit moves on with the clock and is needed again after the draft is
  // written.
  const earliest = () => Date.now() + READING_MS;
  const askedAt = Date.now();
  activateTab('browser');
  let scheduledAt = Math.max(ts, earliest());
  // A rejected call becomes the same shape as a refused one, so the single `ok` check below covers
  // both.
  const answer = await tarvo
    .generateRunDraft({ agentId, runId, scheduledAt })
    .catch((error) => ({ ok: false as const, error: messageOf(error) || 'Could not generate. Try again.' }));
  /** If the user is now doing something else, a toast offers to open the reply. */
  const show = (event: CalendarEvent, message: string) => {
    const openIt = () => {
      activateTab('calendar');
      open(event);
    };
    if (hasUserMovedOnSince(askedAt)) return showCalendarToast(message, openIt, { label: 'Open' });
    if (!answer.ok) showCalendarToast(message);
    openIt();
  };
  if (!answer.ok) return show(run, answer.error || 'Could not find a target. Try again.');
  const { draft } = answer;
  const { type } = draft;
  // An item in the answer is used as it is, and the saving below is skipped. Otherwise one is
  // built from the draft, with an id made from the agent and the current time if the draft has
  // none.
  const item = answer.item ?? {
    id: draft.id || `gen-${agentId}-${Date.now()}`,
    type,
    content: draft.content,
    scheduledAt,
    context: { ...draft.context, type },
    awaitsApproval: true,
  };
  // The order matters: the run is cancelled only once its draft is stored. If saving fails, the
  // function stops here and the planned run remains.
  if (!answer.item) {
    const saved = await answerTo(tarvo.saveScheduledItem({ agentId, item }));
    if (!saved.ok) return showCalendarToast(saved.error || 'Could not keep this draft.');
    await answerTo(tarvo.cancelScheduledRun({ agentId, id: runId, reason: 'converted' }));
  }
  // Writing the draft used up part of the reading time. For a run at 10:00 requested at 9:50, the
  // first value is 10:05; if the draft is ready at 9:53, the post moves to 10:08.
  if (scheduledAt < earliest()) {
    scheduledAt = earliest();
    await answerTo(tarvo.rescheduleScheduledItem({ agentId, id: item.id, scheduledAt }));
  }
  await refreshCalendar();
  // Built by hand so that the dialog can open without looking the event up in the calendar. It
  // takes `scheduledAt` from the variable, since `item` may still hold the time before the move.
  const found: CalendarEvent = {
    kind: 'scheduled-post',
    status: 'scheduled',
    id: item.id,
    ts: scheduledAt,
    content: item.content,
    agentId,
    agentName,
    platform,
    title,
    context: { ...item.context, type, awaitsApproval: item.awaitsApproval },
  };
  show(found, `${agentName} has written a reply for you to read.`);
}
