// Addresses that must never get an e-mail, and what was already sent to an address or company.

import { DAY, type SuppressedEmail } from '../../shared/shared.ts';
import { type Database, isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { isFreeMailDomain, normDomain, normEmail } from './values.ts';

export interface SuppressionInput {
  email: string;
  domain?: string | null;
  reason: SuppressedEmail['reason'];
  /** The answer that caused the entry belongs to this e-mail. */
  sourceMessageId?: string | null;
}

/** An e-mail that has reached somebody before. */
export interface EarlierEmail {
  id: string;
  agent_id: string;
  campaign_id: string;
  sent_at: string;
  subject: string;
}

export function createSuppression({ getDb }: Connection) {
  return {
    addSuppression: (input: SuppressionInput): void => suppress(getDb(), input),

    isSuppressed: (email: unknown): SuppressedEmail | null =>
      getDb().get<SuppressedEmail>('SELECT * FROM suppression WHERE email = ?', normEmail(email)) ?? null,

    /** All of them, the latest first. */
    listSuppression: () =>
      getDb().all<SuppressedEmail>('SELECT * FROM suppression ORDER BY created_at DESC, rowid DESC'),

    /**
     * The LinkedIn profiles of people who have opted out of e-mail since then, if the user's lists contain
     * them.
     */
    profilesOfOptedOut: (since: string) =>
      getDb().all<{ url: string; name: string | null }>(PROFILES_OF_OPTED_OUT, since),

    /** The LinkedIn profiles that belong to an address, according to the user's lists. */
    linkedinProfilesOf: (email: unknown): string[] =>
      getDb()
        .all<{ url: string }>(PROFILES_OF, { email: normEmail(email) })
        .map(({ url }) => url),

    /** The latest e-mail from any agent to an address, even if the person's address was changed later. */
    anyAgentEmailed: (email: unknown): EarlierEmail | null =>
      getDb().get<EarlierEmail>(LATEST_TO, { email: normEmail(email) }) ?? null,

    /** Whether a draft of a first e-mail to this address exists, from any agent and campaign. */
    isDraftedTo: (email: unknown): boolean => getDb().get(WAITING_FOR, normEmail(email)) !== undefined,

    /** The people at a company who were reached, with their addresses. */
    reachedAt: (domain: unknown) =>
      getDb().all<{ email: string; name: string | null }>(REACHED_AT, normDomain(domain)),

    /**
     * First e-mails to a company: how many are still unsent, and when the latest was sent. Empty for domains
     * that do not belong to a company.
     */
    firstEmailsTo(domain: unknown): { open: number; sent_at: string | null } {
      const company = normDomain(domain);
      const none = { open: 0, sent_at: null };
      if (!company || isFreeMailDomain(company)) return none;
      return getDb().get<{ open: number; sent_at: string | null }>(FIRST_TO_DOMAIN, company) ?? none;
    },

    /** How many e-mails a company got in the last days; 0 for domains that do not belong to a company. */
    domainSentCount(domain: unknown, days: number): number {
      const company = normDomain(domain);
      if (!company || isFreeMailDomain(company)) return 0;
      const since = isoTime(Date.now() - Math.floor(days) * DAY);
      return getDb().get<{ n: number }>(SENT_TO_DOMAIN, company, since)?.n ?? 0;
    },
  };
}

/** For an address that is already listed, only the reason is updated. */
export function suppress(db: Database, { email, domain, reason, sourceMessageId }: SuppressionInput): void {
  db.run(
    `INSERT INTO suppression (email, domain, reason, source_message_id, created_at, updated_at)
     VALUES (:email, :domain, :reason, :sourceMessageId, :now, :now)
     ON CONFLICT (email) DO UPDATE SET reason = excluded.reason, updated_at = excluded.updated_at`,
    {
      email: normEmail(email),
      domain: normDomain(domain) || null,
      reason,
      sourceMessageId,
      now: isoTime(),
    },
  );
}

const PROFILES_OF = `
  SELECT DISTINCT linkedin_url AS url FROM list_rows
  WHERE :email IN (contact_email, found_email) AND linkedin_url <> ''`;

const PROFILES_OF_OPTED_OUT = `
  SELECT r.linkedin_url AS url, coalesce(r.contact_name, r.found_name) AS name
  FROM suppression s CROSS JOIN list_rows r ON s.email IN (r.contact_email, r.found_email)
  WHERE s.reason = 'unsubscribed' AND s.updated_at >= ? AND r.linkedin_url <> ''
  GROUP BY r.linkedin_url`;

const LATEST_TO = `
  SELECT id, agent_id, campaign_id, sent_at, subject FROM messages
  WHERE (sent_to = :email OR prospect_id IN (SELECT id FROM prospects WHERE email = :email))
    AND status = 'sent' AND deleted_at IS NULL
  ORDER BY sent_at DESC LIMIT 1`;

const IS_OPEN = `m.status IN ('pending_review', 'approved', 'sending', 'failed') AND m.archived_at IS NULL`;

const WAITING_FOR = `
  SELECT 1 FROM prospects p JOIN messages m ON m.prospect_id = p.id
  WHERE p.email = ? AND m.sequence_step = 0 AND ${IS_OPEN} AND m.deleted_at IS NULL`;

const FIRST_TO_DOMAIN = `
  SELECT count(*) FILTER (WHERE ${IS_OPEN}) AS open, max(m.sent_at) FILTER (WHERE m.status = 'sent') AS sent_at
  FROM prospects p JOIN messages m ON m.prospect_id = p.id
  WHERE p.domain = ? AND m.sequence_step = 0 AND m.deleted_at IS NULL`;

const REACHED_AT = `
  SELECT email, name FROM prospects p
  WHERE domain = ? AND email IS NOT NULL AND deleted_at IS NULL
    AND NOT EXISTS (SELECT 1 FROM suppression s WHERE s.email = p.email AND s.reason = 'bounced')`;

const SENT_TO_DOMAIN = `
  SELECT count(*) n FROM prospects p JOIN messages m ON m.prospect_id = p.id
  WHERE p.domain = ? AND m.status = 'sent' AND m.deleted_at IS NULL AND m.sent_at >= ?`;
