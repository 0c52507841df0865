// The campaign's purpose, the source of its people, and its mailbox.

import { html, nothing } from 'lit-html';
import {
  agentContextSnapshot,
  type CampaignOverview,
  type CampaignSettings,
  type ContextSnapshot,
  hasDrifted,
  type LiveAgent,
  several,
} from '../../../shared/shared.ts';
import {
  checkField,
  choiceField,
  confirmDialog,
  showSimpleToast,
  textField,
  workButton,
} from '../../kit/kit.ts';
import { aiModelRow, outreachProfileDisplayName } from '../business-profile/business-profile.ts';
import {
  isMailboxGone,
  mailboxChoices,
  mailboxes,
  mailboxesKnown,
  mailboxWith,
  openMailboxes,
} from '../mailboxes/mailboxes.ts';
import { isList } from './changes.ts';
import { campaignForm, changedElsewhere, liveProfile, storeCampaign } from './edits.ts';
import { canUndoPlan, rethinkPlan, undoPlan } from './rethinking.ts';
import { saveButton } from './save-button.ts';
import { sourcePicker } from './sources.ts';

export function settingsTab(campaign: CampaignOverview) {
  return html`${aiModelRow()} ${drift(campaign)} ${strategy(campaign)} ${account(campaign)} ${snapshot(campaign)}`;
}

/**
 * Compares the copy of the Business Profile kept in the campaign with the live one, and offers an
 * update when they differ. Nothing is stored until the user agrees in updateSnapshot.
 */
function drift(campaign: CampaignOverview) {
  const { contextSnapshot: copy } = campaign;
  const profile = liveProfile();
  // Without a copy or a live profile there is nothing to compare, so no banner appears.
  if (!copy || !profile || !hasDrifted(copy, profile)) return nothing;
  const business = outreachProfileDisplayName(profile.personaName);
  // Both names go through the same display function, so only a difference the user would see
  // counts as another name.
  const hasOtherName = business !== outreachProfileDisplayName(copy.businessName);
  // Three cases. With the same name, only the snapshot is renewed. With another name but the same
  // productUrl, the business was merely renamed, and the campaign keeps its settings. With another
  // name and another site, the campaign passes to a new business and takes over the settings from
  // takenFrom, which also empties the offer.
  const taken =
    hasOtherName && !isSameBusiness(copy, agentContextSnapshot(profile)) ? takenFrom(profile) : undefined;
  // Looked up only to name the new sender in the question. When no settings are taken over, or the
  // mailbox is not found, that sentence is left out.
  const mailbox = mailboxWith(taken?.emailAccountId);
  const what = hasOtherName
    ? `This campaign speaks for ${copy.businessName}. Your Business Profile is now that of ${business}.`
    : 'Your Business Profile changed after this campaign launched.';
  const question = hasOtherName
    ? `Let this campaign speak for ${business} from now on, and no longer for ${copy.businessName}?${mailbox ? ` It then sends from ${mailbox.from_email}.` : ''}`
    : 'Update this campaign to use the current Business Profile for future drafts?';
  // The question and the settings come from the same drawing of the banner, so what is stored
  // matches what the user was asked.
  const update = () => updateSnapshot(campaign.id, question, taken);
  return html`<div class="banner waiting">
    <p>${what}</p>
    ${workButton({ label: 'Review & update snapshot', look: 'small', run: update })}
  </div>`;
}

/** A business that was renamed keeps its site, or at least its description. */
const isSameBusiness = (one: ContextSnapshot, other: ContextSnapshot) =>
  one.productUrl
    ? one.productUrl === other.productUrl
    : one.businessDescription === other.businessDescription;

/** What a campaign needs anew when it is given to another business. Only the user knows its goal. */
const takenFrom = ({ emailAccountId, icpDescription = '', localSearchQueries = [] }: LiveAgent) => ({
  ...(emailAccountId && { emailAccountId }),
  icpDescription,
  localSearchQueries,
  offer: '',
});

/**
 * Without `settings` only the snapshot is replaced, as after a rename. With them, the campaign's
 * audience, searches and offer are replaced as well.
 */
async function updateSnapshot(id: string, question: string, settings?: Partial<CampaignSettings>) {
  // The profile is read after the dialog closes, so the snapshot holds its state at the time of
  // the answer. A refusal and a missing profile both end here.
  const profile = (await confirmDialog(question, { yes: 'Update' })) && liveProfile();
  if (!profile) return;
  const contextSnapshot = agentContextSnapshot(profile);
  // The message appears only if storing succeeded. It asks for a look at goal and audience only
  // when settings were taken over, since takenFrom supplies no goal.
  if (await changedElsewhere(id, () => storeCampaign({ id, contextSnapshot, settings }))) {
    showSimpleToast(
      `Campaign context snapshot updated.${settings ? ' Check its goal and audience, too.' : ''}`,
    );
  }
}

/**
 * The middle part depends on the campaign: uploaded for a list, openWeb otherwise. Neither draws a
 * save button, and their fields belong to the same form as the ones here.
 */
