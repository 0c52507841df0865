// What agents did and what is planned, merged into one list for the week calendar. Nothing is changed here.

import { type Activity, PAUSED_SINCE } from '../../engine/engine.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import {
  type ActivityEntry,
  type Agent,
  type CalendarEvent,
  type Handlers,
  isHeldByPause,
  MINUTE,
  normalizeRunEntry,
  type PlatformKey,
  platformFacts,
  type ScheduledItem,
  type ScheduledRun,
  tryOrLog,
} from '../../shared/shared.ts';
import { type Host, readState } from '../../store/store.ts';
import { scheduledItems } from '../lists.ts';
import { scheduledEmail } from './emails.ts';
import { type EmailCalendar, outreachEvents } from './outreach-events.ts';
import { isIn, nameOf, type Span } from './span.ts';

/**
 * Without `emails`, an agent for e-mail outreach shows no messages and no planned e-mails, but its
 * planned items and runs still appear.
 */
export interface CalendarServices {
  activity: Pick<Activity, 'listActions'>;
  outreach: Pick<Outreach, 'listActivity'>;
  emails?: EmailCalendar;
}

/** The same text within this time is one action that was logged twice. */
const REPEAT_MS = 30 * MINUTE;

export function createCalendar(host: Host, { activity, outreach, emails }: CalendarServices): Handlers {
  const { store } = host;
  const planned = scheduledItems(store);

  /** The latest actions come from the agent's state, with all details; older ones from the record. */
  function completed(agent: Agent, span: Span): CalendarEvent[] {
    const { log = [] } = readState(store.getStateFile(agent.id, agent.platform)) ?? {};
    // Drops entries without a usable time; the comparison is false for NaN as well.
    const entries = log.map((entry) => normalizeRunEntry(entry, agent)).filter(({ ts }) => ts > 0);
    // Relies on the log being in order of time, oldest first. An empty log gives Infinity, so the
    // whole span is then read from the record.
    const first = entries[0]?.ts ?? Infinity;
    // If the log begins on Wednesday and the span on Monday, the record supplies Monday up to the
    // log's first entry. A span that begins on Thursday does not need the record at all. The 1
    // added to `span.to` keeps the last millisecond of the span included, and an open end sets no
    // upper limit.
    const older =
      span.from < first
        ? activity.listActions({
            agentId: agent.id,
            sinceTs: Math.max(span.from, 0),
            ...(Number.isFinite(Math.min(first, span.to + 1)) && { beforeTs: Math.min(first, span.to + 1) }),
          })
        : [];
    // The record's actions go before the log's entries because `withoutRepeats` keeps whichever
    // copy comes first. They get empty target texts to have the same shape as the log's entries.
    const all = [
      ...older.reverse().map((action) => ({ ...action, targetText: '', targetTitle: '' })),
      ...entries,
    ];
    // The span is applied first, so a copy outside it cannot hide one inside it.
    return withoutRepeats(all.filter(({ ts }) => isIn(span, ts))).map((entry) =>
      completedEvent(agent, entry),
    );
  }

  function eventsOf(
    agent: Agent,
    span: Span,
    items: readonly ScheduledItem[],
    runs: ScheduledRun[],
  ): CalendarEvent[] {
    const isOutreach = platformFacts(agent.platform)?.purpose === 'message';
    // If the history cannot be read, `past` is undefined and the agent's planned events are still
    // shown.
    const past = isOutreach
      ? outreachEvents(agent, span, { outreach, emails })
      : tryOrLog('history of the calendar', () => completed(agent, span));
    const mails =
      agent.platform === 'email-outreach' &&
      tryOrLog('e-mails of the calendar', () => emails?.listScheduled(agent.id, span));
    return [
      ...(past ?? []),
      ...items.filter(({ scheduledAt }) => isIn(span, scheduledAt)).map((item) => itemEvent(agent, item)),
      ...(mails || []).map((mail) => scheduledEmail(agent, mail)),
      ...runs
        .filter((run) => run.status !== 'completed' && isIn(span, shownAt(run)))
        .map((run) => runEvent(agent, run)),
    ];
  }

  return {
    'get-calendar-events'({ from = -Infinity, to = Infinity, agentIds = [] } = {}) {
      // Defaults replace only undefined. A null would pass through and count as 0 in comparisons,
      // so an open end given as null would exclude everything after 1970.
      const span = { from: from ?? -Infinity, to: to ?? Infinity };
      const runs = store.loadScheduledRuns();
      // An empty or null `agentIds` means all agents.
      return store
        .loadAgents()
        .filter(({ id }) => !agentIds?.length || agentIds.includes(id))
        .flatMap((agent) => eventsOf(agent, span, planned.of(agent.id), listOf(runs, agent.id)))
        .sort((a, b) => a.ts - b.ts);
    },
  };
}

