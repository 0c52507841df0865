// An e-mail database for one test, with some default content.

import { onTestFinished } from 'vitest';
import { type EmailDraftInput, type EmailStore, openEmailStore } from '../../../src/email/store/store.ts';
import { temporaryFolder } from '../../outreach/temporary.ts';

export { at, temporaryFolder } from '../../outreach/temporary.ts';
export { MAILBOX } from './mailbox.ts';

export function temporaryEmails(folder = temporaryFolder()): EmailStore {
  const store = openEmailStore(folder);
  onTestFinished(store.close);
  return store;
}

/** Creates a campaign of agent "a" with the default sequence, and functions to write to people in it. */
export function campaignIn(store: EmailStore, name = 'Potters') {
  const campaignId = store.createCampaign({ agentId: 'a', name });
  const draft = (email: string | null, more: Partial<EmailDraftInput> = {}) => {
    const prospectId = more.prospectId ?? store.upsertProspect({ email, name: 'Bo' });
    const id = store.insertDraft({
      campaignId,
      agentId: 'a',
      subject: 'Pots',
      bodyText: 'Hello',
      ...more,
      prospectId,
    });
    return { id, prospectId };
  };
  return {
    campaignId,
    draft,
    send(email: string, more: Partial<EmailDraftInput> = {}) {
      const message = draft(email, more);
      store.setStatus(message.id, 'sending', { messageIdHeader: `<${message.id}@shop.example>` });
      store.setStatus(message.id, 'sent');
      return message;
    },
  };
}
