// The people and companies that agents researched. Each address belongs to one of them; any number can have
// no known address.

import { randomUUID } from 'node:crypto';
import { type CampaignProspect, EMAIL_SYNTAX } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { Connection } from './connection.ts';
import { isNotUnique, json, normDomain, normEmail } from './values.ts';

/** A row of the table `prospects`. */
export interface EmailProspect
  extends Omit<CampaignProspect, keyof InCampaign | 'research' | 'replyProtection'> {
  research_json: string | null;
  /**
   * Rows with a value here are ignored when `upsertProspect` looks for the owner of an address.
   */
  deleted_at: string | null;
}

/** What is known about a person in one campaign. */
export type InCampaign = Pick<CampaignProspect, 'campaign_status' | 'campaign_updated_at' | 'last_sent_at'>;

/**
 * Null means "not known" rather than "delete": an upsert can fill in or replace a stored value,
 * but cannot clear it.
 */
export interface EmailProspectInput {
  id?: string | null;
  email?: string | null;
  name?: string | null;
  role?: string | null;
  company?: string | null;
  domain?: string | null;
  phone?: string | null;
  location?: string | null;
  source?: string | null;
  sourceUrl?: string | null;
  research?: object | null;
  icpScore?: number | null;
  scoreReasoning?: string | null;
  emailConfidence?: number | null;
  emailMethod?: string | null;
  enrichmentProvider?: string | null;
}

export function createProspects({ getDb }: Connection) {
  return {
    /** Returns the person's id. Fields without a new value keep their old one. */
    upsertProspect(input: EmailProspectInput): string {
      // An empty address becomes null, because a unique column accepts many nulls but only one
      // empty string.
      const email = normEmail(input.email) || null;
      const known = email
        ? getDb().get<{ id: string }>(
            'SELECT id FROM prospects WHERE email = ? AND deleted_at IS NULL',
            email,
          )
        : undefined;
      // The owner of the address wins over the id passed in. If the input has id `b` but its
      // address belongs to `a`, row `a` is updated and `a` is returned, so callers must go on with
      // the returned id.
      const id = known?.id || input.id || randomUUID();
      getDb().run(UPSERT, {
        id,
        email,
        name: input.name,
        role: input.role,
        company: input.company,
        domain: normDomain(input.domain) || null,
        phone: input.phone,
        location: input.location,
        source: input.source,
        source_url: input.sourceUrl,
        research_json: json(input.research),
        icp_score: input.icpScore,
        score_reasoning: input.scoreReasoning,
        email_confidence: input.emailConfidence,
        email_method: input.emailMethod,
        enrichment_provider: input.enrichmentProvider,
        now: isoTime(),
      });
      return id;
    },

    /** The user has corrected the address, so every e-mail to this person goes to the new one. */
    updateProspectEmail(
      id: string,
      address: unknown,
    ): { ok: true; email: string } | { ok: false; error: string } {
      const email = normEmail(address);
      if (!EMAIL_SYNTAX.test(email)) {
        return { ok: false, error: 'That does not look like a valid email address.' };
      }
      try {
        // The method, confidence and provider describe how the old address was found, so they are
        // replaced together with it. Drafts refer to the person by id and store no address before
        // sending, so they need no update.
        const { changes } = getDb().run(
          `UPDATE prospects SET email = ?, email_method = 'manual', email_confidence = 1.0,
             enrichment_provider = NULL, updated_at = ? WHERE id = ?`,
          email,
          isoTime(),
          id,
        );
        return changes > 0 ? { ok: true, email } : { ok: false, error: 'Prospect not found.' };
      } catch (error) {
        // Only a clash with another person's address becomes a message for the user. Other
        // database errors go on to the caller.
        if (!isNotUnique(error)) throw error;
        return { ok: false, error: `${email} already belongs to another prospect in your queue.` };
      }
    },
  };
}

/**
 * Each name serves both as a column and as a named parameter in `UPSERT`, so it must match a key
 * of the object that `upsertProspect` passes.
 */
const MERGED = [
  'email',
  'name',
  'role',
  'company',
  'domain',
  'phone',
  'location',
  'source',
  'source_url',
  'research_json',
  'icp_score',
  'score_reasoning',
  'email_confidence',
  'email_method',
  'enrichment_provider',
];

/**
 * In the update, a bare column name is the stored value and `excluded` the new one. With a stored
 * `icp_score` of 80, null leaves 80, while 0 replaces it. `first_seen_at` is set only on insert.
 */
const UPSERT = `
  INSERT INTO prospects (id, first_seen_at, updated_at, ${MERGED.join(', ')})
  VALUES (:id, :now, :now, ${MERGED.map((column) => `:${column}`).join(', ')})
  ON CONFLICT (id) DO UPDATE SET
    ${MERGED.map((column) => `${column} = coalesce(excluded.${column}, ${column})`).join(', ')},
    updated_at = excluded.updated_at`;
