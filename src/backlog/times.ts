// Decides when planned texts are published. Pure functions.

import {
  type DraftType,
  HOUR,
  MINUTE,
  type Ms,
  type PlatformKey,
  platformFacts,
  type ScheduledItem,
  todayKey,
} from '../shared/shared.ts';

/** The smallest distance between overdue items that get new times. */
const APART_MS = MINUTE;

type Items = readonly ScheduledItem[];

/**
 * Moves overdue items to new times that begin now and have the same distances as before; undefined if none is
 * overdue.
 */
export function spreadOverdue(items: Items, now: Ms): ScheduledItem[] | undefined {
  const isOverdue = ({ scheduledAt }: ScheduledItem) => scheduledAt < now;
  const overdue = items.filter(isOverdue).sort((a, b) => a.scheduledAt - b.scheduledAt);
  if (overdue.length === 0) return undefined;
  let at = now;
  const spread = overdue.map((item, index) => {
    const before = overdue[index - 1];
    if (before) at += Math.max(item.scheduledAt - before.scheduledAt, APART_MS);
    return moved(item, at);
  });
  return [...spread, ...items.filter((item) => !isOverdue(item))];
}

/**
 * Moves an overdue item to now, and later overdue ones by the same time. Returns the same list if the item is
 * not overdue.
 */
export function moveToNow(items: Items, id: string, now: Ms): Items {
  const index = items.findIndex((item) => item.id === id);
  const delay = now - items[index].scheduledAt;
  if (delay <= 0) return items;
  return items.map((item, place) =>
    place === index || (place > index && item.scheduledAt < now)
      ? moved(item, item.scheduledAt + delay)
      : item,
  );
}

/** An item with a new time, without the notes about its old one. */
export function moved(
  { note, _heldOn, _plannedFor, _isOpen, ...item }: ScheduledItem,
  scheduledAt: Ms,
): ScheduledItem {
  return { ...item, scheduledAt };
}

/** An item that is this late was not only waiting for the one before it. */
const LATE_MS = 10 * MINUTE;

/**
 * New times for due items of one kind after nothing could be published for a while, because the computer was
 * off or the day's limit was reached. They are `gap` apart, unless they were planned closer: an account that
 * publishes half a week's texts within minutes looks like a machine. Returns the same list when no item is
 * that late.
 */
export function catchUp(due: Items, gap: Ms, now: Ms): Items {
  if (!due.some(({ scheduledAt }) => now - scheduledAt > LATE_MS)) return due;
  const inOrder = due.toSorted((a, b) => a.scheduledAt - b.scheduledAt);
  let at = now;
  return inOrder.map((item, index) => {
    if (index > 0) at += Math.min(item.scheduledAt - inOrder[index - 1].scheduledAt, gap);
    return at > now ? moved(item, at) : item;
  });
}

const POST_GAP_MS = 60 * MINUTE;
const REPLY_GAP_MS = 45_000;

/** The time between two texts of an agent. */
export function gapBetween(type: DraftType, platform: PlatformKey): Ms {
  return type === 'post' || platformFacts(platform)?.rareReplies ? POST_GAP_MS : REPLY_GAP_MS;
}

/**
 * When the item is published. If it was delayed by a daily limit, it keeps its time of day on the next day:
 * right after midnight, when the limit ends, people neither read nor post.
 */
function turnOf({ scheduledAt, _plannedFor = scheduledAt, _heldOn }: ScheduledItem): Ms {
  if (_heldOn === undefined) return _plannedFor;
  const planned = new Date(scheduledAt);
  return new Date(`${_heldOn}T00:00`).setHours(24 + planned.getHours(), planned.getMinutes());
}

export function waitsForItsHour(item: ScheduledItem, now: Ms): boolean {
  const { _heldOn } = item;
  return _heldOn !== undefined && _heldOn !== todayKey(now) && now < turnOf(item);
}

const TOO_LATE_MS = 3 * HOUR;

