// Who gets no more e-mail, or none for now: because they answered, opted out or could not be reached, or
// because the user should check something first. Such a decision also stops existing drafts to them.

import {
  isHold,
  isListed,
  protectionFacts,
  protectionsThat,
  REPLY_PROTECTIONS,
  type ReplyProtection,
} from '../../shared/shared.ts';
import { type Database, isoTime } from '../../store/store.ts';
import type { ReplyDecision } from '../inbox/message.ts';
import type { Connection } from './connection.ts';
import { recordEvent } from './history.ts';
import { suppress } from './suppression.ts';
import { normEmail, sqlList } from './values.ts';

/** What an incoming mail, the user, or an unclear delivery means for an address. */
export type Decision = Pick<ReplyDecision, 'email' | 'kind' | 'reason'> &
  Partial<ReplyDecision> & {
    /** For the kind `held`: an e-mail may or may not have reached the address. */
    isInDoubt?: boolean;
    /** When the person answered. Default: now. */
    at?: string;
  };

/** A hold on somebody who may have got an e-mail although sending it failed. */
export const IN_DOUBT = {
  kind: 'held',
  isInDoubt: true,
  reason: 'Delivery is uncertain after a timeout. Check Sent mail before retrying.',
} as const;

const HOLDS = sqlList(protectionsThat((facts) => facts.isHold === true));
const LISTED = sqlList(protectionsThat((facts) => facts.isListed === true));
const LETS_FIRST_GO = sqlList(protectionsThat(({ stops }) => stops === 'follow-ups'));
const RANKS = Object.entries(REPLY_PROTECTIONS).map(([kind, { rank }]) => `WHEN '${kind}' THEN ${rank}`);

/**
 * SQL: whether a decision `r` applies to a campaign at the time `:now`. An unclear delivery applies to all
 * campaigns.
 */
const counts = (campaign: string) => `(r.campaign_id IN ('', ${campaign}) OR r.in_doubt)
  AND (r.until_at IS NULL OR r.until_at > :now)`;

/** SQL: the rank of a person `p` in a campaign's list of people, by what they answered. */
export const ANSWERED = (campaign: string) => `coalesce((
  SELECT max(CASE r.kind ${RANKS.join(' ')} END) FROM email_reply_protection r
  WHERE r.email = p.email AND ${counts(campaign)}), 0)`;

/**
 * SQL: whether a decision `r` is a hold that only the user can end. If there is a final decision about the
 * same address, it is not.
 */
export const WAITS_FOR_LOOK = `r.kind IN ${HOLDS} AND r.until_at IS NULL
  AND NOT EXISTS (SELECT 1 FROM suppression s WHERE s.email = r.email)
  AND NOT EXISTS (SELECT 1 FROM email_reply_protection o WHERE o.email = r.email AND o.kind NOT IN ${HOLDS})`;

const keptBack = (except = '') => `(
  EXISTS (SELECT 1 FROM suppression s WHERE s.email = p.email)
  OR EXISTS (SELECT 1 FROM email_reply_protection r
    WHERE r.email = p.email AND ${counts('m.campaign_id')} ${except}))`;

/** SQL: whether no follow-up may be sent at the time `:now`, for a message `m` to the person `p`. */
export const NO_FOLLOW_UP = keptBack();
/** SQL: the same for any draft. An answer stops follow-ups, but not every first e-mail. */
export const NO_SENDING = keptBack(`AND (r.kind NOT IN ${LETS_FIRST_GO} OR m.sequence_step > 0)`);

export type Protection = ReturnType<typeof createProtection>;

