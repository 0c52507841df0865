// Requests to send e-mails now or later, and to cancel them.

import {
  type AnswerOf,
  type Handlers,
  MINUTE,
  orRefusal,
  type PlannedEmail,
  todayKey,
} from '../../shared/shared.ts';
import { type Host, isoTime } from '../../store/store.ts';
import { CONNECT_INBOX } from '../inbox/eligibility.ts';
import type { AddressedEmail, EmailStore } from '../store/store.ts';
import { capReached } from './caps.ts';
import type { ComingTimes } from './coming-times.ts';
import type { DailyRoom } from './daily-room.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import { ownedEmailMessage } from './owned-email.ts';
import { type FindBlock, NO_TEXT, unseenAnswers } from './send-block.ts';
import type { EmailSendQueue } from './send-queue.ts';
import { defaultSendTime } from './send-time.ts';

/** A planned e-mail waits at least this long, so that the user can change their mind. */
const EARLIEST = 2 * MINUTE;
/**
 * A failed e-mail may be tried again. Any other status, such as skipped, is refused by the
 * handlers that send or plan a single e-mail.
 */
const MAY_BE_SENT: readonly string[] = ['pending_review', 'approved', 'failed'];
const NOT_SCHEDULED = { ok: false, error: 'This email is no longer scheduled' } as const;

export interface SendingRequestServices {
  db: EmailStore;
  queue: EmailSendQueue;
  mailboxes: MailboxChoice;
  room: Pick<DailyRoom, 'remainingToday'>;
  times: Pick<ComingTimes, 'giveOut'>;
  findBlock: FindBlock;
}

/**
 * Builds the handlers around one shared queue and store. Sending now puts an entry into the queue
 * and starts it. Planning only stores a time and takes any waiting entry out again.
 */
