// Requests of the pages about inboxes: connecting, testing and reading them, and ending holds on people.

import {
  answerTo,
  type EmailAccountForm,
  type Handlers,
  type IpcResult,
  orRefusal,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { isKnownHost, NEW_SERVER } from '../accounts/known-hosts.ts';
import type { Gmail } from '../gmail/gmail.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore, StoredEmailAccount } from '../store/store.ts';
import type { createGoogleAccounts } from './google-accounts.ts';
import { NO_IMAP_HOST } from './imap/connection.ts';
import type { createImapReader } from './imap/imap.ts';
import type { Monitor } from './monitor.ts';

export interface InboxRequestServices {
  db: EmailStore;
  secrets: MailSecrets;
  monitor: Monitor;
  gmail: Gmail;
  imap: ReturnType<typeof createImapReader>;
  google: ReturnType<typeof createGoogleAccounts>;
}

type Tested = IpcResult<{ folders: string[] }>;

export function inboxRequests(host: Host, services: InboxRequestServices): Handlers {
  const { db, secrets, monitor, gmail, imap, google } = services;

  async function test(accountId?: string, form?: EmailAccountForm, password?: string): Promise<Tested> {
    const stored = db.getAccount(accountId);
    const account = form ? { ...stored, ...typed(form, stored, password) } : stored;
    if (!account) return { ok: false, error: 'Account not found.' };
    if (stored?.auth_type === 'google') {
      await gmail.profile(stored);
      return { ok: true, folders: [] };
    }
    if (!account.imap_host) return { ok: false, error: NO_IMAP_HOST };
    const secret = account.inbox_secret_enc || account.secret_enc;
    const isStored = secret && [stored?.inbox_secret_enc, stored?.secret_enc].includes(secret);
    if (stored && isStored && !isKnownHost(account.imap_host, stored))
      return { ok: false, error: NEW_SERVER };
    try {
      return { ok: true, folders: await imap.test(account) };
    } catch {
      return { ok: false, error: LOGIN_FAILED };
    }
  }

  /** The values of the form, with the stored password if none was typed. */
  function typed(form: EmailAccountForm, stored: StoredEmailAccount | null, password?: string) {
    const { inboxPassword, clearInboxPassword } = form;
    const inboxSecret = inboxPassword ? secrets.encryptSecret(inboxPassword) : stored?.inbox_secret_enc;
    return {
      from_email: form.fromEmail ?? '',
      imap_host: form.imapHost?.trim() ?? null,
      imap_port: form.imapPort ?? null,
      imap_secure: form.imapSecure === false ? 0 : 1,
      username: form.username?.trim() ?? null,
      inbox_username: form.inboxUsername?.trim() || null,
      inbox_secret_enc: clearInboxPassword ? null : (inboxSecret ?? null),
      secret_enc: password ? secrets.encryptSecret(password) : (stored?.secret_enc ?? null),
      inbox_folders_json: null,
    };
  }

  return {
    'email-google-availability': () => ({ ok: true, ...gmail.availability() }),
    'email-google-connect': ({ accountId }) =>
      answerTo(
        (accountId ? google.reconnect(accountId) : google.connect()).then((connected) => ({
          ok: true,
          ...connected,
        })),
      ),
    'email-inbox-test': ({ accountId, account, password }) => answerTo(test(accountId, account, password)),
    'email-inbox-sync': ({ accountId }) => monitor.sync(accountId),
    'email-inbox-disconnect': orRefusal(({ accountId }) => {
      if (!db.getAccount(accountId)) return { ok: false, error: 'Account not found.' };
      monitor.disconnect(accountId);
      return { ok: true };
    }),

    'email-release-reply-hold': orRefusal(({ messageId, isNoReply }) => {
      const message = db.getMessage(messageId);
      if (!message) return { ok: false, error: 'Message not found.' };
      const { email, campaign_id: campaignId } = message;
      const released = db.releaseReplyHold(email, db.holdOn(email, campaignId)?.campaign_id ?? campaignId);
      const resumed = isNoReply === true ? db.undoReply(email) : 0;
      host.emit('outreach-email-updated', { agentId: message.agent_id });
      return { ok: released + resumed > 0 };
    }),
  };
}

const LOGIN_FAILED =
  'Inbox login failed. Check IMAP access and credentials. Some providers require OAuth or an app password.';
