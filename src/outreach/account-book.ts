// The one book of what leaves the user's accounts, over all agents and all ways out: whom and what a text
// answers, its words as they were sent, and how far it came. Limits, rests and the check whether a person is
// answered already read from here. A text that was never seen to arrive counts as sent: only the site's own
// refusal proves that it is not out.

import { DAY, HOUR, type Ms } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { createRests, moveRests } from './account-rests.ts';
import type { Connection } from './connection.ts';
import { accountKey } from './handles.ts';

/**
 * `taken` by a draft that waits; `released` right before the key that sends; `confirmed` when the text was
 * seen on the site; `unknown` when nobody can tell whether it is out; `refused` by the site: it is not out.
 */
export type Stage = 'taken' | 'released' | 'confirmed' | 'refused' | 'unknown';

export interface Claim {
  /** The site whose login sends the text, not the kind of agent. */
  site: string;
  /** Empty where the account is not known: it may be any account of the site. */
  account: string;
  agentId: string;
  /** The draft; a text that a run writes has an id of its own. */
  draftId: string;
  kind: 'post' | 'reply' | 'message' | typeof EARLIER;
  /** The post or comment that is answered, or the place where a post stands, under the site's own key. */
  target?: string;
  /** How long the target is left alone after the answer; absent: for good. */
  targetRest?: number;
  /** Set only where people have unique names. Messages to a person and public answers count apart. */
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
  /** The text as it was sent. */
  text: string | null;
  stage: Stage;
  /** Why the text was refused, or is not known to be out, in a word. */
  reason: string | null;
  url: string | null;
  /** When the text was taken, or released once it has been. */
  at: number;
}

/** The site took the text for that of a machine: two such texts in a row make the account rest. */
export const SUSPECTED = 'suspected';
/** The text could not be looked for, or not far enough back: that says nothing about the account. */
export const UNSEARCHED = 'unsearched';
/** The text could not be looked for, and the user was asked to do so. */
export const TOLD = 'told';

/** An answer from before there was this book: it keeps others away, and counts for nothing else. */
const EARLIER = 'earlier';

const REST_AFTER_UNSEEN = 6 * HOUR;
/** How long a draft holds its post, in case it was turned down or forgotten. */
const TAKEN_FOR = 7 * DAY;

export type AccountBook = ReturnType<typeof createAccountBook>;

