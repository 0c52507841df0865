// The list of all mailboxes, with buttons to add one.

import { html } from 'lit-html';
import type { ListedEmailAccount } from '../../../shared/shared.ts';
import { emptyState, failedState, icon, loadingState } from '../../kit/kit.ts';
import { inboxStatusLabel, isProtected, mailboxes, mailboxesKnown, readMailboxes } from './accounts.ts';

/**
 * The list keeps no state of its own; what a click does is decided by the modal that passes these
 * in.
 */
interface Ways {
  google: { enabled: boolean; reason: string };
  edit(account: ListedEmailAccount): void;
  add(): void;
  addGoogle(): void;
}

/**
 * The buttons stand outside `rows`, so a mailbox can be added even while the list is loading or
 * could not be read.
 */
export function mailboxList({ google, edit, add, addGoogle }: Ways) {
  return html`<section class="mailbox-list" aria-labelledby="your-mailboxes">
    <header>
      <div><h3 id="your-mailboxes">Your accounts</h3><p class="dim">Campaigns send approved emails through one of these mailboxes.</p></div>
      <button class="button" ?disabled=${!google.enabled} @click=${addGoogle}>Continue with Google</button>
      <button class="button" @click=${add}>${icon('plus')}Other mailbox</button>
    </header>
    <p class="availability">${google.reason}</p>
    ${rows(edit)}
  </section>`;
}

function rows(edit: Ways['edit']) {
  // Must be checked before the length: a list that was not read yet, or failed to be read, could
  // otherwise pass for "No sending accounts yet".
  const known = mailboxesKnown();
  if (known === 'not yet') return loadingState();
  if (known === 'failed') return failedState('Your sending accounts could not be read.', readMailboxes);
  if (mailboxes().length === 0) {
    return emptyState({
      icon: 'mail',
      title: 'No sending accounts yet',
      text: 'Add a mailbox before scheduling approved emails.',
    });
  }
  // Each row gets its own function that already holds its account, so `row` needs to know nothing
  // about editing.
  return mailboxes().map((account) => row(account, () => edit(account)));
}

function row(account: ListedEmailAccount, open: () => void) {
  const {
    label,
    from_email: address,
    verified_at: verified,
    remainingToday,
    effectiveCap,
    daily_cap: cap,
  } = account;
  // The whole row is one button, so it must not contain other controls; "Edit" is plain text.
  // `effectiveCap` goes before the full cap, and `??` keeps even a 0. With 7 sends remaining, an
  // `effectiveCap` of 10 and a cap of 50, it says "7 of 10 sends left today"; without an
  // `effectiveCap`, "7 of 50".
  return html`<button class="mailbox-row" @click=${open}>
    <b class="cut">${label || 'Sending account'}</b>
    <span class="cut">${address}</span>
    ${
      verified
        ? html`<span class="badge good">Verified</span>`
        : html`<span class="badge waiting">Needs verification</span>`
    }
    <span class="inbox ${isProtected(account) ? '' : 'off'}">${inboxStatusLabel(account)}</span>
    <small>${remainingToday} of ${effectiveCap ?? cap} sends left today</small>
    <span class="edit">Edit ${icon('right')}</span>
  </button>`;
}
