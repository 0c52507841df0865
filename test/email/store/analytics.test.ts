/*
 * Asks the Analytics handlers what they show after each change in a temporary e-mail store: a
 * draft, a sent e-mail, a new address and a deleted campaign. The store and the outreach data
 * share one user folder, and the activity reads from both. Lists are expected with the newest
 * e-mail first.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createActivity } from '../../../src/engine/engine.ts';
import type { Handler } from '../../../src/shared/shared.ts';
import { temporaryOutreach } from '../../outreach/temporary.ts';
import { testHost } from '../../shell/host.ts';
import { campaignIn, temporaryEmails } from './temporary.ts';

test('Analytics shows e-mails once they are sent, with the address to which they went', async () => {
  const { host, userDataDir } = testHost();
  const emailOutreachDb = temporaryEmails(userDataDir);
  const sentEmails = new URL('../../../src/email/store/sent-emails.ts', import.meta.url).href;
  const outreach = temporaryOutreach(userDataDir);
  const activity = createActivity(host, { outreach, emailOutreachDb, sentEmails });
  onTestFinished(activity.close);
  const search = activity.handlers['get-analytics-actions'] as Handler<'get-analytics-actions'>;
  const recipients = async () => {
    const actions = await search({ range: 'all' }, { via: 'app' });
    return actions.map(({ type, recipient }) => [type, recipient]);
  };

  expect(await recipients()).toEqual([]);
  const { campaignId, send, draft } = campaignIn(emailOutreachDb);
  const { prospectId } = send('bo@pots.example');
  // Stays a draft, so it must not appear in the next result.
  draft('cy@pots.example');
  // The change comes after sending. The first e-mail must keep the address it went to, while the
  // follow-up shows the new one.
  emailOutreachDb.updateProspectEmail(prospectId, 'bo.li@pots.example');
  expect(await recipients()).toEqual([['email', 'bo@pots.example']]);
  send('bo.li@pots.example', { sequenceStep: 1 });
  expect(await recipients()).toEqual([
    ['follow_up_email', 'bo.li@pots.example'],
    ['email', 'bo@pots.example'],
  ]);

  // Of a deleted campaign only the figures stay, also of what Analytics has not shown before.
  send('dee@pots.example');
  // Deleting in the store does not reach Analytics by itself: the ids that deleteCampaign returns
  // have to be handed on.
  activity.forgetEmails(emailOutreachDb.deleteCampaign(campaignId).messageIds);
  expect(await recipients()).toEqual([
    ['email', ''],
    ['follow_up_email', ''],
    ['email', ''],
  ]);
  const summary = activity.handlers['get-analytics-summary'] as Handler<'get-analytics-summary'>;
  // Three e-mails went to two people, because Bo got two of them under different addresses and Dee
  // got one.
  expect(await summary({ range: 'all' }, { via: 'app' })).toMatchObject({
    totals: { emails: 3, unique_people: 2 },
  });
});
