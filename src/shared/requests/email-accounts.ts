// The mailboxes that send e-mails, and the inboxes that are checked for replies.

import type { EmailInboxStatus } from './events.ts';
import { anything, id, record } from './needs.ts';
import { answers } from './request.ts';

/** A mailbox as the pages get it: its database row without secrets. Switches are 0 or 1. */
export interface EmailAccount {
  id: string;
  label: string | null;
  from_name: string;
  from_email: string;
  smtp_host: string | null;
  smtp_port: number;
  smtp_secure: number;
  imap_host: string | null;
  imap_port: number | null;
  imap_secure: number | null;
  username: string | null;
  physical_address: string;
  signature_text: string | null;
  daily_cap: number;
  unsubscribe_enabled: number;
  unsubscribe_text: string | null;
  warmup_started_at: string | null;
  verified_at: string | null;
  imap_error: string | null;
  created_at: string;
  auth_type: 'password' | 'google';
  inbox_enabled: number;
  inbox_username: string | null;
  inbox_folders_json: string | null;
  inbox_status: EmailInboxStatus['status'];
  inbox_last_sync: string | null;
  inbox_error: string | null;
}

export interface ListedEmailAccount extends EmailAccount {
  /** How many e-mails may be sent today, and how many of them are left. */
  effectiveCap: number;
  remainingToday: number;
  /** How many e-mails without a planned time may still be sent today. */
  unplannedToday: number;
}

/** A mailbox as the user enters it. The SMTP password is sent separately. */
export interface EmailAccountForm {
  /** Undefined for a new mailbox. */
  id?: string;
  label?: string;
  fromName?: string;
  fromEmail?: string;
  smtpHost?: string;
  smtpPort?: number;
  smtpSecure?: boolean;
  imapHost?: string;
  imapPort?: number;
  imapSecure?: boolean;
  username?: string;
  physicalAddress?: string;
  signatureText?: string;
  dailyCap?: number;
  unsubscribeEnabled?: boolean;
  unsubscribeText?: string;
  inboxEnabled?: boolean;
  inboxUsername?: string;
  inboxFolders?: string[];
  inboxPassword?: string;
  clearInboxPassword?: boolean;
  googleConnectionId?: string;
}

/** A mailbox as other programs may see it. */
export interface PublicEmailAccount {
  id: string;
  label: string | null;
  fromName: string;
  fromEmail: string;
  smtp: {
    host: string | null;
    port: number;
    secure: boolean;
    username: string | null;
    verified: boolean;
    hasStoredCredential: boolean;
  };
  imap: {
    host: string | null;
    port: number | null;
    secure: boolean;
    username: string | null;
    enabled: boolean;
    folders: string[];
    status: EmailInboxStatus['status'];
    lastSync: string | null;
    error: string | null;
    credentialSource: 'separate' | 'smtp' | 'missing';
  };
  physicalAddress: string;
  signatureText: string | null;
  dailyCap: number;
}

/** What other programs may change. Anything that looks like a password is refused. */
export type PublicAccountChange = Omit<
  EmailAccountForm,
  'id' | 'unsubscribeEnabled' | 'inboxPassword' | 'clearInboxPassword' | 'googleConnectionId'
> & { reuseSmtpPasswordForImap?: boolean };

export interface AccountUsage {
  campaigns: { id: string; name: string }[];
  /** E-mails that have not been sent yet. */
  draftCount: number;
}

type Tested = { ok: boolean; error?: string };
type Account = { accountId: string };

const account = { accountId: id };

export const emailAccountRequests = {
  'email-list-accounts': answers<
    undefined,
    { accounts: ListedEmailAccount[] },
    { accounts: ListedEmailAccount[] }
  >().as('listEmailAccounts'),
  'email-save-account': answers<
    { account: EmailAccountForm; password?: string },
    { id: string; verified: boolean }
  >().as('saveEmailAccount'),
  /**
   * Tests a stored account, or the values in the form. An empty password in the form means the stored one.
   */
  'email-verify-account': answers<
    | { accountId: string; account?: undefined; password?: undefined }
    | { account: EmailAccountForm; password?: string; accountId?: string }
  >().as('verifyEmailAccount'),
  'email-account-usage': answers<Account, AccountUsage, AccountUsage>().as('emailAccountUsage'),
  'email-delete-account': answers<
    Account & { reassignTo?: string; force?: boolean },
    { reassigned: boolean },
    AccountUsage & { code: 'in_use' }
  >().as('deleteEmailAccount'),

  'email-google-availability': answers<undefined, { enabled: boolean; reason: string | null }>().as(
    'googleEmailAvailability',
  ),
  /** Without an account id, the connection is kept for the account that is saved next. */
  'email-google-connect': answers<
    { accountId?: string },
    | { accountId: string; email: string; connectionId?: undefined }
    | { connectionId: string; email: string; accountId?: undefined }
  >().as('connectGoogleEmail'),
  'email-inbox-test': answers<
    { accountId?: string; account?: EmailAccountForm; password?: string },
    { folders: string[] }
  >().as('testEmailInbox'),
  'email-inbox-sync': answers<Account>().needs(account).as('syncEmailInbox'),
  'email-inbox-disconnect': answers<Account>().needs(account).as('disconnectEmailInbox'),

  'email-mcp-list-accounts': answers<
    undefined,
    { accounts: PublicEmailAccount[]; credentialPolicy: string },
    { accounts: PublicEmailAccount[] }
  >().internal(),
  /** `imap` is null while the inbox is not checked for replies. */
  'email-mcp-configure-account': answers<
    Account & { config: PublicAccountChange },
    { account: PublicEmailAccount; tests: { smtp: boolean; imap: boolean | null } }
  >()
    .needs({ ...account, config: record() })
    .internal(),
  'email-mcp-test-account': answers<
    Account & { services?: ('smtp' | 'imap')[] },
    { accountId: string; smtp?: Tested; imap?: Tested },
    { accountId: string; smtp?: Tested; imap?: Tested }
  >()
    .needs({ ...account, services: anything() })
    .internal(),
};
