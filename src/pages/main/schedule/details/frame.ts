// The dialog for one item of the calendar. A coloured line at the top shows the item's state.

import { html, nothing } from 'lit-html';
import { answerTo, type CalendarEvent, MINUTE } from '../../../../shared/shared.ts';
import {
  dateTimeLabel,
  datetimeInput,
  fromDatetimeInput,
  type Overlay,
  openModal,
  platformBrand,
  workButton,
} from '../../../kit/kit.ts';
import { personName } from '../../drafts/drafts.ts';
import { refreshCalendar } from '../feed.ts';
import { agreesToTime, reschedule } from '../moves.ts';
import { showCalendarToast } from '../toasts.ts';
import type { Autosave } from './autosave.ts';

export type EventOf<Kind extends CalendarEvent['kind']> = Extract<CalendarEvent, { kind: Kind }>;

export interface Detail {
  title: string | (() => string);
  /** The style of the event in the calendar, or of a `dot`. */
  look: string | (() => string);
  /** Shown below the title: the agent and the time. */
  meta?(): unknown;
  body(): unknown;
  /** The primary button is last. */
  actions(): unknown;
  onClose?(): void;
}

const CLOCK_MS = 10_000;

export function openDetail({ title, look, meta, body, actions, onClose }: Detail): Overlay {
  /** Drawn again regularly, since it contains relative times. */
  const clock = setInterval(() => modal.draw(), CLOCK_MS);
  const modal = openModal({
    id: 'post-detail-modal',
    title,
    body: () => html`<div class="detail ${typeof look === 'string' ? look : look()}">
      ${meta ? html`<div class="detail-meta">${meta()}</div>` : nothing} ${body()}
    </div>`,
    actions,
    onClose() {
      clearInterval(clock);
      onClose?.();
    },
  });
  return modal;
}

/** Shown below a text that will be published at its time. */
export const waitsWhileOpen = ({ ts }: CalendarEvent) =>
  html`<small class="dim">${
    ts > Date.now()
      ? 'It does not go out while this is open.'
      : 'Its time has come. It goes out once you close this.'
  }</small>`;

export const closeButton = (modal: () => Overlay) =>
  html`<button class="button primary" autofocus @click=${() => modal().close()}>Close</button>`;

/** The button for a text that is saved automatically. The text stays planned. */
export const doneButton = (autosave: Pick<Autosave, 'finish' | 'canStore'>, modal: () => Overlay) =>
  workButton({
    label: 'Done',
    look: 'primary',
    disabled: !autosave.canStore(),
    run: async () => (await autosave.finish()) && modal().close(),
  });

/** The agent, and a field for the time. If a failed item gets a new time, it is planned again. */
export function scheduledMeta(event: CalendarEvent, draw: () => void): () => unknown {
  const time = timeField(event, draw);
  const author = 'author' in event.context && personName(event, event.context.author);
  return () => html`<b>${event.agentName}</b> <span>${platformBrand(event.platform).name}</span>
    ${time()} ${author ? html`<span>↳ ${author}</span>` : nothing}`;
}

/** An earlier time may be incomplete, so it is not saved immediately. */
const SOON_MS = 2 * MINUTE;

/** The field for an item's time. A time that is far enough in the future is saved immediately. */
function timeField(event: CalendarEvent, draw: () => void): () => unknown {
  /** The typed time, until it is saved. */
  let typed = '';
  const store = async (to: number) => {
    const answer = await answerTo(reschedule(event, to));
    if (answer.ok) {
      Object.assign(event, { ts: to, status: 'scheduled' });
    } else {
      showCalendarToast(answer.error || 'Could not move this.');
    }
    // The user may have typed another time in the meantime.
    if (typed === datetimeInput(to)) typed = '';
    draw();
    await refreshCalendar();
  };
  const change = ({ target }: Event) => {
    const { value } = target as HTMLInputElement;
    if (!value) return;
    typed = value;
    draw();
    const at = fromDatetimeInput(value);
    if (at > Date.now() + SOON_MS && value !== datetimeInput(event.ts)) store(at);
  };
  const leave = async () => {
    const at = fromDatetimeInput(typed);
    if (!typed || typed === datetimeInput(event.ts)) return;
    if (await agreesToTime(at)) return store(at);
    typed = '';
    draw();
  };
  return () => html`<input
    class="input"
    type="datetime-local"
    aria-label="Date and time"
    data-tip=${dateTimeLabel(event.ts)}
    .value=${typed || datetimeInput(event.ts)}
    @change=${change}
    @blur=${leave}
  />`;
}
