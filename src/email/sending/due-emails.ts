// Puts planned e-mails into the queue when their time has come, and also e-mails that the user sent but that
// could not leave at that moment. One that is held back stays planned, says why, and is checked again next
// time.

import type { TimedJob } from '../../engine/engine.ts';
import { isTooOld } from '../../shared/shared.ts';
import { type Host, isoTime } from '../../store/store.ts';
import { MAX_SYNC_AGE_MS } from '../inbox/eligibility.ts';
import type { Inbox } from '../inbox/inbox.ts';
import type { AddressedEmail, EmailStore } from '../store/store.ts';
import type { ComingTimes } from './coming-times.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import type { FindBlock } from './send-block.ts';
import { type EmailSendQueue, waitsSince } from './send-queue.ts';
import type { Sender } from './sender.ts';

export interface DueEmailServices {
  db: EmailStore;
  sender: Pick<Sender, 'noteSent'>;
  queue: EmailSendQueue;
  mailboxes: MailboxChoice;
  times: Pick<ComingTimes, 'keepUp'>;
  inbox: Pick<Inbox, 'checkSend'>;
  /** The reasons that hold e-mails back, read once for each check. */
  findBlocksNow(): FindBlock;
}

export function dueEmails(host: Host, services: DueEmailServices): TimedJob {
  const { db, sender, queue, mailboxes, times, inbox, findBlocksNow } = services;

  function reasonToWait(message: AddressedEmail, findBlock: FindBlock): string | undefined {
    const reason = message.scheduled_at ? findBlock(message)?.reason : undefined;
    if (reason) return reason;
    const account = mailboxes.resolveSendingAccount(message);
    if (!account) return mailboxes.whyNone(message);
    const trouble = queue.restOf(account);
    if (trouble) return trouble;
    const answer = inbox.checkSend(message, account.id);
    return answer.ok ? undefined : answer.error;
  }

  /** Tells the user why an e-mail waits, but not if it only waits briefly for a sync of the inbox. */
  function tell(message: AddressedEmail, reason: string): void {
    const { id: messageId, agent_id: agentId, error } = message;
    if (error === reason || Date.now() - waitsSince(message) < MAX_SYNC_AGE_MS) return;
    db.setStatus(messageId, 'approved', { error: reason });
    host.emit('outreach-email-updated', { agentId, messageId });
  }

  return {
    name: 'email',
    at: '*/30 * * * * *',
    run() {
      sender.noteSent();
      times.keepUp();
      void queue.goOnOnline();
      const findBlock = findBlocksNow();
      let isAdded = false;
      const old: AddressedEmail[] = [];
      const due = db.dueScheduled(isoTime()).concat(db.sendRequests()).sort(queue.byFailure);
      for (const { id: messageId, agent_id: agentId } of due) {
        const message = db.getMessage(messageId);
        if (!message) continue;
        const isOld = isTooOld(waitsSince(message));
        const reason = reasonToWait(message, findBlock) ?? (isOld ? undefined : queue.hourToWaitFor(message));
        const isAsked = message.asked_at !== null && message.asked_alone === 1;
        if (reason) tell(message, reason);
        else if (isOld) old.push(message);
        else if (queue.add({ agentId, messageId, isAsked })) isAdded = true;
      }
      if (old.length > 0) queue.returnToUser(old);
      if (isAdded) queue.start();
    },
  };
}
