// Looks in the mailbox, right before an e-mail leaves, for what only others know of its reader: the user has written
// by hand, or a second computer uses the same mailbox and has sent an e-mail, or was asked to send no more.

import addressParser from 'nodemailer/lib/addressparser';
import { DAY, HOUR, type Ms, messageOf } from '../../shared/shared.ts';
import { mayWriteAgain } from '../campaigns/recontact.ts';
import type { AddressedEmail, EmailStore, StoredEmailAccount } from '../store/store.ts';
import { classify } from './classify.ts';
import type { SendCheck } from './eligibility.ts';
import { norm } from './message.ts';
import type { InboxReader } from './monitor.ts';
import { AUTOMATIC_HEADERS, firstAddress } from './reader.ts';
import type { SentIndex } from './sent-messages.ts';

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
/** Of more mails with one person, only the latest are read. */
export const MAX_MAILS = 20;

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
    | 'getAccount'
    | 'getMessage'
    | 'getCampaign'
    | 'inboxSentMessages'
    | 'holdForSentMail'
    | 'replyProtection'
    | 'recordReplyDecision'
  >;
  readers: Record<StoredEmailAccount['auth_type'], Pick<InboxReader, 'sentTo' | 'receivedFrom'>>;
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
  const reader = readers[account.auth_type];
  const known = store.inboxSentMessages().to(email).length;
  // What people write is read as it comes in, but only of those to whom this computer has written.
  const isStranger = known === 0 && store.replyProtection(email, message.campaign_id) === null;
  let mails: SentMail[];
  try {
    const lookBack = Date.now() - LOOK_BACK;
    if (isStranger) {
      const ours = asIfSent(message, email);
      const received = await reader.receivedFrom(account, email, lookBack, ours);
      const optOut = received
        .flatMap((mail) => classify(mail, ours))
        .find(({ kind }) => kind === 'unsubscribed');
      if (optOut) store.recordReplyDecision({ ...optOut, messageId: null });
      if (optOut) return refuse(optOut.reason);
    }
    const found = await reader.sentTo(account, email, lookBack);
    mails = [...new Map(found.map((mail) => [mail.id, mail])).values()];
  } catch (error) {
    console.warn(`[inbox] The mailbox could not be searched: ${messageOf(error)}`);
    return { ...refuse(UNREAD), isInboxAway: true };
  }

  // Some mail servers change the ids of our e-mails, so these are counted.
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

/** With this, mails from the reader are understood as if they answered the e-mail that is about to leave. */
function asIfSent(message: AddressedEmail, email: string): SentIndex {
  return {
    to: (address) => (address === email ? [{ ...message, email }] : []),
    withId: () => [],
    toCompanyOf: () => [],
  };
}

const UNREAD = 'Your mailbox could not be searched for other emails with this person. It is tried again.';
const WRITTEN =
  'This person has got another email from your mailbox since, written by hand or sent by another computer. Review it.';
