// The mailbox that the e-mails in view are sent from, if they share one.

import { mailboxes } from '../mailboxes/mailboxes.ts';
import { selectedEmailCampaign } from './known-emails.ts';

export function sendingMailbox() {
  const wanted = selectedEmailCampaign()?.settings?.emailAccountId;
  const all = mailboxes();
  return all.find(({ id }) => id === wanted) ?? (all.length === 1 ? all[0] : undefined);
}
