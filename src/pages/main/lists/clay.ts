// Sends the rows of a list to one of the user's Clay tables, which add more information about people.

import { html } from 'lit-html';
import { answerTo, type IntegrationsView, several } from '../../../shared/shared.ts';
import { menuButton, region, showSimpleToast, workButton } from '../../kit/kit.ts';
import { emailActionError, emailBook } from '../emails/emails.ts';

type Table = IntegrationsView['clay']['tables'][number];

const LABEL = 'Send to Clay';
const TIP =
  'Push these rows to your Clay table for enrichment. Export from Clay as CSV and re-import here when done.';

/** The tables to choose from, if there are several. */
let tables: Table[] = [];
/** Campaigns whose rows are currently being sent. */
const sending = new Set<string>();

export const clayButton = region((campaignId: string) => {
  const id = `clay-${campaignId}`;
  if (tables.length < 2 || sending.has(campaignId)) {
    const button = workButton({
      label: sending.has(campaignId) ? 'Sending…' : LABEL,
      look: 'small',
      disabled: sending.has(campaignId),
      run: () => send(campaignId, id),
    });
    return html`<span data-tip=${TIP}>${button}</span>`;
  }
  return menuButton(id, {
    id,
    content: LABEL,
    look: 'button small',
    items: () => tables.map((table) => ({ label: table.name, run: () => choose(campaignId, table) })),
  });
});

async function readTables(): Promise<void> {
  const answer = await answerTo(tarvo.getIntegrations());
  tables = answer.ok ? answer.clay.tables : [];
}

async function send(campaignId: string, id: string): Promise<void> {
  await readTables();
  if (tables.length === 0) {
    showSimpleToast('Set up a Clay table first — Integrations in the sidebar.');
  } else if (tables.length === 1) {
    await push(campaignId, tables[0]);
  } else {
    clayButton.draw();
    document.getElementById(id)?.click();
  }
}

/** The menu may be outdated. Personal data must only be sent to the table that was chosen. */
async function choose(campaignId: string, { id, name }: Table): Promise<void> {
  await readTables();
  const table = tables.find((one) => one.id === id);
  if (table) return push(campaignId, table);
  clayButton.draw();
  showSimpleToast(`The Clay table "${name}" is gone.`);
}

async function push(campaignId: string, { id: tableId }: Table): Promise<void> {
  sending.add(campaignId);
  // The next click loads the tables again.
  tables = [];
  clayButton.draw();
  const answer = await answerTo(
    tarvo.clayPushRows({ agentId: emailBook.agentId ?? '', campaignId, tableId }),
  );
  sending.delete(campaignId);
  clayButton.draw();
  if (!answer.ok) return emailActionError(answer);
  const { pushed: count, failed } = answer;
  const rows = several(count, 'row');
  const lost = failed > 0 ? ` (${failed} failed)` : '';
  showSimpleToast(`Sent ${rows} to Clay${lost}. Enrich there, export CSV, and re-import here.`);
}
