// Above the list: what is done with all e-mails at once, how the sequences stand, and which e-mails are shown.

import { html, nothing } from 'lit-html';
import { region, tabs, workButton } from '../../kit/kit.ts';
import { inboxStatusLabel, isProtected, mailboxes, openMailboxes } from '../mailboxes/mailboxes.ts';
import { approveAll, clearDone, findProspects, sendApproved } from './bulk.ts';
import { book, emailChanged, emailsInView, looksForPeople, selectedEmailCampaign } from './known-emails.ts';
import { bulkCounts, type EmailFilter, openCounts } from './order.ts';
import { emailSendState } from './send-state.ts';
import { fmtEoDay } from './times.ts';
import { view } from './view.ts';

/** The buttons of the open campaign; the line below the title tells of what is sent. */
export const emailTools = region(() => {
  const { approved, pending, finished } = bulkCounts(emailsInView());
  const { isActive } = emailSendState;
  const { length: ready } = approved;
  return html`<span class="email-tools">
    ${
      finished.length > 0
        ? html`<button class="button quiet" @click=${clearDone}>Clear done (${finished.length})</button>`
        : nothing
    }
    ${looksForPeople() ? workButton({ label: 'Find prospects', run: findProspects }) : nothing}
    ${
      pending.length > 0 && !isActive
        ? html`<button class="button" @click=${approveAll}>Approve all (${pending.length})</button>`
        : nothing
    }
    ${
      ready + pending.length > 0 && !isActive
        ? html`<button
            class="button"
            ?disabled=${ready === 0}
            data-tip=${ready === 0 ? 'Approve drafts to send them' : nothing}
            @click=${sendApproved}
          >${ready > 0 ? `Send ${ready} approved` : 'Send approved'}</button>`
        : nothing
    }
  </span>`;
});

/** Which e-mails are shown, and how many people wait for their next one. */
export const emailBar = region(() => {
  const open = openCounts(emailsInView());
  const all = open.new + open.followUps;
  const show = (filter: EmailFilter) => {
    book.filter = filter;
    view.isInUse = false;
    emailChanged(null);
  };
  const choice =
    all > 0
      ? tabs<EmailFilter>({
          label: 'Which drafts to show',
          look: 'segments',
          selected: book.filter,
          select: show,
          tabs: [
            { key: 'all', label: 'All', count: all },
            { key: 'new', label: 'New prospects', count: open.new },
            { key: 'followup', label: 'Follow-ups', count: open.followUps },
          ],
        })
      : nothing;
  return html`<div class="email-bar">${choice}${sequenceLine(open.followUps)}</div>`;
});

function sequenceLine(followUps: number) {
  const { inSequence = 0, nextDue = null } = book.sequence ?? {};
  if (inSequence === 0 && followUps === 0) return nothing;
  return html`<p><b>${inSequence}</b> ${inSequence === 1 ? 'person' : 'people'} in active sequences${
    followUps > 0
      ? html` · <b>${followUps}</b> follow-up${followUps === 1 ? '' : 's'} awaiting review`
      : nothing
  }${nextDue ? ` · next follow-up due ${fmtEoDay(nextDue)} (drafts on the first run after)` : nothing}</p>`;
}

/** Follow-ups wait until replies can be seen. */
export const inboxNotice = region(() => {
  const wanted = selectedEmailCampaign()?.settings?.emailAccountId;
  const all = mailboxes();
  const account = all.find(({ id }) => id === wanted) ?? (all.length === 1 ? all[0] : undefined);
  if (!account || isProtected(account)) return nothing;
  const why =
    account.inbox_error || 'Connect and check this inbox before sending scheduled outreach or follow-ups.';
  return html`<div class="banner waiting inbox-notice">
    <p><b>${inboxStatusLabel(account)}.</b> ${why}</p>
    <button class="button small" @click=${openMailboxes}>Sending accounts</button>
  </div>`;
});
