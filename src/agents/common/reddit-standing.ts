// Stores the result of the daily check whether a Reddit account is old and trusted enough to write.

import { type AccountCheck, type AccountEligibility, DAY } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';

export const STANDING_HOLDS_MS = DAY;

/**
 * The result of today's check; undefined if a new check is necessary. A refused account is checked again when
 * the user starts a run, and one whose page did not load is checked at the next run.
 */
export function knownStanding(
  known: AccountCheck | null | undefined,
  account: string,
  { force }: { force: boolean },
): AccountEligibility | undefined {
  if (!known || isOfAnother(known, account) || known.result.reason === 'check-failed') return undefined;
  if (Date.now() - Date.parse(known.at) >= STANDING_HOLDS_MS) return undefined;
  return known.result.eligible || !force ? known.result : undefined;
}

export const isOfAnother = ({ name }: AccountCheck, account: string): boolean =>
  name !== undefined && name !== reddit.userName(account);
