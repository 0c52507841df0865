// Looks in the folder with sent mail, right before an e-mail leaves, whether its reader has got another one that
// this application does not know of: the user has written by hand, or a second computer uses the same mailbox.

import addressParser from 'nodemailer/lib/addressparser';
import { DAY, HOUR, type Ms, messageOf } from '../../shared/shared.ts';
import { mayWriteAgain } from '../campaigns/recontact.ts';
import type { AddressedEmail, EmailStore, StoredEmailAccount } from '../store/store.ts';
import type { SendCheck } from './eligibility.ts';
import { norm } from './message.ts';
import { AUTOMATIC_HEADERS, firstAddress } from './reader.ts';

/** A mail in the folder with sent mail. */
export interface SentMail {
  id: string;
  at: Ms;
  /** The application has sent it, on this computer or on another one. */
  isOutreach: boolean;
}

/** Searching further back would take minutes in some mailboxes. */
const LOOK_BACK = 365 * DAY;
/** A server may have changed our own e-mail so that it looks written by hand. */
const SAME_MAIL = HOUR;
/** Of more mails to one person, only the latest are read. */
export const MAX_SENT = 20;

/** The headers that `asSentMail` reads. */
export const SENT_HEADERS = [
  'from',
  'to',
  'message-id',
  'list-unsubscribe',
  'list-id',
  'precedence',
  ...AUTOMATIC_HEADERS,
];

/** Nothing for a mail to somebody else, and for one that no person has written, such as a newsletter. */
export function asSentMail(
  header: (name: string) => string | undefined,
  { to, id, at }: { to: string; id: string; at: Ms },
): SentMail[] {
  const readers = addressParser(header('to') ?? '', { flatten: true }).map(({ address }) => norm(address));
  if (!readers.includes(norm(to))) return [];
  const leave = norm(header('list-unsubscribe')).replace(/\s/g, '');
  const isOutreach = leave === `<mailto:${norm(firstAddress(header('from')))}?subject=unsubscribe>`;
  const isToMany = leave !== '' || header('list-id') || header('precedence');
  if (!isOutreach && (isToMany || AUTOMATIC_HEADERS.some(header))) return [];
  return [{ id: norm(header('message-id')) || id, at, isOutreach }];
}

export interface SentElsewhereServices {
  store: Pick<
    EmailStore,
    'getAccount' | 'getMessage' | 'getCampaign' | 'inboxSentMessages' | 'holdForSentMail'
  >;
  readers: Record<
    StoredEmailAccount['auth_type'],
    { sentTo(account: StoredEmailAccount, address: string, since: Ms): Promise<SentMail[]> }
  >;
}

export async function checkSentElsewhere(
  { store, readers }: SentElsewhereServices,
  message: AddressedEmail,
  accountId: string,
): Promise<SendCheck> {
  const account = store.getAccount(accountId);
  if (!account?.inbox_enabled) return { ok: true };
  const refuse = (error: string) => ({ ok: false, protectionBlocked: true, error }) as const;
  const email = norm(message.email);
  let mails: SentMail[];
  try {
    const found = await readers[account.auth_type].sentTo(account, email, Date.now() - LOOK_BACK);
    mails = [...new Map(found.map((mail) => [mail.id, mail])).values()];
  } catch (error) {
    console.warn(`[inbox] The sent mail could not be searched: ${messageOf(error)}`);
    return { ...refuse(UNREAD), isInboxAway: true };
  }

  // Some mail servers change the ids of our e-mails, so these are counted.
  const known = store.inboxSentMessages().to(email).length;
  const outreach = mails.filter(({ isOutreach }) => isOutreach).toSorted((one, other) => one.at - other.at);
  const ofOthers = outreach.slice(known);
  const latest = ofOthers.at(-1);
  const isFirst = message.sequence_step === 0;
  if (isFirst && latest) {
    const campaign = store.getCampaign(message.campaign_id);
    const earlier = { sent_at: new Date(latest.at).toISOString() };
    if (!campaign || !mayWriteAgain(campaign, earlier)) {
      return { ...refuse(`${email} was already emailed, as your sent mail shows`), isAlreadyEmailed: true };
    }
  }
  const { parent_message_id: parent, created_at: writtenAt } = message;
  const parentSentAt = parent && store.getMessage(parent)?.sent_at;
  const since = parentSentAt ? Date.parse(parentSentAt) + SAME_MAIL : Date.parse(writtenAt);
  const byHand = mails.filter(({ isOutreach, at }) => !isOutreach && at > since);
  const others = [...(isFirst ? [] : ofOthers), ...byHand].map(({ id }) => id);
  return store.holdForSentMail(accountId, message, others, WRITTEN) ? refuse(WRITTEN) : { ok: true };
}

const UNREAD = 'Your sent mail could not be searched for other emails to this person. It is tried again.';
const WRITTEN =
  'This person has got another email from your mailbox since, written by hand or sent by another computer. Review it.';
