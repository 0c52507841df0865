// Until when an account of the user leaves its site alone, and why. A site limits the account, not the agent:
// the agent that hears of a limit enters it here, and every agent asks here before it goes there.

import type { LoginPlatform } from '../browser/browser.ts';
import { DAY, HOUR, MINUTE, type Ms, mayBeSamePerson } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { accountKey } from './handles.ts';

/** Google is searched without an account. */
export type RestingSite = LoginPlatform | 'google';

/** How long an account does nothing on a site that has limited or challenged it. */
export const SITE_RESTS: Record<RestingSite, Ms> = {
  facebook: 30 * MINUTE,
  google: 30 * MINUTE,
  instagram: HOUR,
  // LinkedIn has pauses of its own, each longer than the one before: `linkedin-pauses.ts`.
  linkedin: 0,
  reddit: 30 * MINUTE,
  threads: 30 * MINUTE,
  twitter: 30 * MINUTE,
};

/** How long nothing is sent by itself after the site has ended a run. */
export const CALM = DAY;

/**
 * `limit`: the site wants less of the account, and no agent goes there. `calm`: the site has ended a run, and
 * nothing is sent there by itself. `unseen`: the last texts of the account were not seen to arrive.
 */
export type RestReason = 'limit' | 'calm' | 'unseen';

export interface Rest {
  until: Ms;
  why: RestReason;
}

interface SiteAccount {
  site: RestingSite;
  /** Empty where the account is not known: it may be any account of the site. */
  account: string;
}

interface RestServices {
  open(): Database;
  clock(): Ms;
  /** Until when the account rests because of its last texts; in the past when it does not. */
  unseenUntil(site: string, account: string): Ms;
}

export function createRests({ open, clock, unseenUntil }: RestServices) {
  function enter({ site, account }: SiteAccount, why: RestReason, until: Ms): Ms {
    open().run(ENTER, site, accountKey(account), why, clock(), until);
    return until;
  }

  return {
    /** The site has limited or challenged the account. Returns until when it rests. */
    heedLimit: (of: SiteAccount): Ms => enter(of, 'limit', clock() + SITE_RESTS[of.site]),

    /** The site has ended a run of the account. */
    keepCalm: (of: SiteAccount, until = clock() + CALM): Ms => enter(of, 'calm', until),

    isCalmAnywhere: (): boolean =>
      open().get(`SELECT 1 FROM account_rests WHERE why = 'calm' AND until > ?`, clock()) !== undefined,

    /** The longest rest that the account has now for one of these reasons. */
    restOf(site: string, account: string, reasons: readonly RestReason[]): Rest | undefined {
      const rests: Rest[] = open()
        .all<Rest & { account: string }>(CURRENT, site, clock())
        .filter((rest) => isSame(site, rest.account, accountKey(account)))
        .map(({ why, until }) => ({ why, until }));
      if (reasons.includes('unseen')) rests.push({ why: 'unseen', until: unseenUntil(site, account) });
      return rests
        .filter(({ why, until }) => reasons.includes(why) && until > clock())
        .sort((one, other) => other.until - one.until)
        .at(0);
    },
  };
}

/** Rests that began while the clock was ahead begin now: else they would last until that day. */
export function moveRests(db: Database, now: Ms): void {
  db.run('UPDATE account_rests SET until = until - at + ?1, at = ?1 WHERE at > ?1', now);
}

/** On some sites people go by full names, which agents write in several ways, or by a profile number. */
function isSame(site: string, one: string, other: string): boolean {
  if (!one || !other || one === other) return true;
  if (site !== 'facebook' && site !== 'linkedin') return false;
  return /^\d+$/.test(one) || /^\d+$/.test(other) || mayBeSamePerson(one, other);
}

const ENTER = `
  INSERT INTO account_rests (site, account, why, at, until) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (site, account, why) DO UPDATE SET at = excluded.at, until = excluded.until`;

const CURRENT = 'SELECT account, why, until FROM account_rests WHERE site = ? AND until > ?';
