import { DAY, HOUR } from '../../../shared/shared.ts';

/** Such as "in 3 hours" or "2 days ago"; `unknown` when there is no time. */
export function relativeWatchTime(at: string | null | undefined, unknown = 'Not checked yet'): string {
  const time = Date.parse(at ?? '');
  if (Number.isNaN(time)) return unknown;
  const distance = time - Date.now();
  const isAhead = distance > 0;
  const far = Math.abs(distance);
  const round = isAhead ? Math.ceil : Math.floor;
  const text =
    far < HOUR ? 'under 1 hour' : far < DAY ? `${round(far / HOUR)} hours` : `${round(far / DAY)} days`;
  return isAhead ? `in ${text}` : `${text} ago`;
}