export function createAccountBook({ getDb }: Pick<Connection, 'getDb'>, clock = () => Date.now()) {
  let tidied: Database | undefined;
  let lastLook: Ms = 0;

  /** Opens the book. Texts under way when the application ended may be out: they become `unknown`. */
  function open(): Database {
    const db = getDb();
    const now = clock();
    if (tidied !== db || now < lastLook) {
      // Entries from a time when the clock was ahead would hold the account back until that day.
      db.run('UPDATE account_book SET at = ? WHERE at > ?', now, now);
      moveRests(db, now);
    }
    lastLook = now;
    if (tidied !== db) {
      db.run(`UPDATE account_book SET stage = 'unknown', reason = 'interrupted' WHERE stage = 'released'`);
      // A new file has lost entries, so what the agents themselves remember is taken over again.
      if (db.beganAnewAt > performance.timeOrigin) db.run('DELETE FROM account_book_agents');
      tidied = db;
    }
    return db;
  }

  /** The entry that answers the post or the person; with `onlySent`, drafts that only wait do not count. */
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
   * Until when the account rests because its last two texts were not seen to arrive, or were taken for those
   * of a machine. Where the account is not known, all texts of the site count.
   */
  function unseenUntil(site: string, account: string): Ms {
    const [latest, other] = open().all<Pick<BookEntry, 'account' | 'stage' | 'at'>>(
      `SELECT account, stage, at FROM account_book
       WHERE site = ? AND account ${account ? '=' : '>='} ? AND kind <> '${EARLIER}' AND (stage IN ('confirmed', 'unknown') OR reason = '${SUSPECTED}') AND coalesce(reason, '') NOT IN ('${UNSEARCHED}', '${TOLD}')
       ORDER BY at DESC, id DESC LIMIT 2`,
      site,
      accountKey(account),
    );
    const isLost = (one?: typeof latest) => one !== undefined && one.stage !== 'confirmed';
    const isAgain = isLost(latest) && isLost(other) && latest.account === other.account;
    return isAgain ? latest.at + REST_AFTER_UNSEEN : 0;
  }

  /** Reserves for a draft what it answers, within its account; false when another text was first. */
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

    /** Frees what drafts would have answered that will not be sent, unless a text has left already. */
    giveBack(draftIds: string[]): void {
      open().transaction(() => {
        for (const draftId of draftIds) {
          open().run(`DELETE FROM account_book WHERE draft_id = ? AND stage = 'taken'`, draftId);
        }
      });
    },

    /** The account for which a draft was written; undefined when the draft has reserved nothing. */
    accountOf: (draftId: string): string | undefined => lastOf(draftId, `'taken'`)?.account || undefined,

    /** A draft was rewritten for the account that the agent's settings name now. */
    writtenAnew(draftId: string, account: string): void {
      open().run(
        `UPDATE account_book SET account = ? WHERE draft_id = ? AND stage = 'taken' AND account <> ''`,
        accountKey(account),
        draftId,
      );
    },

    /**
     * Enters a text right before the key that sends it. Undefined when the account has answered the post or
     * the person meanwhile.
     */
    release(claim: Claim, text: string, options?: { onlySent?: boolean }): number | undefined {
      return open().transaction(() => {
        // The draft's reservation stays: if the site refuses the text, the draft waits on.
        return holderOf(claim, options) ? undefined : insert(claim, 'released', text);
      });
    },
    /** Enters what became of a released text. */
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

    /** The last attempt to send this draft that the site did not refuse, with the text as it was then. */
    attemptAt: (draftId: string): BookEntry | undefined =>
      lastOf(draftId, `'released', 'confirmed', 'unknown'`),

    /** The latest texts that left the accounts, as they were sent. */
    latestTexts: (count: number): string[] =>
      open()
        .all<{ text: string }>(
          `SELECT text FROM account_book WHERE text IS NOT NULL AND stage <> 'refused' ORDER BY id DESC LIMIT ?`,
          count,
        )
        .map(({ text }) => text),

    /** Counted from local midnight, including texts that were never seen to arrive. */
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

    /** Agents have worked without this book again: what they remember must be taken over anew. */
    forgetAdopted(): void {
      open().transaction(() => {
        open().run(`DELETE FROM account_book WHERE draft_id = agent_id || '-${EARLIER}'`);
        open().run('DELETE FROM account_book_agents');
      });
    },

    /**
     * Takes over, once, what an agent remembers from the time before this book. `read` returns the posts and
     * people that it answered, with the times, and the drafts that waited already, which keep what they
     * answer.
     */
    adopt(claim: Pick<Claim, 'site' | 'account' | 'agentId'>, read: () => Remembered): void {
      const known = open().get('SELECT 1 FROM account_book_agents WHERE agent_id = ?', claim.agentId);
      if (known) return;
      open().transaction(() => {
        const { targets = {}, people = {}, drafts = [] } = read();
        const earlier = { ...claim, draftId: `${claim.agentId}-${EARLIER}`, kind: EARLIER } as const;
        const enter = (who: Pick<Claim, 'target' | 'person'>, at: string) =>
          insert({ ...earlier, ...who }, 'confirmed', null, Date.parse(at) || clock());
        const drafted = new Set(drafts.map(({ target }) => target));
        for (const [target, at] of Object.entries(targets)) if (!drafted.has(target)) enter({ target }, at);
        for (const [person, at] of Object.entries(people)) enter({ person }, at);
        for (const draft of drafts) if (!lastOf(draft.draftId, `'taken'`)) insert(draft, 'taken', null);
        open().run('INSERT INTO account_book_agents (agent_id) VALUES (?)', claim.agentId);
      });
    },
  };
}

/** Times by the site's key of the post, and by the person's name. */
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

const KEEPS_AWAY = `
  at > ?3 AND draft_id <> ?4 AND stage <> 'refused' AND (stage <> 'taken' OR at > ?5)
  AND (account IN (?6, '') OR ?6 = '')`;

const TARGET_HOLDER = `${SELECT} WHERE site = ?1 AND target = ?2 AND ${KEEPS_AWAY} LIMIT 1`;
const PERSON = `${SELECT} WHERE site = ?1 AND person = ?2 AND ${KEEPS_AWAY}`;
const WRITTEN_TO = `${PERSON} AND kind = 'message' LIMIT 1`;
const ANSWERED = `${PERSON} AND kind <> 'message' LIMIT 1`;
/** Leaves out answers from before this book, which agents heeded less: an approved draft may be that old. */
const ANSWERED_SINCE = `${PERSON} AND kind NOT IN ('message', '${EARLIER}') LIMIT 1`;
