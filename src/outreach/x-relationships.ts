// What all agents of an X account share: how far it has got with each person to whom it wants to write, which
// posts it has answered, and its limits for today. A limit is checked and used in one transaction. Times are
// epoch milliseconds.

import { DAY, type XRelationship } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { IS_OPEN } from './schema.ts';

import { createXActions, type XAction } from './x-actions.ts';
import { createXAllowances, limits } from './x-allowances.ts';
import { normalize, valid } from './x-handles.ts';
import { X_TABLES } from './x-tables.ts';

/** After the follow, the person has this long to follow back. */
const WINDOW = 7 * DAY;
const NO_FOLLOW_BACK = 'No follow-back within seven days. Write by hand with "Open DM", or skip.';

export interface XRelationshipStart {
  account: string;
  handle: string;
  agentId: string;
  messageId?: number | null;
  /** Whether the agent first replies to one of the person's posts. */
  engage?: boolean;
  follow?: boolean;
  /** From a draft of an earlier version, which was already waiting for a follow-back. */
  legacy?: boolean;
  startedAt?: number | null;
}

/**
 * What was seen on the person's pages: who is logged in, whose page it is, and whether they follow each
 * other.
 */
export type XAccessFacts = Omit<XRelationship['facts'], 'observedAt'>;

export type XRelationshipStore = ReturnType<typeof createStore>;

export function createStore(db: Database, clock = () => Date.now()) {
  db.exec(X_TABLES);
  const allowances = createXAllowances(db, clock);
  const { recordAction, ...actions } = createXActions(db, clock);

  const get = (account: string, handle: string): XRelationship | null => {
    const row = db.get<StoredRelationship>(
      'SELECT * FROM x_relationships WHERE account = ? AND handle = ?',
      normalize(account),
      normalize(handle),
    );
    return row ? decoded(row) : null;
  };

  const put = (record: Partial<XRelationship>): XRelationship => {
    const others = Object.entries(record).filter(([name]) => !COLUMNS.has(name));
    db.run(PUT, {
      ...record,
      paused: Boolean(record.paused),
      data: JSON.stringify(Object.fromEntries(others)),
    });
    return get(String(record.account), String(record.handle)) as XRelationship;
  };

  const update = (account: string, handle: string, patch: Partial<XRelationship>): XRelationship | null => {
    const stored = get(account, handle);
    return stored && put({ ...stored, ...patch, account: stored.account, handle: stored.handle });
  };

  const stop = (account: string, handle: string, reason = 'Skipped') =>
    update(account, handle, { state: 'stopped', reason, next_check: null, stopped_at: clock() });

  /** The person did not follow back, so the user has to decide about the message. */
  const giveBack = ({ account, handle, message_id: messageId }: XRelationship) =>
    db.transaction(() => {
      stop(account, handle, NO_FOLLOW_BACK);
      db.run(`UPDATE messages SET status = 'pending_review' WHERE id = ? AND ${IS_OPEN}`, messageId);
    });

  const eligible = (record: XRelationship | null | undefined, now = clock()): boolean => {
    if (!record || record.paused || isOver(record)) return false;
    const { next_check: next } = record;
    return next !== null && next <= now && !hadLastLook(record);
  };

  /** Current relationships. Those whose seven days have begun come first. */
  const active = (account: string) => db.all<StoredRelationship>(ACTIVE, normalize(account)).map(decoded);

  /** Whether the account may get in contact with another person today. */
  const mayStart = (account: string): boolean =>
    allowances.budget(account).relationships < limits.newPerDay && active(account).length < limits.active;

  const start = (wish: XRelationshipStart): XRelationship | null =>
    db.transaction(() => {
      const account = normalize(wish.account);
      const handle = normalize(wish.handle);
      const { agentId, messageId = null, engage = false, follow = false, legacy = false } = wish;
      if (!valid(wish.account) || !valid(wish.handle) || account === handle) return null;
      const existing = get(account, handle);
      if (existing) return existing;
      const now = clock();
      if (!legacy) {
        if (!engage && !follow) return null;
        if (!mayStart(account)) return null;
        allowances.countRelationship(account);
      }
      const startedAt = Number.isFinite(wish.startedAt) ? Number(wish.startedAt) : now;
      return put({
        account,
        handle,
        agent_id: agentId,
        message_id: messageId,
        created_at: now,
        engage,
        follow,
        legacy,
        facts: {},
        reply: null,
        ...(legacy
          ? {
              state: 'waiting_for_follow_back',
              reason: 'Previous follow needs verification',
              started_at: startedAt,
              deadline: startedAt + WINDOW,
              next_check: Math.max(startedAt + DAY, now),
            }
          : { state: 'qualified', next_check: now }),
      });
    });

  return {
    db,
    clock,
    get,
    put,
    update,
    mayStart,
    start,
    stop,
    eligible,

    pause: (account: string, handle: string, paused: boolean) =>
      update(account, handle, { paused, pause_reason: paused ? 'Paused by you' : null }),

    /**
     * Ends relationships whose time is over. Returns the people to check now, as far as `allowed` accepts
     * them.
     */
    due(account: string, allowed: (record: XRelationship) => boolean = () => true): XRelationship[] {
      const now = clock();
      const records = active(account);
      for (const record of records) {
        if (hadLastLook(record)) giveBack(record);
      }
      return records.filter((record) => eligible(record, now) && allowed(record)).slice(0, limits.checks);
    },

    /** Call this before any action on X. Null means that nothing may be done. */
    beginAction: ({ account, handle }: XRelationship, kind: XAction['kind']): string | null =>
      db.transaction(() => {
        const id = recordAction(account, handle, kind);
        if (id && kind === 'follow' && get(account, handle)?.started_at === null) {
          const now = clock();
          update(account, handle, { started_at: now, deadline: now + WINDOW, next_check: now + DAY });
        }
        return id;
      }),

    observe: ({ account, handle }: XRelationship, facts: XAccessFacts): XRelationship | null =>
      db.transaction(() => {
        const record = get(account, handle);
        if (!record || record.paused || record.state === 'stopped') return record;
        const now = clock();
        const missing = whatIsMissing(record, facts);
        const startedAt = record.started_at ?? now;
        const followState = missing ? 'waiting' : 'ready';
        db.run(
          `UPDATE messages SET follow_state = ? WHERE id = ? AND ${IS_OPEN}`,
          followState,
          record.message_id,
        );
        return update(account, handle, {
          state: missing ? 'waiting_for_follow_back' : 'ready',
          reason: missing,
          facts: { ...facts, observedAt: now },
          started_at: startedAt,
          deadline: record.deadline ?? startedAt + WINDOW,
          last_check: now,
          next_check: missing ? now + DAY : null,
        });
      }),

    /** Converts drafts of earlier versions that were already waiting for a follow-back. */
    migrate(agents: WinningAgent[]): void {
      db.transaction(() => {
        for (const agent of agents) {
          const { id, platform, twitterHandle } = agent;
          // These agents neither reply nor follow, so there is no relationship. Their messages are just tried
          // again another day.
          if (!agent.engageBeforeMessaging && !agent.followQualifiedProspects) {
            db.run(FORGET_TAKEN_OVER, id);
            continue;
          }
          if (platform !== 'twitter-dm' || !twitterHandle || !valid(twitterHandle)) continue;
          for (const message of db.all<WaitingMessage>(WAITING_MESSAGES, id)) {
            start({
              account: twitterHandle,
              handle: message.handle,
              agentId: id,
              messageId: message.id,
              legacy: true,
              startedAt: Date.parse(message.followed_at ?? ''),
            });
          }
        }
      });
    },

    ...actions,
    budget: allowances.budget,
    charge: allowances.charge,
    claimDispatch: allowances.claimDispatch,
  };
}

