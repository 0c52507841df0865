// Chooses the mailbox from which an e-mail is sent. An e-mail without one gets it when it is sent. After
// that, only the user can change it. If the user's choice cannot be read from the disk, nothing is chosen
// here, and the error goes to the caller.

import type { Agent, EmailAccount } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { EmailMessage, EmailStore, StoredEmailAccount } from '../store/store.ts';

export type MailboxChoice = ReturnType<typeof createMailboxChoice>;

export function createMailboxChoice(
  { store }: Pick<Host, 'store'>,
  db: Pick<EmailStore, 'getAccount' | 'successorOf' | 'listAccounts' | 'getCampaign'>,
) {
  /** The only possible mailbox. If there are several, the user has to choose. */
  function onlyAccount(): EmailAccount | undefined {
    const accounts = db.listAccounts();
    const verified = accounts.filter(({ verified_at: at }) => at);
    if (verified.length === 1) return verified[0];
    return accounts.length === 1 ? accounts[0] : undefined;
  }

  /** The mailbox that the user chose for the e-mail or its campaign. */
  const chosenFor = (message: Sent) =>
    message.account_id || db.getCampaign(message.campaign_id)?.settings?.emailAccountId;

  return {
    /** The chosen mailbox, or else the agent's, or else the only one. */
    resolveSendingAccount(message: Sent): StoredEmailAccount | null {
      const chosen = chosenFor(message);
      if (chosen) return db.successorOf(chosen);
      const ofAgent = findAgent(store, message.agent_id)?.emailAccountId;
      return db.successorOf(ofAgent) ?? db.getAccount(onlyAccount()?.id);
    },

    /** Why an e-mail has no mailbox, as a message. */
    whyNone(message: Sent): string {
      if (db.listAccounts().length === 0) return NO_MAILBOX;
      return chosenFor(message) ? REMOVED : CHOOSE_MAILBOX;
    },

    /** For a new campaign without a chosen mailbox. */
    defaultSendingAccountId: (agent: Agent | null | undefined): string | null =>
      db.getAccount(agent?.emailAccountId)?.id ?? onlyAccount()?.id ?? null,
  };
}

type Sent = Pick<EmailMessage, 'account_id' | 'campaign_id' | 'agent_id'>;

const NO_MAILBOX = 'No email account configured for this draft. Add a sending account first.';
const REMOVED = 'The mailbox of this email was removed. Pick another one in the campaign settings.';
const CHOOSE_MAILBOX =
  'This campaign has no sending account set, and you have more than one mailbox. Pick one in the campaign settings.';
