// What LinkedIn says to one agent concerns every agent of the account.

import { RateLimitError } from '../../browser/browser.ts';
import { ACCOUNT_RESTS, type PageWork } from '../../engine/engine.ts';
import { classifyPause, type LinkedInSafety } from '../../outreach/outreach.ts';
import { quietly } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { waitForLogin } from './login.ts';

export type LinkedInAccount = Pick<LinkedInSafety, 'load' | 'pause'>;

/** When the site restricts the account or loses its patience meanwhile, messages and invitations wait as well. */
export async function heedLinkedIn<T>(account: LinkedInAccount, task: () => Promise<T>): Promise<T> {
  try {
    return await task();
  } catch (error) {
    if (error instanceof linkedin.RestrictionError) pauseOnce(account, error.message);
    if (error instanceof RateLimitError) pauseOnce(account, 'LinkedIn rate limit detected');
    throw error;
  }
}

/** Why agents leave the site alone now, for the user. While only invitations rest, all else goes on. */
export function linkedInRest(account: Pick<LinkedInAccount, 'load'>): string | undefined {
  const { pausedReason, pausedClass, pausedUntil } = account.load();
  if (!pausedReason || pausedClass === 'volume') return undefined;
  const until = pausedUntil && ` until ${new Date(pausedUntil).toLocaleString()}`;
  return `All LinkedIn automation rests${until ?? ''}: ${pausedReason}.`;
}

/**
 * For what sends something there, or looks for it: does nothing while the account rests, and hears what the site says of
 * the account right after it.
 */
export function onLinkedIn<T>(
  account: LinkedInAccount,
  { page }: Pick<PageWork, 'page'>,
  task: () => Promise<T>,
): Promise<T> {
  const look = async () => {
    // What a login page asks for is up to the user.
    const phrase = linkedin.isLoginPage(page) ? undefined : await linkedin.readRestriction(page);
    return phrase && new linkedin.RestrictionError(phrase);
  };
  return heedLinkedIn(account, async () => {
    const rest = linkedInRest(account);
    if (rest) throw new SendError(rest, ACCOUNT_RESTS);
    try {
      const result = await task();
      const restriction = await look().catch(() => undefined);
      if (restriction) pauseOnce(account, restriction.message);
      return result;
    } catch (error) {
      throw (await look().catch(() => undefined)) ?? error;
    }
  });
}

/** Like `waitForLogin`. A check of the account that nobody passed in time restricts it. */
export async function waitForLinkedIn(work: PageWork): Promise<boolean> {
  const { page, config } = work;
  if (await waitForLogin(work, 'linkedin')) return true;
  const isCheck = new URL(page.url()).pathname.startsWith('/checkpoint/');
  const phrase = isCheck && !config.shouldStop?.() && (await linkedin.readRestriction(page));
  if (phrase) throw new linkedin.RestrictionError(phrase);
  return false;
}

/** A later one ends a graver one for nobody. */
const CLASSES = ['volume', 'throttle', 'challenge'] as const;

/** Each further pause is longer, and the site says the same to every run until it is over. */
function pauseOnce(account: LinkedInAccount, reason: string): void {
  quietly('LinkedIn limits', () => {
    const { pausedReason, pausedClass } = account.load();
    const gravity = (name: (typeof CLASSES)[number] | null) => (name ? CLASSES.indexOf(name) : -1);
    if (!pausedReason || gravity(classifyPause(reason)) > gravity(pausedClass)) account.pause(reason);
  });
}
