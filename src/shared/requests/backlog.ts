// Drafts that wait for review, items planned for later, and the calendar.

import type { CalendarEvent, DraftType, PendingDraft, ScheduledItem } from '../records/records.ts';
import { anything, id, listOf, number, oneOf, optional, positive, record, text } from './needs.ts';
import { answers, answersBare } from './request.ts';

/** The part of a draft or scheduled item that is needed to publish or rewrite it. */
export type DraftItem = Omit<PendingDraft, 'status' | 'generatedAt'>;

export interface Published {
  postUrl?: string;
  /** An earlier attempt had published the text after all. */
  alreadyPosted?: boolean;
  skipped?: 'owner_already_replied';
}

export interface NotPublished {
  /** A code for the reason. */
  reason: string;
  /** Set when the reason is `daily_limit`. */
  count: number;
  limit: number;
  label: string;
  /** The agents' browser was not available. The item can be tried again. */
  deferred: true;
  /** The text was sent, but did not appear on the site. The user must check there before it is sent again. */
  mayBeOut: true;
}

interface HeldBack {
  /** What would keep the text from leaving at its time, if nothing changes until then. */
  heldBack?: string;
}

type InAgent = { agentId: string };
type Pending = { agentId: string; itemId: string };
type Edited = { item: PendingDraft };

/** What else can be changed in a draft besides its text. */
type RedditFields = Partial<Pick<PendingDraft, 'title' | 'flairId' | 'flairName'>>;

const inAgent = { agentId: id };
const pending = { ...inAgent, itemId: id };
const type = oneOf<DraftType>('post', 'comment', 'reply');
const redditFields = { title: optional(text), flairId: optional(text), flairName: optional(text) };

export const backlogRequests = {
  'get-pending-backlog': answersBare<string, PendingDraft[]>([]).needs(id).as('getPendingBacklog'),
  'generate-backlog': answers<
    { agentId: string; count: number },
    /** `obstacle`: what kept the agent from finding anything. Absent if it has searched, and nothing fits. */
    { cancelled: boolean; generatedCount?: number; obstacle?: string },
    { deferred: true }
  >()
    .needs({ ...inAgent, count: number() })
    .as('generateBacklog'),
  'cancel-backlog-generation': answers<InAgent, { cancelled: boolean }>().as('cancelBacklogGeneration'),
  'is-backlog-generating': answers<InAgent, { active: boolean }>().as('isBacklogGenerating'),
  'save-post-drafts': answers<
    { agentId: string; drafts: { content: string; topic?: string; sourceRef?: string }[] },
    { createdItems: DraftItem[] }
  >()
    .needs({
      ...inAgent,
      drafts: listOf(record({ content: text, topic: optional(text), sourceRef: optional(text) })),
    })
    .internal(),
  'execute-backlog-item': answers<{ agentId: string; item: DraftItem }, Published, NotPublished>()
    .needs({ ...inAgent, item: record({ id, type, content: text }) })
    .as('executeBacklogItem'),
  /** Works only while the item waits for the agents' browser. After that it is being sent. */
  'take-back-backlog-item': answers<Pending>().needs(pending).as('takeBackBacklogItem'),
  'get-scheduled-items': answersBare<string, ScheduledItem[]>([]).needs(id).as('getScheduledItems'),
  /** `isBack`: the user has just deleted the item and wants to undo that, so nothing is checked again. */
  'save-scheduled-item': answers<{ agentId: string; item: ScheduledItem; isBack?: true }, HeldBack>()
    .needs({
      ...inAgent,
      item: record({ id, type, content: text, scheduledAt: positive }),
      isBack: anything(),
    })
    .as('saveScheduledItem'),
  /** `approved`: the user has read a text that waited for approval, and it may be published at its time. */
  'update-scheduled-item': answers<
    { agentId: string; id: string; content: string; approved?: true } & RedditFields,
    HeldBack
  >()
    .needs({ ...inAgent, id, content: text, approved: anything(), ...redditFields })
    .as('updateScheduledItem'),
  'cancel-scheduled-item': answers<Pending>().needs(pending).as('cancelScheduledItem'),
  'reschedule-scheduled-item': answers<{ agentId: string; id: string; scheduledAt: number }, HeldBack>()
    .needs({ ...inAgent, id, scheduledAt: positive })
    .as('rescheduleScheduledItem'),
  /** Spreads overdue items over new times. `items` is undefined when there were none. */
  'reschedule-due-items': answers<string, { items?: ScheduledItem[] }>().unsentAs('rescheduleAllDueItems'),
  'reschedule-item-to-now': answers<Pending, { items: ScheduledItem[] }>().unsentAs('rescheduleItemToNow'),
  'execute-scheduled-item-now': answers<Pending, Published, NotPublished>().as('executeScheduledItemNow'),
  /** Tries a failed item again, now or at a given time. */
  'retry-scheduled-item': answers<Pending & { scheduledAt?: number }>()
    .needs({ ...pending, scheduledAt: optional(positive) })
    .as('retryScheduledItem'),
  'clear-all-scheduled': answers<string>().unsentAs('clearAllScheduled'),
  /** Covers all agents and all time unless the payload limits it. */
  'get-calendar-events': answersBare<
    { from?: number; to?: number; agentIds?: string[] } | undefined,
    CalendarEvent[]
  >([]).as('getCalendarEvents'),
  'regen-backlog-item': answers<
    { agentId: string; item: Pick<DraftItem, 'id' | 'type' | 'content' | 'context'> },
    { content: string; title?: string; flairId?: string; flairName?: string; rationale?: string }
  >().as('regenBacklogItem'),
  'delete-pending-item': answers<Pending>().needs(pending).as('deletePendingItem'),
  'update-pending-item': answers<Pending & { content: string } & RedditFields, Edited>().as(
    'updatePendingItem',
  ),
  'patch-pending-item': answers<
    Pending & { patch: RedditFields & Partial<Pick<PendingDraft, 'content' | 'options' | 'selectedOption'>> },
    Edited
  >()
    .needs({
      ...pending,
      patch: record({ content: optional(text), options: optional(listOf(text)), ...redditFields }),
    })
    .as('patchPendingItem'),
  'approve-pending-item': answers<Pending>().needs(pending).as('approvePendingItem'),
  /**
   * Turns a draft into a scheduled item in one step, so that a draft rejected in the meantime is never
   * published.
   */
  'schedule-pending-item': answers<Pending & { scheduledAt: number }, { item: ScheduledItem }>()
    .needs({ ...pending, scheduledAt: positive })
    .internal(),
  /** `item` is set when a planned run was turned into the draft. */
  'generate-run-draft': answers<
    { agentId: string; runId?: string; scheduledAt?: number },
    { draft: DraftItem; item?: ScheduledItem }
  >().as('generateRunDraft'),
  'improve-post': answers<{ agentId: string; text: string }, { improved: string }>().as('improvePost'),
  'get-backlog-slot': answers<{ agentId: string; type: DraftType }, { scheduledAt: number }>()
    .needs({ ...inAgent, type })
    .as('getBacklogSlot'),
};
