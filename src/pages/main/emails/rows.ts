// The list of e-mails. The current one has buttons, and its text can be edited in place.

import { html, nothing } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { type EmailQueueItem, several } from '../../../shared/shared.ts';
import {
  emptyState,
  failedState,
  isCommand,
  isUserActive,
  keepInPlace,
  loadingState,
  region,
} from '../../kit/kit.ts';
import { hasJustDecided } from '../just-decided.ts';
import { approve, skip } from './decisions.ts';
import { book, countOf, hasMoreEmails, looksForPeople, onEmailsChange } from './known-emails.ts';
import { isOpen } from './order.ts';
import { person } from './person.ts';
import { readMore, refreshEmails } from './refresh.ts';
import { isOnItsWay } from './send-state.ts';
import { editableText, finishedText, textInShort } from './text.ts';
import { focusIn, makeCurrent, moveTo, neighbour, rowOf, updateOrder, view } from './view.ts';
import './rows.css';

const mailRow = region((id: string) => {
  const email = book.emails.get(id);
  if (!email) return nothing;
  const isCurrent = view.current === id;
  const mayEdit = isEditable(email);
  const { name, email: address } = email.to;
  return html`<article
    class="queue-row mail-row ${isCurrent ? 'current' : ''} ${mayEdit ? '' : 'settled'}"
    data-key=${id}
    tabindex=${id === (view.current ?? view.ids[0]) ? 0 : -1}
    aria-current=${isCurrent}
    aria-label=${name || address || ''}
  >
    ${person(email, isCurrent, mayEdit)}
    ${isCurrent ? (mayEdit ? editableText(email) : finishedText(email)) : textInShort(email, mayEdit)}
    ${isCurrent ? nothing : html`<button class="unseen" tabindex="-1" @click=${() => moveTo(id)}>Open this email</button>`}
    ${isCurrent || !mayEdit ? nothing : quickButtons(email)}
  </article>`;
});

function isEditable({ id, status }: EmailQueueItem): boolean {
  return (status === 'failed' || isOpen({ status })) && !isOnItsWay(id);
}

/** Buttons in the row under the mouse pointer. Only actions that can be undone. */
function quickButtons({ id, status }: EmailQueueItem) {
  if (status !== 'pending_review') return nothing;
  const press = (run: (id: string) => unknown) => (event: MouseEvent) => {
    event.stopPropagation();
    if (!hasJustDecided()) run(id);
  };
  return html`<footer class="quick"><span class="buttons">
    <button class="button small quiet" tabindex="-1" @click=${press(skip)}>Skip</button>
    <button class="button small" tabindex="-1" @click=${press(approve)}>Approve</button>
  </span></footer>`;
}

export const emailList = region(() => {
  if (view.ids.length === 0) return instead();
  return html`<div
    class="card mail-rows"
    @click=${onClick}
    @focusin=${onFocus}
    @keydown=${onKey}
  >${repeat(
    view.ids,
    (id) => id,
    (id) => guard([id], () => mailRow(id)),
  )}${older()}</div>`;
});

const NONE_OF = {
  all: 'No drafts',
  new: 'No new-prospect drafts',
  followup: 'No follow-up drafts',
  planned: 'No planned emails',
};

const older = () =>
  hasMoreEmails()
    ? html`<button class="button quiet more-mails" @click=${readMore}>Show older drafts</button>`
    : nothing;

function instead() {
  if (book.agentId && book.standing === 'not yet') return loadingState();
  if (book.standing === 'failed') return failedState('The drafts could not be read.', refreshEmails);
  const planned = countOf('planned');
  if (countOf('all') > 0 || (planned > 0 && book.filter !== 'all')) {
    return emptyState({ icon: 'inbox', text: `${NONE_OF[book.filter]} right now.` });
  }
  if (planned > 0) {
    const [verb, time] = planned === 1 ? ['goes', 'its time'] : ['go', 'their times'];
    const text = `Nothing waits for you. ${several(planned, 'planned email')} ${verb} out at ${time}.`;
    return emptyState({ icon: 'inbox', text });
  }
  if (book.stats?.drafted) {
    return emptyState({
      icon: 'inbox',
      text: 'Nothing waits for you. What was sent stands under "Prospects".',
    });
  }
  return emptyState({
    icon: 'inbox',
    text: looksForPeople()
      ? 'No drafts yet. Hit "Find prospects" and the agent will research people matching your ICP and draft emails for your review.'
      : 'No drafts yet. They appear here as the agent works through your list, which you can start under "Prospects".',
  });
}

