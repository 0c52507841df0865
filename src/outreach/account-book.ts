// The one book of what leaves the user's accounts, over all agents and all ways out: whom and what a text answers, its
// words as they were sent, and how far it came. Limits, rests and the question whether somebody is answered already read
// from here. What nobody saw arrive stays in it as if it had: only the site's own refusal proves that nothing is out.

import { DAY, HOUR, type Ms } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { createRests, moveRests } from './account-rests.ts';
import type { Connection } from './connection.ts';
import { accountKey } from './handles.ts';

/**
 * `taken` by a draft that waits; `released` right before the key that sends, and under way from then on; `unknown` when
 * nobody can tell what became of it. `refused` by the site: it is not out.
 */
export type Stage = 'taken' | 'released' | 'confirmed' | 'refused' | 'unknown';

export interface Claim {
  /** Whose login it is: the key of the site, not of the kind of agent. */
  site: string;
  /** Empty where nobody knows it: that may be any account of the site. */
  account: string;
  agentId: string;
  /** The draft; a text that a run writes has an id of its own. */
  draftId: string;
  kind: 'post' | 'reply' | 'message' | typeof EARLIER;
  /** The post or comment that is answered, or the place where a post stands, under the site's own key. */
  target?: string;
  /** So long it is left alone after that; absent: for good. */
  targetRest?: number;
  /** Only where the site gives everybody a name of their own. What is written to them alone is another matter than answers. */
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
  /** As it was sent. */
  text: string | null;
  stage: Stage;
  /** Why it was refused, or is not known to be out, in a word. */
  reason: string | null;
  url: string | null;
  /** When it was taken or, from then on, released. */
  at: number;
}

/** The site took a text for that of a machine: twice in a row is enough. */
export const SUSPECTED = 'suspected';
/** Nobody could look for the text, or not far enough back: that says nothing about the account. */
export const UNSEARCHED = 'unsearched';
/** Nobody could look for the text, and the user was asked to do so. */
export const TOLD = 'told';

/** From before there was this book: it keeps others away, and counts for nothing else. */
const EARLIER = 'earlier';

const REST_AFTER_UNSEEN = 6 * HOUR;
/** A draft that was turned down, or forgotten, does not hold its post for ever. */
const TAKEN_FOR = 7 * DAY;

export type AccountBook = ReturnType<typeof createAccountBook>;

export function createAccountBook({ getDb }: Pick<Connection, 'getDb'>, clock = () => Date.now()) {
  let tidied: Database | undefined;
  let lastLook: Ms = 0;

  /** What was under way when the application ended may be out. */
  function open(): Database {
    const db = getDb();
    const now = clock();
    if (tidied !== db || now < lastLook) {
      // The clock was ahead, and what was entered then would hold the account back until that day.
      db.run('UPDATE account_book SET at = ? WHERE at > ?', now, now);
      moveRests(db, now);
    }
    lastLook = now;
    if (tidied !== db) {
      db.run(`UPDATE account_book SET stage = 'unknown', reason = 'interrupted' WHERE stage = 'released'`);
      // Some of it may be lost: agents remember whom they answered, too.
      if (db.beganAnewAt > performance.timeOrigin) db.run('DELETE FROM account_book_agents');
      tidied = db;
    }
    return db;
  }

  /** Who answers the post or the person; drafts that only wait are passed over with `onlySent`. */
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
   * So long the account is left alone when its last two texts were not seen to arrive, or were taken for those of a machine.
   * Where nobody knows the account, those of the site count.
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

  /** Keeps everybody else of the account away from what a draft answers; false when somebody was first. */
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

    /** Drafts that nobody is going to send any more: what they answer is free again, unless one has left already. */
    giveBack(draftIds: string[]): void {
      open().transaction(() => {
        for (const draftId of draftIds) {
          open().run(`DELETE FROM account_book WHERE draft_id = ? AND stage = 'taken'`, draftId);
        }
      });
    },

    /** As whom a draft was written; undefined when nobody took anything for it. */
    accountOf: (draftId: string): string | undefined => lastOf(draftId, `'taken'`)?.account || undefined,

    /** A draft has got other words, as the account that the agent's settings name now. */
    writtenAnew(draftId: string, account: string): void {
      open().run(
        `UPDATE account_book SET account = ? WHERE draft_id = ? AND stage = 'taken' AND account <> ''`,
        accountKey(account),
        draftId,
      );
    },

    /**
     * Enters right before the key that sends what leaves now. Undefined when the account answers the post or the person
     * by now.
     */
    release(claim: Claim, text: string, options?: { onlySent?: boolean }): number | undefined {
      return open().transaction(() => {
        // What the draft has taken stays its own: the site may refuse it, and then it waits on.
        return holderOf(claim, options) ? undefined : insert(claim, 'released', text);
      });
    },
    /** What became of it. */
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

    /** The last attempt to send this draft that the site did not refuse, with the words of that time. */
    attemptAt: (draftId: string): BookEntry | undefined =>
      lastOf(draftId, `'released', 'confirmed', 'unknown'`),

    /** What has left the accounts, in the words of that time. */
    latestTexts: (count: number): string[] =>
      open()
        .all<{ text: string }>(
          `SELECT text FROM account_book WHERE text IS NOT NULL AND stage <> 'refused' ORDER BY id DESC LIMIT ?`,
          count,
        )
        .map(({ text }) => text),

    /** Counted from local midnight, and whatever nobody saw arrive among them. */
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

    /** Agents have worked without this book again: what they remember is taken over anew. */
    forgetAdopted(): void {
      open().transaction(() => {
        open().run(`DELETE FROM account_book WHERE draft_id = agent_id || '-${EARLIER}'`);
        open().run('DELETE FROM account_book_agents');
      });
    },

    /**
     * Takes over what an agent remembers from the time before this book, once. `read` gives the posts and people that it
     * left alone from then on, with their times, and its drafts that waited already: what those answer is theirs.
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

/** By the site's key of the post, and by the person's name. */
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
/** What the user approves may be older than this book, when agents minded less whom the others had answered. */
const ANSWERED_SINCE = `${PERSON} AND kind NOT IN ('message', '${EARLIER}') LIMIT 1`;
