// The dialog for a planned text: the user can read, change or move it, publish it now, or delete it.

import { html, nothing } from 'lit-html';
import { answerTo, type DraftType, platformLabel, textLimitOf } from '../../../../shared/shared.ts';
import { dateTimeLabel, type Overlay, orWaits, workButton } from '../../../kit/kit.ts';
import { isRedditPost, redditFields } from '../../drafts/drafts.ts';
import {
  primeLearningMode,
  saveDraftFeedback,
  teachesByDefault,
  teachToggle,
} from '../../learnings/learnings.ts';
import { keepOpenText } from '../../open-text.ts';
import { logInAgain, loginButton } from '../../site-login.ts';
import { state } from '../../state.ts';
import { createTextEditor } from '../../text-editor.ts';
import { refreshCalendar } from '../feed.ts';
import { agreesToTime, whoseEvent } from '../moves.ts';
import { postNow } from '../post-now.ts';
import { showCalendarToast } from '../toasts.ts';
import { findEvent, view } from '../view.ts';
import { createAutosave } from './autosave.ts';
import { doneButton, type EventOf, openDetail, scheduledMeta, waitsWhileOpen } from './frame.ts';
import { targetQuote } from './target-quote.ts';

type Post = EventOf<'scheduled-post'>;

/**
 * True for a text that cannot be generated again, because the user has written it or its topic is unknown.
 */
function isManualPost({ id, context }: Post): boolean {
  // An id such as "manual-a1-1700000000000", as built in compose.ts, is enough. Otherwise one
  // filled source makes the text repeatable.
  const { tweetUrl, postUrl, targetCommentText, postText, topic, author, subreddit } = context;
  const sources = [tweetUrl, postUrl, targetCommentText, postText, topic, author, subreddit];
  return id.startsWith('manual-') || !sources.some(Boolean);
}

/**
 * The event object holds the saved state, the editor holds the typed text, and autosave carries
 * one to the other through change. The actions finish the autosave before they read event.content,
 * so they work with the latest text.
 */
