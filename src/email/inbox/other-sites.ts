// People who opt out by e-mail get no messages on LinkedIn either. Their profile is only known for certain if
// the user's own lists contain it.

import { tryOrLog } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

export interface OtherSites {
  /** Puts the profile with this address on the user's do-not-contact list. */
  neverOnLinkedin(url: string, name?: string): unknown;
}

/** Call this whenever new mail has been read. */
export function leaveAlone(db: Pick<EmailStore, 'profilesOfOptedOut'>, { neverOnLinkedin }: OtherSites) {
  let since = isoTime();
  return () =>
    tryOrLog('the do-not-contact list', () => {
      const now = isoTime();
      for (const { url, name } of db.profilesOfOptedOut(since)) neverOnLinkedin(url, name ?? undefined);
      since = now;
    });
}
