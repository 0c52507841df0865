// The editor for a draft, with everything that the agent knew when it wrote it.

import { html } from 'lit-html';
import {
  effectiveLength,
  type LiveAgent,
  type PendingDraft,
  platformLabel,
  textLimitOf,
} from '../../../shared/shared.ts';
import { agentName } from '../agent-name.ts';
import { saveDraftFeedback } from '../learnings/learnings.ts';
import { contextFacts, contextSection, openDraftEditor } from '../queue/queue.ts';
import { state } from '../state.ts';
import type { Chosen } from './decisions.ts';
import { changeDraft, findDraft } from './known-drafts.ts';
import { COMMITMENT, feedbackContext, isOnOwnPost, personName, postAuthor, postText } from './subject.ts';

/**
 * Opens the editor with the text as it is now. Saving looks the draft up again, because it may be
 * changed, published or rejected while the editor is open.
 */
export async function editDraft({ agentId, draftId }: Chosen): Promise<void> {
  const agent = state.agentsMap.get(agentId);
  const draft = findDraft(agentId, draftId);
  if (!agent || !draft) return;
  const kind = draft.type === 'reply' || draft.type === 'comment' ? draft.type : 'post';
  const where = isOnOwnPost(draft) && 'reply on your post';
  // Kept from the moment of opening: it decides later whether the user changed anything, and is
  // the "before" text in the feedback.
  const original = draft.content;
  await openDraftEditor({
    agentId,
    textId: draftId,
    title: `Edit ${kind}`,
    subtitle: [agentName(agent), platformLabel(agent.platform), where].filter(Boolean).join(' · '),
    label: `Your ${kind}`,
    text: original,
    context: isOnOwnPost(draft) ? onOwnPost(draft) : decisionContext(agent, draft),
    limit: textLimitOf(agent),
    lengthOf: (text) => effectiveLength(text, agent),
    async save(content, teach) {
      // The current draft and agent, which may have changed while the user was writing.
      const now = findDraft(agentId, draftId);
      // Thrown instead of returning quietly, since a normal return would look like a successful
      // save and the user's text could be lost.
      if (!now)
        throw new Error('This draft has left the queue meanwhile. Copy your text if you still need it.');
      const { options, selectedOption = 0 } = now;
      // The edited text also replaces the selected entry in the options. With options A, B, C and
      // selectedOption 1, saving X gives A, X, C. Otherwise chooseOption would bring back the old
      // B when the user returns to that version. A draft without options gets no such field.
      const edited = options && {
        options: options.map((one, at) => (at === selectedOption ? content : one)),
      };
      const patch = { content, ...edited, selectedOption };
      const answer = await tarvo.patchPendingItem({ agentId, itemId: draftId, patch });
      if (!answer.ok) throw new Error(answer.error || '');
      // Done only after the main process has stored the text, unlike patchDraft, which shows a
      // change first. A failed save therefore leaves the page's copy as it was.
      changeDraft(agentId, draftId, { content, ...edited });
      // Saving unchanged text still stores it, but the agent gets no feedback entry, as there is
      // no edit to learn from.
      if (content === original) return;
      const entry = { action: 'edited' as const, original, final: content, teach };
      saveDraftFeedback(agentId, { ...entry, context: feedbackContext(draft) });
    },
  });
}

function decisionContext(agent: LiveAgent, draft: PendingDraft) {
  const { context, type, model } = draft;
  const { targetCommentText, targetCommentAuthor, researchSource } = context;
  // The comment's author is the target only if both its text and its author are known. If either
  // is absent, the author of the post is shown.
  const target = (targetCommentText && targetCommentAuthor) || postAuthor(draft);
  return html`<div class="context-row">
      ${contextSection('Target author', personName(agent, target))}
      ${contextFacts({
        Topic: context.topic,
        Keyword: context.keyword,
        Hashtag: context.hashtag,
        Source: context.source,
        Research: researchSource?.title || researchSource?.url,
        Model: model,
      })}
    </div>
    ${contextSection('Original post', type === 'post' ? '' : postText(draft, '\n\n'), 'quote')}
    ${contextSection('Target comment', targetCommentText, 'highlight')}`;
}

function onOwnPost({ context, model }: PendingDraft) {
  const who = context.author ? ` (@${context.author.replace(/^@/, '')})` : '';
  return html`${contextSection('Read carefully', context.reviewFlag === 'asks_for_commitment' ? COMMITMENT : '', 'warning')}
    ${contextSection('Your post', context.ownedPostText, 'quote')}
    ${contextSection(`Their reply${who}`, context.tweetText || context.postText, 'highlight')}
    ${contextFacts({ Model: model })}`;
}
