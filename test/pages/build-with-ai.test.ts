/*
 * Drives the onboarding page through building an agent by conversation: site, goal, skill, chat,
 * the panel that lists the settings, login, trial and launch. The answers in `everything` let each
 * step succeed; a test overrides some in `open`, or replaces them in `page.answers` while the page
 * is running. The helpers `toSkill`, `toChat` and `toReview` build on one another and each wait
 * until their step can be used. The tests compare visible text and the payloads of requests. All
 * helpers act on the shared `page`, so it has to be assigned first, and a test that opens a second
 * page closes the first itself.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import type { Agent, LiveAgent, OnboardingConfig, OutreachMessage } from '../../src/shared/shared.ts';
import { DRAFT } from '../doubles/interview.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());
let page: OpenPage;
afterEach(() => page.close());

/**
 * What reading the product's site yields. The title matters beyond the site step: it becomes the
 * agent's name when the conversation is skipped.
 */
const site = {
  ok: true as const,
  url: 'https://northwind.example/',
  title: 'Northwind',
  ogTitle: '',
  ogSiteName: '',
  description: 'Names late invoices.',
  headings: ['Pricing'],
  bodyText: 'Text',
};
/**
 * The voice brings topics and keywords of its own. Those agreed in the chat or stored in a draft
 * take precedence, which some tests check by using slightly different words, such as "late
 * invoices" against "late invoice" here.
 */
const voice = { persona: 'Plain words.', productDesc: '', topics: ['invoices'], keywords: ['late invoice'] };
/**
 * Returns the payload as the stored agent, as if everything had been accepted. Saving and
 * completing share it, so both give the page back what it sent, under the same id.
 */
const saved = (payload: OnboardingConfig) => {
  const agentId = payload.agentId ?? '';
  return { ok: true, agentId, agent: { ...payload, id: agentId } as Agent } as const;
};
/**
 * An answer with a draft makes the chat show its card, whose button leads on to the settings.
 * `draft` is typed loosely so that tests can propose only some of the fields.
 */
const proposes = (draft: object) => ({
  ok: true as const,
  reply: 'Here it is.',
  quickReplies: [],
  agentConfigDraft: draft,
});
/**
 * The draft is null, so no card appears and the conversation goes on.
 */
const asks = { ok: true as const, reply: 'Which name?', quickReplies: ['ada'], agentConfigDraft: null };
const everything: Answers = {
  scrapeProductSite: site,
  generatePersona: voice,
  saveOnboardingConfig: saved,
  completeOnboarding: saved,
  startScheduler: { ok: true },
  // The first request comes with an empty history and gets the question. Any later one gets the
  // proposal, so a single message from the user is enough to reach the card.
  agentBuilderChat: ({ history }) => (history.length === 0 ? asks : proposes(DRAFT)),
  getTermsAcceptance: { ok: true, accepted: true, currentVersion: '1' },
  openBrowserForRedditLogin: { ok: true, error: null },
};

/**
 * `answers` are spread after `everything` and so win over it. Without `clock`, the page gets no
 * set time. The new agent has the id "new", which later shows up in payloads.
 */
const open = async (answers: Answers = {}, clock?: number) => {
  page = await pages.open('onboarding', { answers: { ...everything, ...answers }, clock });
  await page.send('onboarding-init', { agentId: 'new', isNew: true });
  await page.page.waitForSelector('#panel-ai-site');
};
const type = (selector: string, text: string) => page.page.type(selector, text);
const shows = (selector: string) => page.page.waitForSelector(selector);
/**
 * Three clicks select the line in the field, and the typing then overwrites it, whereas `type`
 * alone adds to what is there. With an empty `text`, the old text just stays selected, and the
 * caller has to delete it.
 */
const replace = async (selector: string, text: string) => {
  await page.page.click(selector, { count: 3 });
  await type(selector, text);
};

/**
 * The goal "find-prospects" goes with every skill reached through this helper. Tests that need
 * another goal click through the steps themselves.
 */
async function toSkill(address = 'northwind.example') {
  await type('#ai-site-url', address);
  await page.click('#ai-next-site');
  await page.click('#ai-goal-find-prospects');
  await page.click('#ai-next-goal');
  await shows('#panel-ai-skill');
}
/**
 * The input is enabled only after the first answer has arrived, so this also waits for the model's
 * question.
 */
async function toChat(skill = 'reddit-reply') {
  await toSkill();
  await page.click(`input[value="${skill}"]`);
  await page.click('#ai-next-skill');
  await shows('.chat-input textarea:enabled');
}
const say = async (text: string) => {
  await shows('.chat-input textarea:enabled');
  await type('.chat-input textarea', text);
  await page.page.keyboard.press('Enter');
};
/**
 * One message is enough, as the second request is answered with a draft. If a test overrides
 * `agentBuilderChat`, its answer to a history that is not empty has to contain a draft, or the
 * card never appears.
 */
async function toReview(skill?: string) {
  await toChat(skill);
  await say('ada');
  await page.click('.chat-card .button');
  await shows('#ai-review-content');
}