export function createProtection({ getDb }: Connection) {
  return {
    /**
     * Why a campaign may not write to an address. An answer is reported before all other reasons. It does not
     * hold back a first e-mail (`isFirst`).
     */
    replyProtection(email: unknown, campaignId?: string | null, isFirst = false): ReplyProtection | null {
      const address = normEmail(email);
      if (!address) return null;
      const listed = getDb().get<{ reason: ReplyProtection['kind']; updated_at: string }>(
        'SELECT reason, updated_at FROM suppression WHERE email = ?',
        address,
      );
      if (listed) {
        return {
          kind: listed.reason,
          reason: 'This address is on the suppression list.',
          updated_at: listed.updated_at,
          blocked: true,
        };
      }
      const values = { address, campaignId, now: isoTime(), isFirst };
      return getDb().get<ReplyProtection>(GOVERNING, values) ?? null;
    },

    /**
     * What the user has to check before a campaign may write to an address, even if there is also an answer.
     */
    holdOn: (email: unknown, campaignId: string) =>
      getDb().get<{ campaign_id: string; reason: string }>(HOLD, {
        address: normEmail(email),
        campaignId,
        now: isoTime(),
      }),

    /** Returns the number of messages that were stopped. */
    recordReplyDecision: (decision: Decision): number => {
      const db = getDb();
      return db.transaction(() => decide(db, decision));
    },

    /**
     * The user wants no more e-mail sent to this address. Returns the number of messages that were stopped.
     */
    neverWriteTo(email: string): number {
      const db = getDb();
      return db.transaction(() => {
        suppress(db, { email, reason: 'manual' });
        const values = { email: normEmail(email), reason: 'You put this address on the suppression list.' };
        return db.run(CANCEL_ALL, { ...values, now: isoTime() }).changes;
      });
    },

    /**
     * All campaigns may write to this address again. A former opt-out still counts as an answer, so
     * follow-ups to earlier e-mails stay stopped.
     */
    removeSuppression(address: unknown): void {
      const db = getDb();
      const email = normEmail(address);
      db.transaction(() => {
        db.run('DELETE FROM suppression WHERE email = ?', email);
        db.run(OPTED_OUT_TO_REPLIED, { email, now: isoTime() });
        db.run(`DELETE FROM email_reply_protection WHERE email = ? AND kind IN ${LISTED}`, email);
        db.run(EVENTS_TO_REPLIED, email);
        db.run(`DELETE FROM events WHERE type IN ${LISTED} AND ${IS_ABOUT}`, email);
      });
    },

    /** The mail was not an answer after all, so the follow-ups are due again. */
    undoReply(address: unknown): number {
      const db = getDb();
      const email = normEmail(address);
      return db.transaction(() => {
        db.run(`DELETE FROM events WHERE type = 'replied' AND ${IS_ABOUT}`, email);
        return db.run(`DELETE FROM email_reply_protection WHERE email = ? AND kind = 'replied'`, email)
          .changes;
      });
    },

    /** Ends holds that were waiting for the user. Returns their number. */
    releaseReplyHold: (email: unknown, campaignId?: string | null): number =>
      getDb().run(
        `DELETE FROM email_reply_protection WHERE email = ? AND campaign_id = coalesce(?, '') AND kind IN ${HOLDS}`,
        normEmail(email),
        campaignId,
      ).changes,
  };
}

/** SQL: whether an event is about an e-mail to this address. */
const IS_ABOUT = 'message_id IN (SELECT id FROM messages WHERE sent_to = ?)';
const EVENTS_TO_REPLIED = `UPDATE events SET type = 'replied' WHERE type = 'unsubscribed' AND ${IS_ABOUT}`;
const OPTED_OUT_TO_REPLIED = `
  UPDATE email_reply_protection SET kind = 'replied', updated_at = :now,
    reason = 'Recipient replied. You took the address off the suppression list.'
  WHERE email = :email AND kind = 'unsubscribed'`;

const OF_ADDRESS = `FROM email_reply_protection r WHERE r.email = :address AND ${counts(':campaignId')}`;

const HOLD = `
  SELECT campaign_id, reason ${OF_ADDRESS} AND kind IN ${HOLDS} ORDER BY campaign_id = :campaignId DESC LIMIT 1`;

const GOVERNING = `
  SELECT * ${OF_ADDRESS} ORDER BY (kind IN ${LETS_FIRST_GO}) <> :isFirst DESC, updated_at DESC LIMIT 1`;

