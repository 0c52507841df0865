// The user's decisions about drafts. Each one uses the current version of the draft, and does nothing if the
// draft no longer exists.

import { answerTo, HOUR, type LiveAgent, type Ms, type PendingDraft } from '../../../shared/shared.ts';
import { dateTimeLabel, datetimeInput, isDone, orWaits, showSimpleToast } from '../../kit/kit.ts';
import { accountName } from '../agent-name.ts';
import { saveDraftFeedback } from '../learnings/learnings.ts';
import { decided, moveTo, newSkipAnswer } from '../queue/queue.ts';
import { nextMinute, pickedMoment } from '../schedule-panel.ts';
import { state } from '../state.ts';
import {
  changeDraft,
  dropDraft,
  findDraft,
  keyOf,
  readDrafts,
  setUiState,
  uiStateOf,
} from './known-drafts.ts';
import { redditPostDraftError } from './reddit-post.ts';
import { draftTarget, feedbackContext } from './subject.ts';

/** Identifies a draft of an agent. */
export interface Chosen {
  agentId: string;
  draftId: string;
}

const TAKEN_BACK = 'taken-back';

function found({ agentId, draftId }: Chosen): { agent: LiveAgent; draft: PendingDraft } | undefined {
  const agent = state.agentsMap.get(agentId);
  const draft = findDraft(agentId, draftId);
  return agent && draft && { agent, draft };
}

export async function publishDraft(chosen: Chosen): Promise<void> {
  const { agent, draft } = found(chosen) ?? {};
  const { agentId, draftId } = chosen;
  if (!agent || !draft || uiStateOf(agentId, draftId).work) return;
  const missing = redditPostDraftError(agent, draft);
  if (missing) return showSimpleToast(missing);

  // Not awaited: publishing may have to wait for minutes, and the user continues with the next draft.
  setUiState(agentId, draftId, { work: 'waiting', problem: undefined });
  decided(keyOf(agentId, draftId));
  const answer = await answerTo(tarvo.executeBacklogItem({ agentId, item: draft }));
  if (!state.agentsMap.has(agentId)) return; // the agent and its drafts were deleted
  if (!answer.ok) return stays(chosen, answer);
  if (answer.skipped) showSimpleToast('You had answered there yourself, so nothing was posted.');
  else teachApproval(agentId, draft);
  dropDraft(agentId, draftId);
}

/** The draft was not published, and is still in the queue. */
function stays({ agentId, draftId }: Chosen, { error, reason }: { error?: string; reason?: string }): void {
  const problem = reason === TAKEN_BACK ? undefined : error || 'Could not publish.';
  const needsLogin = reason === 'login_required';
  setUiState(agentId, draftId, { work: undefined, isFromBefore: undefined, problem, needsLogin });
  if (problem) showSimpleToast(problem);
}

/**
 * For a draft that was sent before this page was loaded. For others, the answer to the request contains the
 * same.
 */
export function isBack(chosen: Chosen, why: Parameters<typeof stays>[1]): void {
  if (uiStateOf(chosen.agentId, chosen.draftId).isFromBefore) stays(chosen, why);
}

/** Cancels publishing a draft that is still waiting for its turn. */
export async function takeBack({ agentId, draftId }: Chosen): Promise<void> {
  await isDone(tarvo.takeBackBacklogItem({ agentId, itemId: draftId }), 'Too late: it is on its way.');
}

export function hasTurn(
  { agentId, draftId }: Chosen,
  { isWaiting, leavesAt }: { isWaiting?: boolean; leavesAt?: Ms },
): void {
  if (isWaiting) setUiState(agentId, draftId, { work: 'waiting', isFromBefore: true, leavesAt });
  else if (uiStateOf(agentId, draftId).work === 'waiting')
    setUiState(agentId, draftId, { work: leavesAt ? 'waiting' : 'publishing', leavesAt });
}

export function chooseOption({ agentId, draftId }: Chosen, index: number): void {
  const content = findDraft(agentId, draftId)?.options?.[index];
  if (content === undefined) return;
  patchDraft({ agentId, draftId }, { content, selectedOption: index });
}

/** Shows the change at once. The main process then sends the stored version as an event. */
export async function patchDraft(
  { agentId, draftId }: Chosen,
  patch: Parameters<typeof tarvo.patchPendingItem>[0]['patch'],
): Promise<void> {
  const { title, flairId, flairName } = patch;
  const draft = findDraft(agentId, draftId);
  if (!draft) return;
  const inContext = Object.entries({ title, flairId, flairName }).filter(([, value]) => value !== undefined);
  changeDraft(agentId, draftId, {
    ...patch,
    context: { ...draft.context, ...Object.fromEntries(inContext) },
  });
  await isDone(tarvo.patchPendingItem({ agentId, itemId: draftId, patch }), 'Could not save this draft.');
}

export async function regenerateDraft(chosen: Chosen): Promise<void> {
  const { draft } = found(chosen) ?? {};
  const { agentId, draftId } = chosen;
  if (!draft || uiStateOf(agentId, draftId).work) return;
  const { id, type, content: original, context } = draft;
  const version = draft.selectedOption ?? 0;

  setUiState(agentId, draftId, { work: 'regenerating', problem: undefined });
  const answer = await answerTo(
    tarvo.regenBacklogItem({ agentId, item: { id, type, content: original, context } }),
  );
  setUiState(agentId, draftId, { work: undefined });
  if (!answer.ok) return showSimpleToast(answer.error || 'Regeneration failed.');
  const now = findDraft(agentId, draftId);
  if (!now) return;

  const { content, title, flairId = '', flairName = '', rationale = '' } = answer;
  const options = now.options?.map((option, index) => (index === version ? content : option));
  // The user may have selected another version in the meantime.
  const isShown = !options || (now.selectedOption ?? 0) === version;
  const reddit = title ? { title, flairId, flairName } : {};
  if (title) changeDraft(agentId, draftId, { context: { ...now.context, rationale } });
  setUiState(agentId, draftId, { title: undefined });
  const selectedOption = now.selectedOption ?? 0;
  await patchDraft(chosen, {
    ...(isShown && { content }),
    ...reddit,
    ...(options && { options, selectedOption }),
  });
  await saveDraftFeedback(agentId, { action: 'regenerated', original, context: feedbackContext(draft) });
}

