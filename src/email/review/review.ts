// The user's review of drafted e-mails: listing them, changing texts and recipients, and approving them.
// Nothing is sent here. An e-mail that is being sent or was sent cannot be changed.

import { type EmailQueueItem, type Handlers, orRefusal, type SkippedMessages } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { buildFooter, ownedEmailMessage, type Sending } from '../sending/sending.ts';
import type { AddressedEmail, EmailStore } from '../store/store.ts';

export interface ReviewServices {
  db: EmailStore;
  sending: Pick<Sending, 'withdraw' | 'reasonsToWait' | 'mailboxOf'>;
}

/**
 * A reason for leaving an e-mail unchanged, or undefined when it counts as done.
 */
type Verdict = string | undefined;

/**
 * The handlers share two gates. Requests that change one draft go through `draft`, which refuses
 * with a single error. Approving and unapproving go through `judge`, which collects a reason for
 * each e-mail instead.
 */
export function reviewRequests(host: Host, { db, sending }: ReviewServices): Handlers {
  const owned = (agentId: string, messageId: string) => ownedEmailMessage(db, agentId, messageId);

  /** Like `owned`, but only for e-mails that can still be changed. */
  function draft(agentId: string, messageId: string): ReturnType<typeof owned> {
    const found = owned(agentId, messageId);
    // A refused lookup has no message and so no status. Neither check below then applies, and the
    // refusal itself is returned.
    const status = found.ok ? found.msg.status : '';
    if (status === 'sending') return { ok: false, error: 'This email is being sent right now.' };
    return status === 'sent' ? { ok: false, error: 'This email has been sent already.' } : found;
  }

  /** Decides on each e-mail separately. `decide` returns the reason if one must stay unchanged. */
  function judge(
    payload: { agentId: string; messageIds?: unknown; messageId?: unknown },
    decide: (message: AddressedEmail) => Verdict,
  ) {
    const done: string[] = [];
    const skipped: SkippedMessages<string> = [];
    // Repeated ids are removed first. Otherwise unapproving the same id twice would report it as
    // done and then also as skipped with "is pending_review".
    for (const id of normalizeEmailIds(payload.messageIds, payload.messageId)) {
      let reason: Verdict;
      // The try is inside the loop, so an error with one e-mail becomes its reason and the rest
      // are still decided. Changes made to earlier e-mails stay.
      try {
        const message = db.getMessage(id);
        if (!message) reason = 'not found';
        else if (message.agent_id !== payload.agentId) reason = 'belongs to another agent';
        else reason = decide(message);
      } catch (error) {
        reason = (error as Error).message;
      }
      if (reason) skipped.push({ id, reason });
      else done.push(id);
    }
    return { done, skipped };
  }

  return {
    'get-email-queue': orRefusal(
      ({ agentId, campaignId, part, limit }) => {
        // Without an agent or a part, the plain queue is listed and `campaignId` plays no role.
        const items =
          agentId && part
            ? db.reviewQueue({ agentId, campaignId }, part, limit)
            : db.listQueue(agentId, null, limit);
        // Lives for one request, so a changed mailbox or footer shows up in the next one. E-mails
        // with the same account and campaign share one mailbox lookup and one footer.
        const senders = new Map<string, Pick<EmailQueueItem, 'fromEmail' | 'footerText'>>();
        const senderOf = ({ accountId, campaignId, agentId }: (typeof items)[number]) => {
          const key = `${accountId} ${campaignId}`;
          const known = senders.get(key);
          if (known) return known;
          const account = sending.mailboxOf({
            account_id: accountId,
            campaign_id: campaignId,
            agent_id: agentId,
          });
          // Without a mailbox the e-mail is still listed, with no sender address and no footer.
          const footerText = account ? buildFooter(account, db.getCampaign(campaignId)) : '';
          const sender = { fromEmail: account?.from_email ?? null, footerText };
          senders.set(key, sender);
          return sender;
        };
        // Called once for the whole list. The function it returns is then asked for each planned
        // e-mail.
        const reasonToWait = sending.reasonsToWait();
        // For an approved e-mail with a planned time, the current reason to wait takes precedence
        // over the stored error. Other e-mails show what is stored.
        const errorOf = ({ id, status, scheduledAt, error }: (typeof items)[number]) =>
          (status === 'approved' && scheduledAt && reasonToWait(id)) || error;
        // `total` is included only if no part was requested, because spreading `false` adds no
        // field.
        return {
          ok: true,
          ...(!part && { total: db.unsentCount(agentId) }),
          messages: items.map((item) => {
            const { fromEmail, footerText } = senderOf(item);
            // Holds the stored address, not a boolean. A sent e-mail keeps showing the address it
            // left from, even if its campaign now resolves to another mailbox.
            const hasLeft = item.status === 'sent' && item.fromEmail;
            return { ...item, error: errorOf(item), fromEmail: hasLeft || fromEmail, footerText };
          }),
        };
      },
      { messages: [] },
    ),

    'email-ids-to-review': orRefusal((whose) => ({ ok: true, ids: db.idsToReview(whose) })),

    'email-sent-to': orRefusal(({ campaignId, prospectId }) => ({
      ok: true,
      emails: db.sentTo(campaignId, prospectId),
    })),

    'email-outreach-stats': orRefusal(({ agentId, campaignId }) => {
      // Takes `byStatus` out so that the spread below does not pass it on.
      const { byStatus: _, ...funnel } = db.funnel(agentId, campaignId);
      // Counts for the whole agent, whereas the funnel and the queue counts also take the campaign
      // into account.
      const today = db.getDaily(agentId);
      // The goal falls back to 10 if the agent is not found, has no goal or has a goal of 0.
      return {
        ok: true,
        ...funnel,
        queue: db.queueCounts({ agentId, campaignId }),
        draftedToday: today.drafted,
        pagesToday: today.pages_visited,
        goal: findAgent(host.store, agentId)?.dailyDraftGoal || 10,
      };
    }),

    'email-sequence-overview': orRefusal(({ agentId, campaignId }) => ({
      ok: true,
      ...db.sequenceOverview(agentId, campaignId),
      activity: db.sentActivity(agentId, 140, campaignId),
    })),

    'email-mark-replied': orRefusal(({ agentId, prospectId, messageId, wantsNoMore }) => {
      // Only the boolean `true` counts as a wish for no more e-mails. Values such as 1 or "true"
      // do not.
      const { skippedDrafts } = db.markReplied(agentId, prospectId, messageId, wantsNoMore === true);
      const message = messageId ? db.getMessage(messageId) : null;
      host.trackEvent('outreach_reply_marked', {
        agent_id: agentId,
        campaign_id: message?.campaign_id,
        sequence_step: message?.sequence_step ?? 0,
      });
      host.emit('outreach-email-updated', { agentId, messageId });
      return { ok: true, skippedDrafts };
    }),

    'email-clear': orRefusal(({ agentId, campaignId }) => ({
      ok: true,
      cleared: db.archiveResolved(agentId, campaignId),
    })),

    'email-update-draft': orRefusal(({ agentId, messageId, subject, bodyText }) => {
      // `undefined` means "leave as it is". An empty string is a given value and passes this
      // check.
      if (subject === undefined && bodyText === undefined) {
        return { ok: false, error: 'Nothing to update: pass subject and/or bodyText.' };
      }
      const found = draft(agentId, messageId);
      if (!found.ok) return found;
      // No changed row means that nothing was stored, so neither the usage event nor the update
      // notice goes out.
      if (db.updateDraft(messageId, { subject, bodyText }) === 0) {
        return { ok: false, error: 'Draft not updated' };
      }
      const { campaign_id, sequence_step, body_text: before } = found.msg;
      // Compares lengths, not contents: from 1200 to 1215 characters is 15, "small"; from 1200 to
      // 1180 is 20, "large". Changing only the subject gives 0. The event gets the bucket, never
      // the text.
      const change = Math.abs((bodyText ?? before).length - before.length);
      host.trackEvent('outreach_draft_edited', {
        agent_id: agentId,
        campaign_id,
        sequence_step,
        length_delta_bucket: change < 20 ? 'small' : 'large',
      });
      host.emit('outreach-email-updated', { agentId, messageId });
      return { ok: true };
    }),

    'email-update-recipient': orRefusal(({ agentId, messageId, email }) => {
      const found = draft(agentId, messageId);
      if (!found.ok) return found;
      // Checked before anything is stored, so a refused address leaves the prospect as it was.
      if (db.isSuppressed(email)) {
        return { ok: false, error: `${email} is on your suppression list (unsubscribed or bounced).` };
      }
      // The address is stored under the prospect's id, not the e-mail's.
      const result = db.updateProspectEmail(found.msg.prospect_id, email);
      if (!result.ok) return result;
      host.emit('outreach-email-updated', { agentId, messageId });
      host.trackEvent('email_recipient_edited', { agent_id: agentId });
      return result;
    }),

    'email-skip': orRefusal(({ agentId, messageId }) => {
      const found = draft(agentId, messageId);
      if (!found.ok) return found;
      // Comes before the status change. Nothing here undoes it if `setStatus` then finds no row to
      // change.
      sending.withdraw(messageId);
      if (db.setStatus(messageId, 'skipped') === 0) return { ok: false, error: 'Draft not found' };
      const { campaign_id, sequence_step } = found.msg;
      host.emit('outreach-email-updated', { agentId, messageId, status: 'skipped' });
      host.trackEvent('outreach_draft_skipped', { agent_id: agentId, campaign_id, sequence_step });
      return { ok: true };
    }),

    'email-approve': orRefusal((payload) => {
      const { agentId } = payload;
      if (normalizeEmailIds(payload.messageIds, payload.messageId).length === 0) return NO_IDS;
      // Approving twice is harmless: an approved e-mail without a time counts as done and is not
      // written again. A failed one can be approved anew. A sent one is skipped with "already
      // sent".
      const { done, skipped } = judge(payload, ({ id, status, scheduled_at: scheduledAt }) => {
        if (status === 'approved') return scheduledAt ? 'already scheduled' : undefined;
        if (status !== 'pending_review' && status !== 'failed') return `already ${status}`;
        db.setStatus(id, 'approved');
        return undefined;
      });
      if (done.length > 0) host.emit('outreach-email-updated', { agentId, status: 'approved' });
      // Sent even when the count is 0. The count includes e-mails that were approved before.
      host.trackEvent('email_drafts_approved', { agent_id: agentId, count: done.length });
      if (done.length === 0) {
        return { ok: false, error: 'No drafts were approved', approved: [], skipped };
      }
      return { ok: true, approved: done, skipped };
    }),

    'email-unapprove': orRefusal((payload) => {
      const { agentId } = payload;
      if (normalizeEmailIds(payload.messageIds, payload.messageId).length === 0) return NO_IDS;
      // Given one approved, one scheduled and one sent e-mail, the first is done and the others
      // are skipped with "is scheduled" and "is sent".
      const { done, skipped } = judge(payload, ({ id, status, scheduled_at: scheduledAt }) => {
        if (status !== 'approved') return `is ${status}`;
        if (scheduledAt) return 'is scheduled';
        // If this throws, `judge` notes the error as the reason and the status stays approved.
        sending.withdraw(id);
        db.setStatus(id, 'pending_review');
        return undefined;
      });
      if (done.length === 0) {
        return { ok: false, error: 'No drafts were unapproved', unapproved: [], skipped };
      }
      host.emit('outreach-email-updated', { agentId, status: 'pending_review' });
      return { ok: true, unapproved: done, skipped };
    }),
  };
}

/**
 * The handlers above can use this constant because they run only after the module has loaded.
 */
const NO_IDS = { ok: false, error: 'No message ids given' } as const;

/** Removes duplicates and keeps the order. Also accepts a single id. */
function normalizeEmailIds(messageIds: unknown, messageId?: unknown): string[] {
  // An array takes precedence even when it is empty: `[]` together with a single id gives no ids.
  const given = Array.isArray(messageIds) ? messageIds : [messageIds ?? messageId];
  // Trimming comes before the comparison, so `[' 7', 7, null]` becomes `['7']`. The `??` keeps
  // null from turning into the id "null".
  return [...new Set(given.map((id) => String(id ?? '').trim()).filter(Boolean))];
}
