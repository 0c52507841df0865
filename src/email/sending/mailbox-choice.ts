// From which mailbox an e-mail goes out.

import type { Agent, EmailAccount } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import type { EmailMessage, EmailStore, StoredEmailAccount } from '../store/store.ts';

export type MailboxChoice = ReturnType<typeof createMailboxChoice>;

export function createMailboxChoice(
  { store }: Pick<Host, 'store'>,
  db: Pick<EmailStore, 'getAccount' | 'listAccounts' | 'getCampaign'>,
) {
  /** The only one that comes into question; among several the user chooses. */
  function onlyAccount(): EmailAccount | undefined {
    const accounts = db.listAccounts();
    const verified = accounts.filter(({ verified_at: at }) => at);
    if (verified.length === 1) return verified[0];
    return accounts.length === 1 ? accounts[0] : undefined;
  }

  return {
    /** The one of the e-mail, its campaign or its agent; a mailbox that is gone counts as none. */
    resolveSendingAccount(
      message: Pick<EmailMessage, 'account_id' | 'campaign_id' | 'agent_id'>,
    ): StoredEmailAccount | null {
      const candidates = [
        () => message.account_id,
        () => orNothing(() => db.getCampaign(message.campaign_id)?.settings?.emailAccountId),
        () => orNothing(() => findAgent(store, message.agent_id)?.emailAccountId),
        () => onlyAccount()?.id,
      ];
      for (const candidate of candidates) {
        const account = db.getAccount(candidate());
        if (account) return account;
      }
      return null;
    },

    /** For a new campaign whose creator chose none. */
    defaultSendingAccountId: (agent: Agent | null | undefined): string | null =>
      orNothing(() => db.getAccount(agent?.emailAccountId)?.id ?? onlyAccount()?.id) ?? null,
  };
}

/** What cannot be read names no mailbox. */
function orNothing<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
