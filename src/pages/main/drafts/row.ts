// A draft in the queue: what it answers, its text, and its buttons.

import { html } from 'lit-html';
import type { PendingDraft } from '../../../shared/shared.ts';
import { icon, isDone, momentLabel } from '../../kit/kit.ts';
import { followLink } from '../follow-link.ts';
import type { QueueButton, QueueRow } from '../queue/queue.ts';
import { logInAgain, loginButton } from '../site-login.ts';
import { runningIds, state } from '../state.ts';
import {
  askToReject,
  askWhen,
  type Chosen,
  chooseOption,
  publishDraft,
  regenerateDraft,
  takeBack,
} from './decisions.ts';
import { editDraft } from './edit.ts';
import { dropDraft, setUiState, type UiState, uiStateOf } from './known-drafts.ts';
import { answered, postChoices } from './left-side.ts';
import { panelOf } from './panel.ts';
import { COMMITMENT, isOnOwnPost, personName, postAuthor, postUrl } from './subject.ts';

/**
 * Shown for a draft with a sending time but no work in progress and no recorded first attempt.
 */
const NOT_SENT = 'Tarvo AI was closed before this was posted. Post it again.';
/**
 * Wins over NOT_SENT when a draft has both times, because after a first attempt nobody can say
 * that nothing went out.
 */
const MAY_BE_PUBLISHED = 'An earlier attempt may be out. It is looked for before anything is sent again.';

/**
 * A type that is not listed here is shown under its own name and gets the button words of a post.
 */
const WORDS = {
  post: { kind: 'Original Post', main: 'Post now', busy: 'Posting…' },
  reply: { kind: 'Reply', main: 'Reply now', busy: 'Replying…' },
  comment: { kind: 'Comment', main: 'Comment now', busy: 'Commenting…' },
};

/**
 * Builds the row from the draft and its UI state as they are at this call; the callbacks keep only
 * the two ids. For a post, the kind stands where a reply has the person's name, so the kind is
 * left out of the mark. The number keys are withdrawn while any work is in progress, as the
 * buttons are disabled then.
 */
export function draftRow(agentId: string, draft: PendingDraft, isCurrent: boolean): QueueRow {
  const { id: draftId, type, content, context, generatedAt } = draft;
  const chosen = { agentId, draftId };
  const platform = state.agentsMap.get(agentId)?.platform ?? 'twitter';
  const ui = uiStateOf(agentId, draftId);
  const { kind } = WORDS[type] ?? { kind: type };
  const url = postUrl(draft);
  const isPost = type === 'post';
  return {
    agentId,
    at: generatedAt,
    about: isPost ? kind : personName({ platform }, answeredPerson(draft)) || kind,
    place: context.subreddit
      ? `r/${context.subreddit}`
      : context.hashtag || (isPost ? context.topic : undefined),
    context: isPost ? postChoices(chosen, draft, ui, isCurrent) : answered(draft, isCurrent),
    text: content,
    mark: [isPost ? '' : kind, isCurrent ? `${content.length} chars` : ''].filter(Boolean).join(' · '),
    notes: notesOf(chosen, draft, ui),
    link: url && !isPost ? viewPost(url) : undefined,
    buttons: buttonsOf(chosen, draft, ui),
    keys: ui.work ? undefined : versionKeys(chosen, draft),
    panel: panelOf(chosen, ui),
  };
}

/**
 * Reads nothing but the id and the time, so it works for a draft whose other fields made draftRow
 * throw. The draft leaves the list only after the deletion has succeeded.
 */
export function damagedRow(agentId: string, { id: draftId, generatedAt: at }: PendingDraft): QueueRow {
  const remove = async () => {
    const removed = tarvo.deletePendingItem({ agentId, itemId: draftId });
    if (await isDone(removed, 'Could not remove this draft.')) dropDraft(agentId, draftId);
  };
  return {
    agentId,
    at,
    about: 'Damaged draft',
    context: '',
    text: 'This draft cannot be shown: its file was damaged. The others are not affected.',
    mark: '',
    buttons: [{ label: 'Remove', run: remove }],
  };
}

/** The key "2" shows the second version of a post, and so on. */
function versionKeys(chosen: Chosen, { options = [] }: PendingDraft): QueueRow['keys'] {
  // Keys count from 1 and indexes from 0: three versions give the keys "1", "2" and "3" for the
  // indexes 0, 1 and 2. A draft without versions gets an empty object.
  return Object.fromEntries(
    options.map((_, index) => [String(index + 1), () => chooseOption(chosen, index)]),
  );
}

/**
 * The commenter is named only if both the comment's text and its author are known. Otherwise the
 * reply counts as one to the author of the post.
 */
function answeredPerson(draft: PendingDraft): string {
  const { targetCommentText, targetCommentAuthor } = draft.context;
  return (targetCommentText && targetCommentAuthor) || postAuthor(draft);
}

