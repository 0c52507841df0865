// Stores what an account of the user knows about its conversations, and what it has done on a site. People
// are stored by platform, so that the same handle on two sites is never mistaken for one person.

import { normHandle } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { given, isoTime, json, parsed } from './values.ts';

/**
 * The single source for both the type below and the check in `setConversation`, so a state added
 * here is accepted by both. `refusal` lets a state it does not handle pass, so a new state that
 * should block messages needs a branch there.
 */
const STATES = [
  'unknown',
  'no_conversation',
  'inbound_only',
  'outbound_exists',
  'dm_unavailable',
  'direction_ambiguous',
] as const;

export type ConversationState = (typeof STATES)[number];

export interface SocialRelationship {
  platform: string;
  /** Identifies the user's account and the person. */
  identityKey: string;
  /**
   * The handle as last given to `setConversation`, before it was normalised for the key.
   */
  displayHandle: string | null;
  state: ConversationState;
  conversationUrl: string | null;
  /** A hash that changes with the visible messages. */
  fingerprint: string | null;
  latestInboundText: string | null;
  lastInboundAt: string | null;
  lastOutboundAt: string | null;
  /**
   * Set to the current time by each `setConversation`, even if nothing else changed.
   */
  verifiedAt: string | null;
  /** Until when `dm_unavailable` applies; null means for ever. */
  unavailableUntil: string | null;
  /**
   * An empty object when nothing is stored or the stored JSON is damaged, so readers need no null
   * check.
   */
  metadata: Record<string, unknown>;
}

/**
 * Missing and empty texts are both stored as null. On an existing row, a null address,
 * `lastInboundAt` or `lastOutboundAt` leaves the stored value alone, while a null fingerprint,
 * `unavailableUntil` or `metadata` erases it.
 */
export interface ConversationInput {
  platform: string;
  identity: string;
  accountKey?: string | null;
  state: ConversationState;
  conversationUrl?: string | null;
  fingerprint?: string | null;
  latestInboundText?: string | null;
  lastInboundAt?: string | null;
  lastOutboundAt?: string | null;
  /**
   * Has to be given again with each `dm_unavailable`: leaving it out clears the earlier end, and
   * the state then applies without limit.
   */
  unavailableUntil?: string | null;
  metadata?: object | null;
}

export interface InteractionInput {
  platform: string;
  identity: string;
  accountKey?: string | null;
  agentId?: string | null;
  actionType: string;
  direction?: string | null;
  status?: string | null;
  sourceUrl?: string | null;
  metadata?: object | null;
  /**
   * Missing or empty means now. `countAccountActions` compares this in SQL with its `since`, so
   * both need the same time format.
   */
  happenedAt?: string | null;
}

export interface RelationshipCheck {
  allowed: boolean;
  reason?: 'founder_already_messaged' | 'conversation_direction_unknown' | 'dm_unavailable';
  /**
   * Null when nothing is stored about this person for this account, in which case the action is
   * allowed.
   */
  relationship: SocialRelationship | null;
  /** Only set when a message is allowed. */
  actionType?: 'dm_reply' | 'direct_message';
}

/**
 * Used for people and accounts alike, when writing and when looking up. Changing how it normalises
 * would leave rows stored under the old keys unfound.
 */
export const identityKey = normHandle;

/** The key of a person, separate for each of the user's accounts. */
function scopedIdentity(identity: unknown, accountKey?: unknown): string {
  // With a normalised account `acme` and person `jane` the key is `acme::jane`; without an account
  // it is just `jane`. A row stored with an account is therefore not found by a lookup without
  // one.
  const account = identityKey(accountKey);
  return account ? `${account}::${identityKey(identity)}` : identityKey(identity);
}

