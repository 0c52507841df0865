// The mailboxes that e-mails are sent from, and the addresses that get none.

export {
  inboxStatusLabel,
  isMailboxGone,
  isProtected,
  mailboxes,
  mailboxesKnown,
  mailboxWith,
  nameOf as mailboxName,
  onMailboxes,
  onMailboxStored,
  readMailboxes,
  startMailboxes,
} from './accounts.ts';
export { eoAccountOptions } from './choices.ts';
export { openMailboxes } from './modal.ts';
export { openEmailSuppression } from './suppression.ts';
