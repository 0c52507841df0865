// The "Schedule automation" modal: a repeating rule, one-time windows, and the current schedules.

import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { type LiveAgent, messageOf, StaleError } from '../../../shared/shared.ts';
import { alertDialog, openModal, type Tab, tabs } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import type { ScheduleForm } from './form.ts';
import { oneTimeForm } from './one-time-form.ts';
import { recurringForm } from './recurring-form.ts';
import {
  changeSchedule,
  readSchedules,
  refreshAutomation,
  type ScheduleAction,
  type Schedules,
} from './requests.ts';
import { type Schedule, scheduleList } from './schedule-list.ts';

type Kind = 'recurring' | 'one-time';

const KINDS: Tab<Kind>[] = [
  { key: 'recurring', label: 'Recurring schedule', text: 'Run on selected days' },
  { key: 'one-time', label: 'One-time run', text: 'Run once over a limited window' },
];

interface Editor {
  schedules: Schedules;
  /**
   * Both forms exist at the same time, so each kind keeps its own entries and its own refusal
   * while the other is shown.
   */
  forms: Record<Kind, ScheduleForm>;
  /** Why the last attempt to save a form was refused. */
  refusals: Partial<Record<Kind, Error>>;
}

export async function openEditor(agent: LiveAgent): Promise<void> {
  const { id } = agent;
  // Set by the first successful load, before the modal is opened; everything that draws relies on
  // that.
  let editor: Editor;
  let shown: Kind = 'recurring';
  /** The window that is being edited; undefined for a new one. */
  let windowId: string | undefined;
  // Disables the submit and reload buttons, and makes `work` ignore a second request.
  let isBusy = false;

  /** Loads the current schedules, and resets the forms to them. */
  async function load(): Promise<boolean> {
    try {
      const schedules = await readSchedules(id);
      const { recurring, temporary } = schedules;
      const rule = recurring?.type === 'recurring' ? recurring : undefined;
      // If the edited window no longer exists, nothing is found and the form is set up as for a
      // new one.
      const window = temporary.find((one) => one.id === windowId);
      const forms = { recurring: recurringForm(agent, rule), 'one-time': oneTimeForm(agent, window) };
      // Replaced as a whole and only after reading succeeded, so a failed reload leaves the
      // earlier schedules, forms and refusals in place.
      editor = { schedules, forms, refusals: {} };
      return true;
    } catch (error) {
      await alertDialog(messageOf(error));
      return false;
    }
  }
  // When the first load fails, the user has seen the reason in a dialog and the editor does not
  // open.
  if (!(await load())) return;

  /** Runs one request at a time. */
  async function work(request: () => Promise<unknown>): Promise<void> {
    // The request must deal with its own expected errors, as `load` does, because `isBusy` is
    // reset only after it has ended normally.
    if (isBusy) return;
    isBusy = true;
    modal.draw();
    await request();
    isBusy = false;
    modal.draw();
  }

  const save = (event: Event) => {
    event.preventDefault();
    const { forms, refusals } = editor;
    // Remembered because the tab can be switched while saving; a refusal then still lands on the
    // form that was sent.
    const saved = shown;
    work(async () => {
      try {
        await forms[saved].save();
      } catch (error) {
        // Returning here keeps the modal open with the entries, and the reason appears beside the
        // submit button.
        refusals[saved] = error as Error;
        return;
      }
      modal.close();
      await refreshAutomation(id);
    });
  };

  async function change(schedule: Schedule, action: ScheduleAction): Promise<void> {
    try {
      await changeSchedule(id, schedule, action);
    } catch (error) {
      return alertDialog(messageOf(error));
    }
    await refreshAutomation(id);
    // Reads the schedules again so that the list shows the change. This also builds both forms
    // anew, so unsaved entries in them are dropped.
    await load();
    modal.draw();
  }

  // A window needs a new form filled with its values. The rule needs none: `load` has already
  // built the recurring form from it, so switching the tab is enough.
  function edit(schedule: Schedule): void {
    if (schedule.type === 'temporary') {
      shown = 'one-time';
      windowId = schedule.id;
      editor.forms[shown] = oneTimeForm(agent, schedule);
      editor.refusals[shown] = undefined;
    } else {
      shown = 'recurring';
    }
    modal.draw();
    // Comes after drawing, because the form of the other kind is hidden until then and could not
    // take the focus.
    modal.element.querySelector<HTMLElement>('form:not([hidden]) :is(input, select)')?.focus();
  }

  const form = ({ key }: Tab<Kind>) => {
    const { fields, read } = editor.forms[key];
    const entered = (event: Event) => {
      read(event.currentTarget as HTMLFormElement);
      // The refusal was about the earlier values, so any input clears it.
      editor.refusals[key] = undefined;
      modal.draw();
    };
    // Both forms stay in the page and one is hidden, which preserves typed values across tabs.
    // `keyed` makes new elements only when the form object is replaced, by `load` or `edit`;
    // drawing the same object again keeps what was typed.
    return html`<form id="automation-${key}" ?hidden=${key !== shown} @input=${entered} @submit=${save}>
      ${keyed(editor.forms[key], fields())}
    </form>`;
  };

  const explained = (refusal: Error) =>
    refusal instanceof StaleError
      ? html`This schedule changed elsewhere. <button class="link" ?disabled=${isBusy} @click=${() => work(load)}>Reload latest</button>`
      : refusal.message;

  const modal = openModal({
    id: 'automation-modal',
    title: 'Schedule automation',
    body: () => {
      const { title, text, isWrong } = editor.forms[shown].preview();
      return html`<div class="automation-editor">
        <p class="about">${agentName(agent)} · local time<br />Choose a repeating routine or a single timed run.</p>
        ${tabs({
          label: 'Kind of schedule',
          look: 'segments',
          tabs: KINDS,
          selected: shown,
          select(kind) {
            shown = kind;
            modal.draw();
          },
        })}
        ${KINDS.map(form)}
        <p class="preview ${isWrong ? 'banner waiting' : 'well'}" role="status"><span><b>${title}</b> ${text}</span></p>
        ${scheduleList({ agent, schedules: editor.schedules, edit, change })}
      </div>`;
    },
    actions: () => {
      // The submit button stands outside the form and is tied to it by the id,
      // "automation-recurring" or "automation-one-time", so it follows the shown tab.
      const refusal = editor.refusals[shown];
      const { submit, isWrong } = editor.forms[shown].preview();
      return html`
        ${refusal ? html`<p class="error" role="alert">${explained(refusal)}</p>` : nothing}
        <p class="aside">Tarvo must remain running and your computer must be awake.</p>
        <button class="button primary" form="automation-${shown}" ?disabled=${isBusy || isWrong} aria-busy=${isBusy}>${submit}</button>`;
    },
  });
}
