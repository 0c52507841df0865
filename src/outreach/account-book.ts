// The account book: a record of everything that is sent from the user's accounts, by any agent and in any
// way. It stores whom and what a text answers, its words, and whether it was published. Limits, rests, and
// the check whether a person was already answered all use this book. A text that did not appear on the site
// still counts as sent: only a refusal by the site proves that it was not published.

import { DAY, HOUR, type Ms, type SiteAccount } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { createRests } from './account-rests.ts';
import type { Connection } from './connection.ts';
import { accountKey } from './handles.ts';
import { dateAnew } from './wrong-clock.ts';

/**
 * `taken`: reserved by a waiting draft. `released`: being sent. `confirmed`: seen on the site. `unknown`:
 * nobody knows whether it was published. `refused`: rejected by the site, so not published.
 */
export type Stage = 'taken' | 'released' | 'confirmed' | 'refused' | 'unknown';

export interface Claim {
  /** The site whose login sends the text, not the kind of agent. */
  site: string;
  /** Empty when the account is unknown. It then matches every account of the site. */
  account: string;
  agentId: string;
  /** The id of the draft. A text from a run has an id of its own. */
  draftId: string;
  kind: 'post' | 'reply' | 'message' | typeof EARLIER;
  /** The id of the answered post or comment on the site; for a post of one's own, the community. */
  target?: string;
  /** How long the target is left alone after the answer. Absent: for ever. */
  targetRest?: number;
  /** Only set on sites with unique names. Messages and public answers to a person are counted separately. */
  person?: string;
  personRest?: number;
}

export interface BookEntry {
  id: number;
  site: string;
  account: string;
  agentId: string;
  draftId: string;
  kind: Claim['kind'];
  target: string;
  person: string;
  /** The text that was sent. */
  text: string | null;
  stage: Stage;
  /** A short code for why the text was refused, or why it is unknown whether it was published. */
  reason: string | null;
  url: string | null;
  /** When the text was sent. For a reservation, when it was made. */
  at: number;
}

/** The site suspected that a machine wrote the text. After two such texts in a row, the account rests. */
export const SUSPECTED = 'suspected';
/**
 * It was not possible to look for the text, or not far enough back. This is not a sign of a problem with the
 * account.
 */
export const UNSEARCHED = 'unsearched';
/** Like `UNSEARCHED`, but the user was already asked to check. */
export const USER_ASKED = 'told';

/**
 * Marks answers from before this book existed. They only prevent further answers, and do not count for
 * anything else.
 */
const EARLIER = 'earlier';

const REST_AFTER_UNSEEN = 6 * HOUR;
/** How long a draft reserves its post. Limited, in case it is forgotten. */
const TAKEN_FOR = 7 * DAY;

export type AccountBook = ReturnType<typeof createAccountBook>;

