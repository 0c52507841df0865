// The Clay tables to which rows of a list can be sent.

import { html, nothing } from 'lit-html';
import { answerTo, type IntegrationsView } from '../../../shared/shared.ts';
import { confirmDialog, type Form, icon, textField, workButton } from '../../kit/kit.ts';
import { type Place, type Section, statusLine, typed } from './section.ts';

type Table = IntegrationsView['clay']['tables'][number];

/** Enough of the address to distinguish the tables. */
const SHOWN_ADDRESS = 46;

/**
 * The list, the form and its values belong to this call. One form serves both new and existing
 * tables, and "edited" tells them apart.
 */
export function claySection(place: Place): Section {
  const status = statusLine(place);
  // The form holds this same object, so it has to be changed in place. With a new object, the
  // fields and request() would no longer share their values.
  const values = { name: '', webhookUrl: '', authToken: '' };
  let tables: Table[] = [];
  let isOpen = false;
  /** The table that is being edited; undefined for a new one. */
  let edited: Table | undefined;
  const section: Section = {
    fill,
    template,
    // Values left over from a closed form do not count, nor does a name alone.
    isChanged: () => isOpen && Boolean(values.webhookUrl || values.authToken),
  };
  const form: Form<typeof values> = {
    name: 'clay',
    values,
    change(changes) {
      Object.assign(values, changes);
      place.draw();
    },
  };

  // Replaces the list, closes the form and clears the message, so a message that should remain has
  // to be set after this.
  function fill({ clay }: IntegrationsView): void {
    tables = clay.tables;
    isOpen = false;
    status.say('');
  }

  // The stored token is not put into the field; only the placeholder tells that there is one. The
  // name field exists only while the form is drawn, so isOpen is set first and the focus comes
  // last.
  function open(table?: Table): void {
    edited = table;
    Object.assign(values, { name: table?.name ?? '', webhookUrl: table?.webhookUrl ?? '', authToken: '' });
    isOpen = true;
    status.say('');
    document.getElementById('clay-name')?.focus();
  }

  // The values and the edited table may stay as they are, since open() overwrites both.
  function close(): void {
    isOpen = false;
    status.say('');
    document.getElementById('clay-add')?.focus();
  }

  // If the user declines or the call fails, the list stays as it is.
  async function remove({ id, name }: Table): Promise<void> {
    if (!(await confirmDialog(`Remove Clay table "${name}"?`, { yes: 'Remove', danger: true }))) return;
    const answer = await answerTo(tarvo.deleteClayTable({ tableId: id }));
    if (!answer.ok) return status.fail(answer.error, 'Could not remove this table');
    await place.refill(section);
  }

  // Reads the fields at the moment of the call, for both testing and saving. A new table has no
  // tableId.
  const request = () => ({
    tableId: edited?.id,
    webhookUrl: values.webhookUrl.trim(),
    authToken: typed(values.authToken),
  });

  // Tests what is in the form now, without saving it first. For an edited table the address may be
  // empty: it is then passed as undefined, next to the tableId.
  async function test(): Promise<void> {
    const { webhookUrl, ...others } = request();
    // Without an address, the main process would send the test row to the first stored table.
    if (!edited && !webhookUrl) return status.fail('Enter a Clay webhook URL first', '');
    status.say('Sending test row…');
    const answer = await answerTo(tarvo.testClay({ ...others, webhookUrl: webhookUrl || undefined }));
    if (answer.ok) status.say('✓ Test row sent — check your Clay table');
    else status.fail(answer.error, 'Test failed');
  }

  // A failure returns before the form closes, so what the user typed remains for another try. The
  // success message comes last because close() clears the status.
  async function save(): Promise<void> {
    const answer = await answerTo(tarvo.setClaySettings({ ...request(), name: values.name.trim() }));
    if (!answer.ok) return status.fail(answer.error, 'Could not save');
    await place.refill(section);
    close();
    status.say('✓ Saved');
  }

  const row = (table: Table) => html`<li>
    <span class="cut" data-tip=${table.name}><b>${table.name}</b> <span class="dim">${table.webhookUrl.slice(0, SHOWN_ADDRESS)}…</span></span>
    <button class="button small quiet" aria-label="Edit ${table.name}" @click=${() => open(table)}>Edit</button>
    <button class="icon-button small quiet" aria-label="Remove ${table.name}" data-tip="Remove this table" @click=${() => remove(table)}>${icon('close')}</button>
  </li>`;

  // The placeholder of the token field depends on the edited table: with a stored token, it says
  // that typing replaces it.
  const fields = () => html`<div class="well table-form">
    <div class="name-and-place">
      ${textField(form, { label: 'Table name', name: 'name', placeholder: 'e.g. SaaS founders' })}
      ${textField(form, {
        label: 'Webhook URL',
        name: 'webhookUrl',
        placeholder: 'https://api.clay.com/v3/sources/webhook/…',
      })}
    </div>
    ${textField(form, {
      label: 'Auth token (optional)',
      name: 'authToken',
      type: 'password',
      placeholder: edited?.hasToken ? 'Token saved — enter to replace' : 'Webhook token',
    })}
    <div class="work">
      ${workButton({ label: 'Send test row', run: status.after(test) })}
      ${workButton({ label: 'Save table', look: 'primary', run: status.after(save) })}
      <button class="button quiet" @click=${close}>Cancel</button>
      ${status.template()}
    </div>
  </div>`;

  // The status line is in both branches, inside the open form or next to the add button. That way
  // "Saved" can still be seen after the form has closed.
  function template() {
    return html`<section aria-labelledby="clay-title">
      <h3 id="clay-title">Clay</h3>
      <p class="dim">Push prospects from a list into a Clay table via its webhook source. Enrich them in Clay, export the table as CSV, then re-import it here — the Tarvo ID column keeps everything deduped. Set up one table per use case and pick which to send to.</p>
      ${tables.length > 0 ? html`<ul class="tables">${tables.map(row)}</ul>` : nothing}
      ${
        isOpen
          ? fields()
          : html`<div class="work">
              <button class="button" id="clay-add" @click=${() => open()}>+ Add Clay table</button>
              ${status.template()}
            </div>`
      }
    </section>`;
  }

  return section;
}
