// Logins that mail servers refuse. Many refusals lock a mailbox, also for the user's own mail program. But a server
// may refuse a login by mistake, so it is tried again: after an hour, and after a day. Then only the user can end it.

import { DAY, HOUR, type Ms } from '../shared/shared.ts';

const RESTS: { ms: Ms; again: string }[] = [
  { ms: HOUR, again: 'after an hour' },
  { ms: DAY, again: 'after a day' },
];
const NEVER = { ms: Number.POSITIVE_INFINITY, again: 'once its login is changed' };

interface Refusal {
  login: string;
  /** What the user is told. */
  reason: string;
  count: number;
  until: Ms;
  again: string;
}

/** `login` is a text that changes with the user's login. A new one has not been refused yet. */
export function createRefusedLogins() {
  const refusals = new Map<string, Refusal>();
  const find = (mailboxId: string, login: string) => {
    const refusal = refusals.get(mailboxId);
    return refusal?.login === login ? refusal : undefined;
  };
  return {
    record(mailboxId: string, login: string, reason: string): void {
      const known = find(mailboxId, login);
      // The user has tried it in between.
      if (known && known.until > Date.now()) return;
      const count = (known?.count ?? 0) + 1;
      const { ms, again } = RESTS[count - 1] ?? NEVER;
      refusals.set(mailboxId, { login, reason, count, until: Date.now() + ms, again });
    },
    /** Call this when the login has worked. */
    forget: (mailboxId: string): void => void refusals.delete(mailboxId),
    /** Why the login is refused; undefined if it is not, or if that is not known. */
    reasonFor: (mailboxId: string, login: string): string | undefined => find(mailboxId, login)?.reason,
    /** When the login is tried again, for the user; undefined if it may be tried now. */
    restOf(mailboxId: string, login: string): string | undefined {
      const refusal = find(mailboxId, login);
      return refusal && refusal.until > Date.now() ? refusal.again : undefined;
    },
  };
}