describe('the company', () => {
  test('needs no site, and a site that cannot be read is not mixed up with another', async () => {
    // Only "a.example" can be read. The test first stores its result and then enters an address
    // that fails, to see that the first result does not stay with the second address.
    await open({
      scrapeProductSite: (url) =>
        url === 'a.example' ? site : { ok: false, error: 'the site answered with HTTP 500' },
    });
    await page.click('#ai-next-site');
    await page.reads('#ai-site-error', /^Enter your website/);
    await type('#ai-site-url', 'a.example');
    await page.reads('#ai-next-site', 'Continue →');
    await page.click('#ai-next-site');
    await shows('#panel-ai-goal');
    await page.click('#ai-back-goal');
    await page.reads('#ai-site-result h2', 'Northwind');
    await replace('#ai-site-url', 'b.example');
    await page.click('#ai-next-site');
    await page.reads('#ai-site-error', /^The site answered with HTTP 500\. No problem, you can describe it/);
    // The first click on this address showed the error; the second one goes on without a site. The
    // payload below therefore has `scrapedSite: null`, not the data of Northwind.
    await page.click('#ai-next-site');
    await page.click('#ai-goal-other');
    // Two characters are too few to describe another goal, and the third one enables the button.
    await type('#ai-goal-extra', 'ab');
    await shows('#ai-next-goal:disabled');
    await type('#ai-goal-extra', 'c');
    await page.click('#ai-next-goal:enabled');
    // No skill is chosen here, so the payload shows the preselected one, "twitter-post".
    await page.click('#ai-next-skill');
    const [asked] = await page.called('agentBuilderChat');
    expect(asked).toEqual({
      history: [],
      scrapedSite: null,
      userGoal: 'Something else · abc',
      agentGoal: 'build-authority',
      platform: 'twitter-post',
    });
  });

  test('of the last agent is suggested, and forgotten when another address is entered', async () => {
    // The data of the agent before this one. `requestedUrl` equals `siteUrl`, and the page offers
    // the stored result: the test counts no request to read the site again.
    const company = {
      personaName: 'Ada',
      personaBio: 'Bakes',
      productDesc: 'Bread',
      generatedPersona: 'Warm.',
      productUrl: '',
      siteUrl: 'bread.example',
      scrapedSite: { ...site, requestedUrl: 'bread.example' },
    };
    const known = { getDefaultCompany: { ...company, updatedAt: '' } as never };
    await open(known);
    await page.reads('#ai-site-result footer', /^Saved from your last agent/);
    await page.click('#ai-next-site');
    await shows('#panel-ai-goal');
    expect(page.count('scrapeProductSite')).toBe(0);
    await page.click('#ai-back-goal');
    // With another address, the name "Ada" and the text "Bakes" of the old company must no longer
    // be used. The request for the voice then takes both from the draft of the chat.
    await replace('#ai-site-url', 'northwind.example');
    await page.click('#ai-next-site');
    await page.click('#ai-goal-other');
    await type('#ai-goal-extra', 'abc');
    await page.click('#ai-next-goal:enabled');
    await page.click('#ai-next-skill');
    await say('ada');
    await page.click('.chat-card .button');
    const [asked] = await page.called('generatePersona');
    expect(asked).toMatchObject({ name: DRAFT.personaName, bio: DRAFT.personaBio });
    await page.close();

    // The counterpart, in which the suggested company is kept. Its text "Bakes" goes into the
    // request for the voice, but its name does not.
    await open(known);
    await page.reads('#ai-site-result footer', /^Saved from your last agent/);
    await page.click('#ai-next-site');
    await page.click('#ai-goal-find-prospects');
    await page.click('#ai-next-goal');
    await page.click('#ai-next-skill');
    await say('ada');
    await page.click('.chat-card .button');
    const [next] = await page.called('generatePersona');
    expect(next, 'its next agent has a name of its own').toMatchObject({
      name: DRAFT.personaName,
      bio: 'Bakes',
    });
  });
});

