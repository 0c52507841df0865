import { expect, test, vi } from 'vitest';
import { profileRequests } from '../../../src/email/profile/profile.ts';
import {
  agentContextSnapshot,
  type IcpProfile,
  type ProfileFields,
  type ScrapedSite,
} from '../../../src/shared/shared.ts';
import { testHost } from '../../shell/host.ts';
import { temporaryEmails } from '../store/temporary.ts';

const FIELDS = { businessName: ' Pots ', businessDescription: 'We sell kilns to potters.' };
const SITE: Omit<ScrapedSite, 'ok'> = {
  url: 'https://www.pots.example/about',
  title: 'Pots & more | Home',
  description: 'Kilns for people who make pots at home.',
  ogTitle: '',
  ogSiteName: '',
  headings: [],
  bodyText: '',
};

function profileDesk(site: Partial<typeof SITE> = {}, answers: (string | Error)[] = []) {
  const { host, store } = testHost();
  Object.assign(host.session, { withTarvoAi: (config: object) => config });
  const db = temporaryEmails();
  const worked: { hint?: string; done(): void }[] = [];
  const asked: string[] = [];
  const forgetAgent = vi.fn();
  const handlers = profileRequests(host, {
    db,
    scrapeSite: async () => ({ ok: true, ...SITE, ...site }),
    async llm(messages) {
      asked.push(String(messages[1].content));
      const answer = answers.shift() ?? '';
      if (answer instanceof Error) throw answer;
      return answer;
    },
    company: {
      generateIcpProfile: ({ userIcpHint: hint }) =>
        new Promise((resolve) => {
          const icpProfile = { productSummary: hint } as IcpProfile;
          const done = () => resolve({ ok: true, icpProfile, scrapedSite: SITE });
          worked.push({ hint, done });
        }),
    },
    stopAgentScheduler: vi.fn(),
    forgetAgent,
  });
  return {
    host,
    store,
    db,
    worked,
    asked,
    forgetAgent,
    save: (fields: Partial<ProfileFields> = {}) =>
      handlers['save-outreach-profile']?.({ ...FIELDS, ...fields }, { via: 'app' }),
    analyze: () => handlers['analyze-outreach-profile']?.({ url: 'pots.example' }, { via: 'app' }),
    remove: (id: string) => handlers['delete-outreach-profile']?.(id, { via: 'app' }),
  };
}

test('there is only one profile, and saving keeps unknown settings', () => {
  const { save, store } = profileDesk();
  expect(save({ businessDescription: '  Nineteen letters..  ' })).toMatchObject({ ok: false });
  expect(store.loadAgents()).toEqual([]);
  expect(save({ emailAccountId: 'box', allowRoleAddresses: 'true' as never })).toMatchObject({
    profile: {
      personaName: 'Pots',
      aiProvider: 'tarvo-ai',
      emailTone: 'warm and direct',
      schedulerOn: false,
    },
  });
  const [first] = store.loadAgents();
  store.saveAgents([{ ...first, dailyDraftGoal: 7 }]);
  save({ goodEmailExample: 'x'.repeat(2_000) });
  expect(store.loadAgents()).toMatchObject([
    { id: first.id, dailyDraftGoal: 7, emailAccountId: 'box', allowRoleAddresses: false },
  ]);
  expect(store.loadAgents()[0].goodEmailExample).toHaveLength(1_500);
});

test('the ideal customer is generated only for the latest audience', async () => {
  const { save, store, worked } = profileDesk();
  const productUrl = 'https://pots.example';
  save({ icpDescription: 'Potters' });
  save({ icpDescription: 'Potters', productUrl });
  save({ icpDescription: 'Bakers', productUrl });
  await vi.waitFor(() => expect(worked.map(({ hint }) => hint)).toEqual(['Potters', 'Bakers']));
  const summary = () => store.loadAgents()[0].icpProfile?.productSummary;
  worked[1].done();
  await vi.waitFor(() => expect(summary()).toBe('Bakers'));
  worked[0].done();
  save({ icpDescription: ' Bakers ', productUrl });
  await new Promise(setImmediate);
  expect(summary()).toBe('Bakers');
  expect(worked).toHaveLength(2);
});

