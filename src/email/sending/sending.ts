// Everything about sending e-mails, from the click or the planned time to the user's mail server.

import type { Ms } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Inbox } from '../inbox/inbox.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { createComingTimes } from './coming-times.ts';
import { createDailyRoom } from './daily-room.ts';
import { dueEmails } from './due-emails.ts';
import { createMailTransports } from './mail-transports.ts';
import { createMailboxCheck } from './mailbox-check.ts';
import { createMailboxChoice } from './mailbox-choice.ts';
import { sendingRequests } from './requests.ts';
import { type BlockServices, createFindBlock, findBlockForMany } from './send-block.ts';
import { createEmailSendQueue } from './send-queue.ts';
import { createSender } from './sender.ts';

export { effectiveCap } from './caps.ts';
export { buildFooter, isOneAddress } from './letter.ts';
export { ownedEmailMessage } from './owned-email.ts';
export { smtpProviderCategory } from './problems.ts';

export interface SendingOptions extends BlockServices {
  db: EmailStore;
  secrets: MailSecrets;
  inbox: Pick<Inbox, 'beforeSend' | 'checkSend' | 'gmail' | 'refusedLogin'>;
}

export type Sending = ReturnType<typeof createSending>;

export function createSending(host: Host, options: SendingOptions) {
  const { db, inbox } = options;
  const findBlock = createFindBlock(host, options);
  const findBlocksNow = () => findBlockForMany(host, options);
  /** Returns a function that tells why an e-mail could not be sent automatically now. */
  const reasonsToWait = () => {
    const reasonOf = findBlocksNow();
    return (messageId: string): string | undefined => {
      const message = db.getMessage(messageId);
      return message ? reasonOf(message)?.reason : undefined;
    };
  };
  const mailboxes = createMailboxChoice(host, db);
  const transports = createMailTransports(options);
  const check = createMailboxCheck({ db, transports });
  const room = createDailyRoom(db, mailboxes, reasonsToWait);
  const times = createComingTimes(host, { db, mailboxes });
  const sender = createSender({
    ...options,
    mailboxes,
    room,
    transports,
    check,
    findBlock: (message) => queue.findBlock(message),
    hasNetwork: host.hasNetwork,
  });
  const queue = createEmailSendQueue(host, { db, sender, mailboxes, findBlock, times });
  return {
    handlers: sendingRequests(host, { db, queue, mailboxes, room, times, findBlock }),
    jobs: [dueEmails(host, { db, sender, queue, mailboxes, times, inbox, findBlocksNow })],
    /** An e-mail is being sent, or the pause after it is running. */
    isSending: queue.isSending,
    tellSends: queue.tellSends,
    close: queue.close,
    /** Takes an e-mail out of the queue. */
    withdraw: queue.withdraw,
    withdrawCampaign: queue.withdrawCampaign,
    /** The mailbox from which an e-mail would be sent now. */
    mailboxOf: mailboxes.resolveSendingAccount,
    /** Why the mailbox of a campaign refuses the user's login, when e-mails are sent or its inbox is read. */
    refusedLogin({ id, agent_id }: Pick<StoredCampaign, 'id' | 'agent_id'>): string | undefined {
      const account = mailboxes.resolveSendingAccount({ account_id: null, campaign_id: id, agent_id });
      return queue.refusedLogin(account) ?? inbox.refusedLogin(account?.id ?? '');
    },
    reasonsToWait,
    /** Call this when something has changed on which the times of planned e-mails depend. */
    keepTimes: times.keepUp,
    /** The e-mails planned for this time, each with the reason that would hold it back now. */
    listScheduled(agentId: string, { from, to }: { from: Ms; to: Ms }) {
      const reasonOf = findBlocksNow();
      return db
        .listScheduled(agentId)
        .filter(({ scheduled_at: at }) => Date.parse(at) >= from && Date.parse(at) <= to)
        .map((message) => ({ ...message, error: reasonOf(message)?.reason ?? message.error }));
    },
    defaultSendingAccountId: mailboxes.defaultSendingAccountId,
    verifyAccount: check.verifyAccount,
    remainingToday: room.remainingToday,
    unplannedToday: room.unplannedToday,
  };
}
