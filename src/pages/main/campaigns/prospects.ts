// The people of a campaign, the latest first.

import { html, nothing } from 'lit-html';
import { answerTo, type CampaignOverview, type CampaignProspect } from '../../../shared/shared.ts';
import { emptyState, failedState, loadingState, region } from '../../kit/kit.ts';
import { emailBook, fmtEoWhen, releaseHold, selectedEmailCampaign } from '../emails/emails.ts';
import { listWork } from './lists.ts';
import { place } from './place.ts';
import { contactQuality, standing } from './standing.ts';
import './prospects.css';

const book = {
  /** Whose people they are, and how many of them there were. */
  of: '',
  all: undefined as CampaignProspect[] | undefined,
  hasFailed: false,
};

export const prospectsTab = region(() => {
  const campaign = selectedEmailCampaign();
  if (!campaign) return nothing;
  // A list tells itself why nobody on it has come that far, and there is nothing to run.
  const isListAlone = campaign.source !== 'organic' && book.all?.length === 0;
  return html`<div>${isListAlone ? nothing : people()} ${listWork()?.progress(campaign) ?? nothing}</div>`;
});

function people() {
  if (book.hasFailed) return failedState('The prospects could not be read.', refreshCampaignProspects);
  if (!book.all) return loadingState();
  if (book.all.length === 0) {
    return emptyState({ icon: 'users', text: 'No researched prospects yet. Run this campaign to begin.' });
  }
  return html`<div class="card people"><table>
    <thead><tr><th>Prospect</th><th>Contact</th><th>Status</th></tr></thead>
    <tbody>${book.all.map(row)}</tbody>
  </table></div>`;
}

const cell = (text: string, below: string) =>
  html`<td><span class="cut" data-tip=${text}>${text}</span><small class="cut" data-tip=${below}>${below}</small></td>`;

function row(one: CampaignProspect) {
  const { name, company, domain, location, email, phone, replyProtection: protection } = one;
  const where = [name && company, location].filter(Boolean).join(' · ');
  // The e-mail itself may have been cleared from the queue.
  const held = protection?.kind === 'held' && protection.message_id;
  const since = protection?.updated_at ? ` · ${fmtEoWhen(protection.updated_at)}` : '';
  return html`<tr>
    ${cell(name || company || domain || 'Prospect', where)}
    ${cell(email || phone || 'No usable contact found', contactQuality(one))}
    <td>
      <span class="badge ${protection ? (protection.kind === 'replied' ? 'good' : 'waiting') : ''}">${standing(one)}</span>
      ${protection ? html`<small>${protection.reason}${since}</small>` : nothing}
      ${held ? html`<button class="button small" @click=${() => resume(held)}>Reviewed: resume</button>` : nothing}
    </td>
  </tr>`;
}

async function resume(messageId: string): Promise<void> {
  await releaseHold(messageId);
  await refreshCampaignProspects();
}

const markOf = ({ id, researched, drafted, sent }: CampaignOverview) =>
  [id, researched, drafted, sent, emailBook.stats?.replied].join(' ');

export async function refreshCampaignProspects(): Promise<void> {
  const campaign = selectedEmailCampaign();
  if (!campaign) return;
  const mark = markOf(campaign);
  const isOther = book.of.split(' ')[0] !== campaign.id;
  Object.assign(book, { of: mark, hasFailed: false, ...(isOther && { all: undefined }) });
  prospectsTab.draw();
  const answer = await answerTo(tarvo.listEmailCampaignProspects({ campaignId: campaign.id }));
  if (book.of !== mark) return;
  if (answer.ok) book.all = answer.prospects;
  else book.hasFailed = book.all === undefined;
  prospectsTab.draw();
}

/** While somebody looks at them, they are read again whenever the campaign has come further. */
export function followProspects(): void {
  const campaign = selectedEmailCampaign();
  if (place.view === 'prospects' && campaign && book.of !== markOf(campaign)) refreshCampaignProspects();
}