function strategy(campaign: CampaignOverview) {
  const form = campaignForm(campaign);
  return html`<section class="card campaign-form">
    <h2>Campaign strategy</h2>
    ${textField(form, { label: 'Campaign name', name: 'name', longest: 80 })}
    ${textField(form, { label: 'Goal', name: 'goal', rows: 2 })}
    ${textField(form, {
      label: 'Audience',
      name: 'audience',
      rows: 3,
      hint: isList(campaign)
        ? 'Optional. Your uploaded list already defines who gets emailed; this only sharpens the writing.'
        : undefined,
    })}
    <div class="pair">
      ${textField(form, { label: 'Offer or angle', name: 'offer', rows: 2 })}
      ${textField(form, { label: 'Tone', name: 'tone' })}
    </div>
    ${isList(campaign) ? uploaded(campaign) : openWeb(campaign)}
    ${checkField(form, {
      label: 'Allow generic inboxes such as hello@ or info@ only as a last resort',
      name: 'allowRoleAddresses',
      look: 'check',
    })}
    <footer>${saveButton(campaign, 'strategy', 'Save campaign')}</footer>
  </section>`;
}

/**
 * The checkboxes and searches only change the form, whereas both buttons in the header store a
 * plan at once. A rethink starts from the goal as it stands in the form, even if it is not saved
 * yet.
 */
function openWeb(campaign: CampaignOverview) {
  // The settings can be null, and destructuring null would throw.
  const { contactStrategy, researchPlanSummary } = campaign.settings ?? {};
  // `||` instead of `??`, because a stored plan has empty strings for missing texts. With an empty
  // contactStrategy the summary is shown, and with both empty the standard sentence.
  const how =
    contactStrategy ||
    researchPlanSummary ||
    'Research visits each company website and looks for a named decision-maker, public email, and phone number.';
  // Undo shows only while the campaign's plan still equals the one the last rethink stored. Saving
  // other sources hides it.
  return html`<header>
      <div><h3>Where we look</h3><p class="dim">${how}</p></div>
      ${canUndoPlan(campaign) ? workButton({ label: 'Undo', look: 'small quiet', run: () => undoPlan(campaign.id) }) : nothing}
      ${workButton({ label: 'Ask AI to rethink', waiting: 'Thinking...', look: 'small', run: () => rethinkPlan(campaign) })}
    </header>
    ${sourcePicker(campaignForm(campaign), { add: 'Add search' })}`;
}

function uploaded(campaign: CampaignOverview) {
  const { fileName, listType, rowCount } = campaign.listMeta ?? {};
  // Every type other than 'contact' reads as a company list, including a missing one.
  const kind = listType === 'contact' ? 'Contact list' : 'Company list';
  // The comparison with undefined keeps a count of 0 visible. A missing count becomes false and is
  // filtered out below: "people.csv" with type 'contact' and no count gives "people.csv · Contact
  // list".
  const about = [fileName || 'Imported list', kind, rowCount !== undefined && several(rowCount, 'row')];
  const form = campaignForm(campaign);
  return html`<header>
      <div>
        <h3>Your uploaded list</h3>
        <p class="dim">${about.filter(Boolean).join(' · ')}. Prospects come from this file, so there are no research sources to choose.</p>
      </div>
    </header>
    ${textField(form, {
      label: 'Campaign brief',
      name: 'contextBrief',
      rows: 3,
      hint: 'Extra context every draft may draw on. Never contradicted or exceeded.',
    })}
    ${checkField(form, { label: 'Research each row and personalize its email', name: 'personalize' })}`;
}

/**
 * The two remarks are independent: one is about the mailbox this campaign points at, the other
 * about having no mailbox at all.
 */
function account(campaign: CampaignOverview) {
  const isGone = isMailboxGone(campaign.settings?.emailAccountId);
  // An empty list of mailboxes counts as "none connected" only once the list is known. Without
  // that check, the remark could appear before the mailboxes are there.
  return html`<section class="card campaign-form">
    <h2>Sending account</h2>
    <p class="dim">Every email in this campaign sends from this mailbox. Another one takes along what has not left yet; follow-ups stay with the mailbox of their conversation.</p>
    ${isGone ? html`<p class="remark waiting">This campaign points at a mailbox that no longer exists. Pick another one.</p>` : nothing}
    ${
      mailboxesKnown() === 'known' && mailboxes().length === 0
        ? html`<p class="remark waiting">No sending account connected yet. Add one from Sending accounts in the Outreach header.</p>`
        : nothing
    }
    ${choiceField(campaignForm(campaign), { label: 'Send from', name: 'emailAccountId', options: mailboxChoices() })}
    <footer>
      <button class="button quiet" @click=${openMailboxes}>Sending accounts</button>
      ${saveButton(campaign, 'account', 'Save sending account')}
    </footer>
  </section>`;
}

/**
 * Shows the name in the campaign's own copy, not in the live profile, so the two can differ until
 * the user accepts the update that drift offers.
 */
function snapshot({ contextSnapshot }: CampaignOverview) {
  return html`<section class="card campaign-form">
    <h2>Business Profile snapshot</h2>
    <p><b>${outreachProfileDisplayName(contextSnapshot?.businessName)}</b></p>
    <p class="dim">Captured when this campaign launched. Future profile edits will not silently change a running campaign.</p>
  </section>`;
}
