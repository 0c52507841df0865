// Reads a business's site that answers every address with the same page.

import type { ResearchContext } from '../../../src/agents/email-outreach/candidate.ts';
import { ownWords } from '../../../src/agents/email-outreach/dossier.ts';
import { findContacts } from '../../../src/agents/email-outreach/people/contacts.ts';

export async function readSite(page: string): Promise<void> {
  const context = {
    httpsGetText: async () => page,
    cacheGet: () => null,
    cacheSet() {},
    hasNetwork: async () => false,
    unanswered() {},
  } as Partial<ResearchContext> as ResearchContext;
  await findContacts('hostile.example', context);
  await ownWords('hostile.example', context);
}