export function openPost(event: Post): void {
  const { id, agentId, context } = event;
  const isReply = context.type === 'reply' || context.type === 'comment';
  // Remembers the state at opening. Together with hasFailed it shows that a failed post got a new
  // time while the dialog was open, which changes the title and the banner.
  const hadFailed = event.status === 'failed';
  /** Asked each time, since a new time resets the status. */
  const hasFailed = () => event.status === 'failed';
  const agent = () => state.agentsMap.get(agentId);
  /** The text before the user's changes. What the agent has rewritten since teaches it nothing. */
  let original = event.content.trim();
  const about = context.topic || context.hashtag || context.author || '';
  // The last text sent as a lesson, so that leaving the field again without a change does not send
  // it twice.
  let taught = original;
  let teach: boolean | undefined;
  // Kept apart from context.title, which changes only once a typed title has been saved.
  let title = context.title ?? '';
  const letGo = keepOpenText(agentId, id);

  // The editor and autosave call each other, and both draw the modal that is created further down.
  // The arrow functions put off these accesses until then.
  const editor = createTextEditor({
    text: event.content,
    agent,
    draw: () => modal.draw(),
    changed: () => autosave.typed(),
    improved: (text) => (original = text.trim()),
    failed: (message) => autosave.fail(message),
  });
  const autosave = createAutosave({
    draw: () => modal.draw(),
    isNew: () => editor.text.trim() !== event.content.trim(),
    // An empty text is checked first, since it would pass the length check.
    problem() {
      if (!editor.text.trim()) return 'An empty text is not saved.';
      if (editor.fits()) return '';
      return `Too long for ${platformLabel(event.platform)} — trim to ${textLimitOf(agent())} to save`;
    },
    store: () => change({ content: editor.text.trim() }),
  });

  async function change(fields: { content: string; title?: string; flairId?: string; flairName?: string }) {
    // The event is changed only after a success. After a refusal the typed text therefore still
    // differs from it and counts as unsaved.
    const answer = await answerTo(tarvo.updateScheduledItem({ agentId, id, ...fields }));
    if (answer.ok) {
      // The content belongs to the event itself, while title and flair belong to its context.
      const { content, ...reddit } = fields;
      event.content = content;
      Object.assign(context, reddit);
      // Not awaited, so the answer to the save does not wait for the calendar.
      refreshCalendar();
    }
    return answer;
  }

  /** Saves changes other than the text. */
  async function store(fields: Parameters<typeof change>[0]): Promise<void> {
    const answer = await change(fields);
    if (!answer.ok) autosave.fail(answer.error || 'Could not save this.');
  }

  /** When the user has finished editing, the agent learns from their changes. */
  async function left(): Promise<void> {
    // A text that could not be saved teaches nothing.
    if (!(await autosave.left())) return;
    const final = event.content.trim();
    // If the agent wrote A and the user makes it B, B is sent once. Leaving again with B, or going
    // back to A, sends nothing. Without an original there is nothing to compare.
    if (!original || final === original || final === taught) return;
    taught = final;
    saveDraftFeedback(agentId, { action: 'edited', original, final, context: about, teach });
  }

  async function regenerate(): Promise<void> {
    const item = { id, type: asType(context.type), content: event.content, context };
    const before = editor.text;
    const answer = await answerTo(tarvo.regenBacklogItem({ agentId, item }));
    // The new draft would overwrite what was typed during the request, so it is dropped.
    if (editor.text !== before) return autosave.fail('You went on writing, so the new draft was left out.');
    if (!answer.ok || !answer.content) {
      return autosave.fail((!answer.ok && answer.error) || 'Regeneration failed.');
    }
    const { content, title: newTitle, flairId, flairName } = answer;
    // Set before the draft is saved, so that left does not take the agent's new text for an edit
    // by the user.
    original = content.trim();
    editor.text = content;
    title = newTitle ?? title;
    // Title and flair are sent only with a new title; otherwise the spread adds nothing and the
    // saved ones stay.
    await store({ content, ...(newTitle && { title: newTitle, flairId, flairName }) });
    modal.draw();
  }

  async function approve(): Promise<void> {
    // Saving comes first, because the approval below sends event.content along. Either refusal
    // leaves the post unapproved and the dialog open.
    if (!(await autosave.finish()) || !(await agreesToTime(event.ts))) return;
    const answer = await answerTo(
      tarvo.updateScheduledItem({ agentId, id, content: event.content, approved: true }),
    );
    const when = event.ts > Date.now() ? dateTimeLabel(event.ts) : 'now';
    const waits = orWaits(answer.ok ? answer.heldBack : undefined);
    await done(answer, `Approved. It goes out ${when}${whoseEvent(event)}.${waits}`);
  }

  async function retry(): Promise<void> {
    if (!(await autosave.finish())) return;
    const answer = await answerTo(tarvo.retryScheduledItem({ agentId, itemId: id }));
    await done(answer, 'Re-queued — it will retry shortly. You can review it again from the calendar.');
  }

  async function remove(): Promise<void> {
    // Read before the deletion, since "Undo" needs the whole item. If reading fails, the post is
    // still deleted, but without "Undo".
    const items = await tarvo.getScheduledItems(agentId).catch(() => []);
    const item = items.find((one) => one.id === id);
    const answer = await answerTo(tarvo.cancelScheduledItem({ agentId, itemId: id }));
    const back = async () => {
      const saved = item && (await answerTo(tarvo.saveScheduledItem({ agentId, item, isBack: true })));
      await refreshCalendar();
      // The deleted text now only exists on this page, so the user can try again to restore it.
      if (saved?.ok === false) showCalendarToast(saved.error || 'Could not bring this back.', back);
    };
    // There is no "Undo" if the planned time has passed, since the restored text would be published
    // immediately.
    await done(answer, 'Deleted.', item && item.scheduledAt > Date.now() ? back : undefined);
  }

  // The message and "Undo" are used only for a successful answer. A failure keeps the dialog open
  // and appears in the hint below the text.
  async function done(answer: { ok: boolean; error?: string }, message: string, undo?: () => unknown) {
    await refreshCalendar();
    if (!answer.ok) return autosave.fail(answer.error || 'That did not work.');
    modal.close();
    showCalendarToast(message, undo);
  }

  // Closes before posting starts. The saved event is handed over, so a text that cannot be saved
  // is not posted.
  async function publish(): Promise<void> {
    if (!(await autosave.finish())) return;
    modal.close();
    postNow(event);
  }

  const isPosting = () => view.posting.has(id);
  /** True when the time passed without an attempt to publish. "Try again" would not make sense then. */
  const isLate = () => hasFailed() && context.reason === 'too-late';
  const isPlanned = () => !hasFailed() && !context.awaitsApproval;
  // Draws nothing if the agent is unknown or logged in again by now, even if the failure was about
  // the login.
  const login = () => {
    const { platform, loggedIn } = agent() ?? {};
    if (context.reason !== 'login_required' || loggedIn || !platform) return nothing;
    return loginButton(platform, () => {
      modal.close(); // It would cover the page where the user logs in.
      return logInAgain(platform);
    });
  };

  const modal: Overlay = openDetail({
    title: () => (hadFailed && !hasFailed() ? `Scheduled ${isReply ? 'reply' : 'post'}` : event.title),
    look: () => (hasFailed() ? 'bad' : context.awaitsApproval ? 'waiting' : 'accent'),
    meta: scheduledMeta(event, () => modal.draw()),
    // Leaving any field in here bubbles up to this listener, which saves the text and may send a
    // lesson.
    body: () => html`<div class="scheduled-text" @focusout=${left}>
      ${
        hasFailed()
          ? html`<div class="banner bad"><span><b>${isLate() ? 'This waits for your word' : 'This post failed to send'}</b>: ${context.error}</span>${login()}</div>`
          : hadFailed
            ? html`<p class="banner"><span>It goes out at its new time.</span></p>`
            : nothing
      }
      ${
        context.awaitsApproval
          ? html`<p class="banner waiting"><span>Nobody has read this yet. It goes out at its time once you approve it.</span></p>`
          : nothing
      }
      ${context.note ? html`<p class="banner"><span>${context.note}</span></p>` : nothing}
      ${isReply ? targetQuote(context) : nothing}
      ${editor.field({ id: 'scheduled-text', label: isReply ? 'Your reply' : 'Your post', rows: 7 })}
      <p class="under-text">${autosave.hint()} ${editor.counter()}</p>
      ${event.status === 'scheduled' && !context.awaitsApproval ? waitsWhileOpen(event) : nothing}
      ${isRedditPost(event, { type: asType(context.type) }) ? reddit() : nothing}
      ${teachToggle(teach, (now) => (teach = now))}
    </div>`,
    // The main button depends on the state: "Retry" after a failed attempt, "Post now" if the time
    // was missed, "Approve" for an unread text, and otherwise "Done".
    actions: () => html`
      ${workButton({ label: 'Delete', look: 'quiet', disabled: isPosting(), run: remove })}
      <span class="aside"></span>
      ${editor.improveButton()}
      ${isManualPost(event) ? nothing : workButton({ label: 'Regenerate', waiting: 'Regenerating…', disabled: isPosting(), run: regenerate })}
      <button class="button ${isLate() ? 'primary' : ''}" ?disabled=${isPosting() || !autosave.canStore()} aria-busy=${isPosting()} @click=${publish}>${
        isPosting() ? 'Posting…' : 'Post now'
      }</button>
      ${hasFailed() && !isLate() ? workButton({ label: 'Retry', look: 'primary', run: retry }) : nothing}
      ${context.awaitsApproval ? workButton({ label: 'Approve', look: 'primary', run: approve }) : nothing}
      ${isPlanned() ? doneButton(autosave, () => modal) : nothing}`,
    // The lesson is handled on closing too, and the text is let go even if saving fails.
    onClose: () => left().finally(letGo),
  });

  const reddit = () =>
    redditFields(
      { type: 'post', content: editor.text, context },
      {
        title,
        type: (typed) => (title = typed),
        // The update needs a content, so the saved one is sent. Text that is still being typed is
        // left to autosave.
        saveTitle: (saved) => store({ content: event.content, title: saved }),
        saveFlair: (flair) => store({ content: event.content, ...flair }),
      },
    );

  // If the post is already being published when the dialog opens, this waits for the end. The
  // dialog closes if the event has left the calendar, and is drawn again if it is still there.
  view.posting.get(id)?.then(() => (findEvent(id) ? modal.draw() : modal.close()));
  // The switch has no value until the agent's learning mode is loaded, hence the second drawing.
  primeLearningMode(agentId).then(() => {
    teach = teachesByDefault(agentId);
    modal.draw();
  });
}

/**
 * Any type other than a reply or a comment, even an unknown one, is treated as a post.
 */
const asType = (type: string): DraftType => (type === 'reply' || type === 'comment' ? type : 'post');
