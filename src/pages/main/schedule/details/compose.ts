// The dialog for a post that the user writes and plans.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../../../shared/shared.ts';
import {
  dateTimeLabel,
  datetimeInput,
  fromDatetimeInput,
  icon,
  type Overlay,
  workButton,
} from '../../../kit/kit.ts';
import { agentName } from '../../agent-name.ts';
import { state } from '../../state.ts';
import { createTextEditor } from '../../text-editor.ts';
import { refreshCalendar } from '../feed.ts';
import { agreesToTime } from '../moves.ts';
import { isUndone, showCalendarToast } from '../toasts.ts';
import { listedAgents } from '../view.ts';
import { canPublishPost, isWriter } from '../writers.ts';
import { closeButton, type EventOf, openDetail } from './frame.ts';
import { cancelRun } from './run.ts';

export interface NewPost {
  at: number;
  /** The agents that may publish the post. Default: all that can. */
  agentIds?: string[];
  /** The planned run that the post will replace. */
  run?: EventOf<'scheduled-run'>;
}

/** A text that was neither planned nor discarded. The next form begins with it. */
let unsent = '';

export function openComposeModal({ at, agentIds, run }: NewPost): void {
  const agents = listedAgents().filter((agent) => isWriter(agent) && (agentIds?.includes(agent.id) ?? true));
  const title = run ? 'Schedule post' : 'New post';
  if (agents.length === 0) {
    explain(title, at);
    return;
  }

  let agentId = (agents.find(canPublishPost) ?? agents[0]).id;
  let problem = '';
  let isSaving = false;
  const agent = () => state.agentsMap.get(agentId);
  const editor = createTextEditor({
    text: unsent,
    agent,
    draw: () => modal.draw(),
    changed(text) {
      unsent = text;
      problem = '';
    },
    failed: (message) => (problem = message),
  });
  const cannotPublish = () => {
    const by = agent();
    return by && canPublishPost(by) ? '' : 'This agent cannot publish a written post.';
  };
  const maySchedule = () => !isSaving && !cannotPublish() && editor.text.trim() !== '' && editor.fits();

  async function generate(): Promise<void> {
    const before = [agentId, editor.text].join();
    const answer = await answerTo(tarvo.generateRunDraft({ agentId }));
    if ([agentId, editor.text].join() !== before) {
      problem = 'You went on writing, so the draft of the agent was left out.';
    } else if (answer.ok && answer.draft.content) {
      editor.text = answer.draft.content;
      unsent = editor.text;
      problem = '';
    } else {
      problem = (!answer.ok && answer.error) || 'Nothing came to mind. Try again.';
    }
    modal.draw();
  }

  async function schedule(): Promise<void> {
    const field = modal.element.querySelector<HTMLInputElement>('#compose-when');
    const scheduledAt = fromDatetimeInput(field?.value ?? '');
    if (!scheduledAt) {
      problem = 'Pick a valid date and time.';
      return modal.draw();
    }
    if (!maySchedule()) return;
    isSaving = true;
    modal.draw();
    if (!(await agreesToTime(scheduledAt))) {
      isSaving = false;
      return modal.draw();
    }
    const by = agentId;
    const id = `manual-${by}-${Date.now()}`;
    const content = editor.text.trim();
    const item = {
      id,
      type: 'post' as const,
      content,
      context: {},
      scheduledAt: Math.max(scheduledAt, Date.now()),
    };
    const answer = await answerTo(tarvo.saveScheduledItem({ agentId: by, item }));
    isSaving = false;
    if (!answer.ok) {
      problem = answer.error || 'Could not schedule this post.';
      return modal.draw();
    }
    if (run) await answerTo(tarvo.cancelScheduledRun({ agentId: by, id: run.id, reason: 'converted' }));
    unsent = '';
    modal.close();
    await refreshCalendar();
    const undo = async () => {
      if (!(await isUndone(tarvo.cancelScheduledItem({ agentId: by, itemId: id })))) return;
      unsent ||= content;
      if (run && run.ts > Date.now()) await isUndone(tarvo.scheduleAgentRun({ agentId: by, runAt: run.ts }));
      await refreshCalendar();
    };
    showCalendarToast(`Scheduled for ${dateTimeLabel(scheduledAt)}.`, undo);
  }

  const choose = (event: Event) => {
    agentId = (event.target as HTMLSelectElement).value;
    problem = '';
    modal.draw();
  };
  const cancel = () => {
    unsent = '';
    modal.close();
  };

  const modal: Overlay = openDetail({
    title,
    look: 'accent',
    meta: () => html`
      ${
        agents.length > 1
          ? html`<select id="compose-agent" class="select" aria-label="Agent" @change=${choose}>${agents.map(
              (agent) =>
                html`<option value=${agent.id} .selected=${agent.id === agentId}>${agentName(agent)}</option>`,
            )}</select>`
          : html`<b>${agentName(agents[0])}</b>`
      }
      <input id="compose-when" class="input" type="datetime-local" aria-label="Date and time" .value=${datetimeInput(at)} />`,
    body: () => html`<div class="scheduled-text">
      ${editor.field({ id: 'compose-text', label: 'Write your post…', rows: 8 })}
      <p class="under-text">
        <small class="save-hint bad" role="status">${problem || cannotPublish()}</small> ${editor.counter()}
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
