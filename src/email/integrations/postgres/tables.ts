// The tables in the user's database, and the statements that create and fill them. Names appear only here in
// SQL, and are quoted; values are always passed as parameters.

import type { Kind } from './values.ts';

export interface Table {
  name: string;
  /** The first column is the primary key. */
  columns: [name: string, kind: Kind][];
  index?: [name: string, columns: string[]];
}

const table = (name: string, columns: Record<string, Kind>, index?: Table['index']): Table => ({
  name,
  columns: Object.entries(columns),
  index,
});

export const EMAIL_PROSPECTS = table(
  'email_prospects',
  {
    id: 'key',
    email: 'key',
    name: 'text',
    role: 'text',
    company: 'text',
    domain: 'text',
    phone: 'text',
    location: 'text',
    source: 'text',
    source_url: 'text',
    research: 'json',
    icp_score: 'integer',
    score_reasoning: 'text',
    email_confidence: 'real',
    email_method: 'text',
    enrichment_provider: 'text',
    first_seen_at: 'time',
    updated_at: 'time',
    deleted_at: 'time',
  },
  ['email_prospects_email_idx', ['email']],
);

export const EMAIL_MESSAGES = table(
  'email_messages',
  {
    id: 'key',
    campaign_id: 'text',
    agent_id: 'key',
    prospect_id: 'text',
    account_id: 'text',
    sequence_step: 'integer',
    parent_message_id: 'text',
    subject: 'text',
    body_text: 'text',
    status: 'key',
    error: 'text',
    created_at: 'time',
    updated_at: 'time',
    sent_at: 'time',
    archived_at: 'time',
    deleted_at: 'time',
  },
  ['email_messages_agent_idx', ['agent_id', 'status']],
);

export const DM_PROSPECTS = table('dm_prospects', {
  handle: 'key',
  display_name: 'text',
  profile: 'json',
  website_summary: 'text',
  score: 'integer',
  score_reasoning: 'text',
  dm_open: 'boolean',
  first_seen_at: 'time',
  last_scraped_at: 'time',
});

export const DM_MESSAGES = table(
  'dm_messages',
  {
    id: 'key',
    agent_id: 'key',
    handle: 'text',
    draft: 'text',
    final_sent_text: 'text',
    status: 'key',
    source_tweet_url: 'text',
    conversation_url: 'text',
    created_at: 'time',
    sent_at: 'time',
    archived_at: 'time',
  },
  ['dm_messages_agent_idx', ['agent_id', 'status']],
);

export const SOCIAL_ACTIONS = table(
  'social_actions',
  {
    id: 'key',
    agent_id: 'key',
    platform: 'text',
    type: 'text',
    content: 'text',
    url: 'text',
    at: 'time',
    meta: 'json',
  },
  ['social_actions_agent_idx', ['agent_id', 'at']],
);

export const TABLES = [EMAIL_PROSPECTS, EMAIL_MESSAGES, DM_PROSPECTS, DM_MESSAGES, SOCIAL_ACTIONS];

const TYPES: Record<Kind, string> = {
  key: 'text',
  text: 'text',
  integer: 'integer',
  real: 'real',
  boolean: 'boolean',
  time: 'timestamptz',
  json: 'jsonb',
};

/** Postgres cuts longer names, and two tables would get the same name. */
const LONGEST_NAME = 63;

export function quoted(name: string): string {
  if (Buffer.byteLength(name) > LONGEST_NAME) throw new Error('The prefix of the table names is too long.');
  return `"${name.replaceAll('"', '""').replaceAll('\0', '')}"`;
}

/** A lock: if two programs create the same table at once, one of them would fail. The number is arbitrary. */
const ONE_AT_A_TIME = 'SELECT pg_advisory_xact_lock(7235862)';

/** Creates missing tables and indexes. With `areHidden`, only the owner can read new tables at first. */
export function creation(prefix: string, missing: string[], areHidden = false): string {
  const statements = TABLES.flatMap(({ name, columns, index }) => {
    const table = quoted(prefix + name);
    const declared = columns.map(
      ([column, kind], at) => `${quoted(column)} ${TYPES[kind]}${at === 0 ? ' PRIMARY KEY' : ''}`,
    );
    const isMissing = missing.includes(name);
    return [
      isMissing && `CREATE TABLE IF NOT EXISTS ${table} (${declared.join(', ')})`,
      isMissing && areHidden && `ALTER TABLE ${table} ENABLE ROW LEVEL SECURITY`,
      index &&
        missing.includes(index[0]) &&
        `CREATE INDEX IF NOT EXISTS ${quoted(prefix + index[0])} ON ${table} (${index[1].map(quoted).join(', ')})`,
    ];
  });
  return [ONE_AT_A_TIME, ...statements.filter(Boolean)].join(';\n');
}

/**
 * Inserts this number of rows, and replaces those with the same key. With 0 rows it only tests whether
 * writing is allowed.
 */
export function insertion(prefix: string, { name, columns }: Table, rows: number): string {
  const table = quoted(prefix + name);
  const [key, ...others] = columns.map(([column]) => quoted(column));
  const values: string[] = [];
  for (let row = 0; row < rows; row++) {
    const first = row * columns.length + 1;
    values.push(`(${columns.map((_, column) => `$${first + column}`).join(',')})`);
  }
  const all = [key, ...others].join(',');
  const source = rows > 0 ? `VALUES ${values.join(',')}` : `SELECT ${all} FROM ${table} WHERE false`;
  return `INSERT INTO ${table} (${all}) ${source}
    ON CONFLICT (${key}) DO UPDATE SET ${others.map((column) => `${column} = excluded.${column}`).join(', ')}`;
}