test('a profile that is rewritten for another business leaves its campaigns with the first one', async () => {
  const { save, store, db, worked } = profileDesk();
  const gym = { businessName: 'Gym', productUrl: 'gym.example', icpDescription: 'Schools' };
  save({ ...gym, emailAccountId: 'lena' });
  await vi.waitFor(() => expect(worked).toHaveLength(1));
  const [profile] = store.loadAgents();
  // Begun before the ideal customer was drawn.
  const id = db.createCampaign({
    agentId: profile.id,
    name: 'A',
    contextSnapshot: agentContextSnapshot(profile),
  });
  worked[0].done();
  await vi.waitFor(() => expect(store.loadAgents()[0].icpProfile).toBeTruthy());
  save({ businessName: 'Tax', productUrl: 'tax.example', icpDescription: 'Schools', emailAccountId: 'maya' });
  expect(store.loadAgents()[0].icpProfile).toBeNull();
  expect(db.getCampaign(id)).toMatchObject({
    contextSnapshot: { businessName: 'Gym', icpProfile: { productSummary: 'Schools' } },
    settings: { emailAccountId: 'lena', icpDescription: 'Schools' },
  });
  await vi.waitFor(() => expect(worked).toHaveLength(2));
  worked[1].done();
});

test('a profile cannot be deleted while campaigns use it', () => {
  const { save, store, db, remove, forgetAgent } = profileDesk();
  save();
  const [{ id }] = store.loadAgents();
  const campaignId = db.createCampaign({ agentId: id, name: 'Potters', status: 'archived' });
  expect(remove(id)).toMatchObject({ ok: false, campaignCount: 1 });
  db.deleteCampaign(campaignId);
  expect(remove(id)).toEqual({ ok: true });
  expect(forgetAgent).toHaveBeenCalledWith(id);
  expect(store.loadAgents()).toEqual([]);
  expect(remove(id)).toEqual({ ok: false, error: 'Business Profile not found.' });
});

const GOOD = JSON.stringify({
  businessName: 'Pots',
  businessDescription: 'Kilns for potters, and more.',
  voiceProfile: ['Be brief.', 'Be kind.'],
  proofPoints: { is: 'rubbish' },
  allowRoleAddresses: 'yes',
});

test.each([
  ['in its tag', [`<OUTREACH_PROFILE>${GOOD}</OUTREACH_PROFILE>`]],
  ['in a block of code', [`\`\`\`json\n${GOOD}\n\`\`\``]],
  ['one level deeper, when asked again', ['Sure!', `{"profile": ${GOOD}}`]],
])('a profile is read %s', async (_, answers) => {
  const { analyze, asked } = profileDesk({}, [...answers]);
  expect(await analyze()).toEqual({
    ok: true,
    profile: expect.objectContaining({
      businessName: 'Pots',
      voiceProfile: 'Be brief.\nBe kind.',
      proofPoints: '',
      allowRoleAddresses: false,
      productUrl: SITE.url,
    }),
  });
  expect(asked).toHaveLength(answers.length);
});

test('without an answer of the model, the text of the page is used if it says enough', async () => {
  const rubbish = ['{"businessName": ""}', '[]'];
  expect(await profileDesk({}, rubbish).analyze()).toMatchObject({
    profile: {
      businessName: 'Pots & more',
      businessDescription: SITE.description,
      emailTone: 'warm and direct',
    },
  });
  expect(await profileDesk({ title: '' }).analyze()).toMatchObject({
    profile: { businessName: 'pots.example' },
  });
  expect(await profileDesk({ description: 'Pots.' }).analyze()).toMatchObject({
    error: expect.stringContaining('did not expose enough'),
  });
  const usedUp = new Error('Tarvo AI token limit reached.');
  const { analyze, asked } = profileDesk({}, [usedUp]);
  expect(await analyze()).toEqual({ ok: false, error: usedUp.message });
  expect(asked).toHaveLength(1);
});
