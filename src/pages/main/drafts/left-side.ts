// The left side of a draft: the post that it answers, or the options for a post of the user's own.

import { html, nothing } from 'lit-html';
import type { PendingDraft } from '../../../shared/shared.ts';
import { state } from '../state.ts';
import { type Chosen, chooseOption, patchDraft } from './decisions.ts';
import { setUiState, type UiState } from './known-drafts.ts';
import { isRedditPost, redditFields } from './reddit-post.ts';
import { isOnOwnPost, postText } from './subject.ts';

/** How much of the post and comment is shown. The current row shows everything. */
const POST_CHARS = 200;
const TARGET_CHARS = 280;

/** If a comment is answered, it matters more than the post above it. */
export function answered(draft: PendingDraft, isCurrent: boolean) {
  // There are two arrangements. For a reply on the user's own post, that post is above and the
  // other person's text below. Otherwise the found post is above and the target comment, if there
  // is one, below. The first needs the text of the own post; without it, the second is used.
  const { targetCommentText: comment, ownedPostText } = draft.context;
  const shown = (text: string, max: number) => (isCurrent ? text : cut(text, max));
  const own = isOnOwnPost(draft) && ownedPostText;
  const below = own ? postText(draft) : comment;
  // The prefix counts towards the limit: "Your post: " has 11 characters, so a shortened row shows
  // 189 of the post's own.
  const above = own ? `Your post: ${ownedPostText}` : postText(draft);
  if (!below) return html`<p class="post">${shown(above, POST_CHARS)}</p>`;
  return html`<p class="post above">${shown(above, POST_CHARS)}</p>
    <p class="target"><span aria-hidden="true">↳</span><span class="unseen">Replying to this comment:</span> ${shown(below, TARGET_CHARS)}</p>`;
}

function cut(text: string, max: number): string {
  // A text of exactly max characters stays whole. The ellipsis comes on top, so a shortened text
  // is max + 1 long.
  return text.length > max ? `${text.slice(0, max)}…` : text;
}

export function postChoices(chosen: Chosen, draft: PendingDraft, ui: UiState, isCurrent: boolean) {
  const { options = [], selectedOption = 0, title = draft.context.title ?? '' } = draft;
  // Keeps the highlighted chip within the list: selectedOption 2 with two options highlights index
  // 1. Without options this is -1, which does no harm because chips are drawn only for two or
  // more.
  const selected = Math.min(selectedOption, options.length - 1);
  const isReddit = isRedditPost(state.agentsMap.get(chosen.agentId) ?? { platform: 'twitter' }, draft);
  // Chips are disabled during any work on the draft. In the current row, a typed title lives in
  // the UI state, so drawing again does not lose it; saving clears it there and patches the draft
  // instead.
  return html`${
    options.length > 1
      ? html`<div class="chips" role="group" aria-label="Versions">${options.map(
          (_, index) =>
            html`<button class="chip" aria-pressed=${index === selected} ?disabled=${ui.work !== undefined} @click=${() => chooseOption(chosen, index)}>Option ${index + 1}</button>`,
        )}</div>`
      : nothing
  }${
    !isReddit
      ? nothing
      : isCurrent
        ? redditFields(draft, {
            title: ui.title ?? title,
            type: (typed) => setUiState(chosen.agentId, chosen.draftId, { title: typed }),
            saveTitle(typed) {
              setUiState(chosen.agentId, chosen.draftId, { title: undefined });
              patchDraft(chosen, { title: typed });
            },
            saveFlair: (flair) => patchDraft(chosen, flair),
          })
        : html`<p class="target">${title || 'No title yet'}</p>`
  }`;
}
