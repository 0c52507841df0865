// Started by a test as a separate process. Writes until it is killed.

import { openEmailStore } from '../../../src/email/store/store.ts';
import { MAILBOX } from './mailbox.ts';

const store = openEmailStore(process.argv[2]);
/**
 * Several writers use the same file one after another. The process id lets the test find the
 * campaigns of this one.
 */
const agentId = `run${process.pid}`;
const accountId = store.saveAccount(MAILBOX);
const rows = Array.from({ length: 120 }, (_, rowIndex) => ({ rowIndex, company: 'Pots' }));

for (let round = 1; ; round++) {
  const campaignId = await store.createList({ agentId, name: 'Potters', source: 'csv' }, rows);
  const email = `p${process.pid}-${round}@pots.example`;
  const prospectId = store.upsertProspect({ email });
  const id = store.insertDraft({
    campaignId,
    agentId,
    prospectId,
    accountId,
    subject: 'Pots',
    bodyText: 'Hello',
  });
  // The header has to be stored before the answer arrives, since the answer is matched by this id.
  store.setStatus(id, 'sending', { messageIdHeader: `<${id}@shop.example>` });
  store.setStatus(id, 'sent');
  const answer = {
    from: email,
    references: [`<${id}@shop.example>`],
    subject: 'Re: Pots',
    text: 'Yes',
    dsn: [],
  };
  store.commitInboxPage(accountId, [{ ...answer, providerId: email, isReport: false }], { round });
  // Printed after all writes of the round, so the test may expect at least this many complete
  // campaigns.
  process.stdout.write(`${round}\n`);
}
