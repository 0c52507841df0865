// For the thread of the activity log, which copies sent e-mails from this database.

import { openEmailStore } from './store.ts';

export const openSentEmails = (userDataDir: string) => openEmailStore(userDataDir, { readOnly: true });
