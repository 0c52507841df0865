// The mailbox that the e-mails in view are sent from, if they share one.

import { mailboxes } from '../mailboxes/mailboxes.ts';
import { emailsInView, selectedEmailCampaign } from './known-emails.ts';

export function sendingMailbox() {
  const wanted = selectedEmailCampaign()?.settings?.emailAccountId;
  const all = mailboxes();
  const [address, ...others] = new Set(emailsInView().map(({ fromEmail }) => fromEmail));
  const inView = others.length > 0 ? undefined : all.find(({ from_email: from }) => from === address);
  return all.find(({ id }) => id === wanted) ?? inView ?? (all.length === 1 ? all[0] : undefined);
}
