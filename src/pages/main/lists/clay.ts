// Hands the rows of a list to one of the user's Clay tables, which find out more about them.

import { html } from 'lit-html';
import { answerTo, type IntegrationsView } from '../../../shared/shared.ts';
import { menuButton, region, showSimpleToast, workButton } from '../../kit/kit.ts';
import { emailActionError, emailBook } from '../emails/emails.ts';

type Table = IntegrationsView['clay']['tables'][number];

const LABEL = 'Send to Clay';
const TIP =
  'Push these rows to your Clay table for enrichment. Export from Clay as CSV and re-import here when done.';

/** Among several the user chooses. */
let tables: Table[] = [];

export const clayButton = region((campaignId: string) => {
  const id = `clay-${campaignId}`;
  if (tables.length < 2) {
    const button = workButton({ label: LABEL, look: 'small', run: () => send(campaignId, id) });
    return html`<span data-tip=${TIP}>${button}</span>`;
  }
  return menuButton(id, {
    id,
    content: LABEL,
    look: 'button small',
    items: () => tables.map((table) => ({ label: table.name, run: () => push(campaignId, table) })),
  });
});

async function send(campaignId: string, id: string): Promise<void> {
  const answer = await answerTo(tarvo.getIntegrations());
  tables = answer.ok ? answer.clay.tables : [];
  if (tables.length === 0) {
    showSimpleToast('Set up a Clay table first — Integrations in the sidebar.');
  } else if (tables.length === 1) {
    await push(campaignId, tables[0]);
  } else {
    clayButton.draw();
    document.getElementById(id)?.click();
  }
}

async function push(campaignId: string, { id: tableId }: Table): Promise<void> {
  const answer = await answerTo(
    tarvo.clayPushRows({ agentId: emailBook.agentId ?? '', campaignId, tableId }),
  );
  // The next click looks for new tables.
  tables = [];
  clayButton.draw();
  if (!answer.ok) return emailActionError(answer);
  const { pushed, failed } = answer;
  const rows = `${pushed} row${pushed === 1 ? '' : 's'}`;
  const lost = failed > 0 ? ` (${failed} failed)` : '';
  showSimpleToast(`Sent ${rows} to Clay${lost}. Enrich there, export CSV, and re-import here.`);
}
