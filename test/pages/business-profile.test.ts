/*
 * Checks the business profile from two sides: first the pure helpers for naming, AI labels, form
 * validation and drift, then the screen itself in a launched browser. The screen tests share one
 * page variable, which open() fills and a hook closes after each test. The page gets its data from
 * an answers object that a test can change midway, so one test can walk from a failure to a
 * successful retry. Arrays handed to open() are live too: pushing or popping a profile changes
 * what the next getAgents call returns.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { outreachDefaultAiLabel } from '../../src/pages/main/business-profile/ai-label.ts';
import { fieldsOf, problemOf, profileForm } from '../../src/pages/main/business-profile/form.ts';
import { outreachProfileDisplayName } from '../../src/pages/main/business-profile/name.ts';
import { agentContextSnapshot, hasDrifted, type LiveAgent } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { campaign, mailbox, profile } from './emails.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

// The stock names are matched as a whole, not as a prefix: "Email Outreach" falls back, but "Email
// outreach for dentists" is kept.
test.each([
  [' Northwind ', 'Northwind'],
  ['', 'Business Profile'],
  [undefined, 'Business Profile'],
  ['email outreach researcher', 'Business Profile'],
  ['Email Outreach', 'Business Profile'],
  ['Email outreach for dentists', 'Email outreach for dentists'],
])('a profile named "%s" is shown as "%s"', (name, shown) => {
  expect(outreachProfileDisplayName(name)).toBe(shown);
  // Where the display shows the fallback, the form must hold an empty string, or the placeholder
  // would count as a name the user had entered.
  expect(profileForm({ ...profile, personaName: name }).businessName).toBe(
    shown === 'Business Profile' ? '' : shown,
  );
});

// A readable model name wins over the model id, as "Claude X" does over "x". Without a model the
// provider has its own default label, and an unknown provider is shown by its raw id.
test.each([
  [null, 'Tarvo AI'],
  [{ aiProvider: 'tarvo-ai' }, 'Tarvo AI'],
  [{ aiProvider: 'openai' }, 'GPT-4o mini'],
  [{ aiProvider: 'openai', openaiModel: 'gpt-5' }, 'gpt-5'],
  [{ aiProvider: 'claude', claudeModel: 'x', claudeModelName: 'Claude X' }, 'Claude X'],
  [{ aiProvider: 'claude' }, 'Claude'],
  [{ aiProvider: 'ollama', ollamaModel: 'llama3' }, 'llama3'],
  [{ aiProvider: 'unheard-of' }, 'unheard-of'],
])('with the default %o, e-mails are written by "%s"', (stored, label) => {
  expect(outreachDefaultAiLabel(stored as never)).toBe(label);
});

test('a profile needs a name and a meaningful description', () => {
  const form = { ...profileForm(), businessName: 'Northwind' };
  // The padded text has 21 characters but only 19 after trimming, so it fails. Exactly 20 is the
  // shortest description that passes.
  expect(problemOf({ ...form, businessDescription: ` ${'x'.repeat(19)} ` })).not.toBe('');
  expect(problemOf({ ...form, businessDescription: 'x'.repeat(20) })).toBe('');
  expect(fieldsOf({ ...form, signature: ' Maya ' })).toMatchObject({
    signature: 'Maya',
    emailAccountId: null,
  });
});

test('a campaign notices changes that would affect its e-mails, and no others', () => {
  const snapshot = agentContextSnapshot(profile);
  const drifts = (changes: Partial<LiveAgent>) => hasDrifted(snapshot, { ...profile, ...changes });
  expect(drifts({ emailTone: 'dry' })).toBe(false);
  expect(drifts({ productUrl: 'https://other.example' })).toBe(true);
  // False and an empty string must count as equal to what the fixture holds, so saving an
  // untouched form raises no drift. True for the same flag does count, as checked below.
  expect(drifts({ allowRoleAddresses: false, offer: '' })).toBe(false);
  expect(drifts({ goodEmailExample: 'Hi' })).toBe(true);
  expect(drifts({ allowRoleAddresses: true })).toBe(true);
  // With no snapshot there is nothing to compare against, so no drift is reported.
  expect(hasDrifted(null, profile)).toBe(false);
});

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// This hook also runs after the helper tests above, when no page has been opened yet, hence the
// optional call.
afterEach(() => main?.close());

/**
 * The answers argument is spread last, so a test can replace any default. The agents must arrive
 * through init before the Outreach tab is clicked.
 */
async function open(agents: LiveAgent[], answers: Answers = {}) {
  main = await pages.open('main', {
    answers: {
      getAgents: () => agents,
      listEmailAccounts: { ok: true, accounts: [mailbox('maya')] },
      listEmailCampaigns: { ok: true, campaigns: [] },
      ...answers,
    },
  });
  await main.send('init', initial(agents));
  await main.click('nav button::-p-text(Outreach)');
}

const modal = '#eo-profile-modal';
const press = (text: string) => main.click(`${modal} footer button::-p-text(${text})`);
const value = (field: string) => main.value(`#profile-${field}`);
const error = `${modal} footer .error`;

