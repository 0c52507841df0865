// The dialog for a post that the user writes and plans.

import { html, nothing } from 'lit-html';
import {
  accountOf,
  answerTo,
  type LiveAgent,
  normHandle,
  platformChannel,
} from '../../../../shared/shared.ts';
import {
  dateTimeLabel,
  datetimeInput,
  fromDatetimeInput,
  icon,
  type Overlay,
  orWaits,
  workButton,
} from '../../../kit/kit.ts';
import { accountName, agentName } from '../../agent-name.ts';
import { state } from '../../state.ts';
import { createTextEditor } from '../../text-editor.ts';
import { nextHour } from '../days.ts';
import { refreshCalendar } from '../feed.ts';
import { agreesToTime } from '../moves.ts';
import { isUndone, showCalendarToast } from '../toasts.ts';
import { listedAgents, shownAgents } from '../view.ts';
import { canPublishPost, isWriter } from '../writers.ts';
import { closeButton, type EventOf, openDetail } from './frame.ts';
import { cancelRun } from './run.ts';

export interface NewPost {
  /** Default: the next hour. */
  at?: number;
  /** The agents that may publish the post. Default: those that the calendar shows. */
  agentIds?: string[];
  /** The planned run that the post will replace. */
  run?: EventOf<'scheduled-run'>;
}

/**
 * The open form and the unsent list hold the same object, so a new text, agent or time shows up in
 * the list without being copied there.
 */
interface Post {
  text: string;
  /** Empty until the user has chosen an agent. */
  agentId: string;
  /** The time in the field's format. */
  when: string;
}

/**
 * Texts that were neither planned nor discarded. The next form for one of their agents begins with the latest:
 * a text never moves to another agent by itself.
 */
let unsent: Post[] = [];

/**
 * Picks the agents that write posts, takes up an unsent text that fits them, and opens a form
 * whose handlers all change that one post object. Typed text stays in the unsent list until it is
 * scheduled, cancelled or emptied.
 */
