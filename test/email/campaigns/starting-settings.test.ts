/*
 * Stores the starting settings of a campaign and reads them back, to see what comes from the
 * campaign, the profile and the defaults.
 */
import { expect, test } from 'vitest';
import { startingSettings } from '../../../src/email/campaigns/starting-settings.ts';
import type { Agent } from '../../../src/shared/shared.ts';
import { temporaryEmails } from '../store/temporary.ts';

test('a campaign starts with the settings of its profile, including the mailbox', () => {
  const store = temporaryEmails();
  const id = store.createCampaign({ agentId: 'a', name: 'Potters', goal: 'Sell kilns' });
  const campaign = store.getCampaign(id);
  // Both have a goal, and that of the campaign wins. The draft goal of 5 becomes the daily quota.
  const profile = { id: 'a', messageGoal: 'Sell pots', emailAccountId: 'box', dailyDraftGoal: 5 } as Agent;
  if (campaign) store.updateCampaign(id, { settings: startingSettings(profile, campaign) });
  expect(store.getCampaign(id)?.settings).toMatchObject({
    sourceMode: 'organic',
    messageGoal: 'Sell kilns',
    emailTone: 'warm and direct',
    discoverySources: ['google-local', 'product-hunt', 'hacker-news', 'github'],
    sequenceLength: 3,
    dailyProspectQuota: 5,
    allowRoleAddresses: false,
  });
  // The mailbox must be stored so that its usage names this campaign.
  expect(store.accountUsage('box').campaigns).toEqual([{ id, name: 'Potters' }]);
});
