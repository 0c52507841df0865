// If LinkedIn limits one agent, this applies to all agents of the account.

import { RateLimitError } from '../../browser/browser.ts';
import { ACCOUNT_RESTS, type PageWork } from '../../engine/engine.ts';
import type { LinkedInSafety } from '../../outreach/outreach.ts';
import { type PauseClass, tryOrLog } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { waitForLogin } from './login.ts';

export type LinkedInAccount = Pick<LinkedInSafety, 'load' | 'pause'>;

/**
 * Runs the task. If LinkedIn restricts or limits the account during the task, all agents of the account
 * pause.
 */
export async function withLinkedInLimits<T>(account: LinkedInAccount, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof linkedin.RestrictionError) recordRestriction(account, error);
    if (error instanceof RateLimitError) pauseOnce(account, 'throttle', 'LinkedIn rate limit detected');
    throw error;
  }
}

/**
 * Why agents stay away from LinkedIn now, as a line for the user. If only invitations are paused, everything
 * else continues.
 */
export function linkedInRest(account: Pick<LinkedInAccount, 'load'>): string | undefined {
  const { pausedReason, pausedClass, pausedUntil } = account.load();
  if (!pausedReason || pausedClass === 'volume') return undefined;
  const until = pausedUntil && ` until ${new Date(pausedUntil).toLocaleString()}`;
  return `All LinkedIn automation rests${until ?? ''}: ${pausedReason}.`;
}

/**
 * Runs a task that sends or searches on LinkedIn. Throws while the account rests, and checks after the task
 * whether LinkedIn has restricted it.
 */
export function onLinkedIn<T>(
  account: LinkedInAccount,
  { page }: Pick<PageWork, 'page'>,
  task: () => Promise<T>,
): Promise<T> {
  const look = async () => {
    // A login page is no restriction: the user has to log in.
    const phrase = linkedin.isLoginPage(page) ? undefined : await linkedin.readRestriction(page);
    return phrase && new linkedin.RestrictionError(phrase);
  };
  return withLinkedInLimits(account, async () => {
    const rest = linkedInRest(account);
    if (rest) throw new SendError(rest, ACCOUNT_RESTS);
    try {
      const result = await task();
      const restriction = await look().catch(() => undefined);
      if (restriction) recordRestriction(account, restriction);
      return result;
    } catch (error) {
      throw (await look().catch(() => undefined)) ?? error;
    }
  });
}

/** Like `waitForLogin`, but a security check that the user did not pass in time counts as a restriction. */
export async function waitForLinkedIn(work: PageWork): Promise<boolean> {
  const { page, config } = work;
  if (await waitForLogin(work, 'linkedin')) return true;
  const isCheck = new URL(page.url()).pathname.startsWith('/checkpoint/');
  const phrase = isCheck && !config.shouldStop?.() && (await linkedin.readRestriction(page));
  if (phrase) throw new linkedin.RestrictionError(phrase);
  return false;
}

const recordRestriction = (account: LinkedInAccount, { ofInvitations, message }: linkedin.RestrictionError) =>
  pauseOnce(account, ofInvitations ? 'volume' : 'challenge', message);

/** Kinds of pauses, the most serious last. A pause never replaces a more serious one. */
const CLASSES: PauseClass[] = ['volume', 'throttle', 'challenge'];

/**
 * Pauses the account once for each restriction: every run sees the same one, and each further pause would be
 * longer.
 */
function pauseOnce(account: LinkedInAccount, which: PauseClass, reason: string): void {
  tryOrLog('LinkedIn limits', () => {
    const { pausedReason, pausedClass } = account.load();
    const gravity = (name: PauseClass | null) => (name ? CLASSES.indexOf(name) : -1);
    if (!pausedReason || gravity(which) > gravity(pausedClass)) account.pause(which, reason);
  });
}