function listOf<T>(all: Record<string, readonly T[]>, id: string): T[] {
  // The check for an own key keeps an id that equals a name such as "constructor" from finding
  // something inherited. The result is a copy, so callers cannot change the loaded list.
  const list = Object.hasOwn(all, id) ? all[id] : [];
  return Array.isArray(list) ? [...list] : [];
}

/**
 * Used only for completed events; planned items and runs keep the agent's own platform.
 */
const shownPlatform = ({ platform }: Agent): PlatformKey =>
  platform === 'github-twitter' ? 'twitter-post' : platform;

type Entry = Pick<
  ActivityEntry,
  | 'ts'
  | 'type'
  | 'content'
  | 'postUrl'
  | 'repliedToUser'
  | 'repliedToUrl'
  | 'targetText'
  | 'targetTitle'
  | 'model'
> &
  Partial<Pick<ActivityEntry, 'thread' | 'usage'>>;

/** Each entry is compared with the last one that was kept, not the last one seen. */
function withoutRepeats(entries: Entry[]): Entry[] {
  const kept = new Map<string, number>();
  return entries.filter(({ content, ts }) => {
    const text = content.trim();
    // The same text at 10:00, 10:20 and 10:40 is shown twice: 10:20 is dropped, but 10:40 is 40
    // minutes after the kept one. Entries without text are never taken for repeats.
    if (text && Math.abs(ts - (kept.get(text) ?? -Infinity)) < REPEAT_MS) return false;
    kept.set(text, ts);
    return true;
  });
}

function completedEvent(agent: Agent, entry: Entry): CalendarEvent {
  const { ts, type, content, postUrl, repliedToUser, repliedToUrl, targetText, targetTitle } = entry;
  const isAnswer = !['post', 'github-post'].includes(type);
  const answered = repliedToUser ? `Replied to ${repliedToUser}` : 'Replied';
  return {
    id: `done-${agent.id}-${ts}`,
    kind: 'completed',
    status: 'completed',
    agentId: agent.id,
    agentName: nameOf(agent),
    platform: shownPlatform(agent),
    ts,
    content,
    title: isAnswer ? answered : 'Posted',
    context: {
      author: repliedToUser,
      postUrl,
      repliedToUrl,
      type,
      targetText,
      targetTitle,
      thread: entry.thread,
      model: entry.model,
      usage: entry.usage,
    },
  };
}

function itemEvent(agent: Agent, item: ScheduledItem): CalendarEvent {
  const { id, type, content, scheduledAt: ts, status, error, reason, note, awaitsApproval, context } = item;
  const hasFailed = status === 'failed';
  // A failed item or one that awaits approval is not shown as held, even if the agent is paused.
  // For a held item, the text about the pause takes the place of its own note.
  const isHeld = !hasFailed && !awaitsApproval && isHeldByPause(agent, item);
  const why = isHeld ? PAUSED_SINCE : note;
  // The reason is tested before the status, so a failed item that came too late is titled "Missed"
  // while its status remains 'failed'.
  const state = reason === 'too-late' ? 'Missed' : hasFailed ? 'Failed' : 'Scheduled';
  return {
    id,
    kind: 'scheduled-post',
    status: hasFailed ? 'failed' : 'scheduled',
    agentId: agent.id,
    agentName: nameOf(agent),
    platform: agent.platform,
    ts,
    content,
    title: `${state} ${type === 'post' ? 'post' : 'reply'}`,
    context: {
      ...context,
      type,
      ...(error && { error, reason }),
      ...(why && { note: why }),
      ...(isHeld && { isHeld }),
      ...(awaitsApproval && { awaitsApproval }),
    },
  };
}

/**
 * Serves both the filter by span and the event's time, so the two agree. A run planned for 9:00
 * that fired at 9:05 is shown at 9:05, then at its completion time once it has one.
 */
const shownAt = ({ completedAt, firedAt, runAt }: ScheduledRun) => completedAt ?? firedAt ?? runAt;

/**
 * Any status not listed here gets the title "Run agent", and a summary of the run takes precedence
 * over all of these.
 */
const RUN_TITLES: Partial<Record<ScheduledRun['status'], string>> = {
  failed: 'Run failed',
  'no-action': 'Ran — nothing to post',
  fired: 'Running…',
};

function runEvent(agent: Agent, run: ScheduledRun): CalendarEvent {
  const { id, status, summary, note, error } = run;
  return {
    id,
    kind: 'scheduled-run',
    status: status || 'scheduled',
    content: '',
    ts: shownAt(run),
    agentId: agent.id,
    agentName: nameOf(agent),
    platform: agent.platform,
    title: summary || (RUN_TITLES[status] ?? 'Run agent'),
    context: { note: note ?? '', error },
  };
}
