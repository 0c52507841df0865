// Handles what comes back: reads every connected mailbox, and makes sure that people who answered, opted out
// or cannot be reached get no further e-mail.

import type { TimedJob } from '../../engine/engine.ts';
import type { EmailAccountForm, Handlers } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { createGmail, type GmailServices } from '../gmail/gmail.ts';
import type { EmailStore } from '../store/store.ts';
import { createGoogleAccounts } from './google-accounts.ts';
import { createImapReader } from './imap/imap.ts';
import { createMonitor } from './monitor.ts';
import { leaveAlone, type OtherSites } from './other-sites.ts';
import { inboxRequests } from './requests.ts';

export interface InboxServices extends Omit<GmailServices, 'store'>, OtherSites {
  db: EmailStore;
}

export type Inbox = ReturnType<typeof createInbox>;

const MAX_FOLDERS = 100;

export function createInbox(host: Host, { db, secrets, ...others }: InboxServices) {
  const gmail = createGmail({ store: db, secrets, ...others });
  const imap = createImapReader(secrets);
  const monitor = createMonitor({
    store: db,
    readers: { google: gmail, password: imap },
    hasNetwork: host.hasNetwork,
  });
  const google = createGoogleAccounts({ db, secrets, gmail, monitor });
  const handlers: Handlers = inboxRequests(host, { db, secrets, monitor, gmail, imap, google });
  const onAnswers = leaveAlone(db, others);

  const jobs: TimedJob[] = [
    {
      name: 'inbox',
      at: '* * * * *',
      firstAfter: 0,
      run() {
        monitor.start((status) => {
          host.emit('email-inbox-status', status);
          if (!status?.changed) return;
          onAnswers();
          host.emit('outreach-email-updated', {});
          host.broadcastCalendarUpdate();
        });
        // The user may have entered an opt-out themselves.
        onAnswers();
        // Not awaited: a slow mailbox must not delay the next check of the others.
        void monitor.tick();
      },
    },
  ];

  return {
    ...monitor,
    gmail,
    saveGoogleAccount: google.saveGoogleAccount,
    handlers,
    jobs,

    /** Saves the settings for reading an inbox with a password. The inbox is then read from the beginning. */
    configureInbox(accountId: string, form: EmailAccountForm): void {
      const account = db.getAccount(accountId);
      if (!account || account.auth_type === 'google') return;
      const { inboxEnabled, inboxUsername, inboxFolders, inboxPassword, clearInboxPassword } = form;
      const isEnabled = inboxEnabled === undefined ? Boolean(account.inbox_enabled) : inboxEnabled === true;
      const folders = Array.isArray(inboxFolders)
        ? JSON.stringify(inboxFolders.filter((path) => typeof path === 'string').slice(0, MAX_FOLDERS))
        : account.inbox_folders_json;
      const secret = inboxPassword ? secrets.encryptSecret(inboxPassword) : account.inbox_secret_enc;
      monitor.cancel(accountId);
      db.updateInboxAccount(accountId, {
        inbox_enabled: isEnabled ? 1 : 0,
        inbox_username: inboxUsername === undefined ? account.inbox_username : inboxUsername.trim() || null,
        inbox_folders_json: folders,
        inbox_status: isEnabled ? 'syncing' : 'disconnected',
        inbox_error: null,
        inbox_last_sync: null,
        inbox_secret_enc: clearInboxPassword ? null : secret,
        inbox_state_json: '{}',
      });
    },
  };
}