export interface WinningAgent {
  id: string;
  platform: string;
  twitterHandle?: string;
  engageBeforeMessaging?: boolean;
  followQualifiedProspects?: boolean;
}

/** Whether the person was checked after the deadline. Before it, the computer may have been off. */
export const hadLastLook = ({ deadline, last_check: last }: XRelationship): boolean =>
  deadline !== null && last !== null && last > deadline;

interface WaitingMessage {
  id: number;
  handle: string;
  followed_at: string | null;
}

/** All fields without a column of their own are stored in `data` as JSON. */
type StoredRelationship = XRelationship & { data: string };

function decoded(row: StoredRelationship): XRelationship {
  return { ...JSON.parse(row.data), ...row, paused: Boolean(row.paused) };
}

function isOver({ state }: XRelationship): boolean {
  return state === 'stopped' || state === 'ready';
}

/** What still prevents the message; null when both follow each other and messages are possible. */
function whatIsMissing(record: XRelationship, facts: XAccessFacts): string | null {
  const rightPages =
    normalize(facts.account) === record.account && normalize(facts.recipient) === record.handle;
  const { following, followsUs, composer } = facts;
  if (rightPages && following === true && followsUs === true && composer === true) return null;
  if (facts.reason) return facts.reason;
  if (following !== true) return 'Following is not confirmed';
  return followsUs ? 'Messaging access is unavailable' : 'Waiting for follow-back';
}

const COLUMNS = new Set([
  'account',
  'handle',
  'agent_id',
  'message_id',
  'state',
  'paused',
  'reason',
  'created_at',
  'started_at',
  'deadline',
  'next_check',
  'last_check',
  'data',
]);

const PUT = `
  INSERT INTO x_relationships (account, handle, agent_id, message_id, state, paused, reason, created_at,
    started_at, deadline, next_check, last_check, data)
  VALUES (:account, :handle, :agent_id, :message_id, :state, :paused, :reason, :created_at,
    :started_at, :deadline, :next_check, :last_check, :data)
  ON CONFLICT (account, handle) DO UPDATE SET
    message_id = excluded.message_id, state = excluded.state, paused = excluded.paused,
    reason = excluded.reason, started_at = excluded.started_at, deadline = excluded.deadline,
    next_check = excluded.next_check, last_check = excluded.last_check, data = excluded.data`;

const ACTIVE = `
  SELECT * FROM x_relationships WHERE account = ? AND state NOT IN ('stopped', 'ready')
  ORDER BY started_at IS NULL, next_check, handle`;

/** An earlier version converted the drafts of all agents, and some of them then waited for ever. */
const FORGET_TAKEN_OVER = `
  DELETE FROM x_relationships
  WHERE agent_id = ?1 AND NOT paused AND data ->> 'legacy'
    AND message_id IN (SELECT id FROM messages WHERE agent_id = ?1 AND ${IS_OPEN})`;

const WAITING_MESSAGES = `
  SELECT id, handle, followed_at FROM messages
  WHERE agent_id = ? AND ${IS_OPEN} AND follow_state = 'waiting'`;
