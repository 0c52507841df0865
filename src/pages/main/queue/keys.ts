// Keyboard shortcuts of the queue. They do nothing while the user is typing or a modal is open.

import { html } from 'lit-html';
import { COMMAND_KEY, isCommand, openModal, openOverlays } from '../../kit/kit.ts';
import { browserTabActive } from '../browser-view.ts';
import { MORE_KEY, moveTo, pressKey, pressMainButton } from './rows.ts';
import { neighbour, view } from './view.ts';

const KEYS: [keys: string[], text: string][] = [
  [['↑', '↓'], 'Move to another draft'],
  [[COMMAND_KEY, '↵'], "Press the current draft's main button"],
  [['E'], 'Edit'],
  [['X'], 'Reject or skip'],
  [['U'], 'Take back the approval of a message'],
  [['R'], 'Regenerate'],
  [['S'], 'Schedule a post'],
  [['1', '…', '9'], 'Choose a version of a post'],
  [[MORE_KEY], 'More actions'],
  [['?'], 'Show these keys'],
];

export function startKeys(): void {
  document.addEventListener('keydown', onKey);
}

export function keyHints() {
  const hint = (keys: string[], text: string) =>
    html`<span>${keys.map((key) => html`<kbd>${key}</kbd>`)} ${text}</span>`;
  return html`<p class="key-hints" aria-hidden="true">
      ${hint(['↑', '↓'], 'move')} ${hint([COMMAND_KEY, '↵'], 'approve')} ${hint(['E'], 'edit')} ${hint(['X'], 'reject')}
    </p>
    <button class="button quiet small all-keys" @click=${showKeys}><kbd>?</kbd> all keys</button>`;
}

function showKeys(): void {
  openModal({
    id: 'queue-keys',
    title: 'Keys of the queue',
    size: 'narrow',
    body: () =>
      html`<dl class="queue-keys">${KEYS.map(
        ([keys, text]) => html`<dt>${keys.map((key) => html`<kbd>${key}</kbd>`)}</dt><dd>${text}</dd>`,
      )}</dl>`,
  });
}

function onKey(event: KeyboardEvent): void {
  if (!browserTabActive() || !view.isOpen || openOverlays().length > 0) return;
  if (event.defaultPrevented || event.isComposing || event.altKey || isElsewhere(event.target)) return;
  if (take(event)) event.preventDefault();
}

function take(event: KeyboardEvent): boolean {
  const { key, repeat } = event;
  if (key === 'Enter' && isCommand(event)) {
    // Holding the key down would publish drafts that nobody has read.
    if (!repeat) pressMainButton();
    return true;
  }
  if (isCommand(event)) return false;
  if (key === 'ArrowDown' || key === 'ArrowUp') {
    moveTo(neighbour(key === 'ArrowDown' ? 1 : -1));
    return true;
  }
  if (repeat) return false;
  if (/^[?؟]$/.test(key)) {
    showKeys();
    return true;
  }
  const letter = englishKey(event);
  return letter.length === 1 && pressKey(letter.toUpperCase());
}

/** What the key types on an English keyboard, for those with other letters, such as Arabic or Hebrew ones. */
function englishKey({ key, code }: KeyboardEvent): string {
  return /^\p{ASCII}/u.test(key) ? key : code.replace(/^(?:Key|Digit)/, '');
}

/** True where the keys have another meaning, such as in a text field. */
function isElsewhere(target: EventTarget | null): boolean {
  if (document.querySelector('.menu')) return true;
  return (
    target instanceof Element &&
    target.closest('input, textarea, select, [contenteditable], [role="spinbutton"], .log-feed') !== null
  );
}
