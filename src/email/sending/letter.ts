// Builds the e-mail that is sent. Names and subjects come from strangers and models, so they cannot add
// header lines, and there is only ever one recipient.

import { emailFooter } from '../../shared/shared.ts';
import type { AddressedEmail, StoredCampaign, StoredEmailAccount } from '../store/store.ts';

export interface Letter {
  from: Correspondent;
  to: Correspondent;
  subject: string;
  text: string;
  messageId: string;
  inReplyTo?: string;
  references?: string;
  headers: Record<string, string>;
  /** The Gmail conversation that the e-mail continues. */
  gmailThreadId?: string | null;
}

interface Correspondent {
  name: string;
  address: string;
}

/**
 * The text at the end of every e-mail of a mailbox, including the empty line before it. A mailbox without a
 * signature uses the one of the business profile, as it was when the campaign began, and otherwise the
 * sender's name.
 */
export function buildFooter(account: Footed, campaign: Signed | null = null): string {
  const footer = emailFooter({
    signature:
      account.signature_text?.trim() || campaign?.contextSnapshot?.signature?.trim() || account.from_name,
    address: account.physical_address,
    unsubscribe: account.unsubscribe_text ?? '',
  });
  return `\n${footer}`;
}

type Footed = Pick<
  StoredEmailAccount,
  'from_name' | 'signature_text' | 'physical_address' | 'unsubscribe_text'
>;
type Signed = Pick<StoredCampaign, 'contextSnapshot'>;

/** `parent` is the e-mail before a follow-up, with the subject with which it was sent. */
export function writeLetter(
  message: AddressedEmail,
  account: StoredEmailAccount,
  parent: AddressedEmail | null,
  campaign: Signed | null,
): Letter {
  const sender = account.from_email;
  const [, domain = ''] = sender.split('@');
  const letter: Letter = {
    from: { name: oneLine(account.from_name), address: sender },
    to: { name: oneLine(message.prospect_name), address: message.email ?? '' },
    subject: oneLine(message.subject),
    text: `${message.body_text.trimEnd()}\n${buildFooter(account, campaign)}`,
    messageId: `<${message.id}@${domain || NO_DOMAIN}>`,
    headers: { 'List-Unsubscribe': `<mailto:${sender}?subject=unsubscribe>` },
  };
  const before = message.sequence_step > 0 ? parent?.message_id_header : undefined;
  if (!parent || !before) return letter;
  return {
    ...letter,
    subject: subjectAfter(parent.subject, letter.subject),
    inReplyTo: before,
    references: before,
    gmailThreadId: parent.gmail_thread_id,
  };
}

/** The subject of a follow-up: that of the e-mail before it, unless its own already begins with "Re:". */
export const subjectAfter = (before: string, own: string): string =>
  /^re:/i.test(own) ? own : `Re: ${oneLine(before).replace(/^re:\s*/i, '')}`;

/** The complete message in the format that mail servers expect. */
export async function composeLetter({ gmailThreadId: _, ...letter }: Letter): Promise<Buffer> {
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer');
  const composer = new MailComposer({ ...letter, disableFileAccess: true, disableUrlAccess: true });
  return composer.compile().build();
}

/** Accepts only a plain single address, and nothing that a mail server could read as several. */
export const isOneAddress = (address: string) => /^[^\s@,;:<>()"\\]+@[^\s@,;:<>()"\\]+$/.test(address);

/** Used when the sender's address has no domain. */
const NO_DOMAIN = 'mail.invalid';

const oneLine = (text: string | null) =>
  (text ?? '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they end a header, or vanish from it unseen
    .replace(/[\u0000-\u001f\u007f\u2028\u2029]+/g, ' ')
    .trim();
