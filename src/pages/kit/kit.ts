// The look and behaviour that all pages share. Pages are built entirely from this kit: a page has its own
// layout and texts, but never its own colours, buttons, modals, menus or icons. If something is missing, add
// it here.
//
// A region is the smallest part of a page that can be drawn separately. Change the state, then draw the
// smallest region that shows it. Never write into elements that were drawn by a template:
//
//   const card = region((id: string) => html`<article class="card">${state.agents.get(id)?.name}</article>`);
//   const list = region(() => html`${repeat(ids, (id) => id, (id) => card(id))}`);
//   state.agents.set(id, changed);
//   card.draw(id);
//
// A button is an element with a class of the kit. Its state is set by attributes:
//
//   html`<button class="button primary" ?disabled=${saving} aria-busy=${saving} @click=${save}>Save</button>
//        <button class="icon-button quiet" aria-label="Edit" data-tip="Edit" @click=${edit}>${icon('sliders')}</button>`
//
// The other classes are `button danger|quiet|small`, `chip`, `kbd`, `input`, `select`, `field`, `toggle`,
// `check`, `radio`, `card`, `well`, `badge`, `dot`, `banner` and `progress`. The last four get their colour
// from `good`, `waiting`, `bad` or `accent`.
//
// Templates: `workButton` is busy while a request runs, and `keyField` masks a stored key. There are also
// `tabs`, `menuButton`, `emptyState`, `stepper`, `listInput`, `choiceCards` and more. `isDone` tells the user
// why a request was refused.
//
// `textField`, `checkField` and `choiceField` are controls bound to the values of a `Form`.
//
// `providerCard` lets the user choose a language model and test it, with a `newDraft` for each of the
// `PROVIDERS`.
//
// `createChat` is a chat with the model; `addProposal` adds a proposal that the user accepts or rejects.
//
// All modals close in the same ways (✕, Escape, a click outside):
//
//   const modal = openModal({
//     id: 'feedback-modal',
//     title: 'Give Feedback',
//     guarded: true,                                   asks before it discards typed text
//     body: () => html`<textarea class="input" .value=${text} @input=${typed}></textarea>`,
//     actions: () => html`<button class="button primary" @click=${send}>Send Feedback</button>`,
//   });
//   modal.draw();                                      draws it again; modal.close() closes it
//
// Handlers can ignore double clicks: the second click only counts if it hits the same thing as the first
// (`second-click.ts`).
//
// Before you switch the tab, move the focus or open a dialog without a click of the user, ask
// `isUserActive`. If the user asked for it a while ago, ask `hasUserMovedOnSince`.
//
// Pass texts from outside as values to templates, so that they never become markup.

import './type.css';
import './tokens.css';
import './base.css';
import './controls.css';
import './choices.css';
import './surfaces.css';
import './overlays.css';
import './chat/chat.css';
import './providers/providers.css';

import { render } from 'lit-html';
import type { Tarvo } from '../../shared/shared.ts';
import { startPresence } from './presence.ts';
import { startSecondClicks } from './second-click.ts';
import { startTips } from './tip.ts';
import { startToasts } from './toast.ts';
import { startWarnings } from './warnings.ts';

export { browserBounds } from './browser-bounds.ts';
export { type ChoiceCard, choiceCards } from './cards.ts';
export { type Chat, type ChatAnswer, type ChatCard, createChat } from './chat/chat.ts';
export { addListCard, addProposal, untilDecided } from './chat/decision-card.ts';
export { COMMAND_KEY, isCommand } from './command-key.ts';
export { isDone } from './done.ts';
export {
  type CheckField,
  checkField,
  choiceField,
  type Form,
  type TextField,
  textField,
  textInput,
} from './fields.ts';
export {
  ageText,
  datetimeInput,
  dayText,
  fromDatetimeInput,
  localFormat,
  numberText,
  timeOfDay,
  timeZoneMark,
} from './format.ts';
export { appLogo, type IconName, icon, signed } from './icon.ts';
export { keepInPlace, removeSpacer } from './in-place.ts';
export { keyField } from './key-field.ts';
export { listInput } from './list-input.ts';
export { logIn } from './log-in.ts';
export { closeMenu, type MenuItem, menuButton } from './menu.ts';
export {
  alertDialog,
  chooseDialog,
  confirmDialog,
  confirmDiscard,
  type ModalOptions,
  openModal,
} from './modal.ts';
export { emptyState, failedState, loadingState } from './notice.ts';
export { openOutside } from './outside.ts';
export { type Overlay, onOverlaysChange, openOverlay, openOverlays } from './overlay.ts';
export { type Brand, logo, META, platformBrand, platformTile } from './platform.ts';
export { hasUserMovedOnSince, isUserActive, whenUserIdle } from './presence.ts';
export { providerCard } from './providers/card.ts';
export { type Draft, isVerified, newDraft, testConnection } from './providers/draft.ts';
export { nextNeed, PROVIDERS, storedLabel, toStored } from './providers/providers.ts';
export { type Region, region } from './region.ts';
export {
  DAYS,
  dateTimeLabel,
  dayLabel,
  frequencyLabel,
  momentLabel,
  recurringSummary,
  scheduleLabel,
  timeLabel,
  windowSummary,
} from './schedule-labels.ts';
export { stepper } from './stepper.ts';
export { type Tab, tabs } from './tabs.ts';
export { showTermsModal } from './terms.ts';
export { orWaits, showSimpleToast, toastPlace } from './toast.ts';
export { workButton } from './work-button.ts';

declare global {
  /** The bridge to the main process. It exists before any script of the page runs. */
  const tarvo: Tarvo;
}

/** Draws the page into the element `page` of its HTML file, below important warnings. */
export function startPage(content: unknown): void {
  startToasts();
  render(content, document.getElementById('page') as HTMLElement);
  startTips();
  startWarnings();
  startSecondClicks();
  startPresence();
  document.addEventListener('keydown', pressOnce);
}

/**
 * When Enter is held down, only the first button is pressed, and not the one that gets the focus after it.
 */
function pressOnce(event: KeyboardEvent): void {
  if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement)
    event.preventDefault();
}
