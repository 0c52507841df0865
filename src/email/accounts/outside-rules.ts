// What programs outside may read and change of a mailbox: everything except passwords. They can neither read
// them nor make them go to another server.

import {
  chosenFolders,
  EMAIL_SYNTAX,
  type EmailAccount,
  type EmailAccountForm,
  type PublicAccountChange,
  type PublicEmailAccount,
  tellsHowToUnsubscribe,
} from '../../shared/shared.ts';
import type { StoredEmailAccount } from '../store/store.ts';
import { isKnownHost } from './known-hosts.ts';

/**
 * Decides what a program outside may change in a mailbox and what it gets to see. `configure`
 * first rejects secrets and unknown names, then merges the request with the stored account through
 * small helpers that convert and check the values, and finally checks rules that span several
 * fields. It throws at the first problem and saves nothing itself, which is left to the caller.
 * `publicAccount` works in the other direction and reports passwords only as present or missing.
 */
const SECRET_KEY = /password|secret|credential|access.?token|refresh.?token/i;

export type ConfiguredAccount = EmailAccountForm &
  Required<Pick<EmailAccountForm, 'id' | 'fromName' | 'fromEmail' | 'physicalAddress'>>;

/**
 * Searches nested objects and arrays too, and names the full path in the error: a `password`
 * inside `imap` is reported as `imap.password`. The message leaves out the value.
 */
function rejectSecrets(value: unknown, path: string[] = []): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    const at = [...path, key];
    // The exempted name matches the pattern, but it holds a yes or no and not a password.
    if (SECRET_KEY.test(key) && key !== 'reuseSmtpPasswordForImap') {
      throw new Error(
        `Credentials cannot be passed through MCP (${at.join('.')}). Enter them in Tarvo locally.`,
      );
    }
    rejectSecrets(member, at);
  }
}

/**
 * The fields of `PublicAccountChange`. Any other field is refused, so that a program does not believe it was
 * set.
 */
const CHANGEABLE: string[] = Object.keys({
  label: 0,
  fromName: 0,
  fromEmail: 0,
  smtpHost: 0,
  smtpPort: 0,
  smtpSecure: 0,
  username: 0,
  imapHost: 0,
  imapPort: 0,
  imapSecure: 0,
  inboxEnabled: 0,
  inboxUsername: 0,
  inboxFolders: 0,
  reuseSmtpPasswordForImap: 0,
  physicalAddress: 0,
  signatureText: 0,
  dailyCap: 0,
  unsubscribeText: 0,
} satisfies Partial<Record<keyof PublicAccountChange, 0>>);

/** The account with the requested changes, ready to be saved. Throws a message about anything invalid. */
export function configure(
  stored: StoredEmailAccount | null,
  input: PublicAccountChange = {},
): ConfiguredAccount {
  // Comes before the check for unknown names, so that someone who sends `password` learns where to
  // enter it.
  rejectSecrets(input);
  const unknown = Object.keys(input).filter((name) => !CHANGEABLE.includes(name));
  if (unknown.length > 0) {
    throw new Error(`Unknown settings: ${unknown.join(', ')}. Known are ${CHANGEABLE.join(', ')}.`);
  }
  if (!stored) throw new Error('Email account not found');
  if (stored.auth_type === 'google') {
    throw new Error('Google accounts must be managed through the local Tarvo connection flow.');
  }
  // The syntax is only checked if an address was given, so an odd stored one does not block other
  // changes.
  const fromEmail = optionalText(input.fromEmail, stored.from_email, 320).toLowerCase();
  if (input.fromEmail !== undefined && !EMAIL_SYNTAX.test(fromEmail)) {
    throw new Error('fromEmail must be a valid email address');
  }

  // For required texts `cleanText` refuses an empty value, while `optionalText` lets a program
  // clear the setting.
  const account = {
    id: stored.id,
    label: optionalText(input.label, stored.label, 200),
    fromName: cleanText('fromName', input.fromName, stored.from_name, 300),
    fromEmail,
    smtpHost: cleanText('smtpHost', input.smtpHost, stored.smtp_host),
    smtpPort: whole('smtpPort', input.smtpPort, stored.smtp_port || 465, HIGHEST_PORT),
    smtpSecure: isOn(input.smtpSecure, stored.smtp_secure),
    username: cleanText('username', input.username, stored.username),
    imapHost: optionalText(input.imapHost, stored.imap_host, 500),
    imapPort: whole('imapPort', input.imapPort, stored.imap_port || 993, HIGHEST_PORT),
    imapSecure: isOn(input.imapSecure, stored.imap_secure),
    inboxEnabled: isOn(input.inboxEnabled, stored.inbox_enabled),
    inboxUsername: optionalText(input.inboxUsername, stored.inbox_username, 320),
    inboxFolders: folderNames(input.inboxFolders ?? chosenFolders(stored)),
    clearInboxPassword: input.reuseSmtpPasswordForImap === true,
    physicalAddress: cleanText('physicalAddress', input.physicalAddress, stored.physical_address, 1000),
    signatureText: optionalText(input.signatureText, stored.signature_text, 4000),
    dailyCap: whole('dailyCap', input.dailyCap, stored.daily_cap, MAX_A_DAY),
    unsubscribeEnabled: true,
    unsubscribeText: optionalText(input.unsubscribeText, stored.unsubscribe_text, 500),
  };
  // A stored text that the request leaves alone is not checked.
  if (input.unsubscribeText && !tellsHowToUnsubscribe(account.unsubscribeText)) {
    throw new Error('unsubscribeText must ask people to reply, and say that this ends the emails');
  }
  // Tests the merged values, so the host may come from the request or from the stored account.
  if (account.inboxEnabled && !account.imapHost) {
    throw new Error('imapHost is required when reply protection is enabled');
  }
  // Clearing the inbox password leaves only the one for sending, so that one must exist.
  if (account.inboxEnabled && account.clearInboxPassword && !stored.secret_enc) {
    throw new Error('No stored SMTP password is available. Enter it locally in Tarvo first.');
  }
  // An empty IMAP host is left out, because it would match no known domain and block every change.
  const hosts = [account.smtpHost, account.imapHost].filter(Boolean);
  // Either password is enough to restrict the hosts. Without one there is nothing to send, and the
  // servers may be changed freely.
  const hasPassword = Boolean(stored.secret_enc || stored.inbox_secret_enc);
  // Saving tests the login, which would send the password to that server's owner.
  if (hasPassword && !hosts.every((host) => isKnownHost(host, stored))) {
    throw new Error('Change the mail server in Tarvo locally.');
  }
  return account;
}