describe('the conversation', () => {
  test('is not discarded without a question', async () => {
    await open();
    await toChat();
    await say('ada');
    await shows('.chat-card');
    // Both ways out ask first. The first question is answered with the harmless button, so the
    // conversation has to be intact when the second one is asked.
    await page.click('#btn-switch-manual');
    await page.click('.modal .button:not(.danger)');
    await page.click('#btn-back-to-agents');
    await page.reads('.modal-body', /^Leave the setup\?/);
    expect(page.count('openDashboard')).toBe(0);
    await page.click('.modal .danger');
    await page.called('openDashboard');
  });

  test('waits for a slow model, even while the user looks at an earlier step, and can ask again', async () => {
    // `withResolvers` lets the test decide when the model answers. The request is still open while
    // the user goes back and returns.
    const late = Promise.withResolvers<{ ok: false; error: string }>();
    await open({ agentBuilderChat: () => late.promise });
    await toSkill();
    await page.click('#ai-next-skill');
    await page.called('agentBuilderChat');
    // Returning to the chat must not ask a second time. The count at the end proves it: 2 stands
    // for the first request and "Try again", and a repeated one would make it 3.
    await page.click('#ai-back-chat');
    await page.click('#ai-next-skill');
    await shows('.bubble.typing');
    late.resolve({ ok: false, error: 'The model needs longer than 3 minutes.' });
    await page.reads('.bubble', '⚠ The model needs longer than 3 minutes.');
    page.answers.agentBuilderChat = asks;
    await page.click('.chips .button::-p-text(Try again)');
    await page.reads('.bubble:nth-of-type(2)', 'Which name?');
    expect(page.count('agentBuilderChat')).toBe(2);
  });

  test('can be skipped when the model does not answer', async () => {
    // The request succeeds but the reply is empty, which the chat shows as a failure. Skipping is
    // then possible, and the name is taken from the title of the site.
    await open({ agentBuilderChat: () => ({ ...asks, reply: '' }) });
    await toChat();
    await page.reads('.bubble', /^⚠ The model had nothing to say/);
    await page.click('#ai-skip-to-review:enabled');
    await page.reads('[data-show="personaName"]', 'Northwind');
    // Settings that are still missing are flagged one after the other: first the account, and once
    // it is filled in, the subreddits.
    await page.click('#ai-confirm-review');
    await page.reads('.flagged h3', 'Reddit username');
    // The prefix is typed along with the name, and must not be doubled in what is shown below.
    await type('#ob-reddit-username', 'u/ada');
    await page.click('[data-show="account"] .primary');
    await page.reads('[data-show="account"]', 'u/ada');
    await page.click('#ai-confirm-review');
    await page.reads('.flagged h3', 'Subreddits');
  });

  test('starts again for another skill, without the agent of the first', async () => {
    await open();
    await toChat();
    await say('ada');
    await shows('.chat-card');
    // The answer for the new skill is held back, so that the test can look at the chat meanwhile.
    // The card of the first skill and the button to skip must be gone, or its draft could be
    // accepted for the second.
    const next = Promise.withResolvers<ReturnType<typeof proposes>>();
    page.answers.agentBuilderChat = () => next.promise;
    await page.click('#ai-back-chat');
    await page.click('input[value="threads-reply"]');
    await page.click('#ai-next-skill');
    await shows('.bubble.typing');
    expect(await page.has('.chat-card, #ai-skip-to-review')).toBe(false);
    const asked = (await page.called('agentBuilderChat', 3)).at(-1);
    expect(asked).toMatchObject({ platform: 'threads-reply', agentGoal: 'drive-traffic' });
    // Four entries: the question, the answer "ada", the proposal, and a message about the change
    // of skill. The conversation is continued, not emptied, so the model still knows what was
    // said.
    expect(asked?.history).toHaveLength(4);
    next.resolve(proposes({ threadsHandle: 'ada' }));
    await page.click('.chat-card .button');
    await page.reads('[data-show="platform"]', 'Meta · Threads - Reply');
  });

  test('starts again for another company, without anything of the first', async () => {
    // The description contains the address of the site, so the text in the settings shows for
    // which company it was written.
    const whom = (address = '') => `People who have long been waiting for ${address}`;
    await open({
      scrapeProductSite: (address) => ({ ...site, url: `https://${address}/` }),
      // The draft depends on the `scrapedSite` of the request. An old site sent along with the new
      // conversation would thus appear in the description.
      agentBuilderChat: ({ history, scrapedSite }) =>
        history.length === 0
          ? asks
          : proposes({ twitterHandle: 'ada', personaName: 'Ada', icpDescription: whom(scrapedSite?.url) }),
    });
    await toReview('twitter-dm');
    await page.reads('[data-show="productUrl"]', 'https://northwind.example/');
    // The first step that is done is the site, so this returns to the beginning.
    await page.click('.step-row.done');
    await replace('#ai-site-url', 'bread.example');
    for (const step of ['site', 'goal', 'skill']) await page.click(`#ai-next-${step}:enabled`);
    // The last bubble is the model's reply, and the one before it is the message that tells it
    // about the new company.
    await page.reads(
      '.bubble.mine:nth-last-of-type(2)',
      /another company now: https:\/\/bread\.example\/\.$/,
    );
    await page.click('.chat-card .button');
    await page.reads('[data-show="productUrl"]', 'https://bread.example/');
    await page.reads('[data-show="icpDescription"]', whom('https://bread.example/'));
    // One analysis for each company. A missing second request would mean that the customers of the
    // first were kept.
    const wishes = await page.called('generateIcpProfile', 2);
    expect(wishes.map(({ productUrl }) => productUrl)).toEqual([
      'https://northwind.example/',
      'https://bread.example/',
    ]);
    // Kept in a variable because `page` is about to be replaced, and the new page should answer in
    // the same way.
    const { answers } = page;
    await page.close();
    // The same after the page was closed and opened again, before the customers had been analysed.
    page = await pages.open('onboarding', { answers });
    // A stored draft that has a voice and a site but no description of customers yet, like one
    // left during the analysis. Its conversation is not stored, so the chat below begins with the
    // question again and needs `say`.
    const left = { id: 'a', platform: 'twitter-dm', buildMode: 'ai', isDraft: true, agentGoalKey: 'other' };
    const scrapedSite = { ...site, url: 'https://cake.example/', requestedUrl: 'cake.example' };
    const found = { productUrl: 'https://cake.example/', generatedPersona: 'Warm.', agentGoalText: 'abc' };
    await page.send('onboarding-init', { ...left, ...found, scrapedSite, isNew: false } as never);
    await page.reads('[data-show="productUrl"]', 'https://cake.example/');
    await page.click('.step-row.done');
    await replace('#ai-site-url', 'bread.example');
    for (const step of ['site', 'goal', 'skill']) await page.click(`#ai-next-${step}:enabled`);
    await say('ada');
    await page.click('.chat-card .button');
    await page.reads('[data-show="productUrl"]', 'https://bread.example/');
  });
});

