// The daily allowance of the hosted model. Checked before work that would be useless without the model.

import type { Session } from '../store/store.ts';

/** The used and the allowed amount, if nothing is left; undefined when work can continue. */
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
    // Work continues if the check fails, since the model itself also refuses when nothing is left.
    const { message } = error as Error;
    console.warn(`[tarvo-ai] pre-run limit check failed; deferring to /llm/complete: ${message}`);
    return undefined;
  }
}
