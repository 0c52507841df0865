// The page's copy of the drafts, and what the user is doing with each. The main process reports every change.

import {
  type LiveAgent,
  type Ms,
  normHandle,
  type PendingDraft,
  platformFacts,
} from '../../../shared/shared.ts';
import { isHumanInLoop } from '../agent-groups.ts';
import { drawItems, drawQueue, type SkipAnswer } from '../queue/queue.ts';
import { agentChanged, isLiveAgent, state } from '../state.ts';

/** What the user is currently doing with a draft. Not affected by drawing the page again. */
export interface UiState {
  work?: 'waiting' | 'publishing' | 'regenerating' | 'scheduling' | 'rejecting';
  /** When a waiting draft will be published, since there is a pause after the text before it. */
  leavesAt?: Ms;
  /** The draft was sent before this page was loaded, so the page gets no answer to that request. */
  isFromBefore?: true;
  /** Shown instead of the buttons. */
  panel?: { kind: 'skip'; answer: SkipAnswer } | { kind: 'schedule'; at: string };
  /** A title that the user has typed but not saved. */
  title?: string;
  /** Why the draft was not published. */
  problem?: string;
  /** The site needs a login. */
  needsLogin?: boolean;
}

const book = new Map<string, PendingDraft[]>();
const uiStates = new Map<string, UiState>();
/** The version of each agent's list. If it has changed meanwhile, the answer to a request is outdated. */
const versions = new Map<string, number>();

export const keyOf = (agentId: string, draftId: string) => `${agentId} ${draftId}`;

/** True for an agent that writes public texts. It may have drafts even if it now publishes automatically. */
export function writesPublicTexts(agent: LiveAgent): boolean {
  return isLiveAgent(agent) && platformFacts(agent.platform)?.purpose !== 'message';
}

function agentsWithDrafts(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(writesPublicTexts);
}

/** Agents that ask first, and those that still have drafts from that time. */
export function approvalAgents(): LiveAgent[] {
  return agentsWithDrafts().filter((agent) => isHumanInLoop(agent) || draftsOf(agent.id).length > 0);
}

export function draftsOf(agentId: string): readonly PendingDraft[] {
  return book.get(agentId) ?? [];
}

export function findDraft(agentId: string, draftId: string): PendingDraft | undefined {
  return draftsOf(agentId).find(({ id }) => id === draftId);
}

/** The key of the first draft that answers this person. */
export function draftFor(agentId: string, handle: string): string | undefined {
  const draft = draftsOf(agentId).find(
    ({ type, context }) =>
      type !== 'post' && normHandle(context.author || context.postAuthor) === normHandle(handle),
  );
  return draft && keyOf(agentId, draft.id);
}

export async function readAllDrafts(): Promise<void> {
  await Promise.all(agentsWithDrafts().map(({ id }) => readDrafts(id)));
}

/** Agents whose drafts could not be loaded the last time. */
const unread = new Set<string>();
export const draftsFailed = () => agentsWithDrafts().some(({ id }) => unread.has(id));

/** If the drafts of an agent cannot be loaded, the known ones stay. */
export async function readDrafts(agentId: string): Promise<void> {
  const version = nextVersion(agentId);
  const drafts = await tarvo.getPendingBacklog(agentId).catch(() => undefined);
  if (!drafts) unread.add(agentId);
  else if (versions.get(agentId) === version) setDrafts(agentId, drafts);
  if (!drafts || unread.delete(agentId)) drawQueue();
}

/** The same event may arrive twice. */
export function addDraft(agentId: string, draft: PendingDraft): void {
  if (!findDraft(agentId, draft.id)) setDrafts(agentId, [...draftsOf(agentId), draft]);
}

export function changeDraft(agentId: string, draftId: string, changes: Partial<PendingDraft>): void {
  nextVersion(agentId);
  const change = (draft: PendingDraft) => (draft.id === draftId ? { ...draft, ...changes } : draft);
  setDrafts(agentId, draftsOf(agentId).map(change));
}

export function dropDraft(agentId: string, draftId: string): void {
  nextVersion(agentId);
  uiStates.delete(keyOf(agentId, draftId));
  setDrafts(
    agentId,
    draftsOf(agentId).filter(({ id }) => id !== draftId),
  );
}

export function uiStateOf(agentId: string, draftId: string): Readonly<UiState> {
  return uiStates.get(keyOf(agentId, draftId)) ?? {};
}

export function setUiState(agentId: string, draftId: string, changes: UiState): void {
  const key = keyOf(agentId, draftId);
  uiStates.set(key, { ...uiStates.get(key), ...changes });
  drawItems(key);
}

function setDrafts(agentId: string, drafts: PendingDraft[]): void {
  const before = new Map(draftsOf(agentId).map((draft) => [draft.id, draft]));
  book.set(agentId, drafts);
  const isSameList = drafts.length === before.size && drafts.every(({ id }) => before.has(id));
  if (!isSameList) {
    agentChanged(agentId); // its card shows the number of drafts
    drawQueue();
  }
  for (const draft of drafts) {
    const known = before.get(draft.id);
    if (known && JSON.stringify(known) !== JSON.stringify(draft)) drawItems(keyOf(agentId, draft.id));
  }
}

function nextVersion(agentId: string): number {
  const version = (versions.get(agentId) ?? 0) + 1;
  versions.set(agentId, version);
  return version;
}
