// Sends one drafted e-mail: finds its recipient and mailbox, and checks everything that can hold it back.

import { mayWriteAgain } from '../campaigns/recontact.ts';
import type { Inbox } from '../inbox/inbox.ts';
import { type AddressedEmail, type EmailStore, normEmail } from '../store/store.ts';
import { capReached, limitOf } from './caps.ts';
import type { DailyRoom } from './daily-room.ts';
import { createDelivery, type DeliveryServices, type EmailSendResult } from './delivery.ts';
import { isOneAddress } from './letter.ts';
import type { MailboxCheck } from './mailbox-check.ts';

export interface SenderServices extends DeliveryServices {
  db: EmailStore;
  inbox: Pick<Inbox, 'beforeSend' | 'checkSend'>;
  check: MailboxCheck;
  room: DailyRoom;
}

export type Sender = ReturnType<typeof createSender>;

export function createSender(services: SenderServices) {
  const { db, inbox, mailboxes, check, room } = services;
  const { deliver, noteSent } = createDelivery(services);

  // True if no earlier e-mail to this address is found, or the one found is this message itself.
  // Otherwise the campaign must still exist and mayWriteAgain must agree, so a missing campaign
  // means no.
  function mayBeFirst(message: AddressedEmail, email: string): boolean {
    const earlier = db.anyAgentEmailed(email);
    if (!earlier || earlier.id === message.id) return true;
    const campaign = db.getCampaign(message.campaign_id);
    return campaign !== null && mayWriteAgain(campaign, earlier);
  }

  return {
    noteSent,

    /**
     * Quick checks come first, then those that ask the inbox and the mail server. `isAsked`: the user pressed
     * "Send" on this e-mail.
     */
    async sendOne(messageId: string, isAsked = false): Promise<EmailSendResult> {
      const message = db.getMessage(messageId);
      if (!message) return refused('Draft not found');
      // Refusals up to the mailbox lookup leave the stored status alone, so an approved draft
      // stays approved and can be tried again.
      if (message.status !== 'approved') return refused(`Draft is ${message.status}`);
      const email = normEmail(message.email);
      if (!email) return refused('Prospect has no email address');
      if (!isOneAddress(email)) return refused('That does not look like a valid email address.');
      const account = mailboxes.resolveSendingAccount(message);
      if (!account) return refused(mailboxes.whyNone(message));

      // Unlike the refusals above, this one and the next store 'cancelled', so a later call for
      // the same message already stops at the status check.
      if (db.isSuppressed(email)) {
        db.setStatus(messageId, 'cancelled', { error: 'suppressed' });
        return { ...refused(`${email} is on the suppression list`), cancelled: true };
      }
      // Only step 0 is checked; a follow-up, such as step 1, goes on even if the address was
      // emailed before.
      if (message.sequence_step === 0 && !mayBeFirst(message, email)) {
        db.setStatus(messageId, 'cancelled', { error: 'already_emailed' });
        return { ...refused(`${email} was already emailed by another campaign`), cancelled: true };
      }
      if (room.remainingToday(account) === 0) {
        return { ...refused(capReached(account)), capReached: true };
      }
      // An e-mail with a planned time, or one the user asked for, passes even when the unplanned
      // room is 0 or less, but the daily limit above still holds for it.
      if (!isAsked && !message.scheduled_at && room.unplannedToday()(account) <= 0) {
        const error = `What ${limitOf(account)} may still send today is kept for emails that are planned for today`;
        return { ...refused(error), isKeptForPlanned: true };
      }
      const answer = await inbox.beforeSend(message, account);
      if (!answer.ok) return answer;
      // A mailbox without a stored verification is tested on the spot, and a failure ends the
      // attempt before anything is delivered.
      if (!account.verified_at) {
        const verified = await check.verifyAccount(account);
        if (!verified.ok) return { ...verified, error: verified.error || NOT_VERIFIED };
      }
      // Delivery gets a copy with the normalized address, the same form that the suppression and
      // earlier-e-mail checks used.
      return deliver({ ...message, email }, account);
    },
  };
}

const refused = (error: string) => ({ ok: false, error });

const NOT_VERIFIED = 'Email account has not passed Test connection yet';