test('a voice that cannot be generated can be tried again or skipped', async () => {
  // Here the request itself fails, unlike answers with `ok: false`. The message of the error has
  // to appear after the page's own sentence.
  await open({ generatePersona: () => Promise.reject(new Error('Sign in first')) });
  await toChat();
  await say('ada');
  await page.click('.chat-card .button');
  await page.reads('.generating', /We couldn't generate your voice profile\. Sign in first/);
  // Replaced before the click, as the retry is a new request and gets the answer valid at that
  // time.
  page.answers.generatePersona = voice;
  await page.click('#ob-gen-retry');
  await page.reads('[data-show="voice"]', 'Plain words.');
  await page.click('[data-edit="voice"]');
  await type('[data-show="voice"] textarea', 'x');
  // The button that is not primary cancels, so the typed "x" must be gone and the generated text
  // shown again.
  await page.click('[data-show="voice"] .button:not(.primary)');
  await page.reads('[data-show="voice"]', 'Plain words.');

  // Going back does not undo the change.
  await page.click('[data-edit="personaName"]');
  await replace('[data-show="personaName"] input', 'Eve');
  await page.click('[data-show="personaName"] .primary');
  await page.click('#ai-back-review');
  await page.click('#ai-skip-to-review');
  await page.reads('[data-show="personaName"]', 'Eve');
  // One failed request and one retry. Going back and returning must not generate the voice again,
  // which would also put "Eve" at risk.
  expect(page.count('generatePersona')).toBe(2);
});

test('settings that are still missing after the conversation are requested in the review, and some can be left out', async () => {
  // GitHub is enabled in the draft but no folder is chosen. The first confirmation flags this, and
  // the second one accepts it and goes on to the login.
  const draft = { ...DRAFT, twitterHandle: 'ada', githubEnabled: true };
  await open({
    agentBuilderChat: ({ history }) => (history.length === 0 ? asks : proposes(draft)),
    generatePersona: { ...voice, topics: ['invoices', 'clients', 'pricing'] },
  });
  await toReview('twitter-post');
  await page.reads('[data-show="githubEnabled"]', 'No folder picked');
  await page.click('#ai-confirm-review');
  await page.reads('.flagged h3', 'GitHub releases');
  await page.click('#ai-confirm-review');
  await shows('#btn-open-browser');
});

test('changes that are tested in the review and then cancelled are not stored', async () => {
  // The voice proposes "late invoice" and the chat "late invoices", so a single letter shows which
  // of them was kept.
  const draft = { ...DRAFT, keywords: ['late invoices'], facebookHandle: 'Northwind' };
  await open({
    agentBuilderChat: ({ history }) => (history.length === 0 ? asks : proposes(draft)),
    testGemini: { ok: true, joke: 'A joke.' },
  });
  await toReview('facebook');
  // The generated voice also has keywords, but these were agreed in the chat.
  await page.reads('[data-show="keywords"]', 'late invoices');
  await page.click('[data-edit="model"]');
  const gemini = '.provider:has(input[value="gemini"])';
  await page.click(`${gemini} > label input`);
  await type(`${gemini} .key-field input`, 'secret-key');
  await page.click(`${gemini} .button:enabled::-p-text(Test connection)`);
  // The payload of the latest save. Saves follow a change with some delay, so the checks below
  // poll until it matches instead of reading it once.
  const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
  // Trying a model stores the settings before they are confirmed. That is why cancelling has to
  // store the former ones again, and not only change what is shown.
  await page.click('#ob-vision-enabled');
  const tried = { aiProvider: 'gemini', apiKey: 'secret-key', visionEnabled: false };
  await expect.poll(stored).toMatchObject(tried);
  await page.click('[data-show="model"] footer .button:not(.primary)');
  const before = { aiProvider: 'tarvo-ai', apiKey: '', geminiModel: '', visionEnabled: null };
  await expect.poll(stored).toMatchObject(before);

  // A test that succeeds only after "Cancel" changes nothing either.
  const answer = Promise.withResolvers<{ ok: true; joke: string }>();
  // The second attempt is cancelled while the test of the connection is still running. The late
  // success must not bring the cancelled provider back.
  page.answers.testGemini = () => answer.promise;
  await page.click('[data-edit="model"]');
  await page.click(`${gemini} > label input`);
  await type(`${gemini} .key-field input`, 'secret-key');
  await page.click(`${gemini} .button:enabled::-p-text(Test connection)`);
  await page.called('testGemini', 2);
  await page.click('[data-show="model"] footer .button:not(.primary)');
  answer.resolve({ ok: true, joke: 'Late.' });
  await page.page.evaluate('tarvo.getAgents()'); // answers arrive in order
  await page.reads('[data-show="model"]', /^✦ Tarvo AI/);
});

test('the agent that replies to people first is chosen among the agents of the account', async () => {
  const replying = { platform: 'twitter-reply', onboardingComplete: true, twitterHandle: '@Ada' };
  const agents = ['one', 'two'].map((id) => ({ ...replying, id, personaName: id }));
  await open({
    getAgents: agents as LiveAgent[],
    agentBuilderChat: ({ history }) =>
      history.length === 0
        ? asks
        : proposes({
            ...DRAFT,
            twitterHandle: 'ada',
            icpDescription: 'Freelance designers who wait for money',
          }),
    configureXRelationships: ({ agentId }) => ({ ok: true, created: false, agent: { id: agentId } as Agent }),
  });
  await toReview('twitter-dm');
  await page.click('[data-edit="engageBeforeMessaging"]');
  await page.click('#ob-x-engage');
  // The texts of the options follow each other without a space, hence "agentone". The agent "one"
  // is the automatic suggestion; the test picks "two" to see that the choice reaches the request.
  await page.reads('#ob-x-reply-agent', /Select an X Reply agentone \(automatic, paused\)/);
  await page.page.select('#ob-x-reply-agent', 'two');
  await page.click('#ai-confirm-review');
  const [wish] = await page.called('configureXRelationships');
  expect(wish).toMatchObject({ engage: true, follow: false, linkedAgentId: 'two' });
});

test('a customer described in one word is refused, and the field for more opens', async () => {
  const draft = { ...DRAFT, twitterHandle: 'ada', icpDescription: 'Designers' };
  // The analysis fails, so nothing replaces the single word from the draft. Confirming then opens
  // a dialog, and closing it leads to the field to be filled in.
  await open({ agentBuilderChat: () => proposes(draft), generateIcpProfile: { ok: false, error: 'Down' } });
  await toReview('twitter-dm');
  await page.click('#ai-confirm-review');
  await page.reads('[role=alertdialog] .modal-body', /describe your ideal customer in more detail/);
  await page.click('[role=alertdialog] .primary');
  await page.reads('.flagged h3', 'Ideal customer (ICP)');
  await shows('#ob-dm-icp');
});

test('the address of a profile is accepted as the account', async () => {
  // The model proposes no account, so the user has to enter it. The name is taken out of the
  // address, without the query after it.
  await open({ agentBuilderChat: () => proposes({ ...DRAFT, twitterHandle: '' }) });
  await toReview('twitter-reply');
  await page.click('[data-edit="account"]');
  await type('#ob-handle', 'https://x.com/ada?s=20');
  await page.click('[data-show="account"] .primary');
  await page.reads('[data-show="account"]', '@ada');
});

test('an interrupted set-up continues in the review of its agent', async () => {
  const model = {
    openaiModel: 'gpt-4o',
    openaiModelName: 'GPT-4o',
    customBaseUrl: 'https://llm.example/v1/',
  };
  await open({ getDefaultAi: { aiProvider: 'openai', apiKey: 'k', ...model } });
  await toReview();
  // The model appears by its readable name, and the address of the server without its scheme and
  // final slash.
  await page.reads('[data-show="model"]', 'OpenAI · GPT-4o · llm.example/v1');
  await page.click('#btn-back-to-agents');
  await page.called('openDashboard');
  // The last saved payload is used as the stored agent of the next page. The test thus continues
  // with what the page really saved and not with a draft written by hand.
  const stored = (await page.called('saveOnboardingConfig')).at(-1);
  await page.close();
  page = await pages.open('onboarding', { answers: everything });
  await page.send('onboarding-init', { ...stored, id: 'new', isDraft: true, isNew: false } as never);
  await page.reads('[data-show="account"]', 'u/maya_builds');
  await page.click('#ai-back-review');
  await page.click('#ai-skip-to-review');
  await page.reads('[data-show="account"]', 'u/maya_builds');
  // Counted on the second page only: the voice came with the stored agent, so neither opening the
  // page nor going back may request it.
  expect(page.count('generatePersona')).toBe(0);
  await page.click('#ai-confirm-review');
  await shows('#btn-open-browser');
  // Returns to an earlier step to switch to the manual way, and the next save has to record that.
  await page.click('.step-row.done');
  await page.click('#btn-switch-manual');
  await page.click('#next-1');
  const last = async () => (await page.called('saveOnboardingConfig')).at(-1);
  await expect.poll(last).toMatchObject({ buildMode: 'manual' });
});

test('a set-up that was interrupted before its voice was generated keeps the agreed settings', async () => {
  const draft = { id: 'a', buildMode: 'ai', isDraft: true, aiProvider: 'tarvo-ai', isNew: false };
  // Opens a page with a stored draft instead of a new agent. The fields in `agent` decide how far
  // the set-up had come.
  const resume = async (agent: Partial<Agent>) => {
    page = await pages.open('onboarding', { answers: everything });
    await page.send('onboarding-init', { ...draft, personaBio: 'Bakes', ...agent } as never);
  };
  // No voice is stored, so it is generated now. Its answer also contains the topic "invoices", but
  // "bread" was agreed before and has to stay.
  await resume({ platform: 'linkedin-post', topics: ['bread'] });
  await page.reads('[data-show="voice"]', 'Plain words.');
  await page.reads('[data-show="topics"]', 'bread');
  await page.close();
  // The window was closed while the agent's customers were still being analysed.
  await resume({ platform: 'twitter-dm', productUrl: 'https://bread.example', generatedPersona: 'Warm.' });
  const [wish] = await page.called('generateIcpProfile');
  expect(wish).toMatchObject({ productUrl: 'https://bread.example' });
});

test('a user who continues manually finds the model that the agent already has', async () => {
  await open();
  await toReview('linkedin-post');
  await page.click('#ai-back-review');
  await page.click('#btn-switch-manual');
  // The first click on `#next-2` stays on that step and changes the label of the button. The loop
  // after it therefore begins with step 2 again, and only then moves on.
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  await page.reads('#next-2', 'Looks good, continue →');
  for (const step of [2, 3, 4]) await page.click(`#next-${step}`);
  await shows('input[value="tarvo-ai"]:checked');
  await shows('#next-5:enabled');
});

test("the product's address is shown again, even if it was not analysed yet", async () => {
  page = await pages.open('onboarding', { answers: everything });
  const agent = { personaName: 'Ada', personaBio: 'Bakes', generatedPersona: 'Warm.', twitterHandle: 'ada' };
  // An address without a `scrapedSite`, which means it was entered but never read. The setting has
  // to show it all the same.
  const whom = { productUrl: 'https://bread.example', icpDescription: 'People who bake at home on Sundays' };
  const draft = { id: 'a', platform: 'twitter-dm', buildMode: 'ai', isDraft: true, aiProvider: 'tarvo-ai' };
  await page.send('onboarding-init', { ...draft, ...agent, ...whom, isNew: false } as never);
  await page.reads('[data-show="productUrl"]', 'https://bread.example');
  // `button` decides how the change ends: the selector of the primary button saves it, and the one
  // for the other button cancels it.
  const change = async (address: string, button: string) => {
    await page.click('[data-edit="productUrl"]');
    await replace('#ob-dm-product-url', address);
    await page.click(`[data-show="productUrl"] footer ${button}`);
  };
  await change('https://cake.example', '.button:not(.primary)');
  await page.reads('[data-show="productUrl"]', 'https://bread.example');
  await change('https://cake.example', '.primary');
  await page.reads('[data-show="productUrl"]', 'https://cake.example');
  page.answers.configureXRelationships = { ok: true, created: false, agent: { id: 'a' } as Agent };
  await page.click('#ai-confirm-review');
  await shows('#btn-open-browser');
});

test('if the analysis of another site is cancelled, its address is discarded too', async () => {
  // Builds a whole profile from its keywords. They also go into the description, so ["cake"] gives
  // "People who want cake", and each setting shows which analysis it belongs to.
  const customers = (searchKeywords: string[]) => ({
    expandedDescription: `People who want ${searchKeywords}`,
    searchKeywords,
    peopleSearchQueries: [],
    positiveSignals: [],
    negativeSignals: [],
    examplePersonas: [],
    productSummary: '',
    generatedAt: '',
  });
  const known = customers(['bread']);
  const scrapedSite = { url: 'https://cake.example', title: 'Cake', description: '' };
  const found = { ok: true as const, icpProfile: customers(['cake']), scrapedSite };
  const answers: Answers = {
    ...everything,
    generateIcpProfile: found,
  };
  page = await pages.open('onboarding', { answers });
  const whom = { icpProfile: known, icpDescription: known.expandedDescription, dmKeywords: ['bread'] };
  const draft = {
    id: 'a',
    platform: 'twitter-dm',
    buildMode: 'ai',
    isDraft: true,
    generatedPersona: 'Warm.',
  };
  await page.send('onboarding-init', {
    ...draft,
    ...whom,
    productUrl: 'https://bread.example',
    isNew: false,
  } as never);
  await page.click('[data-edit="productUrl"]');
  await replace('#ob-dm-product-url', 'cake.example');
  // The analysis fills in several settings at once, before the change of the address is confirmed.
  // Cancelling has to restore all of them: keywords, description and address.
  await page.click('#btn-generate-icp');
  await page.reads('[data-show="dmKeywords"]', 'cake');
  await page.click('[data-show="productUrl"] footer .button:not(.primary)');
  await page.reads('[data-show="dmKeywords"]', 'bread');
  await page.reads('[data-show="icpDescription"]', known.expandedDescription);

  // The same again, but cancelled while the analysis is still running. Its late result must change
  // neither the settings nor what is stored.
  const look = Promise.withResolvers<typeof found>();
  page.answers.generateIcpProfile = () => look.promise;
  await page.click('[data-edit="productUrl"]');
  await replace('#ob-dm-product-url', 'cake.example');
  await page.click('#btn-generate-icp');
  await page.called('generateIcpProfile', 2);
  await page.click('[data-show="productUrl"] footer .button:not(.primary)');
  look.resolve(found);
  await page.page.evaluate('tarvo.getAgents()'); // answers arrive in order
  const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
  await expect.poll(stored).toMatchObject({ ...whom, productUrl: 'https://bread.example' });
  await page.reads('[data-show="productUrl"]', 'https://bread.example');
});

/**
 * The address contains `id`, so two threads can be told apart by it. `targetCommentIndex` refers
 * to the `index` of a comment and not to its place in the array, which is 0 here.
 */
const thread = (id: string, text: string) => ({
  ok: true as const,
  post: {
    url: `https://www.reddit.com/r/SaaS/comments/${id}/`,
    subreddit: 'SaaS',
    title: text,
    body: text,
    author: 'mila',
    comments: [{ index: 2, author: 'bea', text: 'Why?' }],
    targetReason: '',
    targetKind: 'comment' as const,
    targetCommentIndex: 2,
  },
});
const trial: Answers = {
  findTrialRedditPost: thread('1', 'First'),
  generateTrialRedditReply: { reply: 'Because.' },
  executeTrialRedditReply: { ok: true },
};

/** Runs in the page. Nothing may cover the middle of the element, and no edge may cut it off. */
const isInSight = (element: Element) => {
  const { left, top, width, height } = element.getBoundingClientRect();
  // `elementFromPoint` gives the topmost element at that point, or null outside the window, and
  // `contains(null)` is false. Something inside the element, such as its text, counts as the
  // element itself.
  return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
};

describe('the trial', () => {
  // Goes through the settings and the login up to the trial. It does not wait for a draft, as some
  // tests prevent one from being found or written.
  const toTrial = async (answers: Answers = {}, clock?: number) => {
    await open({ ...trial, ...answers }, clock);
    await toReview();
    await page.click('#ai-confirm-review');
    await page.click('#btn-open-browser');
    await page.click('#next-6:enabled');
  };

  test('publishes the text in the open editor, once, and shows the result', async () => {
    await toTrial();
    await page.click('#btn-edit');
    // The empty text only selects the old one, and Backspace then deletes it. An empty text must
    // not be approved.
    await replace('#trial-edit', '');
    await page.page.keyboard.press('Backspace');
    await shows('#btn-approve:disabled');
    await type('#trial-edit', 'Since it pays.');
    // The editor is still open: approving has to take its current content, without a separate
    // click to save it.
    await page.page.focus('#btn-approve:enabled');
    await page.page.keyboard.press('Enter');
    await shows('#btn-execute-trial');
    // Approving replaces the button that had the focus. If the focus were lost with it, Tab would
    // start again at the top of the page and leave the card.
    await page.page.keyboard.press('Tab');
    const isInCard = () => document.activeElement?.closest('#trial-draft') !== null;
    expect(await page.page.evaluate(isInCard), 'the way goes on').toBe(true);
    expect(page.count('executeTrialRedditReply')).toBe(0);
    // The publication stays open, so the test can check that the user cannot leave the step in the
    // meantime.
    const out = Promise.withResolvers<{ ok: true }>();
    page.answers.executeTrialRedditReply = () => out.promise;
    await page.click('#btn-execute-trial');
    const [published] = await page.called('executeTrialRedditReply');
    expect(published).toMatchObject({
      replyText: 'Since it pays.',
      subreddit: 'SaaS',
      target: { index: 2, author: 'bea', text: 'Why?' },
    });
    await shows('#back-7:disabled');
    expect(await page.has('.step-row.done:enabled')).toBe(false);
    out.resolve({ ok: true });
    await page.reads('#trial-done h2', 'Replied in r/SaaS');
    // When the user goes back, the step is still marked as done.
    await page.click('#back-7');
    await page.click('#next-6');
    await shows('#trial-done');
    await page.click('#btn-launch:enabled');
    const [agent] = await page.called('completeOnboarding');
    expect(agent).toMatchObject({ approvalMode: 'manual', postFreqHrs: 2, trialExecutionOk: true });
    expect(page.count('executeTrialRedditReply')).toBe(1);
    // The changed text was a lesson of its own, and its approval a second one, in this order.
    const lessons = (await page.called('saveFeedback', 2)).map(({ entry }) => entry.action);
    expect(lessons).toEqual(['edited', 'approved']);
  });

  // The draft proposes "auto" in both cases. Only a text that was approved unchanged and then
  // published leads to this mode, while skipping the trial gives "manual".
  test.each([
    ['manual', ['#btn-skip-trial']],
    ['auto', ['#btn-approve:enabled', '#btn-execute-trial']],
  ])('leads to the mode "%s", whatever the model proposed, after %j', async (approvalMode, buttons) => {
    const draft = { ...DRAFT, approvalMode: 'auto' as const };
    await toTrial({ agentBuilderChat: ({ history }) => (history.length === 0 ? asks : proposes(draft)) });
    await page.reads('#trial-draft-text', 'Because.');
    for (const button of [...buttons, '#btn-launch:enabled']) await page.click(button);
    expect((await page.called('completeOnboarding'))[0]).toMatchObject({ approvalMode });
  });

  test('publishes nothing after a double click on "Approve", not even a slow one', async () => {
    await toTrial();
    await shows('#btn-approve:enabled');
    // Both clicks hit the same place, where the button to publish may appear after the first one.
    // The press and release after it are a further, slower click there, and must not publish
    // either.
    await page.page.click('#btn-approve', { count: 2 });
    await shows('#btn-execute-trial');
    await page.page.mouse.down();
    await page.page.mouse.up();
    await page.reads('#trial-status', 'Ready to publish');
    expect(page.count('executeTrialRedditReply')).toBe(0);
  });

  test('never shows a text below a post for which it was not written', async () => {
    // The reply for the first post is held back until the second post and its own reply are shown.
    const late = Promise.withResolvers<{ reply: string }>();
    await toTrial({ generateTrialRedditReply: () => late.promise });
    await page.reads('.said h3', 'First');
    await page.click('#back-7');
    await page.click('#back-6');
    await page.click('[data-edit="subreddits"]');
    await type('#rd-subreddits-list li:last-child input', '2');
    await page.click('[data-show="subreddits"] .primary');
    Object.assign(page.answers, {
      findTrialRedditPost: thread('2', 'Second'),
      generateTrialRedditReply: { reply: 'For the second.' },
    });
    await page.click('#ai-confirm-review');
    await page.click('#next-6');
    await page.reads('#trial-draft-text', 'For the second.');
    // Arrives only now and must be ignored. The next search gives the page time to use it by
    // mistake before the text is checked again.
    late.resolve({ reply: 'For the first.' });
    await page.click('#btn-find-another');
    const [, , third] = await page.called('findTrialRedditPost', 3);
    // Only the second post is skipped. The first belonged to the search before the subreddits were
    // changed, so it is no longer in the list.
    expect(third.trialSkipRedditIds).toEqual([thread('2', '').post.url]);
    await page.reads('#trial-draft-text', 'For the second.');
  });

  test('says so when it is refused, and can be tried again', async () => {
    await toTrial({ executeTrialRedditReply: { ok: false, error: 'The thread is locked.' } });
    await page.click('#btn-approve');
    await page.click('#btn-execute-trial');
    await page.reads('#trial-failed', 'Reply failed: The thread is locked.');
    await page.click('#back-7');
    await page.click('#next-6');
    await page.reads('#trial-status', 'Ready for review');
    const [, again] = await page.called('findTrialRedditPost', 2);
    // A post whose reply was refused is not offered again: the new search names it as one to skip.
    expect(again.trialSkipRedditIds, 'elsewhere').toEqual([thread('1', '').post.url]);
  });

  test('can be continued when nothing is found or written', async () => {
    await toTrial({
      findTrialRedditPost: { ok: false, error: 'No suitable post found.' },
      generateTrialRedditReply: () => Promise.reject(new Error('No answer today.')),
    });
    await page.reads('#trial-finding-text', 'No suitable post found.');
    const { post } = thread('1', 'First');
    // The target is now the post itself and not a comment below it, so the heading has to name the
    // post's author.
    page.answers.findTrialRedditPost = { ok: true, post: { ...post, targetKind: 'root' } };
    await page.click('#btn-search-again');
    await page.reads('#trial-status', 'No answer today.');
    await page.reads('.said header', /r\/SaaS\s+by u\/mila/);
    // An empty reply is no failure but means that the post was declined, so there is nothing to
    // approve.
    page.answers.generateTrialRedditReply = { reply: '' };
    await page.click('#btn-regen');
    await page.reads('.declined', /^Skipped this post/);
    expect(await page.has('#btn-approve')).toBe(false);
    // The last attempt is still running when the trial is skipped. Its late answer must not keep
    // the user from launching.
    const late = Promise.withResolvers<{ reply: string }>();
    page.answers.generateTrialRedditReply = () => late.promise;
    await page.click('#btn-regen');
    await page.click('#btn-skip-trial');
    late.resolve({ reply: 'Too late.' });
    await page.click('#btn-launch:enabled');
    expect((await page.called('completeOnboarding'))[0]).toMatchObject({ trialSkipped: true });
  });

  test('does not approve a text that the site would refuse', async () => {
    // 403 characters exceed the limit of 280, and the state has to name both numbers. Approval is
    // possible only after the text has been shortened.
    const long = 'x'.repeat(403);
    await open({
      agentBuilderChat: ({ history }) =>
        history.length === 0 ? asks : proposes({ ...DRAFT, twitterHandle: 'ada' }),
      generatePersona: { ...voice, topics: ['tea', 'milk', 'sugar'] },
      openBrowserForLogin: { ok: true, error: null },
      generateTrialPost: { tweet: long, topic: 'tea', options: [long] },
      getDefaultAi: { aiProvider: 'openai', apiKey: 'k' },
    });
    await toReview('twitter-post');
    await page.click('#ai-confirm-review');
    await page.click('#btn-open-browser');
    await page.click('#next-6:enabled');
    // The flag `s` lets the dot match line breaks between the two parts of the text.
    await page.reads('#trial-draft .state', /Too long for X.*403 \/ 280 chars/s);
    await page.reads('#trial-model', 'GPT-4o mini');
    await shows('#btn-approve:disabled');
    await page.click('#btn-edit');
    await replace('#trial-edit', 'Short.');
    await page.click('#btn-approve:enabled');
    await shows('#btn-execute-trial');
  });

  test('leads to the account setting if another account is logged in', async () => {
    const error = 'Reddit is logged in as "eve", but this agent writes as "ada".';
    await toTrial({ findTrialRedditPost: { ok: false, error, code: 'other-account' } });
    await page.reads('#trial-finding-text', error);
    // Another search would fail in the same way with the wrong account, so only the way to the
    // account setting is offered.
    expect(await page.has('#btn-search-again')).toBe(false);
    await page.click('#btn-change-account');
    await shows('#ai-review-content');
  });

  test('asks for another login if the site has ended the one before', async () => {
    const error = 'You are not logged in to Reddit. Log in, then try again.';
    await toTrial({ findTrialRedditPost: { ok: false, error, code: 'login_required' } });
    await page.reads('#trial-finding-text', error);
    await page.click('#btn-log-in-again');
    await page.reads('#login-status-text', 'You are logged out of Reddit. Log in again.');
    // The earlier login no longer counts, so the next step is locked until the browser was opened
    // again.
    await shows('#next-6:disabled');
    page.answers.findTrialRedditPost = thread('1', 'First');
    const logIn = async () => {
      await page.click('#btn-open-browser');
      await page.click('#next-6:enabled');
      await page.reads('#trial-draft-text', 'Because.');
    };
    await logIn();
    // An approved text waits for the login.
    page.answers.executeTrialRedditReply = { ok: false, error: 'Not logged in.', code: 'login_required' };
    await page.click('#btn-approve:enabled');
    await page.click('#btn-execute-trial');
    await page.click('#btn-log-in-again');
    await logIn();
    page.answers.executeTrialRedditReply = { ok: true };
    // Published without a second approval, as the text was approved before the login ended.
    await page.click('#btn-execute-trial');
    await page.reads('#trial-done h2', 'Replied in r/SaaS');
    // One search that failed and one that succeeded. After the second login, the approved text is
    // still there and no new post is looked for.
    expect(page.count('findTrialRedditPost')).toBe(2);
  });

  // For messages instead of replies. The description has several words because one that is too
  // short is refused before the trial.
  const toMessage = async (findTrialDmProspect: Answers['findTrialDmProspect']) => {
    const icpDescription = 'Freelance designers who wait for their money.';
    await open({
      agentBuilderChat: ({ history }) =>
        history.length === 0 ? asks : proposes({ ...DRAFT, icpDescription }),
      findTrialDmProspect,
    });
    await toReview('reddit-dm');
    await page.click('#ai-confirm-review');
    await page.click('#btn-open-browser');
    await page.click('#next-6:enabled');
  };

  test('keeps the old message if no new one could be written', async () => {
    const message = { id: 7, agentId: 'new', handle: 'mila', draft: 'Who pays you late?' } as OutreachMessage;
    await toMessage({ ok: true, message });
    page.answers.regenTrialDm = { ok: false, error: 'No answer today.' };
    await page.click('#btn-regen');
    await page.reads('#trial-status', 'No answer today.');
    await page.reads('#trial-draft-text', message.draft);
    // Approving ends this trial at once: the message is kept as a draft, with no further step to
    // publish it.
    await page.click('#btn-approve:enabled');
    await page.reads('#trial-done h2', 'Drafted a DM for u/mila');
  });

  test('distinguishes a search without results from one that failed', async () => {
    await toMessage({ ok: false, error: 'Reddit does not answer.' });
    await page.reads('#trial-finding-text', 'Reddit does not answer.');
    // A `reason` of "no_match" means that the search worked but found nobody. The page then
    // suggests other topics, whereas a failure shows its error.
    page.answers.findTrialDmProspect = { ok: false, error: 'Nobody', reason: 'no_match' };
    await page.click('#btn-search-again');
    await page.reads('#trial-nudge h2', 'No match in the first set of topics');
    await page.click('#btn-change-search');
    await shows('#ai-review-content');
  });

  test('ends with the new terms if they were changed meanwhile, which must be read and accepted', async () => {
    await toTrial({
      findTrialRedditPost: { ok: false, error: 'No suitable post found.' },
      getTermsAcceptance: { ok: true, accepted: false, currentVersion: '2026-07-14' },
      acceptTerms: { ok: false, error: 'terms_changed', currentVersion: '2027-02-01' },
    });
    await page.click('#btn-skip-trial');
    // In such a low window, the checkbox may lie outside the visible part. A launch without
    // consent has to focus it and bring it into view.
    await page.page.setViewport({ width: 1366, height: 420 });
    await page.click('#btn-launch');
    await page.reads('#risk-consent-error', 'Tick this box to save your agent.');
    expect(await page.page.evaluate(() => document.activeElement?.id)).toBe('risk-consent-checkbox');
    expect(await page.page.$eval('#risk-consent-checkbox', isInSight)).toBe(true);
    expect(page.count('acceptTerms')).toBe(0);
    await page.click('#risk-consent-checkbox');
    await page.click('#btn-launch:enabled');
    await page.reads('#risk-consent-error', 'The Terms were updated. Review them and check the box again.');
    await page.click('#risk-terms-link');
    await page.reads('#terms-modal .faint', /Version 2027-02-01$/);
    await page.page.keyboard.press('Escape');
    // The first consent was for the older terms, so the refusal clears the box. It must be ticked
    // again, and the second request names the new version.
    page.answers.acceptTerms = { ok: true };
    await page.click('#risk-consent-checkbox:not(:checked)');
    await page.click('#btn-launch:enabled');
    expect((await page.called('acceptTerms', 2))[1]).toMatchObject({ termsVersion: '2027-02-01' });
    await page.called('completeOnboarding');
  });

  test('that never answers can be left after two minutes', async () => {
    await toTrial({ findTrialRedditPost: () => new Promise(() => {}) }, Date.UTC(2027, 0, 1));
    await shows('#trial-finding-text');
    // One second before the limit there is no way out yet; the button appears when 120 seconds
    // have passed.
    await page.pass(119_000);
    expect(await page.has('#btn-skip-trial')).toBe(false);
    await page.pass(1_000);
    await page.click('#btn-skip-trial');
    await shows('#btn-launch');
  });

  test('can be left with a draft, approved or not, and an approval can be withdrawn', async () => {
    await toTrial();
    await page.click('#btn-approve:enabled');
    await page.click('#btn-unapprove');
    // The same text is approved for the second time, which adds no lesson. The list at the end has
    // one approval for "Because.", then the change to "Shorter." and its approval.
    await page.click('#btn-approve:enabled');
    await page.click('#btn-edit');
    await replace('#trial-edit', 'Shorter.');
    await page.click('#btn-save-edit');
    await page.reads('#trial-draft-text', 'Shorter.');
    await page.click('#btn-approve:enabled');
    await shows('#btn-execute-trial');
    await page.click('#btn-skip-trial');
    await shows('#btn-launch');
    await page.click('#back-7');
    await page.click('#next-6');
    await page.reads('#trial-draft-text', 'Shorter.');
    await page.click('#btn-skip-trial');
    await page.click('#btn-launch');
    expect((await page.called('completeOnboarding'))[0]).toMatchObject({ trialSkipped: true });
    expect(page.count('executeTrialRedditReply')).toBe(0);
    const lessons = (await page.called('saveFeedback', 3)).map(({ entry }) => entry.action);
    expect(lessons, 'each text is a lesson once').toEqual(['approved', 'edited', 'approved']);
  });

  test('shows its buttons on a small screen, however long the texts are', async () => {
    const { post } = thread('1', 'First');
    // 35 characters repeated 40 times give 1,400, used for the post, the comment and the reply
    // alike.
    const long = 'Nobody knows when the money comes. '.repeat(40);
    const comments = [{ ...post.comments[0], text: long }];
    await toTrial({
      findTrialRedditPost: { ok: true, post: { ...post, body: long, comments } },
      generateTrialRedditReply: { reply: long },
    });
    await page.page.setViewport({ width: 1366, height: 700 });
    await shows('#btn-approve:enabled');
    expect(await page.page.$eval('#btn-approve', isInSight)).toBe(true);
    await page.page.setViewport({ width: 1024, height: 600 });
    expect(await page.page.$eval('#btn-approve', isInSight)).toBe(true);
    // The button must not be kept in view by shrinking the reply to nothing, so a minimum height
    // is checked as well.
    const height = await page.page.$eval('.draft > .text', (text) => text.clientHeight);
    expect(height, 'four lines of the reply').toBeGreaterThan(80);
    await page.click('#btn-edit');
    await shows('#trial-edit');
    expect(await page.page.$eval('#btn-approve', isInSight)).toBe(true);
  });
});
