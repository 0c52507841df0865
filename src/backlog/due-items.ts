// Checks twice a minute for approved texts whose time has come, and publishes them one after the other. Texts
// that cannot be published yet wait and say why. Failed ones are tried again a few times.

import { type Engine, limitReached, PAUSED_SINCE, TEXT_OPEN, type TimedJob } from '../engine/engine.ts';
import { type Agent, isHeldByPause, type Ms, type ScheduledItem, todayKey } from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { ItemSet } from './item-set.ts';
import type { ScheduledItems } from './lists.ts';
import type { Outbox } from './outbox.ts';
import { afterFailure } from './outcomes.ts';
import { unclaimed } from './scheduled.ts';
import { catchUp, gapBetween, isTooLate, waitsForItsHour } from './times.ts';

const MAX_REMEMBERED = 500;

export interface DueServices {
  items: ScheduledItems;
  outbox: Pick<Outbox, 'postScheduled'>;
  inProgress: ItemSet;
  engine: Pick<Engine, 'dailyCapFor' | 'openTexts' | 'siteRestOf'>;
  /** The user has paused automation. */
  isPaused(): boolean;
}

export function createDueItems(host: Host, services: DueServices): TimedJob {
  const { items, outbox, inProgress, engine, isPaused } = services;
  /** For each item, the day on which the log last said that it is held back. */
  const told = new Map<string, string>();

  const isDue = ({ status, scheduledAt, awaitsApproval }: ScheduledItem) =>
    scheduledAt <= Date.now() && status !== 'failed' && status !== 'executing' && !awaitsApproval;
  const mayGo = (item: ScheduledItem) => isDue(item) && !waitsForItsHour(item, Date.now());

  let isFirstTime = true;

  async function publishDue(): Promise<void> {
    if (isPaused()) return;
    if (isFirstTime) items.agentIds().forEach(askAboutHalfWritten);
    isFirstTime = false;
    const due = items.agentIds().flatMap((agentId) => {
      releaseAbandoned(agentId);
      planAgain(agentId);
      return takeDue(agentId);
    });
    for (const { agent, item } of due) {
      // If the site asked for a rest while the previous text was sent, all others wait, too.
      if (!engine.siteRestOf(agent)) await publish(agent, item);
    }
  }

  /** The user was writing in these texts when the application ended, at a time when they were due already. */
  function askAboutHalfWritten(agentId: string): void {
    for (const item of items.of(agentId)) {
      if (item._isOpen && !engine.openTexts.has(agentId, item.id) && isDue(item)) askAbout(agentId, item);
    }
  }

  /** The clock was ahead when these texts were found to be too late. In truth their time is still to come. */
  function planAgain(agentId: string): void {
    const now = Date.now();
    for (const item of items.of(agentId)) {
      const { status, reason, error, ...planned } = item;
      if (reason !== 'too-late' || item.scheduledAt <= now) continue;
      items.change(agentId, item.id, () => planned);
      host.broadcastCalendarUpdate({ agentId });
    }
  }

  /**
   * Frees items that a crashed process left as "being published". Such a text may have been sent, unless the
   * crash came while it was being typed.
   */
  function releaseAbandoned(agentId: string): void {
    const isAbandoned = ({ id, status }: ScheduledItem) =>
      status === 'executing' && !inProgress.has(agentId, id);
    if (!items.of(agentId).some(isAbandoned)) return;
    const release = (item: ScheduledItem) => ({
      ...unclaimed(item),
      _firstAttemptAt: item._firstAttemptAt ?? (item._entersAttempts ? undefined : item._claimedAt),
      scheduledAt: Math.min(item.scheduledAt || Infinity, Date.now()),
    });
    items.set(
      agentId,
      items.of(agentId).map((item) => (isAbandoned(item) ? release(item) : item)),
    );
  }

  function noteWhetherOpen(agentId: string, item: ScheduledItem): ScheduledItem {
    const _isOpen = engine.openTexts.has(agentId, item.id) || undefined;
    if (item._isOpen === _isOpen) return item;
    return items.change(agentId, item.id, (now) => ({ ...now, _isOpen })) ?? item;
  }

  /** Items that can be published now. Those of deleted agents are deleted. */
  function takeDue(agentId: string): { agent: Agent; item: ScheduledItem }[] {
    const ready = items
      .of(agentId)
      .filter((item) => mayGo(item) && !inProgress.has(agentId, item.id))
      .map((item) => noteWhetherOpen(agentId, item));
    const open = ready.filter(({ _isOpen }) => _isOpen);
    const closed = ready.filter(({ _isOpen }) => !_isOpen);
    hold(agentId, open, TEXT_OPEN);
    if (closed.length === 0) return [];
    const agent = findAgent(host.store, agentId);
    if (!agent && !host.store.knowsAgents()) return [];
    if (!agent) {
      items.set(
        agentId,
        items.of(agentId).filter((item) => !closed.includes(item)),
      );
      return [];
    }
    const late = closed.filter((item) => isTooLate(item, Date.now()));
    for (const item of late) askAbout(agentId, item);
    const inTime = closed.filter((item) => !late.includes(item));
    const due = inTime.filter((item) => !isHeldByPause(agent, item));
    hold(
      agentId,
      inTime.filter((item) => isHeldByPause(agent, item)),
      PAUSED_SINCE,
    );
    if (due.length === 0) return [];
    const rest = engine.siteRestOf(agent);
    if (rest) {
      hold(agentId, due, rest.sentence);
      return [];
    }
    const kinds = Map.groupBy(due, isPost);
    return [...kinds.values()].flatMap((same) => {
      const cap = engine.dailyCapFor(agent, same[0]);
      const before = heldBefore(agentId, same[0]);
      const inOrder = same.toSorted((one, other) => one.scheduledAt - other.scheduledAt);
      const isFull = (item: ScheduledItem, place: number) =>
        cap?.reached || (cap && before(item) > 0 && cap.left <= place + before(item));
      const held = inOrder.filter(isFull);
      for (const { id, _heldOn } of held) {
        if (_heldOn !== todayKey()) items.change(agentId, id, (item) => ({ ...item, _heldOn: todayKey() }));
      }
      if (cap && held.length > 0) {
        const why = limitReached({ ...cap, keptFor: cap.reached ? undefined : 'planned' });
        hold(agentId, held, `${why} They go out after the reset.`);
      }
      const free = inOrder.filter((item) => !held.includes(item));
      return oneByOne(agent, free).map((item) => ({ agent, item }));
    });
  }

  /**
   * Counts the items that were held back on an earlier day, will be published later today, and were planned
   * before the given item. They would wait forever if the user filled each day with newer ones.
   */
  function heldBefore(agentId: string, { type }: ScheduledItem): (item: ScheduledItem) => number {
    const now = Date.now();
    const held = items
      .of(agentId)
      .filter((item) => isPost(item) === isPost({ type }) && isDue(item) && waitsForItsHour(item, now));
    return ({ scheduledAt }) => held.filter((item) => item.scheduledAt < scheduledAt).length;
  }

  /** Asks the user whether an item that is far too late should still be published. */
  function askAbout(
    agentId: string,
    { id: itemId, scheduledAt, _plannedFor = scheduledAt }: ScheduledItem,
  ): void {
    const error = `This was planned for ${dateAndTime(_plannedFor)}, and could not go out then. Post it now, choose another time, or delete it.`;
    items.change(agentId, itemId, (item) => ({
      ...item,
      scheduledAt: _plannedFor,
      note: undefined,
      status: 'failed',
      reason: 'too-late',
      error,
    }));
    host.logCalendar(`A planned text is too late to go out unasked. ${error}`, agentId);
    host.emit('scheduled-item-failed', { agentId, itemId, error });
    host.broadcastCalendarUpdate({ agentId });
  }

  /** Returns the items that are published now. If several are late, the others get new times. */
  function oneByOne({ id: agentId, platform }: Agent, due: readonly ScheduledItem[]): ScheduledItem[] {
    if (due.length === 0) return [];
    const now = Date.now();
    const timed = catchUp(due, gapBetween(due[0].type, platform), now);
    const later = timed.filter(({ scheduledAt }) => scheduledAt > now);
    for (const item of later) {
      const { scheduledAt = now } = due.find(({ id }) => id === item.id) ?? {};
      const note = `Planned for ${dateAndTime(scheduledAt)}. It waits a little longer, so that not everything comes at once.`;
      items.change(agentId, item.id, () => ({ ...item, note }));
    }
    if (later.length > 0) {
      host.logCalendar(`${later.length} late item(s) go out one by one from now on.`, agentId);
      host.broadcastCalendarUpdate({ agentId });
    }
    return timed.filter((item) => !later.includes(item));
  }

  /** Each item says why it waits; the log says so once a day. */
  function hold(agentId: string, held: ScheduledItem[], why: string): void {
    const untold = held.filter(({ note }) => note !== why);
    for (const { id } of untold) items.change(agentId, id, (item) => ({ ...item, note: why }));
    if (untold.length > 0) host.broadcastCalendarUpdate({ agentId });

    const today = todayKey();
    const fresh = held.filter(({ id }) => told.get(id) !== today);
    if (fresh.length === 0) return;
    if (told.size > MAX_REMEMBERED) told.clear();
    for (const { id } of fresh) told.set(id, today);
    host.logCalendar(`${fresh.length} scheduled item(s) held back. ${why}`, agentId);
  }

  async function publish(agent: Agent, due: ScheduledItem): Promise<void> {
    const { id: agentId } = agent;
    const label = `${due.type || 'item'} for "${agent.personaName || agentId}" (due ${dateAndTime(due.scheduledAt)})`;
    const answer = await outbox.postScheduled(agentId, due.id, {
      isWanted: isDue,
      settle(item, failure) {
        const options = { label, now: Date.now(), restEnds: engine.siteRestOf(agent)?.until };
        const outcome = afterFailure(item, failure, options);
        for (const line of outcome.lines) host.logCalendar(line, agentId);
        return outcome.item;
      },
    });
    if (answer.ok) host.logCalendar(`Posted scheduled ${label}`, agentId);
    const { status, error = '' } = items.find(agentId, due.id) ?? {};
    if (status === 'failed') host.emit('scheduled-item-failed', { agentId, itemId: due.id, error });
    host.broadcastCalendarUpdate({ fired: true });
  }

  return { name: 'CAL', at: '*/30 * * * * *', run: publishDue };
}

const isPost = ({ type }: Pick<ScheduledItem, 'type'>) => type === 'post';

const dateAndTime = (at: Ms) => new Date(at).toLocaleString();
