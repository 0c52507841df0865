// A draft as a row of the queue: what it answers, what it says, and what can be done with it.

import { html, nothing } from 'lit-html';
import { answerTo, type PendingDraft } from '../../../shared/shared.ts';
import { icon, showSimpleToast } from '../../kit/kit.ts';
import { type QueueButton, type QueueRow, skipPanel } from '../queue/queue.ts';
import { state } from '../state.ts';
import { nowWith, type UnderWay, underWayWith } from './book.ts';
import {
  askToReject,
  askWhen,
  type Chosen,
  chooseOption,
  closePanel,
  patchDraft,
  publishDraft,
  regenerateDraft,
  rejectDraft,
  scheduleDraft,
} from './decisions.ts';
import { editDraft } from './edit.ts';
import { isRedditPost, redditFields } from './reddit-post.ts';
import { COMMITMENT, isOnOwnPost, personName, postAuthor, postText, postUrl } from './subject.ts';

const WORDS = {
  post: { kind: 'Original Post', main: 'Post now', busy: 'Posting…' },
  reply: { kind: 'Reply', main: 'Reply now', busy: 'Replying…' },
  comment: { kind: 'Comment', main: 'Comment now', busy: 'Commenting…' },
};

/** Of a post and of a comment that is answered; the current row shows all of it. */
const POST_CHARS = 200;
const TARGET_CHARS = 280;

export function draftRow(agentId: string, draft: PendingDraft, isCurrent: boolean): QueueRow {
  const { id: draftId, type, content, context, generatedAt } = draft;
  const chosen = { agentId, draftId };
  const platform = state.agentsMap.get(agentId)?.platform ?? 'twitter';
  const now = underWayWith(agentId, draftId);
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
    context: isPost ? post(chosen, draft, now, isCurrent) : answered(draft, isCurrent),
    text: content,
    mark: [isPost ? '' : kind, isCurrent ? `${content.length} chars` : ''].filter(Boolean).join(' · '),
    note: noteOf(draft, now),
    link: url && !isPost ? viewPost(url) : undefined,
    buttons: buttonsOf(chosen, draft, now),
    keys: now.work ? undefined : versionKeys(chosen, draft),
    panel: panelOf(chosen, now),
  };
}

/** "2" shows the second version of a post. */
function versionKeys(chosen: Chosen, { options = [] }: PendingDraft): QueueRow['keys'] {
  return Object.fromEntries(
    options.map((_, index) => [String(index + 1), () => chooseOption(chosen, index)]),
  );
}

function answeredPerson(draft: PendingDraft): string {
  const { targetCommentText, targetCommentAuthor } = draft.context;
  return (targetCommentText && targetCommentAuthor) || postAuthor(draft);
}

function noteOf(draft: PendingDraft, { problem }: UnderWay): QueueRow['note'] {
  if (problem) return { text: problem, tone: 'bad' };
  return isOnOwnPost(draft) && draft.context.reviewFlag === 'asks_for_commitment'
    ? { text: COMMITMENT, tone: 'waiting' }
    : undefined;
}

/** A comment that is answered counts for more than the post above it. */
function answered(draft: PendingDraft, isCurrent: boolean) {
  const { targetCommentText: comment, ownedPostText } = draft.context;
  const shown = (text: string, most: number) => (isCurrent ? text : cut(text, most));
  const own = isOnOwnPost(draft) && ownedPostText;
  const below = own ? postText(draft) : comment;
  const above = own ? `Your post: ${ownedPostText}` : postText(draft);
  if (!below) return html`<p class="post">${shown(above, POST_CHARS)}</p>`;
  return html`<p class="post above">${shown(above, POST_CHARS)}</p>
    <p class="target"><span aria-hidden="true">↳</span><span class="unseen">Replying to this comment:</span> ${shown(below, TARGET_CHARS)}</p>`;
}

function cut(text: string, most: number): string {
  return text.length > most ? `${text.slice(0, most)}…` : text;
}

