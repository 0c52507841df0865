import { expect, it } from 'vitest';
import { resolveCampaignConfig } from '../../../src/agents/email-outreach/campaign-config.ts';
import { greeted } from '../../../src/agents/email-outreach/greeting.ts';
import type {
  CampaignSettings,
  ContextSnapshot,
  EmailOutreachConfig,
  IcpProfile,
} from '../../../src/shared/shared.ts';

const icpProfile = {
  expandedDescription: 'Salons of any size.',
  examplePersonas: ['Kim'],
  positiveSignals: ['chairs'],
  negativeSignals: ['chains'],
  productSummary: 'Reminders.',
};
const persona = {
  name: 'Nora',
  bio: 'dry',
  productDesc: 'Reminders.',
  proofPoints: '40 salons',
  offer: 'A month',
};
const config = {
  icpDescription: 'Salons.',
  icpProfile,
  messageGoal: 'A call',
  emailTone: 'plain',
  discoverySources: ['github'],
  localSearchQueries: ['salons in Leeds'],
  allowRoleAddresses: true,
} as unknown as EmailOutreachConfig;

const resolve = (
  settings: Partial<CampaignSettings> | null,
  goal = '',
  snapshot?: Partial<ContextSnapshot>,
) =>
  resolveCampaignConfig(
    { persona, config },
    {
      id: 'c',
      goal,
      settings: settings as CampaignSettings | null,
      contextSnapshot: (snapshot ?? null) as ContextSnapshot | null,
    },
  );

it('uses the settings of the campaign, and those of the profile for everything else', () => {
  expect(resolve(null, 'A reply').config).toEqual({ ...config, campaignId: 'c', messageGoal: 'A reply' });
  const own = resolve({ allowRoleAddresses: false, localSearchQueries: [], offer: 'Two months' }).config;
  expect(own).toMatchObject({
    allowRoleAddresses: false,
    localSearchQueries: [],
    messageGoal: 'A call\nCampaign offer/angle: Two months',
  });
});

it('judges people by the audience of the campaign, not by that of the profile', () => {
  expect(resolve({ icpDescription: 'Salons.' }).config.icpProfile).toBe(icpProfile);
  expect(resolve({ icpDescription: 'Dentists.' }).config.icpProfile).toEqual({
    expandedDescription: 'Dentists.',
    examplePersonas: [],
    positiveSignals: [],
    negativeSignals: [],
    productSummary: 'Reminders.',
  });
});

it('describes the business as it was when the campaign began', () => {
  const { persona: own } = resolve(null, '', { businessName: 'Slotkeeper', businessDescription: 'Texts.' });
  expect(own).toEqual({ name: 'Slotkeeper', bio: 'dry', productDesc: 'Texts.', proofPoints: '', offer: '' });
});

it('takes what it lacks from a profile that describes the same business in other words', () => {
  const own = { businessName: 'Nora', businessDescription: 'Reminders for salons, 9 euros.' };
  expect(resolve(null, '', own).config).toMatchObject({
    icpProfile,
    localSearchQueries: ['salons in Leeds'],
  });
});

it('takes nothing from a profile that describes another business by now', () => {
  const gym = { businessName: 'Kraxlwerk', businessDescription: 'Walls.', icpDescription: 'Schools.' };
  const { config: own } = resolve({ icpDescription: 'Schools.' }, '', gym);
  expect(own).toMatchObject({ icpDescription: 'Schools.', icpProfile: null, localSearchQueries: [] });
  expect(own.messageGoal).toBe('');
  const found = { ...icpProfile, productSummary: 'Walls.' } as IcpProfile;
  const known = { ...gym, icpProfile: found };
  expect(resolve({ icpDescription: 'Schools.' }, '', known).config.icpProfile).toBe(found);
  expect(resolve({ icpDescription: 'Clubs.' }, '', known).config.icpProfile).toMatchObject({
    expandedDescription: 'Clubs.',
    productSummary: 'Walls.',
  });
});

it.each([
  ['Seven months of waiting.', 'Ada Lin', undefined, 'Hey Ada,\n\nSeven months of waiting.'],
  ['Seven months of waiting.', 'Lin, Dr. Ada', undefined, 'Hey Ada,\n\nSeven months of waiting.'],
  ['Seven months of waiting.', 'Frau Lin', undefined, 'Hi there,\n\nSeven months of waiting.'],
  ['Seven months of waiting.', 'AcmeDental', undefined, 'Hi there,\n\nSeven months of waiting.'],
  ['Hallo Frau Lindner,\n\nwer absagt', 'Katrin Lindner', undefined, 'Hallo Frau Lindner,\n\nwer absagt'],
  ['Hallo Frau Lindner, wer absagt', 'Katrin Lindner', undefined, 'Hallo Frau Lindner, wer absagt'],
  ['Cara Ada, il cartello', 'Ada Lin', undefined, 'Cara Ada, il cartello'],
  ['Nobody called you, I hear.', 'Ada Lin', undefined, 'Hey Ada,\n\nNobody called you, I hear.'],
  ['Is your oven hot?', 'Familie Lindner', undefined, 'Hi there,\n\nIs your oven hot?'],
  ['Is your oven hot?', 'LINDNER Katrin', undefined, 'Hi there,\n\nIs your oven hot?'],
  ['Heizen Sie noch mit Holz?', 'Katrin Lindner', undefined, 'Heizen Sie noch mit Holz?'],
  ['Guten Tag, Frau Dr. Voss,\n\nwer', 'Dr. Eva Voss', undefined, 'Guten Tag, Frau Dr. Voss,\n\nwer'],
  ['We bake.\n\nYou sell.', undefined, undefined, 'Hi there,\n\nWe bake.\n\nYou sell.'],
  ['川村様\n\n施術中は', undefined, undefined, '川村様\n\n施術中は'],
  ['株式会社青空 佐藤様\n突然のご連絡', '佐藤 健', undefined, '株式会社青空 佐藤様\n突然のご連絡'],
  ['Boa tarde, João. Vi a sua montra.', 'João Silva', undefined, 'Boa tarde, João. Vi a sua montra.'],
  ['Seven months of waiting.', 'Ada Lin', 'Your sign is crooked. Want it fixed?', 'Seven months of waiting.'],
  [
    'Seven months of waiting.',
    'Ada Lin',
    'Subject: The crooked sign above your door on Main Street\n\nHi Bo,\n\nWant it fixed?',
    'Hey Ada,\n\nSeven months of waiting.',
  ],
])('%j to %s has a valid greeting', (text, name, example, expected) => {
  expect(greeted(text, name, example)).toBe(expected);
});
