// How many e-mails a mailbox may still send on a day. Planned e-mails keep their place: a list that is sent
// at nine cannot use up the room of e-mails planned for eleven.

import type { EmailAccount } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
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
   * The number of e-mails that are planned for today, for each mailbox. Overdue ones count too, unless they are
   * held back.
   */
  function plannedToday(): Map<string | undefined, number> {
    const reasonOf = reasonsToWait();
    const mailboxOf = new Map<string, string | undefined>();
    const counts = new Map<string | undefined, number>();
    for (const email of db.plannedEmails(isoTime(new Date().setHours(24, 0, 0, 0)))) {
      if (reasonOf(email.id)) continue;
      const key = `${email.account_id} ${email.campaign_id} ${email.agent_id}`;
      if (!mailboxOf.has(key)) mailboxOf.set(key, mailboxes.resolveSendingAccount(email)?.id);
      const mailbox = mailboxOf.get(key);
      counts.set(mailbox, (counts.get(mailbox) ?? 0) + 1);
    }
    return counts;
  }

  return {
    remainingToday,

    /** Returns a function that tells how many e-mails without a planned time a mailbox can still send today. */
    unplannedToday(): (account: Mailbox) => number {
      const planned = plannedToday();
      return (account) => remainingToday(account) - (planned.get(account.id) ?? 0);
    },
  };
}
