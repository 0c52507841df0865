// The mailboxes from which e-mails are sent, and the addresses that never get any.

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
export { mailboxChoices } from './choices.ts';
export { openMailboxes } from './modal.ts';
