// The people of a campaign with their e-mails. Those who answered come first.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import {
  answerTo,
  type CampaignOverview,
  type CampaignProspect,
  isHold,
  isListed,
  protectionFacts,
  type SentEmailText,
} from '../../../shared/shared.ts';
import { emptyState, failedState, loadingState, region } from '../../kit/kit.ts';
import {
  emailActionError,
  emailBook,
  endSequence,
  momentText,
  releaseHold,
  selectedEmailCampaign,
} from '../emails/emails.ts';
import { listWork } from './lists.ts';
import { place } from './place.ts';
import { contactQuality, standing } from './standing.ts';
import './prospects.css';

/**
 * Both the first limit and the step by which showMore raises it.
 */
const PAGE = 500;

/**
 * State of the one list on show, shared by the drawing functions and the loaders below. `of` holds
 * the text from markOf, not a bare id. `all` is undefined until a load succeeds, while an empty
 * array means that the campaign has nobody yet; the view tells these two apart.
 */
const book = {
  /** The campaign whose people are shown, and their number. */
  of: '',
  all: undefined as CampaignProspect[] | undefined,
  /** The number of people that are loaded at most. */
  limit: PAGE,
  hasFailed: false,
  /** The person whose e-mails are shown, and the e-mails once they were loaded. */
  open: '',
  letters: undefined as SentEmailText[] | undefined,
};

export const prospectsTab = region(() => {
  const campaign = selectedEmailCampaign();
  if (!campaign) return nothing;
  // For a list, its progress already explains why there are no people yet. The usual text would ask the user
  // to start a search.
  const isListAlone = campaign.source !== 'organic' && book.all?.length === 0;
  return html`<div>${isListAlone ? nothing : people()} ${listWork()?.progress(campaign) ?? nothing}</div>`;
});

function people() {
  // Must come before the loading check: after a failed first load `all` is still undefined, and
  // the view would show loading without end.
  if (book.hasFailed) return failedState('The prospects could not be read.', refreshCampaignProspects);
  if (!book.all) return loadingState();
  if (book.all.length === 0) {
    return emptyState({ icon: 'users', text: 'No researched prospects yet. Run this campaign to begin.' });
  }
  return html`<div class="card people"><table>
    <thead><tr><th>Prospect</th><th>Contact</th><th>Status</th></tr></thead>
    <tbody>${repeat(book.all, ({ id }) => id, row)}</tbody>
  </table>${rest()}</div>`;
}

function rest() {
  const { researched = 0 } = selectedEmailCampaign() ?? {};
  const { length } = book.all ?? [];
  // Both conditions matter. With 700 researched and 500 loaded at limit 500, the button appears.
  // With 480 loaded at limit 500 it does not, since the limit was not what held the others back.
  return length < researched && length >= book.limit
    ? html`<button class="button quiet" @click=${showMore}>Show more people (${length} of ${researched})</button>`
    : nothing;
}

function showMore(): Promise<void> {
  // The whole list is read again with the higher limit, 1000 after the first click, rather than
  // just the next page. The present rows stay visible meanwhile.
  book.limit += PAGE;
  return refreshCampaignProspects();
}

const cell = (text: string, below: string) =>
  html`<td><span class="cut" data-tip=${text}>${text}</span><small class="cut" data-tip=${below}>${below}</small></td>`;

function row(one: CampaignProspect) {
  const { name, company, domain, location, email, phone, replyProtection: protection } = one;
  // Without a name, the company moves up into the first line, so it is not repeated below.
  const where = [name && company, location].filter(Boolean).join(' · ');
  // These facts are also shown on the e-mail itself, but it may have been removed from the queue.
  const facts = protection && protectionFacts(protection.kind);
  // Holds the id of the message to release, not a boolean, and is falsy when the protection is no
  // hold or names no message.
  const held = protection && isHold(protection.kind) && protection.message_id;
  const since = protection?.updated_at ? ` · ${momentText(protection.updated_at)}` : '';
  const isOpen = book.open === one.id;
  // A reply can be confirmed by hand once something was sent, and while nothing protects the
  // person or the protection is a hold that awaits a decision.
  const mayAnswer = one.last_message_id && (!protection || held);
  return html`<tr>
    ${cell(name || company || domain || 'Prospect', where)}
    ${cell(email || phone || 'No usable contact found', contactQuality(one))}
    <td>
      <span class="badge ${facts?.tone ?? ''}">${standing(one)}</span>
      ${protection ? html`<small>${protection.reason}${since}</small>` : nothing}
      ${
        one.last_sent_at
          ? html`<button class="link" aria-expanded=${isOpen} @click=${() => showLetters(one.id)}>${isOpen ? 'Hide emails' : `Sent ${momentText(one.last_sent_at)}`}</button>`
          : nothing
      }
      ${held ? html`<button class="button small" @click=${() => resume(held)}>Reviewed: resume</button>` : nothing}
      ${
        mayAnswer
          ? html`<button class="link" data-tip="Manually confirm a reply and stop follow-ups" @click=${() => replied(one)}>Mark as replied</button>`
          : nothing
      }
      ${
        one.last_message_id && protection?.kind === 'replied'
          ? html`<button class="link" data-tip="Resumes the follow-ups" @click=${() => resume(one.last_message_id ?? '', true)}>Not a reply</button>`
          : nothing
      }
      ${
        one.last_message_id && protection && !isListed(protection.kind)
          ? html`<button class="link" data-tip="Puts the address on the suppression list" @click=${() => replied(one, true)}>Wants no more email</button>`
          : nothing
      }
    </td>
  </tr>${isOpen ? letters() : nothing}`;
}

