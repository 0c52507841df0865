/*
 * Checks how `buildEmailCampaign` turns a loose description into a complete campaign, or throws an
 * error that names the wrong field. Both tests start from `CAMPAIGN`, which has just enough to be
 * accepted, and add to it or spoil one field.
 */
import { expect, test } from 'vitest';
import { buildEmailCampaign } from '../../../src/email/email.ts';

/**
 * The line break in the goal is deliberate: it has to become a single space. The audience is
 * longer than the required 20 characters.
 */
const CAMPAIGN = { name: 'Potters', goal: 'Sell\n kilns', audience: 'Potters with a shop of their own' };

test('a campaign from a description is complete, and starts paused and without research', () => {
  // The quota may be a text and is rounded, so '7.5' gives 8. Steps without `waitDays` get 0, 3
  // and 6, and their number becomes `sequenceLength`.
  expect(buildEmailCampaign({ ...CAMPAIGN, steps: [{}, {}, {}], dailyProspectQuota: '7.5' })).toMatchObject({
    goal: 'Sell kilns',
    status: 'paused',
    settings: {
      discoverySources: ['google-local', 'product-hunt', 'hacker-news', 'github'],
      researchSchedule: { enabled: false },
      dailyProspectQuota: 8,
      sequenceLength: 3,
    },
    steps: [{ waitDays: 0 }, { waitDays: 3 }, { waitDays: 6 }],
    recontactCooldownDays: 90,
  });
});

// Wrong values are refused here and not adjusted: 31 days are an error, not 30. Equal waits fail
// as well, since each must be greater than the one before. The row with only `sendWindowEnd` is
// measured against the default start.
test.each([
  [{ name: { is: 'rubbish' } }, 'campaign.name is required'],
  [{ goal: ' ' }, 'campaign.goal is required'],
  [{ audience: 'Potters' }, 'campaign.audience must contain at least 20 characters'],
  [{ discoverySources: 'github' }, 'campaign.discoverySources must be an array of strings'],
  [{ discoverySources: ['github', 'x'] }, 'campaign.discoverySources contains an unsupported source'],
  [{ steps: [{}, {}, {}, {}] }, 'campaign.steps must contain one to three steps'],
  [{ steps: ['first'] }, 'Each campaign step must be an object'],
  [{ steps: [{ waitDays: 2 }] }, 'The first campaign step must have waitDays 0'],
  [{ steps: [{}, { waitDays: 3 }, { waitDays: 3 }] }, 'Campaign step waitDays must increase'],
  [{ steps: [{}, { waitDays: 31 }] }, 'campaign step waitDays must be between 0 and 30'],
  [{ sendWindowStart: '9:00' }, 'campaign.sendWindowStart must use 24-hour HH:MM format'],
  [{ sendWindowEnd: '09:00' }, 'campaign.sendWindowEnd must be later than sendWindowStart'],
  [{ template: { skeleton: ['Hi', 'Bye'] } }, 'campaign.template.skeleton must be a string'],
  [{ recontactCooldownDays: 0 }, 'campaign.recontactCooldownDays must be between 1 and 365'],
])('%j is refused', (wrong, error) => {
  expect(() => buildEmailCampaign({ ...CAMPAIGN, ...wrong })).toThrow(error);
});
