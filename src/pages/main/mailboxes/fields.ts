// The fields of a mailbox: the sender, the servers, and the signature.

import { html, nothing } from 'lit-html';
import { DEFAULT_UNSUBSCRIBE_LINE, tellsHowToUnsubscribe } from '../../../shared/shared.ts';
import { icon, tabs } from '../../kit/kit.ts';
import type { Editor } from './editor.ts';
import { CAPS, footerOf } from './form.ts';
import { inboxFields, inboxHealth } from './inbox.ts';
import { input, toggle } from './inputs.ts';
import { PROVIDER_PRESETS, type Provider } from './providers.ts';

/**
 * `problemOf` only asks that the address is not blank, so this hint carries the rest of the rule
 * about what counts as an address.
 */
const ADDRESS_HINT =
  'Use a valid physical postal address: a street address, registered PO box, or qualifying private mailbox. A city and ZIP alone are not sufficient.';

/**
 * Draws the whole form from the editor's present state, so a part appears or vanishes with the
 * next draw. The choice between password and Google is only offered while there is no `id`; the
 * form of a stored mailbox has no such switch. With Google, the button takes the place of
 * provider, password and SMTP fields, and the From email becomes read-only.
 */
export function mailboxFields(editor: Editor, google: { enabled: boolean; reason: string }) {
  const { id, isGoogle } = editor;
  // Decides the hint below. Blank text gets the usual hint; typed text that fails
  // `tellsHowToUnsubscribe` gets the warning that the default wording is still in use. The text is
  // trimmed first, so spaces alone count as blank.
  const { unsubscribeText } = editor.form;
  return html`<div class="mailbox-form">
    ${id ? nothing : ways(editor, google)}
    ${isGoogle ? googleButton(editor, google) : nothing}
    <div class="pair">
      ${input(editor, { label: 'From name', name: 'fromName', placeholder: 'Maya Lindt', first: true })}
      ${input(editor, {
        label: 'From email',
        name: 'fromEmail',
        type: 'email',
        placeholder: 'maya@northwind.example',
        readonly: isGoogle,
      })}
    </div>
    ${isGoogle ? nothing : login(editor)}
    ${inboxHealth(editor)}
    ${input(editor, { label: 'Label', name: 'label', placeholder: 'Work Gmail' })}
    <hr />
    ${input(editor, {
      label: 'Physical mailing address',
      name: 'physicalAddress',
      placeholder: '12 Harbour Street, 24103 Kiel',
      hint: ADDRESS_HINT,
    })}
    ${input(editor, { label: 'Signature', name: 'signatureText', rows: 2, placeholder: 'Maya Lindt\nNorthwind', hint: 'Left blank, your From name stands there.' })}
    ${input(editor, {
      label: 'Unsubscribe line',
      name: 'unsubscribeText',
      longest: 200,
      placeholder: DEFAULT_UNSUBSCRIBE_LINE,
      hint:
        unsubscribeText.trim() && !tellsHowToUnsubscribe(unsubscribeText)
          ? 'Not used yet: the line must ask for a reply, and say that it ends these emails. The default wording stands there until then.'
          : 'Always included. Recipients can ask to stop outreach by replying. Leave blank to use the default wording above. Keep it short and human.',
    })}
    <section class="well footer-preview" aria-labelledby="footer-preview">
      <h3 id="footer-preview">Footer preview</h3>
      <p>${footerOf(editor.form)}</p>
      <small>This is stapled to the bottom of every email from this account.</small>
    </section>
    ${dailyCap(editor)}
  </div>`;
}

function ways({ isGoogle, setGoogle }: Editor, { enabled }: { enabled: boolean }) {
  // With Google unavailable there is nothing to choose. The tabs stay if the editor is already set
  // to Google, since they are the way back to a password.
  if (!enabled && !isGoogle) return nothing;
  return tabs({
    label: 'How to connect',
    look: 'segments',
    selected: isGoogle ? 'google' : 'password',
    select: (way) => setGoogle(way === 'google'),
    tabs: [
      { key: 'password', label: 'Password' },
      { key: 'google', label: 'Google' },
    ],
  });
}

/**
 * `reason` is shown whether or not the button works: it explains why Google is unavailable, or
 * what signing in does.
 */
function googleButton(
  { id, work, connect }: Editor,
  { enabled, reason }: { enabled: boolean; reason: string },
) {
  // Any running work disables the button, but only 'connecting' marks it as busy. Otherwise
  // saving, for instance, would look like a Google sign-in.
  return html`<div class="google">
    <button
      type="button"
      class="button"
      ?disabled=${!enabled || work !== undefined}
      aria-busy=${work === 'connecting'}
      @click=${connect}
    >${id ? 'Reconnect Google' : 'Continue with Google'}</button>
    <small class="dim">${reason}</small>
  </div>`;
}

