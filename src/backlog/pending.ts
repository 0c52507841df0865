// Drafts that wait for review. All are stored in the same way, whoever wrote them. Pages are told about every
// change, because they always read the current list.

import type { Engine, NewDraft } from '../engine/engine.ts';
import { addEntry, loadMemory, saveMemory } from '../generation/generation.ts';
import {
  type Agent,
  type AnswerOf,
  type Caller,
  type DraftContext,
  type EventPayload,
  type Handlers,
  normalizePlatform,
  type PendingDraft,
  tryOrLog,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { ItemSet } from './item-set.ts';
import type { PendingDrafts } from './lists.ts';
import { NOT_PENDING } from './refusals.ts';

export interface PersistOptions {
  /** No more drafts are stored when this many wait; drafts that the user asked for have no such limit. */
  cap?: number;
  event?: 'pending-item-ready' | 'backlog-item-ready';
}

/**
 * False if the draft was refused: too many are waiting, there is one for the same post, or its agent was
 * deleted.
 */
export type PersistDraft = (agentId: string, draft: NewDraft, options?: PersistOptions) => boolean;

export interface PendingServices {
  drafts: PendingDrafts;
  engine: Pick<Engine, 'claimTarget' | 'writtenAnew'>;
  /** Drafts that have left the list because they were published. */
  published: ItemSet;
}

export function createPending({ emit, store }: Host, { drafts, engine, published }: PendingServices) {
  const persistDraft: PersistDraft = (
    agentId,
    draft,
    { cap = Infinity, event = 'pending-item-ready' } = {},
  ) => {
    // The agent may have been deleted while it wrote.
    const agent = findAgent(store, agentId);
    if (!agent) return false;
    const waiting = drafts.of(agentId);
    const target = backlogTargetKey(draft.context);
    const isKnown = ({ id, context }: PendingDraft) =>
      id === draft.id || (target !== '' && backlogTargetKey(context) === target);
    if (waiting.length >= cap || waiting.some(isKnown) || !take(agent, draft)) return false;
    const item: PendingDraft = { ...draft, status: 'pending', generatedAt: Date.now() };
    drafts.set(agentId, [...waiting, item]);
    published.delete(agentId, item.id);
    emit(event, { agentId, item });
    return true;
  };

  /**
   * Reserves the post for this text, and remembers the text, so that the agent's next one says something
   * else. False when another agent of the account is answering the post or its author.
   */
  function take(agent: Agent, draft: NewDraft): boolean {
    const isFree = engine.claimTarget(agent, draft);
    if (isFree) tryOrLog('what an agent wrote', () => remember(agent, draft));
    return isFree;
  }

  function remember({ id, platform }: Agent, { type, content, context }: NewDraft): void {
    const file = store.getMemoryFile(id);
    const { topic = '', commitSha } = context;
    const entry = { platform: normalizePlatform(platform), content, context: topic };
    saveMemory(file, addEntry(loadMemory(file), { ...entry, type: commitSha ? 'github-post' : type }));
  }

  type Action = EventPayload<'pending-backlog-updated'>['action'];
  function announce(agentId: string, itemId: string, action: Action, { via }: Caller): void {
    emit('pending-backlog-updated', { agentId, itemId, action, source: via === 'app' ? 'app' : 'mcp' });
  }

  function remove(
    agentId: string,
    itemId: string,
    action: Action,
    caller: Caller,
  ): AnswerOf<'delete-pending-item'> {
    if (drafts.remove(agentId, itemId)) announce(agentId, itemId, action, caller);
    else if (!published.has(agentId, itemId)) return NOT_PENDING;
    return { ok: true };
  }

  const approve = (agentId: string, itemId: string, caller: Caller) =>
    remove(agentId, itemId, 'approved', caller);

  function edit(
    { agentId, itemId }: { agentId: string; itemId: string },
    changes: Partial<PendingDraft>,
    caller: Caller,
  ): AnswerOf<'update-pending-item'> {
    const before = drafts.find(agentId, itemId)?.content;
    const item = drafts.change(agentId, itemId, (draft) => withChanges(draft, changes));
    if (!item) return NOT_PENDING;
    if (item.content !== before) engine.writtenAnew(agentId, itemId);
    announce(agentId, itemId, 'updated', caller);
    return { ok: true, item };
  }

  const handlers: Handlers = {
    'get-pending-backlog': (agentId) => [...drafts.of(agentId)],
    'delete-pending-item': ({ agentId, itemId }, caller) => remove(agentId, itemId, 'deleted', caller),
    'approve-pending-item': ({ agentId, itemId }, caller) => approve(agentId, itemId, caller),
    'update-pending-item'({ content, title, flairId, flairName, ...draft }, caller) {
      return edit(draft, { content, title, flairId, flairName }, caller);
    },
    'patch-pending-item'({ patch, ...draft }, caller) {
      if (!patch || typeof patch !== 'object') return { ok: false };
      const { content, options, selectedOption, title, flairId, flairName } = patch;
      return edit(draft, { content, options, selectedOption, title, flairId, flairName }, caller);
    },
  };

  return {
    persistDraft,
    take,
    approve,
    handlers,
  };
}

/**
 * Applies the user's changes. Publishing reads the flair from the context; the title is stored both there and
 * on the draft.
 */
export function withChanges<Item extends Pick<PendingDraft, 'content' | 'context' | 'title'>>(
  item: Item,
  { title, flairId, flairName, ...own }: Partial<PendingDraft>,
): Item {
  const context = { ...item.context, ...given({ title, flairId, flairName }) };
  return { ...item, ...given({ ...own, title }), context };
}

function given<T extends object>(members: T): Partial<T> {
  return Object.fromEntries(Object.entries(members).filter(([, value]) => value !== undefined)) as Partial<T>;
}

const targets = new WeakMap<DraftContext, string>();

/**
 * The address of the post that a draft answers, whichever field contains it; empty for the user's own posts.
 */
function backlogTargetKey(context: DraftContext = {}): string {
  let target = targets.get(context);
  if (target === undefined) {
    const url = context.tweetUrl || context.postUrl || '';
    target = url.split(/[?#]/)[0].replace(/\/+$/, '').toLowerCase();
    targets.set(context, target);
  }
  return target;
}
