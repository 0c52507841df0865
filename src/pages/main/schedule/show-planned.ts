// Opens a certain item of the calendar from other parts of the page.

import type { ScheduledItem } from '../../../shared/shared.ts';
import { activateTab } from '../tabs.ts';
import { dayOf } from './days.ts';
import { openEvent } from './details/details.ts';
import { refreshCalendar } from './feed.ts';
import { findEvent, view } from './view.ts';

export async function showPlanned(agentId: string, { id, scheduledAt }: ScheduledItem): Promise<void> {
  view.day = dayOf(scheduledAt);
  view.hidden.delete(agentId);
  activateTab('calendar');
  await refreshCalendar();
  const event = findEvent(id);
  if (event) openEvent(event);
}
