// Addresses that the user has added to those that never get an e-mail.

import { isSuppressed, parseProfileUrl } from '../../outreach/outreach.ts';
import { EMAIL_SYNTAX, type Handlers, orRefusal } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { type EmailStore, normEmail } from '../store/store.ts';

export function suppressionRequests(
  host: Pick<Host, 'emit'> & { store: Pick<Host['store'], 'loadDefaults'> },
  db: EmailStore,
): Handlers {
  return {
    'email-list-suppression': orRefusal(() => ({ ok: true, entries: db.listSuppression() }), { entries: [] }),
    'email-add-suppression': orRefusal(({ email }) => {
      // Only whole addresses: an entry such as "@acme.com" would have no effect.
      if (!EMAIL_SYNTAX.test(normEmail(email))) {
        return { ok: false, code: 'invalid', error: 'Enter a valid email address.' };
      }
      // Planned e-mails to this address are cancelled. Otherwise they would be sent if the address is removed
      // from the list one day.
      if (db.neverWriteTo(email) > 0) {
        host.emit('outreach-email-updated', {});
        host.emit('calendar-updated', {});
      }
      return { ok: true };
    }),
    'email-remove-suppression': orRefusal(({ email }) => {
      db.removeSuppression(email);
      const { linkedinSuppression } = host.store.loadDefaults();
      const isOnLinkedinList = db
        .linkedinProfilesOf(email)
        .some((url) => isSuppressed(parseProfileUrl(url), linkedinSuppression));
      return { ok: true, isOnLinkedinList };
    }),
  };
}
