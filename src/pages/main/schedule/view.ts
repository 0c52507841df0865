// What the calendar shows, and who is told when that changes.

import type { CalendarEvent, LiveAgent, ScheduleCatalog } from '../../../shared/shared.ts';
import { isLiveAgent, state } from '../state.ts';
import { agentColor } from './colors.ts';
import { dayOf, weekOf } from './days.ts';

export const view = {
  /** Any day of the week that is shown. */
  day: dayOf(Date.now()),
  catalog: null as ScheduleCatalog | null,
  /** The events could not be read. */
  hasFailed: false,
  /** In a narrow window, the agents show only when the user opens them. */
  isRailOpen: false,
  /** Agents that the user has hidden. New agents show. */
  hidden: new Set<string>(),
  /** The event that is being moved, and its time for now. */
  carried: null as { event: CalendarEvent; to: number } | null,
  /** The hours of a day that are being chosen, including the last one. */
  block: null as { day: number; first: number; last: number } | null,
  /** Items that the user is publishing right now, until the calendar shows the result. */
  posting: new Map<string, Promise<void>>(),
};

/** How many weeks are kept: a user who goes back to one sees it at once, before it is read again. */
const MOST_WEEKS = 12;
/** Events as they were read last, by week, then by day. */
const weeks = new Map<number, Map<number, CalendarEvent[]>>();

export const shownWeek = () => weekOf(view.day);
export const shownDays = () => Array.from({ length: 7 }, (_, index) => shownWeek() + index);

export function forgetEvents(): void {
  weeks.clear();
}

export function setEvents(week: number, events: CalendarEvent[]): void {
  if (weeks.size > MOST_WEEKS) weeks.clear();
  weeks.set(
    week,
    Map.groupBy(events, ({ ts }) => dayOf(ts)),
  );
}

/** The events of a day in the order of their times. */
export function eventsOn(day: number): CalendarEvent[] {
  const nobody = hasNobody();
  const events = weeks.get(shownWeek())?.get(day) ?? [];
  return events.filter(({ agentId }) => nobody || !view.hidden.has(agentId));
}

export function findEvent(id: string): CalendarEvent | undefined {
  for (const events of weeks.get(shownWeek())?.values() ?? []) {
    const found = events.find((event) => event.id === id);
    if (found) return found;
  }
  return undefined;
}

/** The e-mail workspace's business profile is left out: it never runs. */
export function listedAgents(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isLiveAgent);
}

/** The agents that the user has not hidden; if all are hidden, every agent shows. */
export function shownAgents(): LiveAgent[] {
  return hasNobody() ? listedAgents() : listedAgents().filter(({ id }) => !view.hidden.has(id));
}

const hasNobody = () => listedAgents().every(({ id }) => view.hidden.has(id));

export function colorOf(agentId: string): string {
  return agentColor(state.agentsMap.get(agentId) ?? { id: agentId });
}

type Listener = (days?: number[]) => void;
let listener: Listener = () => {};

/** Called with the days that have changed, or with none when everything has. */
export function onCalendarChange(draw: Listener): void {
  listener = draw;
}

export function calendarChanged(days?: number[]): void {
  listener(days);
}
