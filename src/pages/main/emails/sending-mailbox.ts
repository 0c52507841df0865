// The mailbox of the e-mails in the current view, if it is the same for all.

import { mailboxes } from '../mailboxes/mailboxes.ts';
import { selectedEmailCampaign } from './known-emails.ts';

export function sendingMailbox() {
  const wanted = selectedEmailCampaign()?.settings?.emailAccountId;
  const all = mailboxes();
  return all.find(({ id }) => id === wanted) ?? (all.length === 1 ? all[0] : undefined);
}