/**
 * Picks each field by name, so a column added to the store later does not become visible by
 * itself.
 */
export function publicAccount(listed: EmailAccount, stored: StoredEmailAccount): PublicEmailAccount {
  return {
    id: listed.id,
    label: listed.label,
    fromName: listed.from_name,
    fromEmail: listed.from_email,
    smtp: {
      host: listed.smtp_host,
      port: listed.smtp_port,
      secure: Boolean(listed.smtp_secure),
      username: listed.username,
      verified: Boolean(listed.verified_at),
      hasStoredCredential: Boolean(stored.secret_enc),
    },
    imap: {
      host: listed.imap_host,
      port: listed.imap_port,
      secure: Boolean(listed.imap_secure),
      username: listed.inbox_username || listed.username,
      enabled: Boolean(listed.inbox_enabled),
      folders: chosenFolders(listed),
      status: listed.inbox_status,
      lastSync: listed.inbox_last_sync,
      error: listed.inbox_error,
      credentialSource: stored.inbox_secret_enc ? 'separate' : stored.secret_enc ? 'smtp' : 'missing',
    },
    physicalAddress: listed.physical_address,
    signatureText: listed.signature_text,
    dailyCap: listed.daily_cap,
  };
}

function folderNames(folders: unknown): string[] {
  // The length is measured before trimming, so surrounding spaces count towards the 500
  // characters.
  const isName = (name: unknown) => typeof name === 'string' && name.trim() !== '' && name.length <= 500;
  if (!Array.isArray(folders) || folders.length > 100 || !folders.every(isName)) {
    throw new Error('inboxFolders must contain at most 100 folder names');
  }
  return folders.map((name) => name.trim());
}

// Values that are not given stay unchanged, even those that the user may set but programs may not.

const HIGHEST_PORT = 65_535;
const MAX_A_DAY = 250;

/**
 * Accepts numbers also as text: "587" gives 587, while 0, 58.5 and "abc" throw. The stored value
 * is returned unchecked, so a daily cap of 400 stays if the request does not mention it.
 */
function whole(name: string, value: unknown, stored: number, max: number): number {
  if (value === undefined || value === null) return stored;
  const number = typeof value === 'string' ? Number(value) : value;
  if (Number.isInteger(number) && Number(number) >= 1 && Number(number) <= max) return Number(number);
  throw new Error(`${name} must be between 1 and ${max}`);
}

/**
 * Only a real `true` switches a setting on. The text "true", the number 1 and null all switch it
 * off.
 */
const isOn = (value: unknown, stored: number | null) =>
  value === undefined ? Boolean(stored) : value === true;

/**
 * Null counts as not given and keeps the stored value. Line breaks at the ends are trimmed away
 * first; one inside the text is refused.
 */
function cleanText(name: string, value: unknown, stored: string | null, max = 500): string {
  if (value === undefined || value === null) return stored ?? '';
  const text = String(value).trim();
  if (!text) throw new Error(`${name} is required`);
  if (text.length > max || /[\r\n\0]/.test(text)) throw new Error(`${name} is invalid`);
  return text;
}

/**
 * Null clears the setting here, unlike in `cleanText`. Line breaks are allowed, so a signature can
 * have several lines.
 */
function optionalText(value: unknown, stored: string | null, max: number): string {
  if (value === undefined) return stored ?? '';
  const text = String(value ?? '').trim();
  if (text.length > max || text.includes('\0')) throw new Error('A mailbox setting is invalid');
  return text;
}