export function askToReject({ agentId, draftId }: Chosen): void {
  openPanel({ agentId, draftId }, { kind: 'skip', answer: newSkipAnswer() }, '.skip');
}

export function closePanel({ agentId, draftId }: Chosen): void {
  setUiState(agentId, draftId, { panel: undefined });
  moveTo(keyOf(agentId, draftId));
}

/**
 * Rejects the draft. The agent will not use the post again. If the user adds a note, it also learns from it.
 */
export async function rejectDraft({ agentId, draftId }: Chosen, note: string): Promise<void> {
  const draft = findDraft(agentId, draftId);
  if (!draft || uiStateOf(agentId, draftId).work) return;
  const target = draftTarget(draft);
  decided(keyOf(agentId, draftId));
  setUiState(agentId, draftId, { work: 'rejecting', panel: undefined });
  if (note) {
    const entry = { action: 'deleted' as const, original: draft.content, context: feedbackContext(draft) };
    saveDraftFeedback(agentId, { ...entry, note, teach: true, ...target });
  }
  if (target.postUrl) {
    answerTo(tarvo.markTargetRejected({ agentId, url: target.postUrl, author: target.author }));
  }
  await removeDraft({ agentId, draftId });
}

/** If the draft could not be deleted, it stays in the list, since it would come back anyway. */
async function removeDraft({ agentId, draftId }: Chosen): Promise<void> {
  const answer = await answerTo(tarvo.deletePendingItem({ agentId, itemId: draftId }));
  if (!answer.ok) await readDrafts(agentId);
  if (answer.ok || !findDraft(agentId, draftId)) return dropDraft(agentId, draftId);
  setUiState(agentId, draftId, { work: undefined });
  showSimpleToast(answer.error || 'Could not remove this draft.');
}

export async function askWhen(chosen: Chosen): Promise<void> {
  const { draft } = found(chosen) ?? {};
  if (!draft) return;
  const { agentId } = chosen;
  const slot = await answerTo(tarvo.getBacklogSlot({ agentId, type: draft.type }));
  const at = (slot.ok && slot.scheduledAt) || Date.now() + HOUR;
  // The user may already have decided something else.
  const { work, panel } = uiStateOf(agentId, chosen.draftId);
  if (work || panel) return;
  openPanel(chosen, { kind: 'schedule', at: datetimeInput(nextMinute(at)) }, '.schedule-panel input');
}

/** Each version of a post can be planned separately. The draft leaves the queue with the last one. */
export async function scheduleDraft(chosen: Chosen, when: string): Promise<void> {
  const { agent, draft } = found(chosen) ?? {};
  const { agentId, draftId } = chosen;
  if (!agent || !draft || uiStateOf(agentId, draftId).work) return;
  const missing = redditPostDraftError(agent, draft);
  if (missing) return showSimpleToast(missing);
  const scheduledAt = pickedMoment(when);
  if (scheduledAt === undefined) return;

  const { options = [], selectedOption = 0, ...text } = draft;
  const left = options.filter((_, index) => index !== selectedOption);
  // Several versions need different ids. A single text keeps the draft's id, by which the agent recognises
  // it.
  const id = left.length > 0 ? `${draftId}-opt-${Date.now()}` : draftId;
  const item = { ...text, id, scheduledAt, agentId };
  setUiState(agentId, draftId, { work: 'scheduling' });
  const answer = await answerTo(tarvo.saveScheduledItem({ agentId, item }));
  // The draft stays in the queue, since its text would be lost otherwise.
  if (!answer.ok) {
    setUiState(agentId, draftId, { work: undefined });
    return showSimpleToast(answer.error || 'Could not schedule this post.');
  }
  showSimpleToast(
    `Scheduled for ${dateTimeLabel(scheduledAt)}, as ${accountName(agent)}.${orWaits(answer.heldBack)}`,
  );
  teachApproval(agentId, draft);

  if (left.length === 0) {
    decided(keyOf(agentId, draftId));
    await removeDraft(chosen);
    return;
  }
  setUiState(agentId, draftId, { work: undefined });
  closePanel(chosen);
  await patchDraft(chosen, { content: left[0], options: left, selectedOption: 0 });
}

function teachApproval(agentId: string, draft: PendingDraft): void {
  const { content } = draft;
  const entry = { action: 'approved' as const, original: content, final: content, teach: true };
  saveDraftFeedback(agentId, { ...entry, context: feedbackContext(draft) });
}

/** Opens a panel and moves the focus into it. */
function openPanel(
  { agentId, draftId }: Chosen,
  panel: NonNullable<ReturnType<typeof uiStateOf>['panel']>,
  focus: string,
): void {
  const key = keyOf(agentId, draftId);
  setUiState(agentId, draftId, { panel });
  const row = document.querySelector(`.queue-row[data-key="${CSS.escape(key)}"]`);
  row?.querySelector<HTMLElement>(focus)?.focus();
}
