// People who ask by e-mail to be left alone get no messages on LinkedIn either. Only the user's own lists
// tell for certain who they are there.

import { quietly } from '../../shared/shared.ts';
import { isoTime } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

export interface OtherSites {
  /** Puts the profile at an address on the user's do-not-contact list. */
  neverOnLinkedin(url: string, name?: string): unknown;
}

/** To be called whenever something has come in. */
export function leaveAlone(db: Pick<EmailStore, 'profilesOfOptedOut'>, { neverOnLinkedin }: OtherSites) {
  let since = isoTime();
  return () =>
    quietly('the do-not-contact list', () => {
      const now = isoTime();
      for (const { url, name } of db.profilesOfOptedOut(since)) neverOnLinkedin(url, name ?? undefined);
      since = now;
    });
}
