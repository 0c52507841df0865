// What the calendar shows, and whom it tells when that changes.

import type { CalendarEvent, LiveAgent, ScheduleCatalog } from '../../../shared/shared.ts';
import { isLiveAgent, state } from '../state.ts';
import { agentColor } from './colors.ts';
import { dayOf, weekOf } from './days.ts';

export const view = {
  /** A day of the week that shows. */
  day: dayOf(Date.now()),
  catalog: null as ScheduleCatalog | null,
  /** The events could not be read. */
  hasFailed: false,
  /** In a narrow window the agents stand above the week only on demand. */
  isRailOpen: false,
  /** Agents that the user took off the calendar. Who is new shows. */
  hidden: new Set<string>(),
  /** What is being moved, and where it stands for now. */
  carried: null as { event: CalendarEvent; to: number } | null,
  /** Hours of a day that are being chosen; the last one is part of it. */
  block: null as { day: number; first: number; last: number } | null,
  /** Items that the user publishes right now, until the calendar shows what came of it. */
  posting: new Map<string, Promise<void>>(),
};

/** Who turns back to one of them sees it at once, before it is read again. */
const MOST_WEEKS = 12;
/** As they were read last, by the week in which they are, then by day. */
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

/** In the order of their times. */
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

/** The e-mail workspace's business profile is nobody's agent. */
export function listedAgents(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isLiveAgent);
}

/** Without any choice everybody shows. */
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