const idAt = ({ target }: Event) =>
  (target as Element).closest<HTMLElement>('.mail-row')?.dataset.key ?? null;

/**
 * With the keyboard, a row becomes current on focus. With the mouse, only on a click, since nothing may move
 * before that.
 */
function onFocus(event: FocusEvent): void {
  const id = idAt(event);
  if (id && (event.target as Element).matches(':focus-visible')) makeCurrent(id);
}

/** A click on the shortened text moves the cursor to the same position in the text field. */
function onClick(event: MouseEvent): void {
  const id = idAt(event);
  const target = event.target as Element;
  if (!id || target.closest('button, a, input, textarea, summary')) return;
  const shown = target.closest('.text, .subject');
  if (!getSelection()?.isCollapsed) return; // the user has selected text for copying
  const caret = document.caretPositionFromPoint(event.clientX, event.clientY);
  makeCurrent(id);
  if (!shown) return;
  const field = rowOf(id)?.querySelector<HTMLTextAreaElement>(
    shown.matches('.text') ? '.body' : 'input.subject',
  );
  if (!field) return;
  field.focus({ preventScroll: true });
  const at = caret?.offsetNode.nodeType === Node.TEXT_NODE ? caret.offset : field.value.length;
  field.setSelectionRange(at, at);
}

function onKey(event: KeyboardEvent): void {
  const { key, target, repeat: isHeld } = event;
  if (event.defaultPrevented || event.isComposing || !view.current) return;
  const isOnRow = (target as Element).matches('.mail-row');
  if (key === 'Enter' && isCommand(event)) {
    // Sending cannot be undone, so this key only moves the focus to the button. A second key press then
    // sends.
    if (isHeld) return;
    rowOf(view.current)?.scrollIntoView({ block: 'nearest' });
    focusIn(view.current, '.primary');
  } else if (isOnRow && (key === 'ArrowDown' || key === 'ArrowUp'))
    moveTo(neighbour(key === 'ArrowDown' ? 1 : -1));
  else if (isOnRow && key === 'Enter') focusIn(view.current, '.body');
  else if (key === 'Escape' && !isOnRow) rowOf(view.current)?.focus({ preventScroll: true });
  else return;
  event.preventDefault();
}

export function startRows(): void {
  onEmailsChange((ids) => {
    if (ids) drawSome(ids);
    else drawList();
  });
}

/** In one go, since the browser has to measure the list for each. */
function drawSome(ids: string[]): void {
  if (ids.length === 0) return;
  holding(() => {
    for (const id of ids) mailRow.draw(id);
  });
}

/** The e-mail on which the user is working stays at the same place on the screen, and keeps the focus. */
function drawList(): void {
  const before = view.current;
  holding(() => {
    // Rows that nobody sees need no place of their own.
    const isSeen = document.querySelector('.mail-rows')?.checkVisibility() === true;
    updateOrder(isSeen && isInUse());
    emailList.draw();
    if (view.current !== before)
      for (const id of [before, view.current ?? view.ids[0]]) if (id) mailRow.draw(id);
  });
}

/** Also true while the mouse is moving towards the list. */
const isInUse = () =>
  isUserActive() || document.querySelector('.mail-rows:is(:hover, :focus-within)') !== null;

/** Applies a change without moving the row under the mouse pointer; without one, the current row. */
export function holding(change: () => void): void {
  const focused = document.activeElement;
  const field =
    focused instanceof HTMLTextAreaElement || focused instanceof HTMLInputElement ? focused : undefined;
  const [start, end] = [field?.selectionStart ?? null, field?.selectionEnd ?? null];
  const pointed = document.querySelector('.mail-row:hover:not(.current)');
  const isHeld = isInUse();
  const list = document.querySelector<HTMLElement>('.mail-rows');
  keepInPlace(
    [() => (pointed?.isConnected ? pointed : null), () => (isHeld ? rowOf(view.current) : null)],
    { list, scroller: list?.closest('.tab') },
    change,
  );
  // Moving a row removes it from the page for a moment, and so it loses the focus.
  if (!focused?.isConnected || document.activeElement !== document.body || focused === document.body) return;
  (focused as HTMLElement).focus({ preventScroll: true });
  if (start !== null) field?.setSelectionRange(start, end);
}