export function createAccountBook({ getDb }: Pick<Connection, 'getDb'>, clock = () => Date.now()) {
  let tidied: Database | undefined;
  let lastLook: Ms = 0;
  /** When entries that were dated anew are looked at again. */
  let lookAgainAt: Ms = Infinity;

  /**
   * Opens the book. Texts that were being sent when the application ended may have been published, so they
   * become `unknown`.
   */
  function open(): Database {
    const db = getDb();
    const now = clock();
    if (tidied !== db || now < lastLook || now >= lookAgainAt) lookAgainAt = dateAnew(db, now);
    lastLook = now;
    if (tidied !== db) {
      // After trouble with the disk the file is opened again, while texts of this process are being sent.
      if (!tidied) {
        db.run(`UPDATE account_book SET stage = 'unknown', reason = 'interrupted' WHERE stage = 'released'`);
      }
      // If the file was lost and created again, the answers in the agents' own states have to be copied
      // again.
      if (db.beganAnewAt > performance.timeOrigin) db.run('DELETE FROM account_book_agents');
      tidied = db;
    }
    return db;
  }

  /**
   * The entry that already answers the post or the person. With `onlySent`, reservations of waiting drafts
   * are ignored.
   */
  function holderOf(claim: Claim, { onlySent = false } = {}): BookEntry | undefined {
    const { site, account, draftId, kind, target, person, targetRest, personRest } = claim;
    if (!target && !person) return undefined;
    const db = open();
    const now = clock();
    const takenSince = onlySent ? now : now - TAKEN_FOR;
    const others = [draftId, takenSince, accountKey(account)] as const;
    const held =
      target && db.get<BookEntry>(TARGET_HOLDER, site, target, now - (targetRest ?? now), ...others);
    if (held || !person) return held || undefined;
    const since = now - (personRest ?? now);
    const holder = kind === 'message' ? WRITTEN_TO : onlySent ? ANSWERED_SINCE : ANSWERED;
    return db.get<BookEntry>(holder, site, accountKey(person), since, ...others);
  }

  function insert(claim: Claim, stage: Stage, text: string | null, at = clock()): number {
    const { account, target = '', person = '' } = claim;
    const names = { account: accountKey(account), person: accountKey(person) };
    return open().run(INSERT, { ...claim, ...names, target, text, stage, at }).id;
  }

  const lastOf = (draftId: string, stages: string) =>
    open().get<BookEntry>(
      `${SELECT} WHERE draft_id = ? AND stage IN (${stages}) ORDER BY id DESC LIMIT 1`,
      draftId,
    );

  /**
   * Until when the account rests, because its last two texts did not appear, or the site did not take them.
   * If the account is unknown, all texts on the site count.
   */
  function unseenUntil(site: string, account: string): Ms {
    const [latest, other] = open().all<Pick<BookEntry, 'account' | 'stage' | 'target' | 'at'>>(
      `SELECT account, stage, target, at FROM account_book
       WHERE site = ? AND account ${account ? '=' : '>='} ? AND kind <> '${EARLIER}' AND (stage IN ('confirmed', 'unknown') OR reason IN ('${SUSPECTED}', 'refused')) AND coalesce(reason, '') NOT IN ('${UNSEARCHED}', '${USER_ASKED}')
       ORDER BY at DESC, id DESC LIMIT 2`,
      site,
      accountKey(account),
    );
    const isLost = (one?: typeof latest) => one !== undefined && one.stage !== 'confirmed';
    // A single post may be closed to the account.
    const isSamePost = latest?.target !== '' && latest?.target === other?.target;
    const isAgain = isLost(latest) && isLost(other) && latest.account === other.account && !isSamePost;
    return isAgain ? latest.at + REST_AFTER_UNSEEN : 0;
  }

  /** Reserves the post and person that a draft answers. False when another text of the account was first. */
  const take = (claim: Claim, at?: number): boolean =>
    open().transaction(() => {
      if (holderOf(claim)) return false;
      if (!lastOf(claim.draftId, `'taken'`)) insert(claim, 'taken', null, at);
      return true;
    });

  return {
    ...createRests({ open, clock, unseenUntil }),

    holderOf,

    take,

    /** Drops the reservations of drafts that will not be sent, unless a text was already sent. */
    dropReservations(draftIds: string[]): void {
      open().transaction(() => {
        for (const draftId of draftIds) {
          open().run(`DELETE FROM account_book WHERE draft_id = ? AND stage = 'taken'`, draftId);
        }
      });
    },

    /**
     * Stores the name of an account that is logged in. If the account had another name before, its drafts and
     * everything that it has sent follow to the new one.
     */
    recordName(site: string, { id, name }: SiteAccount): void {
      const now = accountKey(name);
      if (!id || !now) return;
      open().transaction(() => {
        const before = open().get<{ name: string }>(NAME_OF, site, id)?.name;
        if (before === now) return;
        open().run(RECORD_NAME, site, id, now);
        // Nobody can tell which of two accounts with the same name has written something.
        if (!before || open().get(NAMESAKE, site, before)) return;
        open().run('UPDATE account_book SET account = ? WHERE site = ? AND account = ?', now, site, before);
        open().run(
          'UPDATE OR REPLACE account_rests SET account = ? WHERE site = ? AND account = ?',
          now,
          site,
          before,
        );
      });
    },

    /** The account for which a draft was written; undefined when the draft has no reservation. */
    accountOf: (draftId: string): string | undefined => lastOf(draftId, `'taken'`)?.account || undefined,

    /** The draft was rewritten for the account that is now in the agent's settings. */
    writtenAnew(draftId: string, account: string): void {
      open().run(
        `UPDATE account_book SET account = ? WHERE draft_id = ? AND stage = 'taken' AND account <> ''`,
        accountKey(account),
        draftId,
      );
    },

    /**
     * Records a text right before it is sent. Undefined when the account has answered the post or the person
     * in the meantime.
     */
    recordSending(claim: Claim, text: string, options?: { onlySent?: boolean }): number | undefined {
      return open().transaction(() => {
        // The draft's reservation is kept: if the site refuses the text, the draft is still waiting.
        return holderOf(claim, options) ? undefined : insert(claim, 'released', text);
      });
    },
    /** Stores the result for a text that was sent. */
    settle(
      id: number,
      stage: 'confirmed' | 'refused' | 'unknown',
      { reason, url }: { reason?: string; url?: string } = {},
    ): void {
      open().run(
        'UPDATE account_book SET stage = ?, reason = ?, url = coalesce(?, url) WHERE id = ?',
        stage,
        reason,
        url,
        id,
      );
    },

    /**
     * The last attempt to send this draft, with the text at that time. Ignores attempts that the site
     * refused.
     */
    attemptAt: (draftId: string): BookEntry | undefined =>
      lastOf(draftId, `'released', 'confirmed', 'unknown'`),

    /** The most recent texts that the accounts have sent. */
    latestTexts: (count: number): string[] =>
      open()
        .all<{ text: string }>(
          `SELECT text FROM account_book WHERE text IS NOT NULL AND stage <> 'refused' ORDER BY id DESC LIMIT ?`,
          count,
        )
        .map(({ text }) => text),

    /** Counts from local midnight, including texts that did not appear on the site. */
    sentToday(of: { site: string; account: string } | { agentId: string }, kind: Claim['kind']): number {
      const midnight = new Date(clock()).setHours(0, 0, 0, 0);
      const today = `at >= ? AND kind = ? AND stage IN ('released', 'confirmed', 'unknown')`;
      const row =
        'agentId' in of
          ? open().get<{ n: number }>(
              `SELECT count(*) n FROM account_book WHERE agent_id = ? AND ${today}`,
              of.agentId,
              midnight,
              kind,
            )
          : open().get<{ n: number }>(
              `SELECT count(*) n FROM account_book WHERE site = ? AND account IN (?, '') AND ${today}`,
              of.site,
              accountKey(of.account),
              midnight,
              kind,
            );
      return row?.n ?? 0;
    },

    /**
     * An older version without this book was used again, so the answers in the agents' states have to be
     * copied again.
     */
    forgetAdopted(): void {
      open().transaction(() => {
        open().run(`DELETE FROM account_book WHERE draft_id = agent_id || '-${EARLIER}'`);
        open().run('DELETE FROM account_book_agents');
      });
    },

    /**
     * Copies, once, what an agent remembers from before this book existed. `read` returns the posts and
     * people that it answered, with times, and its waiting drafts, which keep their reservations.
     */
    adopt(claim: Pick<Claim, 'site' | 'account' | 'agentId'>, read: () => Remembered): void {
      const known = open().get('SELECT 1 FROM account_book_agents WHERE agent_id = ?', claim.agentId);
      if (known) return;
      open().transaction(() => {
        const { targets = {}, people = {}, drafts = [] } = read();
        const earlier = { ...claim, draftId: `${claim.agentId}-${EARLIER}`, kind: EARLIER } as const;
        const record = (who: Pick<Claim, 'target' | 'person'>, at: string) =>
          insert({ ...earlier, ...who }, 'confirmed', null, Date.parse(at) || clock());
        const drafted = new Set(drafts.map(({ target }) => target));
        for (const [target, at] of Object.entries(targets)) if (!drafted.has(target)) record({ target }, at);
        for (const [person, at] of Object.entries(people)) record({ person }, at);
        for (const draft of drafts) if (!lastOf(draft.draftId, `'taken'`)) insert(draft, 'taken', null);
        open().run('INSERT INTO account_book_agents (agent_id) VALUES (?)', claim.agentId);
      });
    },
  };
}

