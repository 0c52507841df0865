// An e-mail as it leaves. Names and subjects come from strangers and from models: each stays inside its
// header, and there is never more than one recipient.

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
  /** The conversation that it continues in Gmail. */
  gmailThreadId?: string | null;
}

interface Correspondent {
  name: string;
  address: string;
}

/**
 * What stands under every e-mail of a mailbox, with the empty line before it. The business profile has a
 * signature for mailboxes without one, which a campaign keeps as it was when it began. Nobody writes without
 * a name.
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

/** `parent` is the e-mail that a follow-up refers to, with the subject that it had when it left. */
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

/** A follow-up keeps the subject of the e-mail before it, unless its own says that it is an answer. */
export const subjectAfter = (before: string, own: string): string =>
  /^re:/i.test(own) ? own : `Re: ${oneLine(before).replace(/^re:\s*/i, '')}`;

/** The whole message as it goes over the line. */
export async function composeLetter({ gmailThreadId: _, ...letter }: Letter): Promise<Buffer> {
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer');
  const composer = new MailComposer({ ...letter, disableFileAccess: true, disableUrlAccess: true });
  return composer.compile().build();
}

/** An address as people have it: one, and nothing that a mail server could read as more. */
export const isOneAddress = (address: string) => /^[^\s@,;:<>()"\\]+@[^\s@,;:<>()"\\]+$/.test(address);

/** For a sender whose address names none. */
const NO_DOMAIN = 'mail.invalid';

const oneLine = (text: string | null) =>
  (text ?? '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they end a header, or vanish from it unseen
    .replace(/[\u0000-\u001f\u007f\u2028\u2029]+/g, ' ')
    .trim();
