// Mailboxes that the user connects through Google. For a new one, the permission comes before the account is
// saved. Until then it is only kept in memory.

import { randomUUID } from 'node:crypto';
import type { EmailAccountForm } from '../../shared/shared.ts';
import type { Gmail } from '../gmail/gmail.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore } from '../store/store.ts';
import type { Monitor } from './monitor.ts';

interface PendingGoogleGrant {
  email: string;
  /** Encrypted. */
  secret: string;
  expires: number;
}

export interface GoogleAccountServices {
  db: EmailStore;
  secrets: MailSecrets;
  gmail: Pick<Gmail, 'connect'>;
  monitor: Pick<Monitor, 'cancel' | 'sync'>;
}

const KEPT_MS = 600_000;

export function createGoogleAccounts({ db, secrets, gmail, monitor }: GoogleAccountServices) {
  const pending = new Map<string, PendingGoogleGrant>();

  async function askForGrant(): Promise<PendingGoogleGrant> {
    const { email, tokens } = await gmail.connect();
    return { email, secret: secrets.encryptSecret(JSON.stringify(tokens)), expires: Date.now() + KEPT_MS };
  }

  /** The user may have deleted the account while they were on Google's page. */
  function existing(accountId: string) {
    const account = db.getAccount(accountId);
    if (!account) throw new Error('Account not found.');
    return account;
  }

  return {
    /** Reconnects an account, or changes one from a password to Google. */
    async reconnect(accountId: string): Promise<{ accountId: string; email: string }> {
      existing(accountId);
      const { email, secret } = await askForGrant();
      if (existing(accountId).from_email.toLowerCase() !== email) {
        throw new Error('Select the same Google mailbox to reconnect.');
      }
      monitor.cancel(accountId);
      db.updateInboxAccount(accountId, {
        auth_type: 'google',
        oauth_secret_enc: secret,
        inbox_enabled: 1,
        inbox_status: 'syncing',
        inbox_last_sync: null,
        inbox_error: null,
      });
      db.setAccountVerified(accountId);
      void monitor.sync(accountId);
      return { accountId, email };
    },

    /** For an account that is not saved yet. */
    async connect(): Promise<{ connectionId: string; email: string }> {
      const grant = await askForGrant();
      for (const [id, { expires }] of pending) if (expires < Date.now()) pending.delete(id);
      const connectionId = randomUUID();
      pending.set(connectionId, grant);
      return { connectionId, email: grant.email };
    },

    /** The id of the saved account; null when the form is not for a Google account. */
    saveGoogleAccount(form: EmailAccountForm): string | null {
      const previous = db.getAccount(form.id);
      const { googleConnectionId = '' } = form;
      const grant = pending.get(googleConnectionId);
      if (previous?.auth_type !== 'google' && !grant) return null;
      if (grant && grant.expires < Date.now()) {
        pending.delete(googleConnectionId);
        throw new Error('Google connection expired. Connect again.');
      }
      const mailbox = grant?.email ?? previous?.from_email ?? '';
      if (form.fromEmail?.trim().toLowerCase() !== mailbox.toLowerCase()) {
        throw new Error('Use the authenticated Google mailbox address.');
      }
      const id = db.saveAccount({
        ...form,
        fromName: form.fromName ?? '',
        fromEmail: mailbox,
        username: mailbox,
        smtpHost: '',
        physicalAddress: form.physicalAddress ?? '',
        secretEnc: '',
      });
      monitor.cancel(id);
      const isEnabled = grant ? 1 : (previous?.inbox_enabled ?? 0);
      db.updateInboxAccount(id, {
        auth_type: 'google',
        ...(grant && { oauth_secret_enc: grant.secret, inbox_state_json: '{}' }),
        inbox_enabled: isEnabled,
        inbox_status: isEnabled ? 'syncing' : 'disconnected',
        inbox_last_sync: null,
        inbox_error: null,
      });
      pending.delete(googleConnectionId);
      return id;
    },
  };
}