export function openComposeModal({ at, agentIds, run }: NewPost): void {
  const offered = agentIds ? listedAgents().filter(({ id }) => agentIds.includes(id)) : shownAgents();
  const agents = offered.filter(isWriter);
  const title = run ? 'Schedule post' : 'New post';
  // The code below needs at least one writer, since both firstChoice and the form's single name
  // read agents[0].
  if (agents.length === 0) {
    explain(title, at ?? nextHour());
    return;
  }

  const first = firstChoice(agents);
  // If a text was left for agent A and the form now offers A and B, it comes back with A chosen. A
  // text without an agent comes back only if again nobody is chosen beforehand.
  const left = unsent.findLast(({ agentId }) =>
    agentId ? agents.some(({ id }) => id === agentId) : agentId === first,
  );
  const post: Post = left ?? { text: '', agentId: first, when: datetimeInput(nextHour()) };
  // A time given by the caller replaces the one remembered with an unsent text.
  if (at) post.when = datetimeInput(at);
  const forget = () => {
    unsent = unsent.filter((other) => other !== post);
  };
  // Removing the post before adding it again avoids a second entry and moves it to the end, where
  // findLast looks first. A blank text is only removed.
  const keep = (text: string) => {
    post.text = text;
    forget();
    if (text.trim()) unsent.push(post);
  };
  let problem = '';
  let isSaving = false;
  const agent = () => state.agentsMap.get(post.agentId);
  const editor = createTextEditor({
    text: post.text,
    agent,
    draw: () => modal.draw(),
    changed(text) {
      keep(text);
      problem = '';
    },
    failed: (message) => (problem = message),
  });
  const cannotPublish = () => {
    const by = agent();
    if (!by) return 'Choose who publishes this post.';
    return canPublishPost(by) ? '' : 'This agent cannot publish a written post.';
  };
  const maySchedule = () => !isSaving && !cannotPublish() && editor.text.trim() !== '' && editor.fits();

  async function generate(): Promise<void> {
    const { agentId } = post;
    const before = editor.text;
    const answer = await answerTo(tarvo.generateRunDraft({ agentId }));
    // The user can type or choose another agent during the request. If the field was empty at the
    // click and now holds "Hi", the draft is dropped instead of overwriting it.
    if (post.agentId !== agentId || editor.text !== before) {
      problem = 'You went on writing, so the draft of the agent was left out.';
    } else if (answer.ok && answer.draft.content) {
      // The draft is kept like typed text, so closing the form without scheduling does not lose
      // it.
      editor.text = answer.draft.content;
      keep(editor.text);
      problem = '';
    } else {
      problem = (!answer.ok && answer.error) || 'Nothing came to mind. Try again.';
    }
    modal.draw();
  }

  async function schedule(): Promise<void> {
    // Reads the field itself, because post.when still holds the last valid time while the field is
    // empty.
    const field = modal.element.querySelector<HTMLInputElement>('#compose-when');
    const scheduledAt = fromDatetimeInput(field?.value ?? '');
    if (!scheduledAt) {
      problem = 'Pick a valid date and time.';
      return modal.draw();
    }
    const by = agent();
    if (!by || !maySchedule()) return;
    // Set before the first wait, so that a second click fails maySchedule and cannot save the post
    // twice. Each way out that leaves the form open must reset it.
    isSaving = true;
    modal.draw();
    if (!(await agreesToTime(scheduledAt))) {
      isSaving = false;
      return modal.draw();
    }
    // Copied because the agent can still be changed during the calls below. Cancelling the run and
    // undoing must use the agent that the post was saved for.
    const { agentId } = post;
    // The prefix "manual-" is what isManualPost in post.ts looks for, so the dialog of the planned
    // post offers no "Regenerate".
    const id = `manual-${agentId}-${Date.now()}`;
    const content = editor.text.trim();
    // A time that has passed becomes the present: a post for 10:00 that is scheduled at 10:05 is
    // stored with 10:05.
    const item = {
      id,
      type: 'post' as const,
      content,
      context: {},
      scheduledAt: Math.max(scheduledAt, Date.now()),
    };
    const answer = await answerTo(tarvo.saveScheduledItem({ agentId, item }));
    isSaving = false;
    if (!answer.ok) {
      problem = answer.error || 'Could not schedule this post.';
      return modal.draw();
    }
    // The run is cancelled after the post has been saved, so a refused post leaves the run in
    // place.
    if (run) await answerTo(tarvo.cancelScheduledRun({ agentId, id: run.id, reason: 'converted' }));
    forget();
    modal.close();
    await refreshCalendar();
    // Once the post is cancelled, its text becomes unsent again and the next fitting form offers
    // it. The replaced run is planned again only if its time is still ahead.
    const undo = async () => {
      if (!(await isUndone(tarvo.cancelScheduledItem({ agentId, itemId: id })))) return;
      keep(content);
      if (run && run.ts > Date.now()) await isUndone(tarvo.scheduleAgentRun({ agentId, runAt: run.ts }));
      await refreshCalendar();
    };
    showCalendarToast(
      `Scheduled for ${dateTimeLabel(scheduledAt)}, as ${accountName(by)}.${orWaits(answer.heldBack)}`,
      undo,
    );
  }

  const choose = (event: Event) => {
    post.agentId = (event.target as HTMLSelectElement).value;
    problem = '';
    modal.draw();
  };
  /** The field is empty while the typed date is invalid. */
  const chooseTime = ({ target }: Event) => {
    post.when = (target as HTMLInputElement).value || post.when;
  };
  // Discards the text. Closing the dialog in another way does not call forget, so the text then
  // waits for the next form.
  const cancel = () => {
    forget();
    modal.close();
  };

  const modal: Overlay = openDetail({
    title,
    look: 'accent',
    meta: () => html`
      ${
        agents.length > 1
          ? html`<select id="compose-agent" class="select" aria-label="Agent" @change=${choose}>
              ${post.agentId ? nothing : html`<option value="" selected disabled>Choose an agent…</option>`}
              ${agents.map(
                (agent) =>
                  html`<option value=${agent.id} .selected=${agent.id === post.agentId}>${agentName(agent)}</option>`,
              )}
            </select>`
          : html`<b>${agentName(agents[0])}</b>`
      }
      <input id="compose-when" class="input" type="datetime-local" aria-label="Date and time" .value=${post.when} @input=${chooseTime} />`,
    // A problem from the last action comes first. The reason why nobody can publish is held back
    // while no agent is chosen and the text is blank, so an untouched form does not open with a
    // complaint.
    body: () => html`<div class="scheduled-text">
      ${editor.field({ id: 'compose-text', label: 'Write your post…', rows: 8 })}
      <p class="under-text">
        <small class="save-hint bad" role="status">${problem || (post.agentId || editor.text.trim() ? cannotPublish() : nothing)}</small> ${editor.counter()}
      </p>
    </div>`,
    actions: () => html`
      ${run ? workButton({ label: 'Cancel run', look: 'quiet', run: () => cancelRun(run, () => modal.close()) }) : nothing}
      <button class="button quiet" @click=${cancel}>Cancel</button>
      <span class="aside"></span>
      ${editor.improveButton()}
      ${workButton({ label: html`${icon('sparkle')}Generate`, waiting: 'Generating…', disabled: cannotPublish() !== '', run: generate })}
      <button class="button primary" ?disabled=${!maySchedule()} aria-busy=${isSaving} @click=${schedule}>Schedule</button>`,
  });
  modal.element.querySelector('textarea')?.focus();
}

/** The agent that is chosen beforehand; empty when the agents have different accounts. */
function firstChoice(agents: LiveAgent[]): string {
  const able = agents.filter(canPublishPost);
  // Agents that share a platform channel and a normalised handle add the same key, so they count
  // as one account.
  const accounts = new Set(
    able.map((agent) => `${platformChannel(agent.platform)} ${normHandle(accountOf(agent))}`),
  );
  // Two able agents with one account give the first of them; with two accounts the user must
  // choose. If none is able, the first writer is taken and cannotPublish explains the problem.
  return accounts.size > 1 ? '' : (able[0] ?? agents[0]).id;
}

function explain(title: string, at: number): void {
  const modal: Overlay = openDetail({
    title,
    look: 'accent',
    meta: () => dateTimeLabel(at),
    body: () =>
      html`<p>This agent only replies — use <b>Generate</b> on a scheduled run to draft from a real target.</p>`,
    actions: () => closeButton(() => modal),
  });
}
