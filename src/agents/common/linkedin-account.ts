// What LinkedIn says to one agent concerns every agent of the account.

import { RateLimitError } from '../../browser/browser.ts';
import type { PageWork } from '../../engine/engine.ts';
import type { LinkedInSafety } from '../../outreach/outreach.ts';
import { quietly } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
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

/** Like `waitForLogin`. A check of the account that nobody passed in time restricts it. */
export async function waitForLinkedIn(work: PageWork): Promise<boolean> {
  const { page, config } = work;
  if (await waitForLogin(work, 'linkedin')) return true;
  const isCheck = new URL(page.url()).pathname.startsWith('/checkpoint/');
  const phrase = isCheck && !config.shouldStop?.() && (await linkedin.readRestriction(page));
  if (phrase) throw new linkedin.RestrictionError(phrase);
  return false;
}

/** Each further pause is longer, and the site says the same to every run until it is over. */
function pauseOnce(account: LinkedInAccount, reason: string): void {
  quietly('LinkedIn limits', () => {
    const { pausedReason, pausedClass } = account.load();
    if (!pausedReason || pausedClass === 'volume') account.pause(reason);
  });
}
