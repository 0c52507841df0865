// Messages in the form for the pages, including what is known of the recipient.

import type { MessageStatus, OutreachMessage } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { JOIN_PROFILES, publicHandle, shownHandle } from './handles.ts';
import type { MessageRow } from './messages.ts';
import { IS_OPEN } from './schema.ts';
import { given, parsed } from './values.ts';

/** A message in the form for the calendar and the analytics. */
export type MessageActivity = Pick<
  OutreachMessage,
  | 'id'
  | 'agentId'
  | 'platform'
  | 'actionType'
  | 'handle'
  | 'displayName'
  | 'draft'
  | 'finalSentText'
  | 'status'
  | 'conversationUrl'
  | 'sourceUrl'
  | 'profileUrl'
  | 'score'
  | 'reasoning'
  | 'createdAt'
  | 'sentAt'
>;

export type SentMessage = Pick<
  MessageRow,
  | 'id'
  | 'agent_id'
  | 'platform'
  | 'action_type'
  | 'handle'
  | 'final_sent_text'
  | 'draft'
  | 'profile_url'
  | 'source_url'
  | 'conversation_url'
> & { sent_at: string; display_name: string | null };

export function createMessageViews({ getDb }: Connection) {
  return {
    /**
     * The review queue, newest first: at most 200 messages of one agent, or 1,000 of all. Open drafts are
     * included before finished messages, so that a draft that blocks its agent is never hidden.
     */
    listMessages(agentId?: string | null, statuses?: MessageStatus[] | null): OutreachMessage[] {
      const rows = agentId ? getDb().all<QueueRow>(AGENT_QUEUE, agentId) : getDb().all<QueueRow>(QUEUE);
      const wanted = statuses?.length ? rows.filter(({ status }) => statuses.includes(status)) : rows;
      return wanted.sort((a, b) => b.id - a.id).map(queueView);
    },

    /** What an agent drafted or sent between two times (inclusive), the oldest draft first. */
    listActivity: (agentId: string | null | undefined, from: string, to: string): MessageActivity[] =>
      agentId ? getDb().all<JoinedRow>(ACTIVITY, { agentId, from, to }).map(activityView) : [],

    /**
     * Every message sent since a given time, including archived ones, the earliest first. Contains the stored
     * keys of people, not their public handles.
     */
    listSentForAnalytics: (since = '') => getDb().all<SentMessage>(SENT, since),
  };
}

interface JoinedRow extends MessageRow {
  display_name: string | null;
  score: number | null;
  score_reasoning: string | null;
  dm_open: number | null;
}

/** Includes the profile, which can be long, so it is only read for the queue. */
interface QueueRow extends JoinedRow {
  profile_json: string | null;
}

function activityView(row: JoinedRow): MessageActivity {
  const platform = row.platform || 'twitter-dm';
  return {
    id: row.id,
    agentId: row.agent_id,
    platform,
    actionType: row.action_type || 'direct_message',
    handle: publicHandle(row.handle, platform),
    displayName: row.display_name || shownHandle(row.handle, platform),
    draft: row.draft,
    finalSentText: row.final_sent_text,
    status: row.status,
    conversationUrl: given(row.conversation_url),
    sourceUrl: given(row.source_url) ?? given(row.source_tweet_url),
    profileUrl: given(row.profile_url),
    score: row.score,
    reasoning: row.score_reasoning,
    createdAt: row.created_at,
    sentAt: row.sent_at,
  };
}

function queueView(row: QueueRow): OutreachMessage {
  return {
    ...activityView(row),
    lastError: given(row.last_error),
    crossAgentWarning: parsed(row.cross_agent_warning),
    sourceTweetUrl: row.source_tweet_url,
    dmOpen: row.dm_open === null ? null : Boolean(row.dm_open),
    accountKey: given(row.account_key),
    relationshipSnapshot: parsed(row.relationship_snapshot),
    sourceType: given(row.source_type),
    sourceContext: given(row.source_context),
    followState: given(row.follow_state),
    followedAt: given(row.followed_at),
    nextFollowCheckAt: given(row.next_follow_check_at),
    prospect: parsed(row.profile_json) ?? {},
  };
}

const JOINED = 'SELECT m.*, p.display_name, p.score, p.score_reasoning, p.dm_open';

/** The inner query is sorted like an index, so that SQLite only reads the selected rows. */
const queue = (whose: string, limit: number) => `
  ${JOINED}, p.profile_json
  FROM (SELECT * FROM messages WHERE ${whose} archived_at IS NULL ORDER BY ${IS_OPEN} DESC, id DESC LIMIT ${limit}) m${JOIN_PROFILES}`;

const AGENT_QUEUE = queue('agent_id = ? AND', 200);
const QUEUE = queue('', 1000);

const ACTIVITY = `
  ${JOINED}
  FROM messages m${JOIN_PROFILES}
  WHERE m.id IN (
    SELECT id FROM messages WHERE agent_id = :agentId AND created_at BETWEEN :from AND :to
    UNION ALL SELECT id FROM messages WHERE agent_id = :agentId AND sent_at BETWEEN :from AND :to)
  ORDER BY m.created_at, m.id LIMIT 2000`;

const SENT = `
  SELECT m.id, m.agent_id, m.platform, m.action_type, m.handle, m.final_sent_text, m.draft, m.profile_url,
    m.source_url, m.conversation_url, m.sent_at, p.display_name
  FROM messages m${JOIN_PROFILES}
  WHERE m.status = 'sent' AND m.sent_at >= ? AND m.draft <> ''
  ORDER BY m.sent_at`;
