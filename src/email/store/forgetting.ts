// Removes what is known of a deleted campaign and its people. The rows stay, since others refer to them. So do
// the addresses of people who got an e-mail: otherwise, they would be written to as if for the first time.

import { type Database, isoTime } from '../../store/store.ts';

/** What was removed, so that it can be removed elsewhere too. */
export interface Forgotten {
  addresses: string[];
  messageIds: string[];
}

/** An e-mail that may have arrived stays as it is, with its recipient, until the user has looked at it. */
export function forgetCampaign(db: Database, campaignId: string): Forgotten {
  const values = { campaignId, now: isoTime() };
  const people = db.all<{ id: string; email: string | null; isReached: number }>(PEOPLE, values);
  const messageIds = db.all<{ id: string }>(MESSAGES, values).map(({ id }) => id);
  const idsOf = (some: typeof people) => JSON.stringify(some.map(({ id }) => id));
  const unreached = people.filter(({ isReached }) => !isReached);
  const addresses = people.flatMap(({ email }) => email ?? []);

  db.run(FORGET_PEOPLE, { ...values, ids: idsOf(people) });
  db.run(FORGET_JUDGEMENTS, JSON.stringify(unreached.flatMap(({ email }) => email ?? [])));
  db.run(FORGET_ADDRESSES, { ...values, ids: idsOf(unreached) });
  db.run(FORGET_TEXTS, { ...values, ids: JSON.stringify(messageIds) });
  db.run(FORGET_CAMPAIGN, values);
  forgetResearch(db);
  return { addresses, messageIds };
}

/**
 * Removes what was read about businesses that no campaign knows any more. The key of such an entry names its
 * business.
 */
function forgetResearch(db: Database): void {
  const known = new Set(db.all<{ name: string }>(KNOWN_BUSINESSES).map(({ name }) => name.toLowerCase()));
  const isKept = (key: string) =>
    key.startsWith('enrich-trouble:') || key.split(':').some((part) => known.has(part.toLowerCase()));
  const keys = db.all<{ key: string }>('SELECT cache_key AS key FROM research_cache').map(({ key }) => key);
  const gone = JSON.stringify(keys.filter((key) => !isKept(key)));
  db.run('DELETE FROM research_cache WHERE cache_key IN (SELECT value FROM json_each(?))', gone);
}

/**
 * Deletes the rows of a list. Of people who want no e-mails, the address and the LinkedIn profile stay, by which
 * they are left alone elsewhere too.
 */
export function forgetListRows(db: Database, campaignId: string): void {
  db.run(FORGET_ROWS, { campaignId, now: isoTime() });
}

/** Removes the logins of deleted mailboxes. */
export function forgetMailboxes(db: Database): void {
  db.run(`
    UPDATE email_accounts SET secret_enc = NULL, oauth_secret_enc = NULL, inbox_secret_enc = NULL, username = NULL,
      inbox_username = NULL, label = NULL, from_name = '', physical_address = '', signature_text = NULL,
      unsubscribe_text = NULL
    WHERE deleted_at IS NOT NULL AND from_name <> ''`);
}

/** Earlier versions only marked what was deleted. */
export function forgetDeleted(db: Database): void {
  db.erase(() => {
    forgetMailboxes(db);
    const campaigns = db.all<{ id: string }>(
      `SELECT id FROM campaigns WHERE deleted_at IS NOT NULL AND name <> ''`,
    );
    for (const { id } of campaigns) {
      forgetListRows(db, id);
      forgetCampaign(db, id);
    }
  });
}

const IN_DOUBT = `SELECT message_id FROM email_reply_protection WHERE kind = 'held' AND message_id IS NOT NULL`;

const MESSAGES = `
  SELECT id FROM messages WHERE campaign_id = :campaignId AND status <> 'sending' AND id NOT IN (${IN_DOUBT})`;

const IN_CAMPAIGNS = `
      SELECT prospect_id FROM campaign_prospects WHERE campaign_id IN (SELECT id FROM campaigns WHERE deleted_at IS NULL)
      UNION SELECT prospect_id FROM messages WHERE campaign_id IN (SELECT id FROM campaigns WHERE deleted_at IS NULL)`;

/** Those whom no other campaign knows. */
const PEOPLE = `
  SELECT p.id, p.email, EXISTS (
    SELECT 1 FROM messages m WHERE m.prospect_id = p.id AND (m.sent_at IS NOT NULL OR m.status = 'sent')
  ) AS isReached
  FROM prospects p
  WHERE p.id IN (
      SELECT prospect_id FROM campaign_prospects WHERE campaign_id = :campaignId
      UNION SELECT prospect_id FROM messages WHERE campaign_id = :campaignId)
    AND p.id NOT IN (
      ${IN_CAMPAIGNS}
      UNION SELECT prospect_id FROM messages WHERE status = 'sending' OR id IN (${IN_DOUBT}))`;

const KNOWN_BUSINESSES = `
  WITH known AS (
    SELECT domain, company FROM prospects WHERE id IN (${IN_CAMPAIGNS})
    UNION SELECT domain, company FROM list_rows WHERE deleted_at IS NULL)
  SELECT domain AS name FROM known WHERE domain <> '' UNION SELECT company FROM known WHERE company <> ''`;

const FORGET_PEOPLE = `
  UPDATE prospects SET name = NULL, role = NULL, company = NULL, phone = NULL, location = NULL, source = NULL,
    source_url = NULL, research_json = NULL, score_reasoning = NULL, updated_at = :now
  WHERE id IN (SELECT value FROM json_each(:ids))`;

const FORGET_ADDRESSES = `
  UPDATE prospects SET email = NULL, domain = NULL, updated_at = :now
  WHERE id IN (SELECT value FROM json_each(:ids))`;

const FORGET_JUDGEMENTS = `
  DELETE FROM evaluated WHERE identity_key IN (SELECT 'email:' || value FROM json_each(?))`;

const FORGET_TEXTS = `
  UPDATE messages SET subject = '', body_text = '', step_hint = NULL,
    archived_at = coalesce(archived_at, :now), updated_at = :now
  WHERE id IN (SELECT value FROM json_each(:ids))`;

const FORGET_CAMPAIGN = `
  UPDATE campaigns SET name = '', goal = NULL, template_json = NULL, settings_json = NULL, list_meta_json = NULL,
    context_snapshot_json = NULL, found_nobody = NULL, updated_at = :now
  WHERE id = :campaignId`;

const OPTED_OUT = `EXISTS (SELECT 1 FROM suppression s WHERE s.email IN (contact_email, found_email))`;

const FORGET_ROWS = `
  UPDATE list_rows SET raw_json = '{}', company = NULL, domain = NULL, contact_name = NULL, title = NULL,
    external_ref = NULL, identity_key = NULL, signals = NULL, location = NULL, found_name = NULL,
    contact_email = CASE WHEN ${OPTED_OUT} THEN contact_email END,
    found_email = CASE WHEN ${OPTED_OUT} THEN found_email END,
    linkedin_url = CASE WHEN ${OPTED_OUT} THEN linkedin_url END,
    deleted_at = coalesce(deleted_at, :now), updated_at = :now
  WHERE campaign_id = :campaignId AND (deleted_at IS NULL OR raw_json <> '{}')`;
