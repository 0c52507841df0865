// Loaded by the thread that writes the activity log, which copies from here what was sent.

import { openEmailStore } from './store.ts';

export const openSentEmails = (userDataDir: string) => openEmailStore(userDataDir, { readOnly: true });
