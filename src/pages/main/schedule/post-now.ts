// Publishes a planned text now, after some seconds in which the user can still cancel.

import { answerTo, type CalendarEvent } from '../../../shared/shared.ts';
import { dayOf } from './days.ts';
import { refreshCalendar } from './feed.ts';
import { showCalendarToast } from './toasts.ts';
import { calendarChanged, view } from './view.ts';

const SECOND_THOUGHTS_MS = 5000;

export function postNow(event: CalendarEvent): void {
  const { id, ts } = event;
  // While an item is in `posting`, further calls for it are ignored, so a double click does not
  // start a second countdown.
  if (view.posting.has(id)) return;
  // `finally` calls back in a later microtask, so the deletion comes after the `set` below, even
  // if `publish` ends early.
  const posted = publish(event).finally(() => {
    view.posting.delete(id);
    calendarChanged([dayOf(ts)]);
  });
  view.posting.set(id, posted);
  calendarChanged([dayOf(ts)]);
}

async function publish({ id, agentId }: CalendarEvent): Promise<void> {
  if (await thinksBetter()) return;
  const answer = await answerTo(tarvo.executeScheduledItemNow({ agentId, itemId: id }));
  await refreshCalendar();
  if (!answer.ok) showCalendarToast(answer.error || 'Could not publish.');
  else if (answer.skipped) showCalendarToast('You had answered there yourself, so nothing was posted.');
  else showCalendarToast('Posted.');
}

/**
 * Resolves to true only if the user clicks Cancel before the five seconds end; the first call of
 * `resolve` wins. Closing the toast does not cancel, since it is then removed without running its
 * callback.
 */
function thinksBetter(): Promise<boolean> {
  return new Promise((resolve) => {
    showCalendarToast('Posting…', () => resolve(true), { label: 'Cancel', shownMs: SECOND_THOUGHTS_MS });
    setTimeout(resolve, SECOND_THOUGHTS_MS, false);
    // If the user leaves the page, the text is still published.
    addEventListener('beforeunload', () => resolve(false), { once: true });
  });
}
