// What LinkedIn says to one agent concerns every agent of the account.

import { RateLimitError } from '../../browser/browser.ts';
import type { LinkedInSafety } from '../../outreach/outreach.ts';
import { quietly } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';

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

/** Each further pause is longer, and the site says the same to every run until it is over. */
function pauseOnce(account: LinkedInAccount, reason: string): void {
  quietly('LinkedIn limits', () => {
    const { pausedReason, pausedClass } = account.load();
    if (!pausedReason || pausedClass === 'volume') account.pause(reason);
  });
}
