// How many e-mails a mailbox may still send on a day. Planned e-mails keep their place: a list that is sent
// at nine cannot use up the room of e-mails planned for eleven.

import { type EmailAccount, type Ms, todayKey } from '../../shared/shared.ts';
import type { EmailStore } from '../store/store.ts';
import { effectiveCap } from './caps.ts';
import type { MailboxChoice } from './mailbox-choice.ts';

type Mailbox = Pick<EmailAccount, 'id' | 'daily_cap' | 'warmup_started_at'>;

export type DailyRoom = ReturnType<typeof createDailyRoom>;

export function createDailyRoom(
  db: Pick<EmailStore, 'accountSentToday' | 'plannedEmails'>,
  mailboxes: Pick<MailboxChoice, 'resolveSendingAccount'>,
  /** Returns a function that tells why an e-mail could not be sent automatically now. */
  reasonsToWait: () => (messageId: string) => string | undefined,
) {
  const remainingToday = (account: Mailbox) =>
    Math.max(0, effectiveCap(account) - db.accountSentToday(account.id));

  /**
   * The number of planned e-mails for each mailbox and day. Overdue ones count for today, unless they are
   * held back.
   */
  function planned(): Map<string, number> {
    const now = Date.now();
    const reasonOf = reasonsToWait();
    const mailboxOf = new Map<string, string | undefined>();
    const counts = new Map<string, number>();
    for (const email of db.plannedEmails()) {
      const key = `${email.account_id} ${email.campaign_id} ${email.agent_id}`;
      if (!mailboxOf.has(key)) mailboxOf.set(key, mailboxes.resolveSendingAccount(email)?.id);
      const time = Math.max(now, Date.parse(email.scheduled_at));
      if (todayKey(time) === todayKey(now) && reasonOf(email.id)) continue;
      const place = placeOf(mailboxOf.get(key), time);
      counts.set(place, (counts.get(place) ?? 0) + 1);
    }
    return counts;
  }

  return {
    remainingToday,

    /** Returns a function that tells how many e-mails without a planned time a mailbox can still send today. */
    unplannedToday(): (account: Mailbox) => number {
      const counts = planned();
      return (account) => remainingToday(account) - (counts.get(placeOf(account.id, Date.now())) ?? 0);
    },
  };
}

const placeOf = (accountId: string | undefined, time: Ms) => `${accountId} ${todayKey(time)}`;
