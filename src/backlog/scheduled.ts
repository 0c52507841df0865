// Approved texts that wait for their time, and the ways in which the user can change them. A text that is
// being published cannot be changed. Open calendars are told about every change.

import type { Engine, StudyingAgent } from '../engine/engine.ts';
import {
  type Agent,
  type AnswerOf,
  type Caller,
  type Handlers,
  MINUTE,
  type Ms,
  type ScheduledItem,
  tryOrLog,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { ItemSet } from './item-set.ts';
import type { PendingDrafts, ScheduledItems } from './lists.ts';
import { withChanges } from './pending.ts';
import { AGENT_NOT_FOUND, ALREADY_POSTING, EMPTY, NOT_FOUND, NOT_PENDING, refused } from './refusals.ts';
import { gapBetween, moved, moveToNow, nextSlot, spreadOverdue, timeWithRoom, withRoom } from './times.ts';

export interface ScheduledServices {
  items: ScheduledItems;
  drafts: PendingDrafts;
  /** Texts that wait for the browser or are being published. */
  inProgress: ItemSet;
  /** Removes a draft from the review queue. */
  approve(agentId: string, itemId: string, caller: Caller): void;
  blockReasonAt: Engine['blockReasonAt'];
  /** When the agent last did something; 0 when that is not known. */
  lastActionOf(agentId: string): Ms;
  dailyCapFor: Engine['dailyCapFor'];
  writtenAnew: Engine['writtenAnew'];
  /** For agents that study the places where they post: what they know about the place of this post. */
  studyBehind(
    agentId: string,
    item: Pick<ScheduledItem, 'type'>,
  ): Pick<StudyingAgent<never>, 'holdsUntil' | 'flawsOf'> | undefined;
}

export function createScheduled(
  host: Host,
  {
    items,
    drafts,
    inProgress,
    approve,
    blockReasonAt,
    lastActionOf,
    dailyCapFor,
    writtenAnew,
    studyBehind,
  }: ScheduledServices,
) {
  /** The times suggested last, for posts and for replies. Not kept after the application ends. */
  const offered = new Map<string, Ms>();

  function set(agentId: string, changed: readonly ScheduledItem[]): void {
    items.set(agentId, changed);
    host.broadcastCalendarUpdate({ agentId });
  }

  /** `refusal` is the answer when the item cannot be changed now. `how` returns the item's replacement. */
  function change(
    agentId: string,
    id: string,
    refusal: string,
    how: (item: ScheduledItem) => ScheduledItem | [],
  ): AnswerOf<'update-scheduled-item'> {
    const item = items.find(agentId, id);
    if (!item) return NOT_FOUND;
    if (item.status === 'executing') return refused(refusal);
    set(
      agentId,
      items.of(agentId).flatMap((other) => (other === item ? how(item) : other)),
    );
    return { ok: true };
  }

  /** Why the item cannot be published at that time, so that the user learns it today and not only then. */
  function objectionTo(agentId: string, item: ScheduledItem | undefined, at: Ms): string | undefined {
    const until = item && studyBehind(agentId, item)?.holdsUntil(item);
    if (until === undefined || at < until) return undefined;
    return until <= Date.now()
      ? 'What this draft was written from is too old by now. Generate a fresh draft.'
      : `What this draft was written from holds until ${new Date(until).toLocaleDateString()}. Choose an earlier time, or generate a fresh draft then.`;
  }

  function plan(agentId: string, item: ScheduledItem): AnswerOf<'schedule-pending-item'> {
    const agent = findAgent(host.store, agentId) ?? {};
    const error =
      studyBehind(agentId, item)?.flawsOf(item, agent) || objectionTo(agentId, item, item.scheduledAt);
    return error ? refused(error) : storeItem(agentId, { ...item, _askedAt: Date.now() });
  }

  /** Tells the user, when they plan a text, what would keep it from leaving at its time. */
  function withBlockReason(agentId: string, id: string): AnswerOf<'save-scheduled-item'> {
    const agent = findAgent(host.store, agentId);
    const item = items.find(agentId, id);
    const isPlanned = agent && item && !item.awaitsApproval;
    const heldBack =
      isPlanned && tryOrLog('a planned text', () => blockReasonAt(agent, item) ?? fullDay(agent, item));
    return { ok: true, ...(heldBack && { heldBack }) };
  }

  function fullDay(agent: Agent, item: ScheduledItem): string | undefined {
    const at = timeWithRoom(item, items.of(agent.id), { now: Date.now(), cap: dailyCapFor(agent, item) });
    return at > item.scheduledAt
      ? `The limit of that day is reached. It goes out on ${new Date(at).toLocaleString()}.`
      : undefined;
  }

  function storeItem(agentId: string, item: ScheduledItem): AnswerOf<'schedule-pending-item'> {
    const known = items.find(agentId, item.id);
    if (!known) set(agentId, [...items.of(agentId), item]);
    else change(agentId, item.id, '', () => item);
    return { ok: true, item };
  }

  const handlers: Handlers = {
    'get-scheduled-items': (agentId) => [...items.of(agentId)],

    'save-scheduled-item'({ agentId, item, isBack }) {
      const answer = (isBack ? storeItem : plan)(agentId, item);
      return answer.ok ? withBlockReason(agentId, item.id) : answer;
    },

    'schedule-pending-item'({ agentId, itemId, scheduledAt }, caller) {
      const draft = drafts.find(agentId, itemId);
      if (!draft) return NOT_PENDING;
      if (inProgress.has(agentId, itemId)) return ALREADY_POSTING;
      if (!draft.content.trim()) return EMPTY;
      const { options, selectedOption, status, _sentAt, ...text } = draft;
      const answer = plan(agentId, { ...text, agentId, scheduledAt });
      if (answer.ok) approve(agentId, itemId, caller);
      return answer;
    },

    'update-scheduled-item'({ agentId, id, approved, ...changes }) {
      const before = items.find(agentId, id)?.content;
      const answer = change(agentId, id, cannotBe('edited'), (item) => ({
        ...withChanges(item, changes),
        // If a text is approved after its planned time, it is published now.
        ...(approved && {
          awaitsApproval: undefined,
          scheduledAt: Math.max(item.scheduledAt, Date.now()),
          _askedAt: Date.now(),
        }),
      }));
      if (items.find(agentId, id)?.content !== before) writtenAnew(agentId, id);
      return answer.ok && approved ? withBlockReason(agentId, id) : answer;
    },

    'cancel-scheduled-item': ({ agentId, itemId }) =>
      change(agentId, itemId, cannotBe('cancelled'), () => []),

    'reschedule-scheduled-item'({ agentId, id, scheduledAt }) {
      const error = objectionTo(agentId, items.find(agentId, id), scheduledAt);
      if (error) return refused(error);
      // Choosing another time for a failed text also asks for another attempt.
      const answer = change(agentId, id, cannotBe('rescheduled'), (item) =>
        item.status === 'failed' ? afresh(item, scheduledAt) : movedByUser(item, scheduledAt),
      );
      if (answer.ok)
        console.log('[CAL]', `Rescheduled post id=${id} to ${new Date(scheduledAt).toLocaleString()}`);
      return answer.ok ? withBlockReason(agentId, id) : answer;
    },

    'retry-scheduled-item'({ agentId, itemId, scheduledAt }) {
      const error = scheduledAt && objectionTo(agentId, items.find(agentId, itemId), scheduledAt);
      if (error) return refused(error);
      return change(agentId, itemId, ALREADY_POSTING.error, (item) => afresh(item, scheduledAt));
    },

    'reschedule-due-items'(agentId) {
      const spread = spreadOverdue(items.of(agentId), Date.now());
      if (spread) set(agentId, spread);
      return { ok: true, ...(spread && { items: spread }) };
    },

    'reschedule-item-to-now'({ agentId, itemId }) {
      const item = items.find(agentId, itemId);
      if (!item) return { ok: false };
      if (item.status === 'executing') return ALREADY_POSTING;
      const before = items.of(agentId);
      const moved = moveToNow(before, itemId, Date.now());
      if (moved !== before) set(agentId, moved);
      return { ok: true, items: [...moved] };
    },

    'clear-all-scheduled'(agentId) {
      set(agentId, []);
      return { ok: true };
    },

    'get-backlog-slot'({ agentId, type }) {
      const agent = findAgent(host.store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      const kind = `${type === 'post' ? 'post' : 'reply'} ${agentId}`;
      const wish = { type, gap: gapBetween(type, agent.platform), now: Date.now() };
      const planned = items.of(agentId);
      const next = nextSlot(planned, {
        ...wish,
        lastOffered: offered.get(kind),
        lastAction: lastActionOf(agentId),
      });
      const scheduledAt = withRoom(next, planned, { ...wish, cap: dailyCapFor(agent, { type }) });
      offered.set(kind, scheduledAt);
      return { ok: true, scheduledAt };
    },
  };

  return { handlers };
}

const cannotBe = (what: string) => `This item is currently posting and cannot be ${what}.`;

/** The user has planned the item anew, unless they have just moved it and take that back. */
function movedByUser(item: ScheduledItem, scheduledAt: Ms): ScheduledItem {
  const { _movedFrom: before, _askedAt = 0 } = item;
  const isUndone = before?.scheduledAt === scheduledAt && Date.now() - _askedAt < MINUTE;
  return {
    ...moved(item, scheduledAt),
    _askedAt: isUndone ? before.askedAt : Date.now(),
    _movedFrom: { scheduledAt: item.scheduledAt, askedAt: item._askedAt },
  };
}

/** The item as it was before publishing began. */
export function unclaimed({
  status,
  _claimedAt,
  _claimPid,
  _entersAttempts,
  ...item
}: ScheduledItem): ScheduledItem {
  return item;
}

/**
 * The item as if it had never failed. If an earlier attempt may have succeeded, it is still looked for first.
 */
function afresh(
  { status, error, reason, note, _attempts, _heldOn, _plannedFor, _isOpen, ...item }: ScheduledItem,
  scheduledAt = Date.now(),
): ScheduledItem {
  return { ...item, scheduledAt, _askedAt: Date.now(), _retry: true };
}