function decide(db: Database, decision: Decision): number {
  const { kind, reason, messageId, prospectId } = decision;
  const { ofAddressAlone, stops } = protectionFacts(kind);
  if (isHold(kind)) {
    protect(db, decision);
    return 0;
  }
  if (!ofAddressAlone && messageId) confirmArrival(db, messageId);
  let stopped = 0;
  for (const email of addressesOf(db, decision)) {
    protect(db, { ...decision, email });
    if (isListed(kind)) {
      suppress(db, { email, domain: email.split('@')[1], reason: kind, sourceMessageId: messageId });
    }
    // E-mails that were planned before the answer arrived have to be approved again.
    db.run(BACK_TO_REVIEW, { email, now: isoTime() });
    stopped += db.run(stops === 'follow-ups' ? SKIP_FOLLOW_UPS : CANCEL_ALL, {
      email,
      reason,
      now: isoTime(),
    }).changes;
  }
  recordEvent(db, { messageId, prospectId, type: kind, meta: { via: 'inbox', reason } });
  return stopped;
}

/** An answer proves that the e-mail arrived, which ends the pause that waited for this. */
function confirmArrival(db: Database, messageId: string): void {
  const hold = db.run(
    `DELETE FROM email_reply_protection WHERE message_id = ? AND kind = 'held' AND in_doubt`,
    messageId,
  );
  if (hold.changes === 0) return;
  db.run(
    `UPDATE messages SET status = 'sent', sent_at = coalesce(sent_at, updated_at), scheduled_at = NULL, error = NULL,
       updated_at = ?
     WHERE id = ? AND status IN ('pending_review', 'approved', 'failed')`,
    isoTime(),
    messageId,
  );
}

/** What people say about themselves also applies to their corrected address, if the user has changed it. */
function addressesOf(db: Database, { email, kind, prospectId }: Decision): Set<string> {
  const addresses = new Set([normEmail(email)]);
  if (protectionFacts(kind).ofAddressAlone) return addresses;
  const present = db.get<{ email: string | null }>('SELECT email FROM prospects WHERE id = ?', prospectId);
  if (present?.email) addresses.add(normEmail(present.email));
  return addresses;
}

/** A new hold never replaces a permanent decision, and never shortens a hold without an end. */
export function protect(db: Database, decision: Decision): void {
  const { email, campaignId, kind, reason, until, messageId, isInDoubt = false, at = isoTime() } = decision;
  db.run(
    `INSERT INTO email_reply_protection (email, campaign_id, kind, reason, until_at, message_id, in_doubt, updated_at)
     VALUES (:email, :campaign, :kind, :reason, :until, :messageId, :isInDoubt, :at)
     ON CONFLICT (email, campaign_id) DO UPDATE SET kind = excluded.kind, reason = excluded.reason,
       until_at = excluded.until_at, message_id = excluded.message_id, in_doubt = excluded.in_doubt,
       updated_at = excluded.updated_at
     WHERE excluded.kind NOT IN ${HOLDS} OR (kind IN ${HOLDS} AND until_at IS NOT NULL)`,
    {
      email: normEmail(email),
      campaign: isHold(kind) ? (campaignId ?? '') : '',
      kind,
      reason,
      until,
      messageId,
      isInDoubt,
      at,
    },
  );
}

const stop = (status: string, which: string) => `
  UPDATE messages SET status = '${status}', scheduled_at = NULL, error = :reason, updated_at = :now
  WHERE prospect_id IN (SELECT id FROM prospects WHERE email = :email)
    AND status IN ('pending_review', 'approved', 'failed') ${which}`;

const BACK_TO_REVIEW = `
  UPDATE messages SET status = 'pending_review', scheduled_at = NULL, error = NULL, updated_at = :now
  WHERE prospect_id IN (SELECT id FROM prospects WHERE email = :email) AND status = 'approved' AND sequence_step = 0`;

const SKIP_FOLLOW_UPS = stop('skipped', 'AND sequence_step > 0');
const CANCEL_ALL = stop('cancelled', '');