/** Times, by the site's id of the post and by the person's name. */
export interface Remembered {
  targets?: Record<string, string>;
  people?: Record<string, string>;
  drafts?: Claim[];
}

const SELECT = `
  SELECT id, site, account, agent_id agentId, draft_id draftId, kind, target, person, text, stage, reason, url, at
  FROM account_book`;

const INSERT = `
  INSERT INTO account_book (site, account, agent_id, draft_id, kind, target, person, text, stage, at)
  VALUES (:site, :account, :agentId, :draftId, :kind, :target, :person, :text, :stage, :at)`;

const NAME_OF = 'SELECT name FROM account_names WHERE site = ? AND id = ?';
const NAMESAKE = 'SELECT 1 FROM account_names WHERE site = ? AND name = ?';
const RECORD_NAME = `
  INSERT INTO account_names (site, id, name) VALUES (?, ?, ?)
  ON CONFLICT (site, id) DO UPDATE SET name = excluded.name`;

const KEEPS_AWAY = `
  at > ?3 AND draft_id <> ?4 AND stage <> 'refused' AND (stage <> 'taken' OR at > ?5)
  AND (account IN (?6, '') OR ?6 = '')`;

const TARGET_HOLDER = `${SELECT} WHERE site = ?1 AND target = ?2 AND ${KEEPS_AWAY} LIMIT 1`;
const PERSON = `${SELECT} WHERE site = ?1 AND person = ?2 AND ${KEEPS_AWAY}`;
const WRITTEN_TO = `${PERSON} AND kind = 'message' LIMIT 1`;
const ANSWERED = `${PERSON} AND kind <> 'message' LIMIT 1`;
/**
 * Leaves out answers from before this book existed. An approved draft may be from that time too, when the
 * rule was less strict.
 */
const ANSWERED_SINCE = `${PERSON} AND kind NOT IN ('message', '${EARLIER}') LIMIT 1`;