/**
 * The agent that is using the browser; undefined while it is free, or while another text is being published.
 */
function whoIsAtWork(): string | undefined {
  // Only the first running id is used, so one name is shown even if there are several.
  const [id] = runningIds();
  return id && (state.agentsMap.get(id)?.personaName || 'another agent');
}

/** Why a sent text is still waiting; undefined when its turn comes next. */
function waitOf({ work, leavesAt = 0 }: UiState): string | undefined {
  // Both notesOf and buttonsOf depend on this result: a reason brings the "Take back" link and
  // removes the buttons, and no reason leaves the buttons in place but disabled.
  if (work !== 'waiting') return undefined;
  // A set time is checked before a busy agent. Without one, leavesAt is 0, which is never in the
  // future.
  if (leavesAt > Date.now()) return `Goes out at ${momentLabel(leavesAt)}, a little after the one before it.`;
  const worker = whoIsAtWork();
  return worker && `Goes out when ${worker} has finished.`;
}

/**
 * Returns one note at most, so the order of the checks is the order of importance: a wait with a
 * reason, a problem, an uncertain attempt, an interrupted one, then hints about the content.
 */
function notesOf(chosen: Chosen, draft: PendingDraft, ui: UiState): QueueRow['notes'] {
  const { problem, needsLogin } = ui;
  const wait = waitOf(ui);
  if (wait) {
    const back = html`<button class="link" @click=${() => takeBack(chosen)}>Take back</button>`;
    return [{ text: wait, tone: 'waiting', action: back }];
  }
  // The login button appears only if the problem is one that a login can solve; other problems
  // show their text alone.
  if (problem) return [{ text: problem, tone: 'bad', action: needsLogin ? mendLogin(chosen) : undefined }];
  if (draft._firstAttemptAt) return [{ text: MAY_BE_PUBLISHED, tone: 'waiting' }];
  // While work is in progress, a sending time is no sign of an interruption, so the note must wait
  // until the work has ended.
  if (draft._sentAt && !ui.work) return [{ text: NOT_SENT, tone: 'bad' }];
  const { unreadBecause } = draft.context;
  if (unreadBecause) {
    return [{ text: `It did not go out by itself, because it ${unreadBecause}.`, tone: 'waiting' }];
  }
  return isOnOwnPost(draft) && draft.context.reviewFlag === 'asks_for_commitment'
    ? [{ text: COMMITMENT, tone: 'waiting' }]
    : [];
}

/**
 * A successful login only clears the problem. It does not publish the draft, so the user still has
 * to press the main button.
 */
function mendLogin({ agentId, draftId }: Chosen) {
  const { platform = 'twitter' } = state.agentsMap.get(agentId) ?? {};
  return loginButton(platform, async () => {
    if (await logInAgain(platform)) setUiState(agentId, draftId, { problem: undefined });
  });
}

function viewPost(url: string) {
  const view = async (event: Event) => {
    // Keeps the click from also reaching handlers on the elements around this link.
    event.stopPropagation();
    await followLink(url);
  };
  return html`<button class="link" @click=${view}>View post ${icon('external')}</button>`;
}

function buttonsOf(chosen: Chosen, draft: PendingDraft, ui: UiState): QueueButton[] {
  const { work } = ui;
  const { main, busy } = WORDS[draft.type] ?? WORDS.post;
  // With a stated wait, the only way to act is "Take back" in the note.
  if (waitOf(ui)) return [];
  // A waiting text whose turn comes next looks like one being published: a waiting reply with no
  // reason to wait shows "Replying…".
  const isGoing = work === 'publishing' || work === 'waiting';
  // Any kind of work blocks all buttons, so a draft cannot be rejected or edited while it is being
  // regenerated or published.
  const disabled = work !== undefined;
  const isPost = draft.type === 'post';
  const regenerate: QueueButton = {
    label: work === 'regenerating' ? 'Regenerating…' : 'Regenerate',
    icon: 'refresh',
    key: 'R',
    disabled,
    busy: work === 'regenerating',
    run: () => regenerateDraft(chosen),
  };
  const schedule: QueueButton = {
    label: 'Schedule',
    icon: 'clock',
    key: 'S',
    disabled,
    run: () => askWhen(chosen),
  };
  return [
    // A Reddit post agent cannot write another version of its replies to commenters.
    ...(isPost || state.agentsMap.get(chosen.agentId)?.platform !== 'reddit-post' ? [regenerate] : []),
    ...(isPost ? [schedule] : []),
    { label: 'Reject', key: 'X', quiet: true, disabled, run: () => askToReject(chosen) },
    { label: 'Edit', key: 'E', disabled, run: () => editDraft(chosen) },
    {
      label: isGoing ? busy : main,
      disabled,
      busy: isGoing,
      run: () => publishDraft(chosen),
    },
  ];
}