/** "Tonight at 8, live" is wrong tomorrow, so the user decides whether a late item is still published. */
export function isTooLate(item: ScheduledItem, now: Ms): boolean {
  const { _firstAttemptAt, _retry } = item;
  // If a text may already be published, the agent only looks for it, and it is never too late for that.
  if (_firstAttemptAt !== undefined && !_retry) return false;
  return now - turnOf(item) > TOO_LATE_MS;
}

/** Whether the item should still be published today: its time is today, or it is overdue. */
export function leavesToday({ status, scheduledAt, awaitsApproval }: ScheduledItem, now: Ms): boolean {
  if (status === 'failed') return false;
  return scheduledAt <= now ? !awaitsApproval : todayKey(scheduledAt) === todayKey(now);
}

function dayLater(at: Ms): Ms {
  const date = new Date(at);
  return date.setDate(date.getDate() + 1);
}

/**
 * Returns `at`. If that day is full, returns a time on the next day with room, at the current time of day.
 */
export function withRoom(
  at: Ms,
  items: Items,
  { type, gap, now, cap }: { type: DraftType; gap: Ms; now: Ms; cap?: { count: number; limit: number } },
): Ms {
  if (!cap || cap.limit < 1) return at;
  const isPost = type === 'post';
  const planned = Map.groupBy(
    items.filter((item) => (item.type === 'post') === isPost && item.status !== 'failed'),
    ({ scheduledAt }) => todayKey(scheduledAt),
  );
  const isFull = (day: string) =>
    (planned.get(day)?.length ?? 0) + (day === todayKey(now) ? cap.count : 0) >= cap.limit;
  if (!isFull(todayKey(at))) return at;
  let slot = now;
  while (todayKey(slot) <= todayKey(at) || isFull(todayKey(slot))) slot = dayLater(slot);
  const others = planned.get(todayKey(slot)) ?? [];
  const after = Math.max(slot, ...others.map(({ scheduledAt }) => scheduledAt + gap));
  return todayKey(after) === todayKey(slot) ? after : slot;
}

/**
 * When one of the planned items will be published, given the daily limit. If its day is full, it keeps its time of
 * day on the next day with room; items that were planned for an earlier time go first.
 */
export function timeWithRoom(
  item: ScheduledItem,
  items: Items,
  { now, cap }: { now: Ms; cap?: { count: number; limit: number } },
): Ms {
  const { id, type, scheduledAt: planned } = item;
  if (!cap || cap.limit < 1) return planned;
  const today = todayKey(now);
  const taken = new Map([[today, cap.count]]);
  const takenOn = (at: Ms) => taken.get(todayKey(at)) ?? 0;
  const waiting = items.filter(
    (other) =>
      other.id === id ||
      ((other.type === 'post') === (type === 'post') && other.status !== 'failed' && !other.awaitsApproval),
  );
  for (const other of waiting.toSorted((a, b) => a.scheduledAt - b.scheduledAt)) {
    let at = other.scheduledAt;
    while (todayKey(at) < today) at = dayLater(at);
    if (other.id === id && takenOn(at) < cap.limit) return planned;
    while (takenOn(at) >= cap.limit) at = dayLater(at);
    if (other.id === id) return at;
    taken.set(todayKey(at), takenOn(at) + 1);
  }
  return planned;
}

/**
 * The next free time. `lastOffered` is the time suggested last, `lastAction` when the agent last did
 * something; each may be missing.
 */
export function nextSlot(
  items: Items,
  {
    type,
    gap,
    now,
    lastOffered = 0,
    lastAction = 0,
  }: {
    type: DraftType;
    gap: Ms;
    now: Ms;
    lastOffered?: Ms;
    lastAction?: Ms;
  },
): Ms {
  if (lastOffered + gap >= now) return lastOffered + gap;
  const planned = items.filter((item) => item.type === type && item.scheduledAt > now);
  const latest = Math.max(lastAction, ...planned.map(({ scheduledAt }) => scheduledAt));
  return Math.max(now, latest + gap);
}
