// E-mails whose time has come join the queue. What is kept back stays planned and is looked at again next time.

import type { TimedJob } from '../../engine/engine.ts';
import { isoTime } from '../../store/store.ts';
import type { Inbox } from '../inbox/inbox.ts';
import type { EmailStore } from '../store/store.ts';
import type { HeldBack } from './held-back.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import type { EmailSendQueue } from './send-queue.ts';

export interface DueEmailServices {
  db: EmailStore;
  queue: EmailSendQueue;
  mailboxes: MailboxChoice;
  inbox: Pick<Inbox, 'checkSend'>;
  heldBack: HeldBack;
}

export function dueEmails({ db, queue, mailboxes, inbox, heldBack }: DueEmailServices): TimedJob {
  return {
    name: 'email',
    at: '*/30 * * * * *',
    run() {
      let isAdded = false;
      for (const { id: messageId, agent_id: agentId } of db.dueScheduled(isoTime())) {
        const message = db.getMessage(messageId);
        if (!message || heldBack(message)) continue;
        const account = mailboxes.resolveSendingAccount(message);
        if (!account || queue.isResting(account) || !inbox.checkSend(message, account.id).ok) continue;
        if (queue.add({ agentId, messageId })) isAdded = true;
      }
      if (isAdded) queue.start();
    },
  };
}
