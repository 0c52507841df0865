// The values of the form for a mailbox. Pure functions.

import {
  chosenFolders,
  clampInt,
  type EmailAccount,
  type EmailAccountForm,
  emailFooter,
} from '../../../shared/shared.ts';
import type { Provider, Servers } from './providers.ts';

/** Numbers are stored as typed text. */
export interface MailboxForm extends Servers {
  label: string;
  /**
   * Only steers the form: `accountOf` does not pass it on, so a stored mailbox opens as 'custom'
   * again.
   */
  provider: Provider;
  fromName: string;
  fromEmail: string;
  username: string;
  /**
   * Blank when a stored mailbox is opened, and left out of `accountOf`. `problemOf` only demands
   * it for a new mailbox without Google.
   */
  password: string;
  physicalAddress: string;
  signatureText: string;
  unsubscribeText: string;
  dailyCap: string;
  inboxEnabled: boolean;
  inboxUsername: string;
  inboxPassword: string;
  /**
   * A flag of its own, because a blank `inboxPassword` already means that the saved one is kept.
   */
  clearInboxPassword: boolean;
  /** One folder on each line. */
  inboxFolders: string;
}

/** The lowest and highest number of e-mails in a day. */
export const CAPS = [1, 500] as const;
/**
 * Stands in for a missing, blank or zero cap, both when the form is filled and when it is read.
 */
const USUAL_CAP = 50;

export function formOf(account?: EmailAccount): MailboxForm {
  // Ports and cap use `||`, so a stored 0 becomes the default, too. The TLS settings need `??`: a
  // stored 0 or false means off and must stay off, and only a missing value turns TLS on. Without
  // an account, these defaults make up the form for a new mailbox.
  return {
    label: account?.label ?? '',
    provider: 'custom',
    fromName: account?.from_name ?? '',
    fromEmail: account?.from_email ?? '',
    smtpHost: account?.smtp_host ?? '',
    smtpPort: String(account?.smtp_port || 465),
    smtpSecure: Boolean(account?.smtp_secure ?? true),
    imapHost: account?.imap_host ?? '',
    imapPort: String(account?.imap_port || 993),
    imapSecure: Boolean(account?.imap_secure ?? true),
    username: account?.username ?? '',
    password: '',
    physicalAddress: account?.physical_address ?? '',
    signatureText: account?.signature_text ?? '',
    unsubscribeText: account?.unsubscribe_text ?? '',
    dailyCap: String(account?.daily_cap || USUAL_CAP),
    inboxEnabled: Boolean(account?.inbox_enabled),
    inboxUsername: account?.inbox_username ?? '',
    inboxPassword: '',
    clearInboxPassword: false,
    inboxFolders: chosenFolders(account).join('\n'),
  };
}

/** The settings to save or test. The password is sent separately. */
export function accountOf(form: MailboxForm, id?: string, googleConnectionId?: string): EmailAccountForm {
  // Text that is not a number, or is blank, falls back: '' as SMTP port gives 0 and then 465. The
  // inbox password is passed on untrimmed, since spaces may belong to it. Folders are split by
  // line: ' INBOX ', '' and 'Sales' become ['INBOX', 'Sales'], and a blank field becomes an empty
  // list.
  return {
    id,
    googleConnectionId,
    label: form.label.trim(),
    fromName: form.fromName.trim(),
    fromEmail: form.fromEmail.trim(),
    smtpHost: form.smtpHost.trim(),
    smtpPort: Number(form.smtpPort) || 465,
    smtpSecure: form.smtpSecure,
    imapHost: form.imapHost.trim(),
    imapPort: Number(form.imapPort) || 993,
    imapSecure: form.imapSecure,
    username: form.username.trim(),
    physicalAddress: form.physicalAddress.trim(),
    signatureText: form.signatureText,
    dailyCap: clampInt(Number(form.dailyCap) || USUAL_CAP, USUAL_CAP, ...CAPS),
    unsubscribeEnabled: true,
    unsubscribeText: form.unsubscribeText.trim(),
    inboxEnabled: form.inboxEnabled,
    inboxUsername: form.inboxUsername.trim(),
    inboxPassword: form.inboxPassword,
    clearInboxPassword: form.clearInboxPassword,
    inboxFolders: form.inboxFolders
      .split('\n')
      .map((folder) => folder.trim())
      .filter(Boolean),
  };
}

/**
 * What `problemOf` has to know about the mailbox but cannot read from the form's values.
 */
export interface Standing {
  isNew: boolean;
  isGoogle: boolean;
  /** The user has given Google's permission. */
  isConnected: boolean;
}

interface Problem {
  text: string;
  /** The empty field. */
  field?: keyof MailboxForm;
}

/** Why the mailbox cannot be saved; undefined when it can. */
export function problemOf(form: MailboxForm, standing: Standing): Problem | undefined {
  const { isNew, isGoogle, isConnected } = standing;
  // Comes before the fields, since filling them in does not help without the permission. It has no
  // `field`, as no input can solve it. A stored Google mailbox is not asked again.
  if (isGoogle && isNew && !isConnected) return { text: 'Connect Google first.' };
  const server = 'From email, SMTP host and username are required.';
  // The order matters, since only the first gap is reported. An entry without a third value is
  // needed for each mailbox.
  const needs: [field: keyof MailboxForm, text: string, isNeeded?: boolean][] = [
    ['fromEmail', server],
    ['smtpHost', server, !isGoogle],
    ['username', server, !isGoogle],
    ['fromName', 'A From name is required: it also signs your emails.'],
    ['physicalAddress', 'A physical mailing address is required by CAN-SPAM.'],
    // Each e-mail waits until the inbox was checked, so without a host nothing would be sent.
    ['imapHost', 'Add an IMAP host to connect the inbox.', !isGoogle && form.inboxEnabled],
    ['password', 'Enter the account password.', !isGoogle && isNew],
  ];
  // The default only replaces undefined, so a condition that is false switches its entry off.
  // Spaces count as empty: with the inbox enabled, an IMAP host of '  ' is reported as missing.
  const missing = needs.find(([field, , isNeeded = true]) => isNeeded && !String(form[field]).trim());
  return missing && { field: missing[0], text: missing[1] };
}

/**
 * Builds the preview from unsaved values. With a blank signature and the name 'Maya Lindt', the
 * name signs. The address in brackets only fills the preview, as `problemOf` does not let a blank
 * address pass.
 */
export function footerOf({ fromName, signatureText, physicalAddress, unsubscribeText }: MailboxForm): string {
  return emailFooter({
    signature: signatureText.trim() || fromName,
    address: physicalAddress.trim() || '(your valid postal address)',
    unsubscribe: unsubscribeText,
  });
}