/**
 * Until the e-mails have arrived, this row is drawn empty.
 */
const letters = () =>
  html`<tr class="letters"><td colspan="3">${(book.letters ?? []).map(
    ({ subject, bodyText, sentAt }) =>
      html`<article><header><b>${subject}</b><small>${momentText(sentAt)}</small></header><p>${bodyText}</p></article>`,
  )}</td></tr>`;

async function showLetters(prospectId: string): Promise<void> {
  const campaignId = selectedEmailCampaign()?.id;
  const isOpen = book.open === prospectId;
  // The old letters are cleared before the request, or those of the previous person would appear
  // under this one. A second click on the same person closes the row and loads nothing.
  Object.assign(book, { open: isOpen ? '' : prospectId, letters: undefined });
  prospectsTab.draw();
  if (isOpen || !campaignId) return;
  const answer = await answerTo(tarvo.getEmailsSentTo({ campaignId, prospectId }));
  // The user may have closed this row or opened another during the request; the answer then
  // belongs to nobody on show.
  if (book.open !== prospectId) return;
  if (!answer.ok) return emailActionError(answer);
  book.letters = answer.emails;
  prospectsTab.draw();
}

async function replied(
  { id, email, last_message_id: messageId }: CampaignProspect,
  wantsNoMore = false,
): Promise<void> {
  const { agentId } = emailBook;
  if (!agentId || !messageId) return;
  // The key wantsNoMore is left out when false, because spreading false adds nothing. The list is
  // then read again to show the new standing.
  await endSequence({ agentId, messageId, prospectId: id, email, ...(wantsNoMore && { wantsNoMore }) });
  await refreshCampaignProspects();
}

/**
 * `isNoReply` is true for "Not a reply", which takes back a detected or confirmed answer, and
 * false for a hold that the user has reviewed.
 */
async function resume(messageId: string, isNoReply = false): Promise<void> {
  await releaseHold(messageId, isNoReply);
  await refreshCampaignProspects();
}

/**
 * A fingerprint of the campaign's progress, such as "c7 40 12 5 2". When one of the counts
 * changes, the text differs and followProspects loads again. The id must stay first, because
 * refreshCampaignProspects cuts it off at the first space.
 */
const markOf = ({ id, researched, drafted, sent }: CampaignOverview) =>
  [id, researched, drafted, sent, emailBook.stats?.replied].join(' ');

export async function refreshCampaignProspects(): Promise<void> {
  const campaign = selectedEmailCampaign();
  if (!campaign) return;
  const mark = markOf(campaign);
  // Compares the id alone. For another campaign the old people and the raised limit are dropped;
  // after a mere change of counts the rows stay on the page while the new ones load.
  const isOther = book.of.split(' ')[0] !== campaign.id;
  // The mark is stored before the request, so that followProspects does not start the same load
  // again at the next update.
  Object.assign(book, { of: mark, hasFailed: false, ...(isOther && { all: undefined, limit: PAGE }) });
  prospectsTab.draw();
  const answer = await answerTo(
    tarvo.listEmailCampaignProspects({ campaignId: campaign.id, limit: book.limit }),
  );
  // A newer load with another mark has taken over, so this late answer must not overwrite its
  // people.
  if (book.of !== mark) return;
  // A failed reload keeps the people already shown. The failure message appears when there is
  // nothing to show instead.
  if (answer.ok) book.all = answer.prospects;
  else book.hasFailed = book.all === undefined;
  prospectsTab.draw();
}

/** While this view is open, the people are loaded again after each change in the campaign. */
export function followProspects(): void {
  const campaign = selectedEmailCampaign();
  // A failed load leaves its mark in place, so it is not repeated from here until a count changes;
  // the failure message offers the retry.
  if (place.view === 'prospects' && campaign && book.of !== markOf(campaign)) refreshCampaignProspects();
}