function post(chosen: Chosen, draft: PendingDraft, now: UnderWay, isCurrent: boolean) {
  const { options = [], selectedOption = 0, title = draft.context.title ?? '' } = draft;
  const selected = Math.min(selectedOption, options.length - 1);
  const isReddit = isRedditPost(state.agentsMap.get(chosen.agentId) ?? { platform: 'twitter' }, draft);
  return html`${
    options.length > 1
      ? html`<div class="chips" role="group" aria-label="Versions">${options.map(
          (_, index) =>
            html`<button class="chip" aria-pressed=${index === selected} ?disabled=${now.work !== undefined} @click=${() => chooseOption(chosen, index)}>Option ${index + 1}</button>`,
        )}</div>`
      : nothing
  }${
    !isReddit
      ? nothing
      : isCurrent
        ? redditFields(draft, {
            title: now.title ?? title,
            type: (typed) => nowWith(chosen.agentId, chosen.draftId, { title: typed }),
            saveTitle(typed) {
              nowWith(chosen.agentId, chosen.draftId, { title: undefined });
              patchDraft(chosen, { title: typed });
            },
            saveFlair: (flair) => patchDraft(chosen, flair),
          })
        : html`<p class="target">${title || 'No title yet'}</p>`
  }`;
}

function viewPost(url: string) {
  const view = async (event: Event) => {
    event.stopPropagation();
    const answer = await answerTo(tarvo.openInAppBrowser({ url }));
    if (!answer.ok) showSimpleToast(answer.error || 'Could not open this post.');
  };
  return html`<button class="link view-post" @click=${view}>View post ${icon('external')}</button>`;
}

function buttonsOf(chosen: Chosen, draft: PendingDraft, { work }: UnderWay): QueueButton[] {
  const { main, busy } = WORDS[draft.type] ?? WORDS.post;
  const disabled = work !== undefined;
  const schedule: QueueButton = {
    ...{ label: 'Schedule', icon: 'clock', key: 'S', disabled },
    run: () => askWhen(chosen),
  };
  return [
    {
      label: work === 'regenerating' ? 'Regenerating…' : 'Regenerate',
      icon: 'refresh',
      key: 'R',
      disabled,
      busy: work === 'regenerating',
      run: () => regenerateDraft(chosen),
    },
    ...(draft.type === 'post' ? [schedule] : []),
    { label: 'Reject', key: 'X', quiet: true, disabled, run: () => askToReject(chosen) },
    { label: 'Edit', key: 'E', disabled, run: () => editDraft(chosen) },
    {
      label: work === 'publishing' ? busy : main,
      disabled,
      busy: work === 'publishing',
      run: () => publishDraft(chosen),
    },
  ];
}

function panelOf(chosen: Chosen, { panel }: UnderWay) {
  if (!panel) return undefined;
  const draw = (changes: UnderWay = {}) => nowWith(chosen.agentId, chosen.draftId, changes);
  const cancel = () => closePanel(chosen);
  if (panel.kind === 'skip') {
    return skipPanel(panel.answer, { draw, cancel, done: (note) => rejectDraft(chosen, note) });
  }
  const pick = (event: Event) => {
    draw({ panel: { kind: 'schedule', at: (event.target as HTMLInputElement).value } });
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key === 'Escape') cancel();
    else if (event.key === 'Enter' && event.target instanceof HTMLInputElement)
      scheduleDraft(chosen, panel.at);
    else return;
    event.preventDefault();
  };
  return html`<div class="well schedule-panel" role="group" aria-label="Schedule" @keydown=${onKey}>
    <input class="input" type="datetime-local" aria-label="Date and time" .value=${panel.at} @input=${pick} />
    <span class="buttons">
      <button class="button small quiet" @click=${cancel}>Cancel</button>
      <button class="button small primary" @click=${() => scheduleDraft(chosen, panel.at)}>Schedule post</button>
    </span>
    <p>Pick the exact date and time. After scheduling, this moves to Schedule.</p>
  </div>`;
}