export function createSocialRelationships({ getDb }: Connection) {
  const get = (platform: string, identity: string, accountKey?: string | null): SocialRelationship | null => {
    const row = getDb().get<RelationshipRow>(
      'SELECT * FROM social_relationships WHERE platform = ? AND identity_key = ?',
      platform,
      scopedIdentity(identity, accountKey),
    );
    return row ? decoded(row) : null;
  };

  return {
    get,

    /** Stores the current state of a conversation, after reading it or sending a message. */
    setConversation(input: ConversationInput): SocialRelationship {
      const { platform, identity, accountKey, state } = input;
      // The type does not protect at run time, and a state stored unchecked would later be read
      // back as if it were valid.
      if (!STATES.includes(state)) throw new Error(`Invalid relationship state: ${state}`);
      getDb().run(SET_CONVERSATION, {
        platform,
        key: scopedIdentity(identity, accountKey),
        identity,
        state,
        url: given(input.conversationUrl),
        fingerprint: given(input.fingerprint),
        inboundText: given(input.latestInboundText),
        inboundAt: given(input.lastInboundAt),
        outboundAt: given(input.lastOutboundAt),
        unavailableUntil: given(input.unavailableUntil),
        metadata: json(input.metadata),
        now: isoTime(),
      });
      // Reads the row back instead of returning the input, because the update may have kept older
      // values. The row was written just above under the same key, hence the cast.
      return get(platform, identity, accountKey) as SocialRelationship;
    },

    /**
     * Whether the account may now send this person a message, and whether it would be the first one or an
     * answer.
     */
    checkRelationship(question: {
      platform: string;
      identity: string;
      accountKey?: string | null;
      proposedAction?: string;
    }): RelationshipCheck {
      const relationship = get(question.platform, question.identity, question.accountKey);
      // Only direct messages depend on the conversation, so other actions pass whatever the state.
      // Both cases return without an `actionType`, even for a direct message to a person about
      // whom nothing is stored.
      if (!relationship || (question.proposedAction ?? 'dm') !== 'dm') return { allowed: true, relationship };
      const reason = refusal(relationship);
      if (reason) return { allowed: false, reason, relationship };
      // Only a person who has written without getting an answer gets a `dm_reply`. The states
      // `unknown` and `no_conversation`, and a `dm_unavailable` that has run out, lead to a
      // `direct_message`.
      const actionType = relationship.state === 'inbound_only' ? 'dm_reply' : 'direct_message';
      return { allowed: true, relationship, actionType };
    },

    // Adds a row to the log and leaves the stored conversation state as it is. Unlike there, the
    // account has its own column and is not part of the person's key, which lets
    // `countAccountActions` filter by account across all people.
    recordInteraction(input: InteractionInput): void {
      getDb().run(
        `INSERT INTO social_interactions (platform, identity_key, account_key, agent_id, action_type, direction,
           status, source_url, metadata_json, happened_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        input.platform,
        identityKey(input.identity),
        identityKey(input.accountKey),
        given(input.agentId),
        input.actionType,
        given(input.direction),
        given(input.status),
        given(input.sourceUrl),
        json(input.metadata),
        input.happenedAt || isoTime(),
      );
    },

    /** How many actions the account, or one of its agents, has done since a given time. */
    countAccountActions(question: {
      platform: string;
      accountKey: string | null | undefined;
      actionType: string;
      status?: string;
      /**
       * Inclusive: an action at exactly this time counts.
       */
      since: string;
      agentId?: string | null;
    }): number {
      // Rows stored without a status are never counted, since SQL's `=` does not match null.
      const { platform, accountKey, actionType, status = 'sent', since, agentId } = question;
      // Without an agent, `coalesce` yields the row's own `agent_id`, so the condition holds for
      // each row. `IS` is needed because `=` would then drop rows whose `agent_id` is null.
      const row = getDb().get<{ n: number }>(
        `SELECT count(*) n FROM social_interactions
         WHERE platform = ? AND account_key = ? AND action_type = ? AND happened_at >= ? AND status = ?
           AND agent_id IS coalesce(?, agent_id)`,
        platform,
        identityKey(accountKey),
        actionType,
        since,
        status,
        given(agentId),
      );
      return row?.n ?? 0;
    },
  };
}

/**
 * Undefined means that nothing speaks against a message. The first two states block without regard
 * to `unavailableUntil`.
 */
function refusal({ state, unavailableUntil }: SocialRelationship): RelationshipCheck['reason'] {
  if (state === 'outbound_exists') return 'founder_already_messaged';
  if (state === 'direction_ambiguous') return 'conversation_direction_unknown';
  // An end one hour ahead still blocks; once the clock reaches it, the message is allowed,
  // although the stored state remains `dm_unavailable`.
  const holds = !unavailableUntil || Date.parse(unavailableUntil) > Date.now();
  return state === 'dm_unavailable' && holds ? 'dm_unavailable' : undefined;
}

/**
 * Mirrors the column names, because `get` selects all columns and casts the row without checking
 * it.
 */
interface RelationshipRow {
  platform: string;
  identity_key: string;
  display_handle: string | null;
  conversation_state: ConversationState;
  conversation_url: string | null;
  conversation_fingerprint: string | null;
  latest_inbound_text: string | null;
  last_inbound_at: string | null;
  last_outbound_at: string | null;
  verified_at: string | null;
  unavailable_until: string | null;
  metadata_json: string | null;
}

/**
 * Translates column names to field names; a new column stays invisible to callers until it is
 * added here.
 */
function decoded(row: RelationshipRow): SocialRelationship {
  return {
    platform: row.platform,
    identityKey: row.identity_key,
    displayHandle: row.display_handle,
    state: row.conversation_state,
    conversationUrl: row.conversation_url,
    fingerprint: row.conversation_fingerprint,
    latestInboundText: row.latest_inbound_text,
    lastInboundAt: row.last_inbound_at,
    lastOutboundAt: row.last_outbound_at,
    verifiedAt: row.verified_at,
    unavailableUntil: row.unavailable_until,
    metadata: parsed(row.metadata_json) ?? {},
  };
}

/**
 * After sending a message, the conversation's address and the person's last message are not known again, so
 * the stored values are kept.
 */
const SET_CONVERSATION = `
  INSERT INTO social_relationships (platform, identity_key, display_handle, conversation_state, conversation_url,
    conversation_fingerprint, latest_inbound_text, last_inbound_at, last_outbound_at, verified_at,
    unavailable_until, metadata_json)
  VALUES (:platform, :key, :identity, :state, :url, :fingerprint, :inboundText, :inboundAt, :outboundAt, :now,
    :unavailableUntil, :metadata)
  ON CONFLICT (platform, identity_key) DO UPDATE SET
    display_handle = coalesce(excluded.display_handle, display_handle),
    conversation_state = excluded.conversation_state,
    conversation_url = coalesce(excluded.conversation_url, conversation_url),
    conversation_fingerprint = excluded.conversation_fingerprint,
    latest_inbound_text = excluded.latest_inbound_text,
    last_inbound_at = coalesce(excluded.last_inbound_at, last_inbound_at),
    last_outbound_at = coalesce(excluded.last_outbound_at, last_outbound_at),
    verified_at = excluded.verified_at,
    unavailable_until = excluded.unavailable_until,
    metadata_json = excluded.metadata_json`;
