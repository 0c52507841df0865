// The state of the calendar, and its listeners.

import type { CalendarEvent, LiveAgent, ScheduleCatalog } from '../../../shared/shared.ts';
import { isLiveAgent, state } from '../state.ts';
import { agentColor } from './colors.ts';
import { dayOf, weekOf } from './days.ts';

export const view = {
  /** Any day of the visible week. */
  day: dayOf(Date.now()),
  catalog: null as ScheduleCatalog | null,
  /** The events could not be loaded. */
  hasFailed: false,
  /** In a narrow window, the list of agents is only visible after the user has opened it. */
  isRailOpen: false,
  /** Agents that the user has hidden. New agents are visible. */
  hidden: new Set<string>(),
  /** The event that is being moved, and its temporary time. */
  carried: null as { event: CalendarEvent; to: number } | null,
  /** The selected hours of a day, including the last one. */
  block: null as { day: number; first: number; last: number } | null,
  /** Items that are being published now, until the calendar shows the result. */
  posting: new Map<string, Promise<void>>(),
};

/** How many weeks are kept in memory, so that they can be shown at once when the user returns to them. */
const MAX_WEEKS = 12;
/** The loaded events by week and day. */
const weeks = new Map<number, Map<number, CalendarEvent[]>>();

export const shownWeek = () => weekOf(view.day);
export const shownDays = () => Array.from({ length: 7 }, (_, index) => shownWeek() + index);

export function forgetEvents(): void {
  weeks.clear();
}

export function setEvents(week: number, events: CalendarEvent[]): void {
  if (weeks.size > MAX_WEEKS) weeks.clear();
  weeks.set(
    week,
    Map.groupBy(events, ({ ts }) => dayOf(ts)),
  );
}

/** The events of a day, sorted by time. */
export function eventsOn(day: number): CalendarEvent[] {
  const nobody = filtered().every(isHidden);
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

/** The business profile is left out, since it never runs. */
export function listedAgents(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isLiveAgent);
}

/** E-mails are in the calendar, too, but their agent only writes them for the business profile. */
export const writesEmails = ({ platform }: Pick<LiveAgent, 'platform'>): boolean =>
  platform === 'email-outreach';

/** Everybody whose events the user can hide. */
export function filtered(): LiveAgent[] {
  return [...listedAgents(), ...[...state.agentsMap.values()].filter(writesEmails)];
}

const isHidden = ({ id }: LiveAgent) => view.hidden.has(id);

/** The agents that are not hidden. If all are hidden, all are shown. */
export function shownAgents(): LiveAgent[] {
  const shown = listedAgents().filter((agent) => !isHidden(agent));
  return shown.length > 0 ? shown : listedAgents();
}

export function colorOf(agentId: string): string {
  return agentColor(state.agentsMap.get(agentId) ?? { id: agentId });
}

type Listener = (days?: number[]) => void;
let listener: Listener = () => {};

/** Called with the days that have changed; without any, everything has. */
export function onCalendarChange(draw: Listener): void {
  listener = draw;
}

export function calendarChanged(days?: number[]): void {
  listener(days);
}