/** For well-known providers, the user only has to enter a password. */
function login(editor: Editor) {
  // These functions are taken off the editor and handed to event handlers on their own, so they
  // must work without `this`.
  const { id, form, setProvider, toggleServers, showsServers } = editor;
  // Looks at the stored IMAP host, not at the typed one. If a stored mailbox has none and the user
  // enables the inbox, the server fields open and stay open; with the typed value they could fold
  // away after the first letter.
  const hasAll = id && (!form.inboxEnabled || editor.stored()?.imap_host);
  // `formOf` gives each stored mailbox the provider 'custom', so the provider alone cannot tell
  // whether servers are still missing. A new custom mailbox has no `id`, thus `hasAll` is falsy
  // and the fields must be shown.
  const mustShow = !hasAll && form.provider === 'custom';
  // `showsServers` only matters when the fields may be hidden. When they must be shown, the line
  // with the Hide button is left out as well. The same value goes to `inboxFields`, so SMTP and
  // IMAP fields open and close together.
  const isShown = showsServers || mustShow;
  return html`<div class="pair">
      <div class="field">
        <label for="mailbox-provider">Mail provider</label>
        <select
          id="mailbox-provider"
          class="select"
          .value=${form.provider}
          @change=${(event: Event) => setProvider((event.target as HTMLSelectElement).value as Provider)}
        >${Object.entries(PROVIDER_PRESETS).map(
          ([key, { label }]) =>
            html`<option value=${key} ?selected=${key === form.provider}>${label}</option>`,
        )}</select>
      </div>
      ${input(editor, {
        label: 'Password',
        name: 'password',
        type: 'password',
        placeholder: id ? 'unchanged' : 'App password or SMTP password',
      })}
    </div>
    ${
      mustShow
        ? nothing
        : html`<p class="servers-set">
            <i class="dot good"></i>
            <span class="cut">Servers are set: ${form.smtpHost}${form.imapHost ? ` and ${form.imapHost}` : ''}</span>
            <button type="button" class="link" aria-expanded=${isShown} @click=${toggleServers}>${isShown ? 'Hide' : 'Show'}</button>
          </p>`
    }
    ${isShown ? servers(editor) : nothing}
    ${toggle(editor, {
      label: 'Enable reply protection',
      name: 'inboxEnabled',
      hint: 'Monitor this inbox while Tarvo runs. Required for scheduled outreach and follow-ups.',
    })}
    ${form.inboxEnabled ? inboxFields(editor, isShown) : nothing}`;
}

/**
 * The outgoing side only; the IMAP fields come from `inboxFields`. The username is drawn here, so
 * it is hidden along with the servers.
 */
function servers(editor: Editor) {
  return html`<div class="server">
      ${input(editor, { label: 'SMTP host', name: 'smtpHost', placeholder: 'smtp.northwind.example' })}
      ${input(editor, { label: 'Port', name: 'smtpPort', type: 'number', range: [1, 65535] })}
      ${toggle(editor, { label: 'TLS', name: 'smtpSecure' })}
    </div>
    ${input(editor, { label: 'Username', name: 'username', placeholder: 'maya@northwind.example' })}`;
}

function dailyCap(editor: Editor) {
  const { form, stored } = editor;
  // A new mailbox has no stored account, and taking a property out of undefined would throw, hence
  // the empty object.
  const { effectiveCap } = stored() ?? {};
  // The cap is typed text: '', '0' and 'abc' all end up as 50. This must stay the same number as
  // `USUAL_CAP` in form.ts, which is what gets saved in these cases. With a cap of 50 and an
  // `effectiveCap` of 10, the line below says "Today up to 10, growing to 50"; with a cap of 10 it
  // is left out, as 10 is not below 10.
  const cap = Number(form.dailyCap) || 50;
  return html`<div class="daily-cap">
    ${input(editor, {
      label: 'Daily send cap',
      name: 'dailyCap',
      type: 'number',
      range: CAPS,
      hint: 'New accounts warm up automatically: 10/day at first, growing to your cap over 3 weeks.',
    })}
    ${
      effectiveCap !== undefined && effectiveCap < cap
        ? html`<p>${icon('chart')}<span>Today up to <b>${effectiveCap}</b>, growing to <b>${cap}</b> as the mailbox warms up</span></p>`
        : nothing
    }
  </div>`;
}