describe('a new profile', () => {
  test('is read from the web site, reviewed, and saved', async () => {
    // getAgents returns this same array, so the push during the successful save makes the profile
    // appear on the page.
    const agents: LiveAgent[] = [];
    await open(agents, {
      analyzeOutreachProfile: { ok: false, error: 'Could not read that website: site unavailable' },
      saveOutreachProfile: { ok: false, error: 'The disk is full.' },
    });
    expect(await main.page.$eval('.invitation button', (one) => (one as HTMLButtonElement).disabled)).toBe(
      true,
    );
    await main.click('button::-p-text(Set up profile)');
    await press('Analyze website');
    await main.reads(error, 'Enter your product website first.');
    await main.page.type('#site-address', 'northwind.example');
    await main.page.keyboard.press('Enter');
    await main.reads(error, 'Could not read that website: site unavailable');

    main.answers.analyzeOutreachProfile = {
      ok: true,
      profile: { businessName: 'Northwind', businessDescription: 'Invoices that get paid.' },
    };
    await press('Analyze website');
    await main.reads(`${modal} h2`, /Review Business Profile/);
    // The analysis returned neither of these fields: the URL is carried over from the typed
    // address, and the tone is the form's default.
    expect(await value('productUrl')).toBe('northwind.example');
    expect(await value('emailTone')).toBe('warm and direct');
    await press('Save Business Profile');
    await main.reads(error, 'The disk is full.');

    main.answers.saveOutreachProfile = () => {
      agents.push(profile);
      return { ok: true, profile };
    };
    await press('Save Business Profile');
    await main.reads('.toast', 'Business Profile saved.');
    await main.reads('#profile-name', 'Northwind');
    await main.page.waitForSelector('.invitation button:enabled');
    // Index 1 is the retry; index 0 is the save that failed with the full disk.
    expect((await main.called('saveOutreachProfile', 2))[1]).toMatchObject({
      businessDescription: 'Invoices that get paid.',
      allowRoleAddresses: false,
      emailAccountId: null,
    });
  });

  test('keeps what is typed while the web site is still being read', async () => {
    // Holding the promise open lets the test decide when the reading finishes, after the user has
    // already typed.
    const { promise, resolve } =
      Promise.withResolvers<Awaited<ReturnType<typeof tarvo.analyzeOutreachProfile>>>();
    await open([], { analyzeOutreachProfile: () => promise });
    await main.click('button::-p-text(Set up profile)');
    await main.page.type('#site-address', 'northwind.example');
    await press('Analyze website');
    await main.called('analyzeOutreachProfile');
    await press('Enter manually');
    await main.page.waitForSelector('#profile-businessName');
    await main.page.type('#profile-businessName', 'My own name');
    // The answer conflicts with the typed name but also fills the untouched offer. Waiting for the
    // offer proves the answer was applied, so the name check below cannot pass too early.
    resolve({ ok: true, profile: { businessName: 'Northwind', offer: 'A trial month' } });
    await main.page.waitForFunction(
      () => (document.querySelector('#profile-offer') as HTMLTextAreaElement).value === 'A trial month',
    );
    expect(await value('businessName')).toBe('My own name');

    // Every way to close it asks first.
    for (const close of [() => main.page.keyboard.press('Escape'), () => press('Cancel')]) {
      // Keep editing leaves the form open, so the next way of closing starts from the same state.
      await close();
      await main.reads('.question p', 'Discard your unsaved changes?');
      await main.click('.question button::-p-text(Keep editing)');
      await main.gone('.question');
    }
    await press('Cancel');
    await main.click('.question button::-p-text(Discard)');
    await main.page.waitForFunction(() => !document.querySelector('#eo-profile-modal'));
  });
});

describe('the profile', () => {
  const menu = async (item: string) => {
    await main.click('[aria-label="Manage Business Profile"]');
    await main.click(`[role=menuitem]:enabled::-p-text(${item})`);
  };

  test('can be deleted once no campaign needs it', async () => {
    const agents = [profile];
    await open(agents, {
      listEmailCampaigns: { ok: true, campaigns: [campaign('c1')] },
      deleteOutreachProfile() {
        agents.pop();
        return { ok: true };
      },
    });
    // Delete is disabled because of this campaign, so its card must be loaded before the menu is
    // inspected.
    await main.page.waitForSelector('.campaign-card');
    await main.click('[aria-label="Manage Business Profile"]');
    await main.page.waitForSelector('[role=menuitem]:disabled::-p-text(Delete profile)');
    await main.page.keyboard.press('Escape');

    main.answers.listEmailCampaigns = { ok: true, campaigns: [] };
    // Changing the answer alone does not reach the page; this event makes it list the campaigns
    // again. The zero total then confirms that before the menu is reopened.
    await main.send('outreach-email-updated', { agentId: 'profile' });
    await main.reads('#campaigns + span', '0 total');
    await menu('Delete profile');
    await main.reads('.question p', 'Delete “Northwind”? You can create a new Business Profile anytime.');
    await main.click('.question button::-p-text(Delete)');
    await main.reads('#profile-name', 'Set up your Business Profile');
    expect(await main.called('deleteOutreachProfile')).toEqual(['profile']);
  });

  test('is changed in a chat, or manually from there', async () => {
    await open([profile]);
    await main.click('.profile-card button::-p-text(Edit)');
    await main.reads('#ai-edit-modal h2', /^Edit Business Profile/);
    await main.click('#ai-edit-modal button::-p-text(Edit manually)');
    await main.reads(`${modal} h2`, /Edit Business Profile/);
    // Manual editing must open the form within this page, without a call to onboarding.
    expect(main.count('openOnboarding')).toBe(0);
  });
});
