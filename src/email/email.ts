// E-mail outreach: mailboxes, campaigns and their sequences, what is sent, and what comes back. Each subject is a
// folder beside this file; here they get to know each other.

import type { TimedJob } from '../engine/engine.ts';
import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { openEmailStore } from './store/store.ts';

export type { EmailStore } from './store/store.ts';

export type Email = ReturnType<typeof createEmail>;

export function createEmail(host: Host) {
  const emailOutreachDb = openEmailStore(host.store.userDataDir);
  const handlers: Handlers[] = [];
  const jobs: TimedJob[] = [];
  return {
    emailOutreachDb,
    /** Address of the module through which another thread reads what was sent. */
    sentEmails: new URL('./store/sent-emails.ts', import.meta.url).href,
    handlers,
    jobs,
    /** Nothing more goes out for an agent that is gone. */
    forgetAgent(agentId: string): void {
      for (const { id } of emailOutreachDb.listCampaigns(agentId)) emailOutreachDb.deleteCampaign(id);
    },
  };
}
