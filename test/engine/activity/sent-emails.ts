// A stand-in for the e-mail database, in a module that the reading thread loads by its address.

import type { SentEmail, SentFrom } from '../../../src/engine/activity/activity.ts';

const email: SentEmail = {
  id: 'e1',
  agent_id: 'mail',
  subject: 'Your pots',
  body_text: 'Hello',
  sent_at: '2026-03-01T10:00:00.000Z',
  sequence_step: 0,
  email: 'Jo@Acme.com',
  name: 'Jo',
  prospect_id: 'p1',
  source_url: 'https://acme.example',
};

export const openSentEmails = (): SentFrom<SentEmail> => ({
  getDb: () => ({ get: () => undefined }),
  listSentForAnalytics: () => [email, { ...email, id: 'e2', sequence_step: 1, email: null }],
});
