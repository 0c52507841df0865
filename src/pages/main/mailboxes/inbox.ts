// The inbox of a mailbox: its settings, and whether it can be read.

import { html, nothing } from 'lit-html';
import { inboxStatusLabel } from './accounts.ts';
import type { Editor } from './editor.ts';
import { input, toggle } from './inputs.ts';

/** Servers and folders are only included with `withServers`. */
export function inboxFields(editor: Editor, withServers: boolean) {
  const { folders, work, testInbox, inboxResult } = editor;
  // The test button stays when the server fields are hidden, so a mailbox with preset servers can
  // be tested without opening them.
  return html`${withServers ? servers(editor, folders) : nothing}
    <div class="inbox-test">
      <button
        type="button"
        class="button small"
        ?disabled=${work !== undefined}
        aria-busy=${work === 'testing-inbox'}
        @click=${testInbox}
      >Test inbox connection</button>
      <span class="remark ${inboxResult.tone}" role="status">${inboxResult.text}</span>
    </div>`;
}

/**
 * The incoming counterpart of `servers` in fields.ts. A blank username or password here is valid
 * and not reported by `problemOf`; the placeholders tell the user what is used instead.
 */
function servers(editor: Editor, folders: string[]) {
  // Once the editor knows folder names, they are listed here, so the user can type them into the
  // field exactly as the server calls them.
  const hint =
    folders.length > 0
      ? `Available receiving folders: ${folders.join(', ')}. Leave the selection blank to monitor all.`
      : 'Sent and draft folders are excluded. Answers that you have deleted count, too. Inbox access does not mark messages as read.';
  return html`<div class="server">
      ${input(editor, { label: 'IMAP host', name: 'imapHost', placeholder: 'imap.northwind.example' })}
      ${input(editor, { label: 'Port', name: 'imapPort', type: 'number', range: [1, 65535] })}
      ${toggle(editor, { label: 'TLS', name: 'imapSecure' })}
    </div>
    <div class="pair">
      ${input(editor, {
        label: 'Inbox username (optional)',
        name: 'inboxUsername',
        placeholder: 'Uses SMTP username when blank',
      })}
      ${input(editor, {
        label: 'Inbox password (optional)',
        name: 'inboxPassword',
        type: 'password',
        placeholder: 'Blank keeps saved password or uses SMTP',
      })}
    </div>
    ${toggle(editor, { label: 'Use SMTP password instead of a saved inbox password', name: 'clearInboxPassword' })}
    ${input(editor, {
      label: 'Receiving folders (one per line)',
      name: 'inboxFolders',
      rows: 2,
      placeholder: 'Blank: all receiving folders, including archives',
      hint,
    })}`;
}

/**
 * Shows the state of the stored account, not of the form: ticking or clearing "Enable reply
 * protection" changes nothing here until the account itself has changed.
 */
export function inboxHealth({ id, stored, work, checkInbox, disconnectInbox }: Editor) {
  const account = stored();
  // Both are checked, because `stored()` can come back empty even though the editor has an `id`.
  if (!id || !account) {
    return html`<p class="inbox-health">Connect sending and inbox access separately. Reply protection runs while Tarvo is open.</p>`;
  }
  // `isOn` is the saved setting, so the two buttons act on an inbox that is really enabled, not on
  // an unsaved tick.
  const { inbox_enabled: isOn, inbox_error: error, inbox_last_sync: last } = account;
  // Empty if the inbox was never checked. The text below takes the first that is not empty: the
  // error, this time, then the advice to connect. An error therefore hides the time of the last
  // check.
  const checked = last ? `Last checked: ${new Date(last).toLocaleString()}` : '';
  return html`<div class="inbox-health">
    <p><b>${inboxStatusLabel(account)}</b><span class=${error ? 'bad' : ''}>${
      error || checked || 'Connect the inbox to protect follow-ups.'
    }</span></p>
    ${
      isOn
        ? html`<span class="buttons">
            <button type="button" class="button small quiet" ?disabled=${work !== undefined} aria-busy=${work === 'checking'} @click=${checkInbox}>Check now</button>
            <button type="button" class="button small quiet" ?disabled=${work !== undefined} @click=${disconnectInbox}>Disconnect inbox</button>
          </span>`
        : nothing
    }
  </div>`;
}