export function sendingRequests(host: Host, services: SendingRequestServices): Handlers {
  const { db, queue, mailboxes, room, times, findBlock } = services;
  const owned = (agentId: string, messageId: string) => ownedEmailMessage(db, agentId, messageId);
  // The status alone is not enough: an e-mail that was sent by hand and still waits in the queue
  // is also approved, but has no time.
  const isScheduled = ({ status, scheduled_at: at }: AddressedEmail) => status === 'approved' && Boolean(at);
  const tellOfChange = (agentId: string, messageId: string) => {
    host.emit('outreach-email-updated', { agentId, messageId });
    host.emit('calendar-updated', {});
  };

  /**
   * Why an e-mail cannot be sent now. `isAsked` means that the user has clicked "Send" for this one e-mail.
   */
  function refusalOf(message: AddressedEmail, isAsked: boolean): string | undefined {
    // With `isAsked`, this skips the checks for paused automation, a paused agent and an inactive
    // campaign, so a single e-mail can still be sent then.
    const block = findBlock(message, isAsked);
    // A text that is being edited is sent once the user has finished.
    if (block && !block.isPassing) return block.reason;
    const account = mailboxes.resolveSendingAccount(message);
    if (!account) return mailboxes.whyNone(message);
    return room.remainingToday(account) === 0 ? capReached(account) : undefined;
  }

  /**
   * Answers to planned e-mails must be read. Otherwise the e-mail would be refused when it is due, so it is
   * refused here already.
   */
  function cannotBePlanned(message: AddressedEmail): string | undefined {
    // Having no mailbox at all is not a refusal here. The e-mail can still be planned, and
    // `schedule` reports the missing mailbox as `heldBack`.
    const account = mailboxes.resolveSendingAccount(message);
    return account && !account.inbox_enabled ? CONNECT_INBOX : undefined;
  }

  // Stores the new time first and only then looks for obstacles. `heldBack` is therefore a warning
  // about an e-mail that is already planned, not a refusal.
  function schedule(agentId: string, messageId: string, whenMs: unknown): PlannedEmail {
    const earliest = Date.now() + EARLIEST;
    // A time that is missing, not a number or too early becomes the earliest one. If `whenMs` is
    // 30 seconds from now, the e-mail is planned for 2 minutes from now; one hour from now stays
    // as it is.
    const scheduledAt = isoTime(Math.max(earliest, Number.isFinite(whenMs) ? Number(whenMs) : earliest));
    // The e-mail may already be in the queue.
    queue.withdraw(messageId);
    db.setSchedule(messageId, scheduledAt);
    tellOfChange(agentId, messageId);
    // Read again after the change, because `findBlock` also looks at the stored time.
    const message = db.getMessage(messageId);
    if (!message) return { scheduledAt };
    const block = findBlock(message);
    if (block && !block.isPassing) return { scheduledAt, heldBack: block.reason };
    const account = mailboxes.resolveSendingAccount(message);
    if (!account) return { scheduledAt, heldBack: mailboxes.whyNone(message) };
    // The room left today says nothing about another day, so a full mailbox holds back only
    // e-mails planned for today.
    const isToday = todayKey(Date.parse(scheduledAt)) === todayKey();
    const isFull = isToday && room.remainingToday(account) === 0;
    return { scheduledAt, heldBack: cannotBePlanned(message) ?? (isFull ? capReached(account) : undefined) };
  }

  /** Plans approved e-mails, each at a good hour for its recipient. */
  function planAll(agentId: string, ids: string[]): AnswerOf<'email-schedule-all'> {
    const planned = new Set<string>();
    // Hour 24 of today is the coming midnight in local time: on 3 May at 15:00 this gives 4 May,
    // 00:00. All e-mails get this same time before `giveOut` receives them as a set.
    const tomorrow = isoTime(new Date().setHours(24, 0, 0, 0));
    let refusal: string | undefined;
    db.getDb().transaction(() => {
      for (const id of ids) {
        const message = db.getMessage(id);
        // The e-mail in hand is just being sent, so it gets no new time and is not counted.
        if (!message || queue.isInHand(id)) continue;
        const reason = cannotBePlanned(message);
        if (reason) {
          // Only the first reason is kept, and the loop goes on, since other e-mails may use a
          // mailbox that can be planned for.
          refusal ??= reason;
          continue;
        }
        queue.withdraw(id);
        db.setSchedule(id, tomorrow, true);
        planned.add(id);
      }
    });
    // A refusal is the answer only if nothing was planned. With some planned, the answer is their
    // number; with no ids at all, it is 0 and `lastAt` is null.
    if (planned.size === 0 && refusal) return { ok: false, error: refusal };
    times.giveOut(planned);
    const last = db
      .listScheduled(agentId)
      .filter(({ id }) => planned.has(id))
      .at(-1);
    host.emit('outreach-email-updated', { agentId });
    host.emit('calendar-updated', {});
    host.trackEvent('email_scheduled', { agent_id: agentId });
    // Read again after `giveOut`. Only this one e-mail is checked for `heldBack`, as a sample for
    // the whole set.
    const message = last && db.getMessage(last.id);
    const block = message && findBlock(message);
    return {
      ok: true,
      scheduled: planned.size,
      lastAt: last ? Date.parse(last.scheduled_at) : null,
      ...(block && !block.isPassing && { heldBack: block.reason }),
    };
  }

  return {
    'email-send-now': orRefusal(({ agentId, messageId, hasLooked }) => {
      const found = owned(agentId, messageId);
      if (!found.ok) return found;
      const { status, scheduled_at: scheduledAt, email } = found.msg;
      if (!MAY_BE_SENT.includes(status)) return { ok: false, error: `Draft is ${status}` };
      const refusal = queue.isInHand(messageId) ? undefined : refusalOf(found.msg, true);
      if (refusal) return { ok: false, error: refusal };
      // `findBlock` does not look for unseen answers when the user has asked for the e-mail, so it
      // is done here. The code lets the caller ask the user to look first and then repeat the
      // request with `hasLooked`.
      const unseen = hasLooked === true ? undefined : unseenAnswers(db, found.msg);
      if (unseen) return { ok: false, code: 'look-first', error: unseen };
      const entry = { agentId, messageId, isAsked: true };
      if (!queue.isInHand(messageId)) {
        // The queue passes over an e-mail whose time is still to come, so the time has to go
        // before this one can leave now.
        if (scheduledAt) {
          db.clearSchedule(messageId);
          host.emit('calendar-updated', {});
        }
        // The queue sends only approved e-mails. A failed or unreviewed one would be dropped
        // silently when its turn comes.
        db.setStatus(messageId, 'approved');
      }
      db.requestSend(messageId, true);
      // If the e-mail is already waiting, `add` returns false but marks the waiting entry as asked
      // for, so nothing is announced twice.
      if (queue.add(entry)) queue.tellQueued(entry, email);
      queue.start();
      return { ok: true };
    }),

    'email-send-all': orRefusal(({ agentId, campaignId }) => {
      let queued = 0;
      let refusal: string | undefined;
      for (const { id: messageId, email } of db.readyToSend({ agentId, campaignId })) {
        const entry = { agentId, messageId };
        // An e-mail that the queue already holds is not checked again. It is not counted either,
        // because `add` returns false for it below.
        const message = queue.holds(messageId) ? null : db.getMessage(messageId);
        const reason = message && refusalOf(message, false);
        if (reason) {
          refusal ??= reason;
          // Stores the reason with the refused e-mail, while the others go on. Of five ready
          // e-mails with two refused and one already waiting, `queued` is 2.
          db.cancelSendRequest(messageId, reason);
          continue;
        }
        db.requestSend(messageId, false);
        if (!queue.add(entry)) continue;
        queue.tellQueued(entry, email);
        queued++;
      }
      if (queued > 0) queue.start();
      host.trackEvent('email_send_all_initiated', { agent_id: agentId, queue_size: queued });
      if (queued === 0 && refusal) return { ok: false, error: refusal };
      return { ok: true, queued };
    }),

    'email-send-cancel'() {
      const dropped = queue.cancel();
      host.trackEvent('email_send_all_cancelled', { remaining: dropped });
      return { ok: true, dropped };
    },

    'email-schedule-default': orRefusal(({ messageId }) => {
      const message = db.getMessage(messageId);
      if (!message) return { ok: false, error: 'Draft not found' };
      // If the campaign is gone, the time is worked out with empty settings. This handler only
      // proposes a time and stores nothing.
      const settings = db.getCampaign(message.campaign_id)?.settings ?? {};
      return { ok: true, ...defaultSendTime(message.location, Date.now(), settings) };
    }),

    'email-schedule-all': orRefusal((whose) =>
      planAll(
        whose.agentId,
        db.readyToSend(whose).map(({ id }) => id),
      ),
    ),

    'email-settle-missed': orRefusal(({ agentId, campaignId, how }) => {
      const ids = db.missedEmails(agentId, campaignId);
      if (how === 'plan') {
        const answer = planAll(agentId, ids);
        // May be fewer than the missed e-mails, since `planAll` passes over some.
        return answer.ok ? { ok: true, settled: answer.scheduled } : answer;
      }
      db.getDb().transaction(() => {
        for (const id of ids) db.setStatus(id, 'skipped');
      });
      host.emit('outreach-email-updated', { agentId });
      return { ok: true, settled: ids.length };
    }),

    'email-schedule-send': orRefusal(({ agentId, messageId, whenMs, subject, bodyText }) => {
      const found = owned(agentId, messageId);
      if (!found.ok) return found;
      const { status, campaign_id, sequence_step, body_text: text } = found.msg;
      if (!MAY_BE_SENT.includes(status)) return { ok: false, error: `Can't schedule a ${status} email` };
      // An empty `bodyText` counts as the new text and is refused, even if the stored text is not
      // empty. Only a missing one falls back to the stored text.
      if (!(bodyText ?? text).trim()) return { ok: false, error: NO_TEXT };
      const refusal = cannotBePlanned(found.msg);
      if (refusal) return { ok: false, error: refusal };
      // Comes after all refusals, so that a refused request leaves the draft as it was, and before
      // `schedule`, which checks the stored text.
      if (subject !== undefined || bodyText !== undefined) db.updateDraft(messageId, { subject, bodyText });
      const planned = schedule(agentId, messageId, whenMs);
      host.trackEvent('email_scheduled', { agent_id: agentId });
      host.trackEvent('outreach_draft_scheduled', { agent_id: agentId, campaign_id, sequence_step });
      return { ok: true, ...planned };
    }),

    'email-reschedule': orRefusal(({ agentId, messageId, whenMs }) => {
      const found = owned(agentId, messageId);
      if (!found.ok) return found;
      if (!isScheduled(found.msg)) return NOT_SCHEDULED;
      return { ok: true, ...schedule(agentId, messageId, whenMs) };
    }),

    'email-cancel-schedule': orRefusal(({ agentId, messageId }) => {
      const found = owned(agentId, messageId);
      if (!found.ok) return found;
      if (!isScheduled(found.msg)) return NOT_SCHEDULED;
      // A due e-mail may already wait in the queue, and clearing its time would not take it out.
      queue.withdraw(messageId);
      db.setSchedule(messageId, null);
      tellOfChange(agentId, messageId);
      host.trackEvent('email_schedule_cancelled', { agent_id: agentId });
      return { ok: true };
    }),
  };
}
