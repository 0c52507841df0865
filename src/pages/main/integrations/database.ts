// The user's own database, into which everything that agents do is copied.

import { html, nothing } from 'lit-html';
import { answerTo, type EventPayload, type IntegrationsView } from '../../../shared/shared.ts';
import { checkField, type Form, textField, workButton } from '../../kit/kit.ts';
import { type Place, type Section, statusLine, typed } from './section.ts';

const EXAMPLE = 'postgresql://postgres.abcd:password@aws-0-eu-central-1.pooler.supabase.com:5432/postgres';

export function databaseSection(place: Place) {
  const status = statusLine(place);
  const values = { connString: '', social: true, email: true, dm: true, autoSync: true };
  let stored: IntegrationsView['supabase'] | undefined;
  let isTouched = false;
  const section: Section = { fill, template, isChanged: () => isTouched };
  const form: Form<typeof values> = {
    name: 'database',
    values,
    change(changes) {
      isTouched = true;
      Object.assign(values, changes);
      place.draw();
    },
  };

  function fill({ supabase }: IntegrationsView): void {
    stored = supabase;
    isTouched = false;
    const { tables, autoSync, lastError, lastSyncAt } = supabase;
    Object.assign(values, { connString: '', ...tables, autoSync });
    if (lastError) status.fail(`Last sync failed: ${lastError}`, '');
    else status.say(lastSyncAt ? `Last synced ${new Date(lastSyncAt).toLocaleString()}` : '');
  }

  async function test(): Promise<void> {
    status.say('Connecting…');
    const answer = await answerTo(tarvo.testSupabase({ connString: typed(values.connString) }));
    if (answer.ok)
      status.say(
        `✓ Connected to ${answer.host} — tables ready${isTouched ? '. Press "Save" to keep it' : ''}`,
      );
    else status.fail(answer.error, 'Connection failed');
  }

  async function save(): Promise<void> {
    const { connString, social, email, dm, autoSync } = values;
    const answer = await answerTo(
      tarvo.setSupabaseSettings({ connString: typed(connString), tables: { social, email, dm }, autoSync }),
    );
    if (!answer.ok) return status.fail(answer.error, 'Could not save');
    await place.refill(section);
    status.say('✓ Saved');
  }

  async function sync(): Promise<void> {
    status.say('Syncing…');
    const answer = await answerTo(tarvo.supabaseSyncNow());
    // If the copy had started, an event has already reported the error.
    if (!answer.ok && answer.pushed === undefined) status.fail(answer.error, 'Sync failed');
  }

  async function disconnect(): Promise<void> {
    const answer = await answerTo(tarvo.clearSupabaseSettings());
    if (!answer.ok) return status.fail(answer.error, 'Could not disconnect');
    await place.refill(section);
    status.say('Disconnected');
  }

  function heard({ phase, pushed = 0, error }: EventPayload<'supabase-sync-status'>): void {
    if (phase === 'error') status.fail(error, 'Sync failed');
    else status.say(phase === 'done' ? `✓ Synced — ${pushed} rows pushed` : `Syncing… ${pushed} rows pushed`);
  }

  function template() {
    const isConnected = stored?.configured ?? false;
    return html`<section aria-labelledby="database-title">
      <h3 id="database-title">Supabase sync</h3>
      <p class="dim">Push your agent data to your own Supabase project. Paste the Session pooler connection string from the project's Connect dialog; the tables are created automatically.</p>
      ${textField(form, {
        label: 'Connection string',
        name: 'connString',
        type: 'password',
        placeholder: isConnected ? `Connected (${stored?.hostHint || 'saved'}) — paste to replace` : EXAMPLE,
      })}
      <div class="options">
        ${checkField(form, { label: 'Posts & replies', name: 'social', look: 'check' })}
        ${checkField(form, { label: 'Email outreach', name: 'email', look: 'check' })}
        ${checkField(form, { label: 'DM outreach', name: 'dm', look: 'check' })}
        ${checkField(form, { label: 'Auto-sync every 30 min', name: 'autoSync' })}
      </div>
      <div class="work">
        ${workButton({ label: 'Test connection', run: status.after(test) })}
        ${workButton({ label: 'Save', look: isTouched ? 'primary' : '', run: status.after(save) })}
        ${isConnected ? workButton({ label: 'Sync now', run: sync }) : nothing}
        ${
          // The password can no longer be decrypted. The host is still known, and the connection can be
          // removed.
          isConnected || stored?.hostHint
            ? workButton({ label: 'Disconnect', look: 'quiet', run: disconnect })
            : nothing
        }
        ${status.template()}
      </div>
    </section>`;
  }

  return { ...section, heard };
}
