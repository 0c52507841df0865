// The hosted model's allowance for the day, asked before work that would be in vain without it.

import type { Session } from '../store/store.ts';

/** What was used and what is allowed when nothing is left; undefined when work can go on. */
export async function usedUpQuota(
  session: Pick<Session, 'getStoredToken' | 'apiGet'>,
): Promise<{ used: number; cap: number } | undefined> {
  const token = session.getStoredToken();
  if (!token) return undefined;
  try {
    const { usedToday, dailyCap } = await session.apiGet('/llm/ping', token);
    const used = Number(usedToday);
    const cap = Number(dailyCap);
    return cap > 0 && Number.isFinite(cap) && used >= cap ? { used, cap } : undefined;
  } catch (error) {
    // The model itself refuses when nothing is left.
    const { message } = error as Error;
    console.warn(`[tarvo-ai] pre-run limit check failed; deferring to /llm/complete: ${message}`);
    return undefined;
  }
}
