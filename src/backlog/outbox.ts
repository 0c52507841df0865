// Publishes approved texts. A text waits for the agents' browser, is published when its turn comes, and then
// leaves the backlog. Whatever happens, it is published at most once.

import {
  type Engine,
  limitReached,
  MAY_BE_PUBLISHED,
  type PublishItem,
  type SharedPage,
} from '../engine/engine.ts';
import {
  type Agent,
  accountOf,
  type Handlers,
  type Ms,
  normHandle,
  platformChannel,
  type ScheduledItem,
  tryOrLog,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { ItemSet } from './item-set.ts';
import type { PendingDrafts, ScheduledItems } from './lists.ts';
import { mayBeOffline } from './outcomes.ts';
import type { PublishAnswer, PublishText } from './publishing.ts';
import { AGENT_NOT_FOUND, ALREADY_POSTING, NOT_FOUND, refused } from './refusals.ts';
import { unclaimed } from './scheduled.ts';

/**
 * The time limit for a text of ordinary length. Longer ones take longer to type. The run queue itself allows
 * five minutes.
 */
const SENDING_MS = 120_000;
const ORDINARY_CHARS = 300;
const TYPING_MS = 100;
const LONGEST_MS = 290_000;

export interface OutboxServices {
  engine: Pick<Engine, 'enqueueBrowserJob' | 'turnOf' | 'dailyCapFor'>;
  drafts: PendingDrafts;
  items: ScheduledItems;
  /**
   * Texts that wait for the browser or are being published, including those that are over their time limit
   * but still running.
   */
  inProgress: ItemSet;
  /** Drafts that have left their list because they were published. */
  published: ItemSet;
  publishText: PublishText;
}

/** `timedOut`: the text took too long, and its outcome is no longer waited for. */
export type Posted = PublishAnswer & { timedOut?: true };
export type Failure = Extract<Posted, { ok: false }>;
type Refused = Extract<PublishAnswer, { ok: false }>;
type FullDay = Refused & { error: string };
type Stage = 'waiting' | 'posting' | 'done' | 'given up';

interface Parcel {
  agentId: string;
  id: string;
  type: PublishItem['type'];
  content: string;
  /** Called when it is the text's turn. Returns the current text, or why it is not published. */
  take(): PublishItem | Refused;
  /** Why the text is no longer wanted. Asked several times while it is being typed. */
  forbids(): string | undefined;
  /** The user asked to publish the text now. */
  isAsked: boolean;
  /** When the user pressed the button, if that was a moment ago. The calendar's “Post now” starts later. */
  askedAt?: Ms;
  /** Stores when the first attempt that may have succeeded began, and whether the user wants another one. */
  note(attempts: Pick<PublishItem, '_firstAttemptAt' | '_retry'>): void;
  /** Called once the text is published, even if that took longer than its time limit. */
  leave(): void;
}

export type Outbox = ReturnType<typeof createOutbox>;

export function createOutbox({ store, emit, hasNetwork }: Host, services: OutboxServices) {
  const { engine, drafts, items, inProgress, published, publishText } = services;
  /** Texts that still wait for their turn, and functions that withdraw them; by agent and item. */
  const waiting = new Map<string, { agentId: string; isPost: boolean; takeBack(): void }>();
  /** When a text will be sent that keeps a minimum distance to the one before; by agent and item. */
  const delayed = new Map<string, Ms>();
  const keyOf = (agentId: string, id: string) => `${agentId} ${id}`;
  /** Drafts that the user is sending right now. */
  const sent = new Map<string, { agentId: string; itemId: string }>();

  /**
   * Today's limit, if it leaves no room for this text beside those that wait already. The user learns it now, and
   * not when the browser is free.
   */
  function fullDay(
    agent: Agent,
    { type, content }: Pick<PublishItem, 'type' | 'content'>,
  ): FullDay | undefined {
    const cap = engine.dailyCapFor(agent, { type });
    // An empty text uses up nothing, and is refused for that.
    if (!cap || !content.trim()) return undefined;
    const nameOf = (one: Agent) => `${platformChannel(one.platform)} ${normHandle(accountOf(one))}`;
    const isCounted = (agentId: string) => {
      const other = cap.isOfAccount && findAgent(store, agentId);
      return agentId === agent.id || (other && nameOf(other) === nameOf(agent));
    };
    const ahead = [...waiting.values()].filter(
      ({ agentId, isPost }) => isPost === (type === 'post') && isCounted(agentId),
    );
    if (!cap.reached && cap.left > ahead.length) return undefined;
    const { count, limit, label } = cap;
    const error = cap.reached
      ? limitReached(cap)
      : `The texts that are on their way use up today's limit (${count}/${limit} ${label}).`;
    return { ok: false, reason: 'daily_limit', count, limit, label, error };
  }

  async function post({
    agentId,
    id,
    type,
    content,
    take,
    forbids,
    isAsked,
    askedAt,
    note,
    leave,
  }: Parcel): Promise<Posted> {
    if (!inProgress.add(agentId, id)) return ALREADY_POSTING;
    const trip: { stage: Stage; mayBeOut?: boolean } = { stage: 'waiting' };
    const queuedAt = Date.now();
    const capMs = timeFor(content);
    const takenBack = Promise.withResolvers<PublishAnswer>();
    const key = keyOf(agentId, id);
    const takeBack = () => {
      waiting.delete(key);
      trip.stage = 'given up';
      inProgress.delete(agentId, id);
      takenBack.resolve(TAKEN_BACK);
    };
    waiting.set(key, { agentId, isPost: type === 'post', takeBack });
    const job = async (browser: SharedPage): Promise<PublishAnswer> => {
      if (trip.stage === 'given up') return TAKEN_BACK;
      waiting.delete(key);
      trip.stage = 'posting';
      emit('backlog-item-turn', { agentId, itemId: id });
      try {
        const agent = findAgent(store, agentId);
        if (!agent) return AGENT_NOT_FOUND;
        const item = take();
        if ('ok' in item) return item;
        const answer = await publishText(agent, item, {
          browser,
          isAsked,
          askedAt,
          forbids: () => (trip.stage === 'posting' ? forbids() : GIVEN_UP),
          onSending() {
            trip.mayBeOut = true;
            note({ _firstAttemptAt: item._firstAttemptAt ?? queuedAt });
          },
          onRefused() {
            trip.mayBeOut = false;
            note(item);
          },
        });
        // If the disk is full, the text stays in its list, and leaves it with the next attempt.
        if (answer.ok) tryOrLog('a published text', leave);
        return answer;
      } finally {
        if (trip.stage === 'posting') trip.stage = 'done';
        inProgress.delete(agentId, id);
      }
    };
    const sender = isAsked ? findAgent(store, agentId) : undefined;
    const turn = sender && engine.turnOf(sender);
    if (turn?.leavesAt) {
      delayed.set(key, turn.leavesAt);
      emit('backlog-item-turn', { agentId, itemId: id, leavesAt: turn.leavesAt });
    }
    const published = engine.enqueueBrowserJob(agentId, job, { capMs, after: turn?.begins });
    const answer = await Promise.race([published, takenBack.promise]);
    turn?.end(trip.mayBeOut === true);
    delayed.delete(key);
    if (answer === TAKEN_BACK) return answer;
    if (trip.stage === 'waiting') {
      waiting.delete(key);
      inProgress.delete(agentId, id);
      return 'deferred' in answer && answer.deferred ? { ...answer, error: PAUSED } : answer;
    }
    if (trip.stage !== 'posting') return answer;
    trip.stage = 'given up';
    const error = `Browser timed out after ${Math.round(capMs / 1000)}s.`;
    return trip.mayBeOut
      ? { ok: false, error: `${error} ${MAY_BE_PUBLISHED}`, timedOut: true, mayBeOut: true }
      : { ok: false, error, timedOut: true };
  }

  /** Publishes the text that the user looked at, unless it was changed or rejected while it waited. */
  async function postDraft(agentId: string, item: PublishItem, askedAt?: Ms): Promise<Posted> {
    const { id, type, content } = item;
    const stored = drafts.find(agentId, id);
    // The draft was rejected, or published before the last restart.
    if (!stored) return GONE;
    const refusal = () => {
      const now = drafts.find(agentId, id);
      if (!now) return REJECTED;
      return stored.content === now.content ? undefined : CHANGED;
    };
    return post({
      agentId,
      id,
      type,
      content,
      isAsked: true,
      askedAt,
      forbids: () => refusal()?.error,
      take() {
        const refused = refusal();
        const now = drafts.find(agentId, id);
        if (refused || !now) return refused ?? REJECTED;
        return { ...item, _firstAttemptAt: now._firstAttemptAt ?? item._firstAttemptAt };
      },
      note: ({ _firstAttemptAt }) => drafts.change(agentId, id, (draft) => ({ ...draft, _firstAttemptAt })),
      leave: () => draftLeaves(agentId, id),
    });
  }

  function draftLeaves(agentId: string, itemId: string): void {
    published.add(agentId, itemId);
    if (!drafts.remove(agentId, itemId)) return;
    emit('pending-backlog-updated', { agentId, itemId, action: 'approved', source: 'app' });
  }

  /**
   * `isWanted` is asked again when the item's turn comes. `settle` returns the item to store if it was not
   * published.
   */
  async function postScheduled(
    agentId: string,
    id: string,
    options: {
      isWanted?(item: ScheduledItem): boolean;
      isAsked?: boolean;
      settle(item: ScheduledItem, failure: Failure): ScheduledItem;
    },
  ): Promise<Posted> {
    const { isWanted = () => true, isAsked = false, settle } = options;
    let isClaimed = false;
    const { type = 'reply', content = '' } = items.find(agentId, id) ?? {};
    const answer = await post({
      agentId,
      id,
      type,
      content,
      isAsked,
      forbids: () => (items.find(agentId, id) ? undefined : CANCELLED),
      take() {
        const item = items.find(agentId, id);
        if (!item || !isWanted(item)) return NOT_FOUND;
        isClaimed = true;
        const claim = {
          status: 'executing',
          _claimedAt: Date.now(),
          _claimPid: process.pid,
          _entersAttempts: true,
        } as const;
        items.change(agentId, id, (item) => ({ ...item, ...claim }));
        // A copy, since publishing may change the item.
        return structuredClone(item);
      },
      note: ({ _firstAttemptAt, _retry }) =>
        items.change(agentId, id, (item) => ({ ...item, _firstAttemptAt, _retry })),
      leave: () => items.remove(agentId, id),
    });
    if (answer.ok || !isClaimed) return answer;
    const failure = await withNetwork(answer);
    items.change(agentId, id, (item) => settle(unclaimed(item), failure));
    return failure;
  }

  /** Without a network, a failure says nothing about the text, the site or the login. */
  async function withNetwork(failure: Failure): Promise<Failure> {
    return !mayBeOffline(failure) || (await hasNetwork()) ? failure : { ok: false, ...OFFLINE };
  }

  const handlers: Handlers = {
    async 'execute-backlog-item'({ agentId, item }, { via }) {
      const agent = findAgent(store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      const { id: itemId } = item;
      if (published.has(agentId, itemId)) {
        tryOrLog('a published text', () => draftLeaves(agentId, itemId));
        return { ok: true, alreadyPosted: true };
      }
      const key = keyOf(agentId, itemId);
      if (sent.has(key)) return ALREADY_POSTING;
      const refusal = fullDay(agent, item);
      if (refusal) return refusal;
      sent.set(key, { agentId, itemId });
      const noteSent = (_sentAt?: Ms) =>
        tryOrLog('a sent draft', () => drafts.change(agentId, itemId, (draft) => ({ ...draft, _sentAt })));
      noteSent(Date.now());
      // A text that another program sends must not interrupt a user who is busy in the window.
      const askedAt = via === 'app' ? Date.now() : undefined;
      const answer = await postDraft(agentId, item, askedAt).finally(() => {
        sent.delete(key);
        noteSent(undefined);
      });
      // Sent to all pages: the page that asked may have been replaced by another one.
      if (!answer.ok) {
        const { error, reason } = answer;
        // The stored draft says whether the text may be out all the same, which counts if it is planned now.
        emit('pending-backlog-updated', { agentId, itemId, action: 'updated', source: 'app' });
        emit('backlog-item-back', { agentId, itemId, error, reason });
      }
      return answer;
    },
    'take-back-backlog-item'({ agentId, itemId }) {
      const text = waiting.get(keyOf(agentId, itemId));
      if (!text) return refused('It is on its way already.');
      text.takeBack();
      return { ok: true };
    },
    async 'execute-scheduled-item-now'({ agentId, itemId }) {
      const item = items.find(agentId, itemId);
      if (!item) return NOT_FOUND;
      if (item.status === 'executing') return ALREADY_POSTING;
      const agent = findAgent(store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      const refusal = fullDay(agent, item);
      if (refusal) {
        items.change(agentId, itemId, (now) => ({ ...now, note: notPosted(refusal.error) }));
        return refusal;
      }
      return postScheduled(agentId, itemId, {
        isAsked: true,
        // The failure is stored on the item, in case the user has left the page.
        settle: (now, { mayBeOut, reason, error }) =>
          // An item that is due would be published at the next check, although the user has stopped it.
          mayBeOut || (reason === 'stopped' && now.scheduledAt <= Date.now())
            ? { ...now, status: 'failed', reason, error }
            : { ...now, status: item.status, note: notPosted(error) },
      });
    },
  };

  return {
    postScheduled,
    /** Tells a newly loaded page which drafts are being sent. */
    tellSends(): void {
      for (const [key, draft] of sent) {
        emit('backlog-item-turn', { ...draft, isWaiting: true, leavesAt: delayed.get(key) });
        if (!waiting.has(key)) emit('backlog-item-turn', draft);
      }
    },
    handlers,
  };
}

const notPosted = (error = '') => `It was not posted when you asked for it: ${error}`;
const OFFLINE = { reason: 'offline', error: 'There is no internet connection.' };
const GIVEN_UP = 'The browser went on with other work.';
const CANCELLED = 'It was taken off the plan before it was sent.';
const PAUSED = 'Automatic runs are paused for this session. Resume them to post this.';
const TAKEN_BACK: PublishAnswer = { ok: false, reason: 'taken-back', error: 'You took it back.' };
const GONE = refused('This draft no longer waits for your review. Nothing was posted.');
const REJECTED = refused('This draft was rejected before its turn. Nothing was posted.');
const CHANGED = refused('This draft was changed while it waited. Read it again before you post it.');

function timeFor(text: string): Ms {
  return Math.min(SENDING_MS + Math.max(0, text.length - ORDINARY_CHARS) * TYPING_MS, LONGEST_MS);
}
