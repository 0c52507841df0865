// When a campaign's e-mails are sent, and when the agent looks for people or works on a list.

import { html } from 'lit-html';
import type { CampaignOverview } from '../../../shared/shared.ts';
import { checkField, textField } from '../../kit/kit.ts';
import { isList } from './changes.ts';
import { campaignForm } from './edits.ts';
import { saveButton } from './save-button.ts';

/**
 * Both cards bind to the one form fetched here, so their fields share its values. The two save
 * buttons have the same label and differ only in the card they name, 'sending' or 'research',
 * which saveButton hands to isEdited and saveCard.
 */
export function scheduleTab(campaign: CampaignOverview) {
  const form = campaignForm(campaign);
  // The fields are the same for both kinds of campaign; only these three texts differ. They are
  // matched by position and are all strings, so a swapped pair would compile and mislabel a field.
  const [title, automatic, quota] = isList(campaign)
    ? ['Processing schedule', 'Work through this list automatically overnight', 'People per day']
    : ['Research schedule', 'Research automatically overnight', 'Qualified prospects/day'];
  // An end earlier than the start has to stay acceptable in the research card, because its text
  // promises windows across midnight, such as 22:00 to 06:00. The interval is in minutes, so its
  // upper bound of 1440 is one full day.
  return html`<section class="card campaign-form">
      <h2>Sending schedule</h2>
      ${checkField(form, {
        label: "Schedule in each recipient's timezone when location is known",
        name: 'recipientTimezone',
      })}
      <div class="short-fields">
        ${textField(form, { label: 'Window starts', name: 'sendWindowStart', type: 'time' })}
        ${textField(form, { label: 'Window ends', name: 'sendWindowEnd', type: 'time' })}
        ${textField(form, { label: 'Start date', name: 'startDate', type: 'date' })}
      </div>
      <footer>
        <small>These settings guide suggested times; every email still requires review.</small>
        ${saveButton(campaign, 'sending', 'Save schedule')}
      </footer>
    </section>
    <section class="card campaign-form">
      <h2>${title}</h2>
      ${checkField(form, { label: automatic, name: 'isResearched' })}
      <div class="short-fields">
        ${textField(form, { label: 'Starts', name: 'researchStart', type: 'time' })}
        ${textField(form, { label: 'Ends', name: 'researchEnd', type: 'time' })}
        ${textField(form, { label: quota, name: 'quota', type: 'number', range: [1, 100] })}
        ${textField(form, { label: 'Every', name: 'interval', type: 'number', range: [5, 1440], hint: 'minutes' })}
        ${textField(form, { label: 'Per batch', name: 'batch', type: 'number', range: [1, 25] })}
      </div>
      <footer>
        <small>Runs within this window until the daily limit is reached. Windows that cross midnight are fine, such as 22:00 to 06:00. Pause stops all campaign automation.</small>
        ${saveButton(campaign, 'research', 'Save schedule')}
      </footer>
    </section>`;
}
