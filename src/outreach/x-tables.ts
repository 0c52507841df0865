// The tables that are shared by the agents of an X account. Times are epoch milliseconds.

export const X_TABLES = `
CREATE TABLE IF NOT EXISTS x_relationships (
  account TEXT NOT NULL,
  handle TEXT NOT NULL,
  agent_id TEXT NOT NULL,
  message_id INTEGER,
  state TEXT NOT NULL,
  paused INTEGER NOT NULL DEFAULT 0,
  reason TEXT,
  created_at INTEGER NOT NULL,
  started_at INTEGER,
  deadline INTEGER,
  next_check INTEGER,
  last_check INTEGER,
  data TEXT NOT NULL DEFAULT '{}',
  PRIMARY KEY (account, handle)
);

CREATE TABLE IF NOT EXISTS x_relationship_actions (
  id TEXT PRIMARY KEY,
  account TEXT NOT NULL,
  handle TEXT NOT NULL,
  kind TEXT NOT NULL,
  status TEXT NOT NULL,
  at INTEGER NOT NULL,
  detail TEXT
);
CREATE INDEX IF NOT EXISTS idx_x_actions_pair ON x_relationship_actions(account, handle);

CREATE TABLE IF NOT EXISTS x_account_budget (
  account TEXT NOT NULL,
  day TEXT NOT NULL,
  pages INTEGER NOT NULL DEFAULT 0,
  relationships INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (account, day)
);

CREATE TABLE IF NOT EXISTS x_relationship_dispatch (
  account TEXT PRIMARY KEY,
  next_at INTEGER NOT NULL
);
`;
