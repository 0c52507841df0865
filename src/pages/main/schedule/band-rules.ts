// The times in which agents run, by a rule or in a one-time window, as segments of days. Pure functions.

import type { CatalogItem, TemporaryWindow } from '../../../shared/shared.ts';
import { dayOf, minuteOf, momentOn, weekdayOf } from './days.ts';

const DAY_MINUTES = 1440;
const MAX_COLUMNS = 4;

type Rule = Extract<CatalogItem['recurring'], { type: 'recurring' }> | TemporaryWindow;

/** The part of a day in which an agent runs. */
export interface Segment {
  item: CatalogItem;
  rule: Rule;
  /** Minutes after midnight. The end is exclusive. */
  startMin: number;
  endMin: number;
}

export interface Placed extends Segment {
  column: number;
  columns: number;
}

/** Null for an invalid time. */
function toMinutes(clock: string): number | null {
  const [, hours, minutes] = /^(\d{1,2}):(\d\d)$/.exec(clock.trim()) ?? [];
  if (!hours || Number(hours) > 23 || Number(minutes) > 59) return null;
  return Number(hours) * 60 + Number(minutes);
}

export function segmentsForDay(item: CatalogItem, day: number): Segment[] {
  return [...recurringParts(item, day), ...item.temporary.map((rule) => ({ rule, span: partOf(rule, day) }))]
    .filter(({ span: [start, end] }) => end > start)
    .map(({ rule, span: [startMin, endMin] }) => ({ item, rule, startMin, endMin }));
}

type Span = [start: number, end: number];

/** For a rule over midnight, the part after midnight belongs to the day before. */
function recurringParts({ recurring: rule }: CatalogItem, day: number): { rule: Rule; span: Span }[] {
  if (rule?.type !== 'recurring') return [];
  const [start, end] = [toMinutes(rule.startTime), toMinutes(rule.endTime)];
  if (start === null || end === null) return [];
  const runsOn = (one: number) => rule.daysOfWeek.includes(weekdayOf(one));
  const spans: Span[] = [];
  if (runsOn(day)) spans.push(start === end ? [0, DAY_MINUTES] : [start, end > start ? end : DAY_MINUTES]);
  if (end < start && runsOn(day - 1)) spans.push([0, end]);
  return spans.map((span) => ({ rule, span }));
}

function partOf({ startsAt, endsAt }: TemporaryWindow, day: number): Span {
  const isHere = endsAt > startsAt && startsAt < momentOn(day + 1) && endsAt > momentOn(day);
  if (!isHere) return [0, 0];
  return [
    dayOf(startsAt) < day ? 0 : minuteOf(startsAt),
    dayOf(endsAt) > day ? DAY_MINUTES : minuteOf(endsAt),
  ];
}

/** Places segments next to each other that overlap, directly or through others. */
export function sideBySide(segments: Segment[]): Placed[] {
  const clusters: Segment[][] = [];
  let until = -1;
  for (const segment of segments.toSorted((a, b) => a.startMin - b.startMin || a.endMin - b.endMin)) {
    if (segment.startMin >= until) clusters.push([]);
    clusters.at(-1)?.push(segment);
    until = Math.max(until, segment.endMin);
  }
  return clusters.flatMap((cluster) => {
    const columns = Math.min(cluster.length, MAX_COLUMNS);
    return cluster.map((segment, index) => ({ ...segment, columns, column: Math.min(index, columns - 1) }));
  });
}

/** Includes a run at the end of the segment. */
export function runCount({ startMin, endMin, rule }: Segment): number {
  const every = Number(rule.frequencyMinutes) || 0;
  return every > 0 && endMin > startMin ? Math.floor((endMin - startMin) / every) + 1 : 0;
}

/** A rule can be paused alone, or together with its agent. */
export function isPaused({ item, rule }: Pick<Segment, 'item' | 'rule'>): boolean {
  return !rule.enabled || (rule.type === 'recurring' && !item.schedulerOn);
}
