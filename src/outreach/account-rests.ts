// Pauses of accounts: until when an account of the user must stay away from its site, and why. Sites limit
// accounts, not agents. So an agent that runs into a limit stores it here, and every agent checks this before
// it uses the site.

import type { LoginPlatform } from '../browser/browser.ts';
import { DAY, HOUR, MINUTE, type Ms, mayBeSamePerson } from '../shared/shared.ts';
import type { Database } from '../store/store.ts';
import { accountKey } from './handles.ts';

/** Google is used without an account, but it can ask for a rest too. */
export type RestingSite = LoginPlatform | 'google';

/** How long an account stays away from a site that has limited or challenged it. */
export const SITE_RESTS: Record<RestingSite, Ms> = {
  facebook: 30 * MINUTE,
  google: 30 * MINUTE,
  instagram: HOUR,
  // LinkedIn has its own rests, which get longer each time: see `linkedin-pauses.ts`.
  linkedin: 0,
  reddit: 30 * MINUTE,
  threads: 30 * MINUTE,
  twitter: 30 * MINUTE,
};

/** How long nothing is sent automatically after the site has ended a run with a limit. */
export const AUTO_SENDING_PAUSE_MS = DAY;

/**
 * `limit`: the site has limited the account, and no agent uses it. `calm`: the site has ended a run, and
 * nothing is sent automatically. `unseen`: the account's last texts did not appear on the site.
 */
export type RestReason = 'limit' | 'calm' | 'unseen';

export interface Rest {
  until: Ms;
  why: RestReason;
}

interface SiteAccount {
  site: RestingSite;
  /** Empty when the account is unknown. It then matches every account of the site. */
  account: string;
}

interface RestServices {
  open(): Database;
  clock(): Ms;
  /** Until when the account rests because its last texts did not appear; in the past when it does not. */
  unseenUntil(site: string, account: string): Ms;
}

export function createRests({ open, clock, unseenUntil }: RestServices) {
  function record({ site, account }: SiteAccount, why: RestReason, until: Ms): Ms {
    open().run(RECORD_REST, site, accountKey(account), why, clock(), until);
    return until;
  }

  return {
    /** Call this when the site has limited or challenged the account. Returns the end of the rest. */
    recordSiteLimit: (of: SiteAccount): Ms => record(of, 'limit', clock() + SITE_RESTS[of.site]),

    /** Call this when the site has ended a run with a limit. */
    pauseAutoSending: (of: SiteAccount, until = clock() + AUTO_SENDING_PAUSE_MS): Ms =>
      record(of, 'calm', until),

    isAutoSendingPaused: (): boolean =>
      open().get(`SELECT 1 FROM account_rests WHERE why = 'calm' AND until > ?`, clock()) !== undefined,

    /** The longest current rest of the account for one of these reasons. */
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

/**
 * Compares names loosely, since some sites use full names, which agents write in several ways, or profile
 * numbers.
 */
function isSame(site: string, one: string, other: string): boolean {
  if (!one || !other || one === other) return true;
  if (site !== 'facebook' && site !== 'linkedin') return false;
  return /^\d+$/.test(one) || /^\d+$/.test(other) || mayBeSamePerson(one, other);
}

const RECORD_REST = `
  INSERT INTO account_rests (site, account, why, at, until) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (site, account, why) DO UPDATE SET at = excluded.at, until = excluded.until, was_at = NULL`;

const CURRENT = 'SELECT account, why, until FROM account_rests WHERE site = ? AND until > ?';
