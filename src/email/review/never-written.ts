// The user's own additions to the addresses that never get an e-mail.

import { EMAIL_SYNTAX, type Handlers, orRefusal } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore } from '../store/store.ts';

export function suppressionRequests(host: Pick<Host, 'emit'>, db: EmailStore): Handlers {
  return {
    'email-list-suppression': orRefusal(() => ({ ok: true, entries: db.listSuppression() }), { entries: [] }),
    'email-add-suppression': orRefusal(({ email }) => {
      // "@acme.com" would stand there and keep nobody at Acme from getting e-mails.
      if (!EMAIL_SYNTAX.test(email.trim())) return { ok: false, error: 'Enter a valid email address.' };
      // Planned e-mails are stopped, or they would leave once the address is off the list, however late.
      if (db.neverWriteTo(email) > 0) {
        host.emit('outreach-email-updated', {});
        host.emit('calendar-updated', {});
      }
      return { ok: true };
    }),
    'email-remove-suppression': orRefusal(({ email }) => {
      db.removeSuppression(email);
      return { ok: true };
    }),
  };
}
