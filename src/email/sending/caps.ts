// How many e-mails a mailbox may send in a day. A new mailbox begins with a few, since providers block those
// that send many at once.

import { DAY, type EmailAccount } from '../../shared/shared.ts';

type Capped = Pick<EmailAccount, 'daily_cap' | 'warmup_started_at'>;

/** The daily limits of a new mailbox, each valid until this number of days after its first e-mail. */
const WARM_UP = [
  { days: 3, cap: 10 },
  { days: 7, cap: 20 },
  { days: 14, cap: 40 },
  { days: 21, cap: 75 },
];

function warmupCap({ daily_cap: cap, warmup_started_at: start }: Capped, now = Date.now()): number {
  if (!start) return WARM_UP[0].cap;
  const day = Math.floor((now - Date.parse(start)) / DAY) + 1;
  return WARM_UP.find(({ days }) => day <= days)?.cap ?? cap;
}

/** The message for a mailbox that has sent its e-mails for today. */
export const capReached = (account: Capped & Pick<EmailAccount, 'from_email'>): string =>
  `Daily send cap reached for ${limitOf(account)}`;

export const limitOf = (account: Capped & Pick<EmailAccount, 'from_email'>): string =>
  `${account.from_email} (${effectiveCap(account)}/day)`;

export function effectiveCap(account: Capped, now = Date.now()): number {
  return Math.min(account.daily_cap, warmupCap(account, now));
}
