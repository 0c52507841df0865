// What campaigns are made of, whoever makes them: the pages, an import, or a program outside.

import type { EmailSource, ResearchSchedule } from '../../shared/shared.ts';

export const DISCOVERY_SOURCE_IDS: readonly EmailSource[] = [
  'google-local',
  'product-hunt',
  'hacker-news',
  'github',
];

/** Whether the agent may look for people at this hour of the computer's day. A window nobody can read is open. */
export function inResearchWindow(now: Date, schedule: Partial<ResearchSchedule> | null | undefined): boolean {
  const minuteOf = (text: string) => {
    const [hours, minutes] = text.split(':').map(Number);
    return hours * 60 + minutes;
  };
  const start = minuteOf(schedule?.windowStart || '02:00');
  const end = minuteOf(schedule?.windowEnd || '07:00');
  if (!Number.isFinite(start + end) || start === end) return true;
  const minute = now.getHours() * 60 + now.getMinutes();
  return start < end ? start <= minute && minute < end : minute >= start || minute < end;
}

/** The known ones, each once; null when it is no list. */
export function sanitizeDiscoverySources(value: unknown): EmailSource[] | null {
  if (!Array.isArray(value)) return null;
  const ids = value.map((entry) => (typeof entry === 'string' ? entry.trim() : entry?.id));
  return [...new Set(ids.filter((id) => DISCOVERY_SOURCE_IDS.includes(id)))];
}
