/*
 * Drives the onboarding page in a real browser and checks which calls it makes, with which
 * settings, and what it tells the user. `open` loads the page with prepared answers and sends
 * `onboarding-init`; a test then types, clicks or presses keys and looks at the recorded calls
 * through `page.called` and `page.count`. The `skills` table holds both what is entered for a
 * skill and what must be stored for it, and its `stored` parts serve other tests as ready-made
 * agents. The helpers act on one shared `page` variable, which `open` replaces. A test that opens
 * a second page therefore closes the first one itself, and `afterEach` closes the last.
 */
import { afterAll, afterEach, describe, expect, test, vi } from 'vitest';
import type { Agent, IcpProfile, LiveAgent, OnboardingConfig, SkillKey } from '../../src/shared/shared.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * The launch is awaited at module level, so it has finished before the first test runs; the tests
 * merely open pages on it.
 */
const pages = await launchPages();
afterAll(() => pages.close());
/**
 * The helpers read this variable at the moment they are called, so they keep working after a test
 * has closed one page and opened the next.
 */
let page: OpenPage;
afterEach(() => page.close());

/**
 * Answer to `generatePersona`. Its `persona` text is the same as `generatedPersona` in `persona`
 * below, so a set-up that takes the answer over unchanged matches the expected agent.
 */
const voice = {
  persona: 'Plain words.',
  productDesc: 'Northwind gets invoices paid.',
  topics: ['late invoices', 'pricing', 'first clients'],
  keywords: ['late payment', 'net 60', 'unpaid invoice'],
};
/**
 * `searchKeywords` differs from `voice.keywords`, so the stored keywords reveal which generator
 * filled them: `reddit-dm` and `linkedin-outreach` expect this list, `reddit-reply` expects the
 * one of the voice.
 */
const icpProfile: IcpProfile = {
  expandedDescription: 'Freelance designers who wait for money.',
  searchKeywords: ['late invoice'],
  peopleSearchQueries: ['designer'],
  positiveSignals: [],
  negativeSignals: [],
  examplePersonas: [],
  productSummary: '',
  generatedAt: '2026-01-01T00:00:00.000Z',
};
/**
 * Echoes the settings back as the stored agent, whose `id` is taken from `agentId`. Saving a draft
 * and completing the set-up share it, so both answers agree with what the page has just sent.
 */
const saved = (payload: OnboardingConfig) => {
  const agentId = payload.agentId ?? '';
  return { ok: true, agentId, agent: { ...payload, id: agentId } as Agent } as const;
};
const loggedIn = { ok: true, error: null } as const;
/**
 * Default answers that let a set-up run to its end. An entry is either a fixed value or a function
 * of the payload. `open` spreads the answers of a test over these by name, so an overriding entry
 * replaces the whole answer and must be complete in itself.
 */
const everything: Answers = {
  saveOnboardingConfig: saved,
  completeOnboarding: saved,
  generatePersona: voice,
  generateIcpProfile: {
    ok: true,
    icpProfile,
    scrapedSite: { url: 'https://northwind.example/', title: 'Northwind', description: '' },
  },
  // Returns the id it was given with `created: false`, so the page goes on with the agent that it
  // already has.
  configureXRelationships: ({ agentId }) => ({ ok: true, created: false, agent: { id: agentId } as Agent }),
  testTarvoAi: { ok: true, joke: 'A joke.' },
  startScheduler: { ok: true },
  stopScheduler: { ok: true },
  getTermsAcceptance: { ok: true, accepted: false, currentVersion: '2026-07-14' },
  acceptTerms: { ok: true },
  openBrowserForLogin: loggedIn,
  openBrowserForRedditLogin: loggedIn,
  openBrowserForInstagramLogin: loggedIn,
  openBrowserForFacebookLogin: loggedIn,
  openBrowserForLinkedInLogin: loggedIn,
  openBrowserForThreadsLogin: loggedIn,
};

/**
 * With an `agent`, the defaults are a finished `reddit-reply` agent with id `a`, and the given
 * fields override them; `onboardingComplete: false` thus turns it into a resumed set-up. `isNew`
 * is spread last and cannot be overridden. Without an `agent`, a new set-up with the id `new` is
 * started.
 */
async function open(agent?: Partial<Agent>, answers: Answers = {}, clock?: number) {
  page = await pages.open('onboarding', { answers: { ...everything, ...answers }, clock });
  await page.send(
    'onboarding-init',
    agent
      ? { id: 'a', platform: 'reddit-reply', onboardingComplete: true, ...agent, isNew: false }
      : { agentId: 'new', isNew: true },
  );
  // Only a new set-up needs this click to get to the manual steps; an existing agent is shown in
  // them directly.
  if (!agent) await page.click('#btn-switch-manual');
}

/** Everything below is done with the keyboard only. */
const press = (...keys: Parameters<OpenPage['page']['keyboard']['press']>[0][]) =>
  keys.reduce((before, key) => before.then(() => page.page.keyboard.press(key)), Promise.resolve());
/**
 * Types into whatever has the focus, so the caller must have moved it to the right field first.
 */
const write = (text: string) => page.page.keyboard.type(text);
/**
 * Waits until the control exists and is not disabled, then presses Tab until it has the focus.
 * Waiting for the enabled state is what lets callers go on right after an action that unlocks a
 * button, such as a connection test. The limit of 120 turns a control that the keyboard cannot get
 * to into an error instead of an endless loop.
 */
async function reach(selector: string) {
  await page.page.waitForSelector(`${selector}:not(:disabled)`);
  for (let stops = 0; stops < 120; stops++) {
    // The focus is checked before Tab is pressed, so a control that already has it is not left
    // again.
    if (await page.page.evaluate((wanted) => document.activeElement?.matches(wanted), selector)) return;
    await press('Tab');
  }
  throw new Error(`The Tab key never stops at ${selector}`);
}
const enter = async (selector: string, text: string) => {
  await reach(selector);
  await write(text);
};
/**
 * Each entry begins at the add button of the list. Enter there must create a row and put the focus
 * into its input, because the text is typed straight away without another `reach`.
 */
const add = async (list: string, ...entries: string[]) => {
  for (const entry of entries) {
    await reach(`#${list}-add`);
    await press('Enter');
    await write(entry);
  }
};
/**
 * Takes the number of the step from the id of `main`: `panel-3` leads to `#next-3`. This way
 * callers need not know which steps a skill leaves out. It does not wait for the following panel,
 * so a caller that goes on at once would read the old id and press the same button again.
 */
async function next() {
  const [step] = await page.page.$$eval('main', ([main]) => [Number(main.id.replace('panel-', ''))]);
  await reach(`#next-${step}`);
  await press('Enter');
}
const reads = (text: string | RegExp) => page.reads('main h1', text);
/**
 * The radio buttons of one group are a single stop for Tab, so the group is reached by its name
 * and ArrowDown then moves the selection. The wanted value is checked before each key, which means
 * that a value that is already selected gets no key at all.
 */
async function pick(name: string, value: string) {
  await reach(`input[name="${name}"]`);
  const selector = `input[name="${name}"][value="${value}"]`;
  for (let moves = 0; moves < 20; moves++) {
    if (await page.page.$eval(selector, (radio) => (radio as HTMLInputElement).checked)) return;
    await press('ArrowDown');
  }
  throw new Error(`The arrow keys never come to ${value}`);
}

/**
 * Serves twice: as the result expected from the keyboard set-up, and as the starting point of
 * agents that already have a voice.
 */
const persona = { personaName: 'Ada', personaBio: 'Sells invoices', generatedPersona: 'Plain words.' };
/**
 * Spread into the expected settings of the skills that answer other people's posts, for values
 * that nobody enters in the test.
 */
const replying = {
  agentGoal: 'build-authority',
  brandMentionMode: 'relevant',
  productMentionEnabled: true,
};
const researching = { webResearchEnabled: false, safeSearch: true, includeResearchUrl: true };
const reachingOut = {
  productUrl: 'https://northwind.example/',
  icpProfile,
  icpDescription: icpProfile.expandedDescription,
  dmTone: 'warm and direct',
  prospectsPerCycle: 2,
};
/**
 * Ends only when the status names the analysed site. The profile fills the description and the
 * search words, so going on earlier would leave the step without them. The capital N in the
 * pattern comes from the title in the answer, not from the typed address.
 */
const analyze = async () => {
  await enter('#ob-dm-product-url', 'northwind.example');
  await reach('#btn-generate-icp');
  await press('Enter');
  await page.reads('#dm-icp-status', /^Profile built from Northwind/);
};

/**
 * Has no scheme, and the addresses built from it are expected in the stored settings just as they
 * were typed.
 */
const search = 'www.linkedin.com/search/results/people/';

/**
 * What a person enters in steps 3 and 4, and the settings that the agent then has in addition to its persona.
 */
const skills: Record<SkillKey, { targeting?(): Promise<unknown>; replies?: boolean; stored: object }> = {
  'twitter-post': {
    replies: true,
    stored: { topics: voice.topics, postLimitPerDay: 4, githubEnabled: false, ...researching },
  },
  'twitter-reply': {
    replies: true,
    stored: { keywords: voice.keywords, replyTone: 'dry-witty', replyLimitPerDay: 10, ...replying },
  },
  'twitter-dm': {
    targeting: analyze,
    stored: { ...reachingOut, dmKeywords: ['late invoice'], dailyProspectGoal: 10 },
  },
  'reddit-reply': {
    // Both spellings are reduced to the bare name: `r/SaaS` becomes `SaaS`, and the full address
    // becomes `startups`.
    targeting: () => add('rd-subreddits-list', 'r/SaaS', 'https://www.reddit.com/r/startups/'),
    replies: true,
    stored: {
      subreddits: ['SaaS', 'startups'],
      keywords: voice.keywords,
      replyTarget: 'auto',
      commentLimitPerDay: 5,
      commentsPerCycle: 3,
      perSubredditPerDay: 3,
      repliesPerSubredditPerDay: 5,
      ...replying,
    },
  },
  'reddit-post': {
    // The text is split at commas with or without a space, the prefix `r/` is dropped, and the
    // second `SaaS` disappears, which leaves `SaaS` and `startups`.
    targeting: () => enter('#ob-rd-post-subreddits', 'r/SaaS, startups,SaaS'),
    stored: {
      subreddits: ['SaaS', 'startups'],
      approvalMode: 'manual',
      postLimitPerDay: 2,
      postFreqHrs: 24,
      automationSchedule: { daysOfWeek: [0, 1, 2, 3, 4, 5, 6], startTime: '09:00', endTime: '09:01' },
    },
  },
  'reddit-dm': {
    // `u/ada` is stored as `ada`. Of the two thread addresses only the first is expected:
    // `toMatchObject` compares the length of arrays too, so the address that is no Reddit thread
    // must have been dropped.
    async targeting() {
      await analyze();
      await enter('#ob-rd-dm-username', 'u/ada');
      await add('rd-dm-threads-list', 'https://www.reddit.com/r/SaaS/comments/abc/x/', 'https://example.com');
    },
    stored: {
      ...reachingOut,
      redditUsername: 'ada',
      keywords: icpProfile.searchKeywords,
      linkMode: 'earn',
      dailyProspectGoal: 10,
      threadUrls: ['https://www.reddit.com/r/SaaS/comments/abc/x/'],
    },
  },
  'linkedin-post': { replies: true, stored: { topics: voice.topics, postLimitPerDay: 2, ...researching } },
  'linkedin-comment': {
    replies: true,
    stored: { keywords: voice.keywords, commentLimitPerDay: 10, commentsPerCycle: 2, ...replying },
  },
  'linkedin-outreach': {
    // The first address contains a comma of its own in `a=1,2`. Splitting at every comma would
    // yield three pieces, but two whole addresses are expected.
    async targeting() {
      await analyze();
      await enter('#ob-li-people-urls', `${search}?a=1,2, ${search}?b=1`);
      // Ticking Premium also keeps the question away that the step otherwise asks about high
      // limits, as the test of the invitation limit shows.
      await reach('#ob-li-premium');
      await press('Space');
    },
    stored: {
      ...reachingOut,
      linkedinPremium: true,
      peopleSearchUrls: [`${search}?a=1,2`, `${search}?b=1`],
      keywords: icpProfile.searchKeywords,
      peopleSearchProfileLang: 'en',
      dailyOutreachGoal: 10,
      linkedinDiscoverySources: ['topics', 'people', 'connections'],
      connectionRequestDailyCap: 5,
    },
  },
  instagram: {
    async targeting() {
      await add('hashtags-list', '#freelance', 'design', 'invoices');
      await add('ig-seed-profiles-list', '@Friend', 'ada.ig');
    },
    replies: true,
    stored: {
      hashtags: ['freelance', 'design', 'invoices'],
      instagramSeedProfiles: ['friend'],
      instagramHandle: 'ada.ig',
      commentLimitPerDay: 5,
      commentsPerCycle: 3,
      ...replying,
    },
  },
  'instagram-dm': {
    // The address and `friend` mean the same profile once the address is cut down to its name in
    // lower case, so one entry remains. The agent's own `ada.ig` is left out here as well.
    async targeting() {
      await analyze();
      await add('ig-dm-seed-profiles-list', 'https://instagram.com/Friend/', 'friend', 'ada.ig');
    },
    stored: { ...reachingOut, instagramHandle: 'ada.ig', instagramSeedProfiles: ['friend'] },
  },
  'threads-post': { replies: true, stored: { topics: voice.topics, postLimitPerDay: 4, ...researching } },
  'threads-reply': {
    replies: true,
    stored: { keywords: voice.keywords, replyTone: 'dry-witty', replyLimitPerDay: 10, ...replying },
  },
  facebook: {
    // `/groups/Bakers?ref=x` loses its query and keeps its capital letter, the bare `bakers-2` is
    // completed to a group address, and the address of a page, which is no group, is dropped.
    targeting: () => add('fb-groups-list', '/groups/Bakers?ref=x', 'bakers-2', 'https://facebook.com/page'),
    replies: true,
    stored: {
      facebookGroups: ['https://www.facebook.com/groups/Bakers', 'https://www.facebook.com/groups/bakers-2'],
      keywords: voice.keywords,
      includeReels: false,
      commentLimitPerDay: 5,
      ...replying,
    },
  },
};

// Runs once for each entry of `skills`, in two halves: first a new agent is set up from start to
// finish, then the settings that were sent are opened as a finished agent, which must pass through
// the same steps without a single changed field.
test.each(Object.entries(skills))(
  '%s is set up with the keyboard only, and edited again',
  async (skill, steps) => {
    await open();
    await pick('platform', skill);
    await next();
    // The spaces around the name are there on purpose: `persona` expects it without them.
    await enter('#ob-name', ' Ada ');
    // The prefix covers `instagram` as well as `instagram-dm`. The name is typed with `@` and a
    // capital letter, but stored as `ada.ig`.
    if (skill.startsWith('instagram')) await enter('#ob-ig-handle', '@Ada.ig');
    if (skill.startsWith('twitter')) await enter('#ob-handle', 'https://x.com/ada');
    await enter('#ob-bio', 'Sells invoices');
    // The button of step 2 is needed twice. The first Enter generates the voice and stays on the
    // step, the second one accepts it. The changed label is awaited in between, because otherwise
    // the second Enter could come while the voice is still being generated.
    await next();
    await page.reads('#next-2', 'Looks good, continue →');
    await next();
    // `twitter-reply` goes from step 2 straight to step 4. For the others the panel is awaited
    // first, because `next` would otherwise still read the id of step 2.
    if (skill !== 'twitter-reply') {
      await page.page.waitForSelector('#panel-3');
      await steps.targeting?.();
      await next();
    }
    // `replies` decides whether the skill has a step 4 at all. Posting skills such as
    // `twitter-post` set it too, while `reddit-post` and the skills for messages go directly to
    // the language model.
    if (steps.replies) {
      await page.page.waitForSelector('#panel-4');
      await next();
    }
    await reads('How do you want to power the AI?');
    await pick('ai-provider', 'tarvo-ai');
    // Each provider has its own fields, and those of the others are hidden, so this finds the test
    // button of the provider just picked. The result needs no wait of its own, as `next` waits
    // until the button of the step is enabled.
    await reach('.provider-fields:not([hidden]) .button');
    await press('Enter');
    await next();
    await reach('#btn-open-browser');
    await press('Enter');
    await next();
    await reach('#btn-skip-trial');
    await press('Enter');
    await reach('#risk-consent-checkbox');
    await press('Space');
    await reach('#btn-launch');
    await press('Enter');
    // The list of changed fields is split off, so that `agent` contains just settings: they are
    // compared here and opened again as a finished agent further down.
    const [{ _changedFields, ...agent }] = await page.called('completeOnboarding');
    // The trial was skipped, so nobody has read a text of this agent.
    const settings = { aiProvider: 'tarvo-ai', approvalMode: 'manual', ...steps.stored };
    const stored = { ...persona, platform: skill, ...settings };
    // Only the listed fields are compared, so the agent may carry more of them, but listed arrays
    // must agree in length and order.
    expect(agent).toMatchObject(stored);
    await page.called('startScheduler');

    // Looking through a finished agent changes nothing, and shows everything that was entered.
    await page.close();
    // Turns the sent payload into an agent as the page would receive it: the id moves from
    // `agentId` to `id`. `ownSecret` is a field the page does not know; it must not turn up as a
    // change either.
    const finished = { ...agent, id: 'new', agentId: undefined, ownSecret: 7 } as Partial<Agent>;
    // `schedulerOn: false` together with `pausedForEditing: true` describes an agent that rests
    // only while it is being edited, which is why `startScheduler` is expected at the end.
    await open({ ...finished, onboardingComplete: true, schedulerOn: false, pausedForEditing: true });
    await goToLastButton();
    const [edited] = await page.called('completeOnboarding');
    expect(edited._changedFields).toEqual([]);
    await page.called('startScheduler');
  },
);

/** Goes from the first step of a finished agent to its last button. */
async function goToLastButton(schedule?: string): Promise<void> {
  // Five passes are enough for the longest way, from step 1 to step 6. Skills that leave out a
  // step arrive sooner and leave the loop early: `twitter-reply` shows panels 1, 2, 4 and 5, so
  // its fifth pass finds `panel-6` and stops.
  for (let step = 1; step < 6; step++) {
    const id = await page.page.$eval('main', (main) => main.id);
    if (id === 'panel-6') break;
    await next();
    // Without this wait the next pass could still see the old panel and press its button a second
    // time.
    await page.page.waitForFunction((before) => document.querySelector('main')?.id !== before, {}, id);
  }
  // Every caller opens an agent that it does not edit on the way, so no draft may have been saved
  // up to here.
  expect(page.count('saveOnboardingConfig')).toBe(0);
  await reach('#btn-open-browser');
  await press('Enter');
  await next();
  // Without `schedule` the choice stays as the agent brought it, which the check for an empty list
  // of changes relies on.
  if (schedule) await pick('sched-freq', schedule);
  await reach('#btn-launch');
  await press('Enter');
}

/**
 * A triple click selects the line of an input or one paragraph of a text area, so this empties
 * fields that hold a single paragraph. The text is removed with a real key press, so the page
 * notices it like any other input.
 */
const clear = async (selector: string) => {
  await page.page.click(selector, { count: 3 });
  await press('Backspace');
};
/**
 * Enter is pressed without moving to a button first, so the dialog itself must have put the focus
 * on the one that closes it.
 */
const answered = async (title: string | RegExp) => {
  await page.reads('.question .modal-body, [role=alertdialog] p', title);
  await press('Enter');
};

describe('what the set-up stores, and when', () => {
  test('nothing before the user has decided for a skill', async () => {
    await open();
    // Clicking a skill is not yet a decision: only the button of step 1 makes the draft, and it is
    // not pressed here.
    await page.click('input[value="facebook"]');
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    expect(page.count('saveOnboardingConfig')).toBe(0);
  });

  test('nor for users who were looking for e-mail campaigns', async () => {
    await open();
    await page.click('#btn-to-email');
    expect(await page.called('openDashboardOutreach')).toEqual(['']);
    expect(page.count('saveOnboardingConfig')).toBe(0);
  });

  test('a draft from then on, including what was only typed', async () => {
    await open();
    await page.click('input[value="reddit-reply"]');
    await page.click('#next-1');
    const [first] = await page.called('saveOnboardingConfig');
    expect(first).toMatchObject({ agentId: 'new', platform: 'reddit-reply' });
    expect(first._changedFields).toContain('platform');
    await page.page.type('#ob-name', 'Ada');
    // Asks for two calls and skips the first. Nothing but typing happened since then, so the
    // second call shows that a draft is saved without any button being pressed.
    const [, second] = await page.called('saveOnboardingConfig', 2);
    expect(second).toMatchObject({ personaName: 'Ada', _changedFields: ['personaName'] });
    // The step for the language model has not been shown yet, so its preselected provider must not
    // get into the draft.
    expect(second).not.toHaveProperty('aiProvider');
    // Each kind of agent has its own limits, so none is stored before its step was shown.
    expect(second).not.toHaveProperty('commentLimitPerDay');
  });

  test('an error, after which the user must confirm before leaving', async () => {
    // This replaces the default answer for the whole test, so the draft fails to be saved each
    // time it is tried.
    await open(undefined, { saveOnboardingConfig: { ok: false, error: 'The disk is full.' } });
    await page.click('input[value="reddit-reply"]');
    await page.click('#next-1');
    await page.click('#btn-back-to-agents');
    await page.reads('.modal.question p', /^Your changes could not be saved: The disk is full\./);
    // Cancel must keep the user on the page, hence the count of zero once the question is gone.
    // After that the same button asks again, and only Leave opens the dashboard.
    await page.click('.modal.question button::-p-text(Cancel)');
    await page.gone('.modal.question');
    expect(page.count('openDashboard')).toBe(0);
    await page.click('#btn-back-to-agents:enabled');
    await page.click('.modal.question button::-p-text(Leave)');
    await page.called('openDashboard');
  });

  test('only the changes of a finished agent, but no empty required setting', async () => {
    const agent = { personaName: 'Ada', personaBio: 'Bakes', generatedPersona: 'Warm.', topics: ['bread'] };
    // `secretOfOthers` is a field that the page does not know. The exact lists at the end of the
    // test also show that it is never reported as changed.
    await open({ ...agent, platform: 'linkedin-post', secretOfOthers: 1 });
    await page.click('#next-1');
    // The name is required, so emptying it must not be saved, whereas the product typed right
    // after it must be.
    await clear('#ob-name');
    await page.page.type('#ob-product', 'Bread');
    await page.click('.step-row.done');
    await reads(/^Which skill/);
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    await page.click('#next-1');
    await page.page.type('#ob-name', 'Eve');
    // The first save contains the product alone, although the name had been emptied by then. The
    // name follows in the second one, as soon as there is text in it again.
    const payloads = await page.called('saveOnboardingConfig', 2);
    expect(payloads.map(({ _changedFields }) => _changedFields)).toEqual([['productDesc'], ['personaName']]);
  });

  test('no research for an agent that only replies, which earlier versions allowed', async () => {
    const replies = { ...persona, ...skills['twitter-reply'].stored, twitterHandle: 'ada' };
    const research = { webResearchEnabled: true, researchGoal: 'news' };
    await open({ ...replies, ...research, platform: 'twitter-reply', aiProvider: 'tarvo-ai' });
    // Step 3 is missing from the list because `twitter-reply` does not have it. `:enabled` makes
    // each click wait until the button can be used.
    for (const step of [1, 2, 4, 5]) await page.click(`#next-${step}:enabled`);
    const off = { webResearchEnabled: false, researchGoal: '' };
    expect((await page.called('saveOnboardingConfig'))[0]).toMatchObject(off);
    await page.click('#btn-open-browser');
    await page.click('#next-6:enabled');
    await page.click('#btn-launch:enabled');
    // The research settings were already switched off by the save before. Completing still sends
    // them with the new values, but no longer counts them as changes.
    expect((await page.called('completeOnboarding'))[0]).toMatchObject({ ...off, _changedFields: [] });
  });

  test('an agent whose schedule cannot be started, which is shown before the page is left', async () => {
    const replies = { ...persona, ...skills['twitter-reply'].stored, twitterHandle: 'ada' };
    const agent = {
      ...replies,
      platform: 'twitter-reply',
      aiProvider: 'tarvo-ai',
      schedulerOn: true,
    } as const;
    // The agent has `schedulerOn: true`, so the page tries to start the schedule after launching.
    // Only this last call fails; the settings themselves are stored.
    await open(agent, { startScheduler: { ok: false, error: 'The disk is full.' } });
    for (const step of [1, 2, 4, 5]) await page.click(`#next-${step}:enabled`);
    await page.click('#btn-open-browser');
    await page.click('#next-6:enabled');
    await page.click('#btn-launch:enabled');
    await page.reads('.modal.question p', /schedule could not be started: The disk is full\.$/);
    // The order matters: the dashboard may open only after the message has been closed, since the
    // message would vanish with the page.
    expect(page.count('openDashboard')).toBe(0);
    await page.click('.modal.question button');
    await page.called('openDashboard');
  });

  test('no invalid account in place of the valid one of a finished agent', async () => {
    await open({ ...persona, platform: 'twitter-post', twitterHandle: 'ada', topics: voice.topics });
    await page.click('#next-1');
    // The text is added to the existing one, so the field reads `ada Lind`, which cannot be a
    // handle because of the space. The product typed next is valid and provides a save in which
    // the handle has to be absent.
    await page.page.type('#ob-handle', ' Lind');
    await page.page.type('#ob-product', 'Bread');
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    const stored = await page.called('saveOnboardingConfig');
    expect(stored.flatMap(({ _changedFields }) => _changedFields)).not.toContain('twitterHandle');
    await clear('#ob-handle');
    await page.click('#next-2');
    await answered(/^Enter your Twitter handle\. Without it, the agent would publish from whichever account/);
    // The count is compared with that of the earlier saves: the refused empty handle must not have
    // caused another one.
    expect(page.count('saveOnboardingConfig')).toBe(stored.length);
  });

  test('an empty name on Facebook, where the agent then writes as whoever is logged in', async () => {
    await open({ ...persona, platform: 'facebook', facebookHandle: 'Ada', keywords: ['a', 'b', 'c'] });
    await page.click('#next-1');
    await clear('#ob-fb-handle');
    await page.click('#next-2');
    await page.page.waitForSelector('#panel-3');
    // The save does not have to be finished when step 3 appears, so the check is repeated until
    // the last call contains the emptied name. Unlike the handle on Twitter, this field may be
    // empty.
    await vi.waitFor(async () =>
      expect((await page.called('saveOnboardingConfig')).at(-1)).toMatchObject({ facebookHandle: '' }),
    );
  });

  test('no other kind for an agent when the user only looks at other skills', async () => {
    await open({ platform: 'twitter-post' });
    // For a finished agent, a click on another skill only shows the card of that skill. The
    // checked radio button and the stored platform stay with `twitter-post`.
    await page.click('input[value="facebook"]');
    await page.reads('#skill-flow h2', 'Facebook agent');
    // A low window is where the text of the card would be cut off first. The difference between
    // scroll height and visible height is the part that does not fit, so it has to be 0.
    await page.page.setViewport({ width: 1024, height: 600 });
    const cutOff = await page.page.$eval('#skill-flow', (card) => card.scrollHeight - card.clientHeight);
    expect(cutOff, 'the card holds all of its text').toBe(0);
    expect(await page.value('input[name="platform"]:checked')).toBe('twitter-post');
    await page.click('#next-1');
    await page.page.waitForSelector('#ob-handle');
    expect(page.count('saveOnboardingConfig')).toBe(0);
    await page.close();
    // The same look around with a draft, for which the skill could still be changed. As the step
    // is left without its button, nothing may be saved either.
    await open({ platform: 'twitter-post', onboardingComplete: false, isDraft: true });
    await page.click('input[value="facebook"]');
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    expect(page.count('saveOnboardingConfig')).toBe(0);
    await page.close();
    // The oldest kind of agent both posts and replies, and is no longer offered.
    await open({ platform: 'twitter', personaName: 'A', personaBio: 'B', generatedPersona: 'C' });
    await page.click('#next-1');
    await page.page.type('#ob-name', '!');
    // Going through step 1 must not replace the platform that is not on offer, so the name is the
    // only change.
    const [{ _changedFields }] = await page.called('saveOnboardingConfig');
    expect(_changedFields).toEqual(['personaName']);
  });

  test('no invalid entry, which is shown to the user', async () => {
    await open({ platform: 'twitter-reply', onboardingComplete: false, isDraft: true, ...persona });
    await page.click('#next-1');
    await page.click('#next-2');
    await answered(/^Please enter your Twitter handle/);
    // The handle was empty before and now contains a space. The two cases have different messages,
    // and the second one repeats the entry.
    await page.page.type('#ob-handle', 'Ada Lind');
    await page.click('#next-2');
    await answered('Enter your Twitter handle instead of "Ada Lind".');
    await page.close();
    await open({ platform: 'reddit-post', onboardingComplete: false, isDraft: true, ...persona });
    for (const step of [1, 2]) await page.click(`#next-${step}`);
    // One entry is fine and the other is not, so the message has to name just the one that cannot
    // be a subreddit.
    await page.page.type('#ob-rd-post-subreddits', 'SaaS, people who bake');
    await page.click('#next-3');
    await answered('Enter the name of a subreddit instead of "people who bake".');
  });

  test('the mode and limits of the new skill when it is changed', async () => {
    const lists = { topics: ['bread'], keywords: ['dough'] };
    // `topics` and `keywords` are already there, so the steps can be passed for either kind of
    // skill without waiting for suggestions.
    await open({ platform: 'reddit-post', onboardingComplete: false, isDraft: true, ...persona, ...lists });
    for (const step of [1, 2]) await page.click(`#next-${step}`);
    await page.page.type('#ob-rd-post-subreddits', 'r/SaaS');
    // Returns the settings of the latest save. Saves follow the input with a delay, so the checks
    // that use it right after typing poll until the value is there.
    const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
    // In the form that other agents use.
    await expect.poll(stored).toMatchObject({ subreddits: ['SaaS'] });
    await page.click('#next-3');
    await reads('How do you want to power the AI?');
    await page.click('.step-row.done');
    await page.click('input[value="threads-post"]');
    for (const step of [1, 2]) await page.click(`#next-${step}`);
    // `reddit-post` starts with 2 posts a day and `threads-post` with 4, so a 4 shows that the
    // limit was taken from the new skill and not carried over.
    await page.reads('#th-post-limit-val', '4');
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    // `reddit-post` had brought the mode `manual` along. Leaving the field out would keep it
    // stored, so the change of skill has to send `null` explicitly.
    expect(await stored(), 'what is merely left out stays stored').toMatchObject({ approvalMode: null });
    await page.close();
    // Here the user has chosen this mode, perhaps before they left the set-up.
    await open({ platform: 'twitter-reply', approvalMode: 'manual', onboardingComplete: false });
    // In contrast to the draft above, `manual` was already stored when the page was opened. It
    // therefore counts as a choice of the user and survives the change of skill.
    await page.click('input[value="threads-reply"]');
    await page.click('#next-1');
    expect(await stored()).toMatchObject({ platform: 'threads-reply', approvalMode: 'manual' });
  });

  test('an address that was typed for another skill and corrected for this one', async () => {
    await open({ platform: 'twitter-dm', twitterHandle: 'a', onboardingComplete: false, ...persona });
    for (const step of [1, 2]) await page.click(`#next-${step}`);
    await page.page.type('#ob-dm-product-url', 'wrong.example');
    await page.click('.step-row.done');
    await page.click('input[value="reddit-post"]');
    for (const step of [1, 2]) await page.click(`#next-${step}`);
    await page.page.type('#ob-rd-post-subreddits', 'SaaS');
    expect(await page.value('#ob-rd-post-product-url')).toBe('https://wrong.example/');
    await clear('#ob-rd-post-product-url');
    await page.page.type('#ob-rd-post-product-url', 'https://right.example');
    await page.click('#next-3');
    await reads('How do you want to power the AI?');
    const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
    // The old address lives on in the step for messages. The last save must nevertheless contain
    // the corrected one, exactly as typed and without a slash at the end.
    await expect.poll(stored).toMatchObject({ productUrl: 'https://right.example' });
  });

  test('search words for posts, too, if the agent was first meant to write to people', async () => {
    // The draft has no voice yet, so the first click in step 2 generates one. Its keywords arrive
    // while the skill is still `reddit-dm`, which takes its search words from the customer profile
    // instead.
    await open({ platform: 'reddit-dm', onboardingComplete: false, personaName: 'Ada', personaBio: 'Bakes' });
    await page.click('#next-1');
    await page.click('#next-2');
    await page.reads('#next-2', 'Looks good, continue →');
    await page.click('.step-row.done');
    await page.click('input[value="linkedin-comment"]');
    for (const step of [1, 2, 3]) await page.click(`#next-${step}`);
    const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
    // The keywords that came with the voice must still be available after the change of skill,
    // although no second voice is generated.
    await expect.poll(stored).toMatchObject({ platform: 'linkedin-comment', keywords: voice.keywords });
  });

  test('only one step after a double click', async () => {
    const agent = {
      personaName: 'A',
      personaBio: 'B',
      generatedPersona: 'C',
      twitterHandle: 'a',
      icpProfile,
      productUrl: 'https://a.example',
    };
    // Holds back the answer until the test resolves it. Both clicks on `#next-3` thus fall into
    // the time in which the first request is still running.
    const configured = Promise.withResolvers<void>();
    await open(
      { ...agent, platform: 'twitter-dm', onboardingComplete: false },
      {
        configureXRelationships: async ({ agentId }) => {
          await configured.promise;
          return { ok: true, created: false, agent: { id: agentId } as Agent };
        },
      },
    );
    // The repeated 3 is the double click. If it were not ignored, there would be a second request,
    // or the step after it would be skipped.
    for (const step of [1, 2, 3, 3]) await page.click(`#next-${step}`);
    await page.called('configureXRelationships');
    configured.resolve();
    await reads('How do you want to power the AI?');
    expect(page.count('configureXRelationships')).toBe(1);
  });

  test("the limits of the agent's kind when a set-up is resumed", async () => {
    await open({
      platform: 'reddit-reply',
      onboardingComplete: false,
      generatedPersona: 'x',
      keywords: ['dough'],
      personaName: 'A',
      personaBio: 'B',
    });
    await page.click('#next-1');
    await page.click('#next-2');
    // The resumed draft contains no limit, so 5 must come from the kind of agent: `reddit-reply`
    // has 5 comments a day, while `linkedin-comment` has 10.
    await page.reads('#rd-comment-limit-val', '5');
  });

  test('suggestions for a set-up that was interrupted before they arrived, without changing its voice', async () => {
    await open({ platform: 'threads-post', onboardingComplete: false, isDraft: true, ...persona });
    await page.click('#next-1');
    await page.click('#next-2');
    await page.reads('#next-2', 'Looks good, continue →');
    expect(await page.value('#persona-preview')).toBe('Plain words.');
    await page.click('#next-2');
    await page.page.waitForSelector('#th-topics-list li');
    // The voice was stored but the topics were not, so one request is needed to get them. A second
    // one would mean that a step asked again for suggestions that had already arrived.
    expect(page.count('generatePersona')).toBe(1);
  });
});

test('changes of another program are shown, except for what the user has changed', async () => {
  const agent = {
    id: 'a',
    platform: 'linkedin-post',
    personaName: 'Ada',
    personaBio: 'Old',
    productDesc: 'P',
  };
  const outside = { ...agent, personaName: 'Ada!', personaBio: 'New', apiKey: 'k' };
  // The answer is built from `outside` at each request, so changing that object later in the test
  // changes what the page reads next.
  await open(agent as Partial<Agent>, { getAgents: () => [outside as LiveAgent] });
  await page.click('#next-1');
  await page.page.type('#ob-name', '!');
  await page.called('saveOnboardingConfig'); // what was just typed is kept
  // The first notice concerns another agent. The second names a path below agent `a`, which must
  // be recognised although it does not end with the id.
  await page.send('mcp-mutated', { path: '/v1/agents/other' });
  await page.send('mcp-mutated', { path: '/v1/agents/a/semantic/identity' });
  await page.page.waitForFunction(() => document.querySelector<HTMLInputElement>('#ob-bio')?.value === 'New');
  // The name was typed here and has the same value in the outside version, so there is no
  // conflict, and the new description is taken over without a question.
  expect(await page.value('#ob-name')).toBe('Ada!');

  // Now the name differs from what the user entered, but the product was never touched on the
  // page. The question therefore mentions only the name, and the product changes silently to `Q`.
  Object.assign(outside, { personaName: 'Eve', productDesc: 'Q' });
  await page.send('mcp-mutated', { path: '/v1/agents/a' });
  await page.reads('[role=alertdialog] .modal-body', /^MCP also changed personaName while you were editing/);
  // Cancel gives up the user's own name in favour of the other program's, so the field must change
  // to `Eve`.
  await page.click('[role=alertdialog] button::-p-text(Cancel)');
  await page.page.waitForFunction(
    () => document.querySelector<HTMLInputElement>('#ob-name')?.value === 'Eve',
  );
  expect(await page.value('#ob-product')).toBe('Q');
});

test('an agent that another program has stopped does not continue after the user has edited it', async () => {
  const stopped = {
    id: 'a',
    platform: 'twitter-post',
    onboardingComplete: true,
    schedulerOn: false,
    aiProvider: 'tarvo-ai',
    ...persona,
    ...skills['twitter-post'].stored,
  } as LiveAgent;
  // The page starts with an agent that is paused for editing, but the list it reads later has no
  // such mark. That difference tells the page that the agent has been stopped by somebody else in
  // the meantime.
  await open({ ...stopped, pausedForEditing: true }, { getAgents: () => [stopped] });
  await page.send('mcp-mutated', { path: '/v1/agents/a/scheduler' });
  // The page must have read the agents again before the test goes on; otherwise it could finish
  // with the old state and start the schedule.
  await page.called('getAgents');
  await goToLastButton();
  await page.called('stopScheduler');
  expect(page.count('startScheduler')).toBe(0);
});

test('an agent that is switched to manual runs does not stay paused, and keeps its interval', async () => {
  await open({
    schedulerOn: false,
    pausedForEditing: true,
    pausedAt: 5,
    nextRunAt: 7,
    aiProvider: 'tarvo-ai',
    ...persona,
    ...skills['reddit-reply'].stored,
  });
  // Picks the manual schedule on the last page. All other settings stay as they were opened.
  await goToLastButton('manual');
  const [edited] = await page.called('completeOnboarding');
  expect(edited).toMatchObject({ pausedAt: null, nextRunAt: null });
  // The list has to be exact: the two marks of the pause are cleared, and since no field for the
  // interval is in it, the interval stays as it is stored.
  expect(edited._changedFields).toEqual(['pausedAt', 'nextRunAt']);
});

describe('the voice', () => {
  // Stops at step 2 before anything is entered there. Without an `agent`, no skill is clicked, so
  // the page goes on with the one that is selected at the start.
  const toPersona = async (answers: Answers, agent?: Partial<Agent>) => {
    await open(agent, answers);
    await page.click('#next-1');
    await page.page.waitForSelector('#panel-2');
  };

  test('is the description if none can be generated', async () => {
    // A rejected promise stands for a request that fails altogether. Its message must reach the
    // user at the end of the explanation.
    await toPersona({ generatePersona: () => Promise.reject(new Error('signed out')) });
    await page.click('#next-2');
    await answered('Please enter your name and a description of yourself.');
    await page.page.type('#ob-name', 'Ada');
    await page.page.type('#ob-bio', 'Bakes bread');
    await page.click('#next-2');
    // The label lacks "Looks good" because no voice was generated, but the user can go on with the
    // description in its place.
    await page.reads('#next-2', 'Continue →');
    expect(await page.value('#persona-preview')).toBe('Bakes bread');
    await page.reads('#persona-problem', /your own description\. signed out$/);
  });

  test('of a known company is kept while the description does not change', async () => {
    const company = {
      personaName: 'Ada',
      personaBio: 'Bakes',
      productDesc: 'Bread',
      generatedPersona: 'Warm.',
      productUrl: '',
      siteUrl: '',
      scrapedSite: null,
      updatedAt: '',
    };
    await toPersona({ getDefaultCompany: company });
    expect(await page.value('#ob-name'), 'each agent has a name of its own').toBe('');
    expect(await page.value('#ob-bio')).toBe('Bakes');
    await page.page.type('#ob-name', 'Ada');
    await page.click('#next-2');
    // With name and description as they are, the voice `Warm.` of the company is taken over. The
    // generator would have answered `Plain words.`, so the preview shows which of the two was
    // used.
    await page.reads('#next-2', 'Looks good, continue →');
    expect(await page.value('#persona-preview')).toBe('Warm.');
    await page.close();
    await toPersona({ getDefaultCompany: company });
    await page.page.type('#ob-name', 'Ada');
    // A single character added to the product is enough to make the stored voice outdated, so a
    // new one is generated.
    await page.page.type('#ob-product', '!');
    await page.click('#next-2');
    await page.reads('#next-2', 'Looks good, continue →');
    expect(await page.value('#persona-preview')).toBe('Plain words.');
  });

  test('does not change the keywords of a finished agent', async () => {
    // The agent has keywords but no voice, so step 2 generates one. The answer also contains
    // keywords, which must not replace those of a finished agent.
    const agent = { personaName: 'A', personaBio: 'B', keywords: ['own words'], twitterHandle: 'a' };
    await toPersona({}, { ...agent, platform: 'twitter-reply' });
    await page.click('#next-2');
    await page.reads('#next-2', 'Looks good, continue →');
    const stored = (await page.called('saveOnboardingConfig')).at(-1);
    expect(stored).toMatchObject({ generatedPersona: voice.persona, keywords: ['own words'] });
  });

  test('brings new topics when a copy is given to somebody else, and none if there are none', async () => {
    const copy = {
      personaName: 'Ada (copy)',
      personaBio: 'Bakes',
      generatedPersona: 'Warm.',
      threadsHandle: 'ada',
    };
    const topics = ['bread', 'rolls', 'cakes'];
    // Opens the agent, adds to its name and description, gets past the voice and returns the
    // topics shown in step 3. The `i` in the pattern accepts both labels, with a generated voice
    // and without one.
    const give = async (answers: Answers, agent = copy) => {
      await toPersona(answers, { ...agent, platform: 'threads-post', topics });
      await page.page.type('#ob-name', 'Eve');
      await page.page.type('#ob-bio', 'Climbs');
      await page.click('#next-2');
      await page.reads('#next-2', /continue →$/i);
      await page.click('#next-2');
      await page.page.waitForSelector('#panel-3');
      return await page.page.$$eval('#th-topics-list input', (boxes) => boxes.map(({ value }) => value));
    };
    expect(await give({})).toEqual(voice.topics);
    await page.close();
    // If no voice comes back, there are no new topics either. Those of the first owner have to go
    // all the same, as they do not suit the new one.
    expect(await give({ generatePersona: () => Promise.reject(new Error('no')) })).not.toContain('bread');
    await page.close();
    // The user's only agent, with a better name and description.
    expect(await give({}, { ...copy, personaName: 'Ada' })).toEqual(topics);
  });

  test('of a copy that is given to somebody else comes without the message agent of the first one', async () => {
    const copy = { ...persona, personaName: 'Ada (copy)', linkedRedditDmAgentId: 'dm', topics: ['bread'] };
    await toPersona({}, { ...copy, subreddits: ['bread'], platform: 'reddit-post' });
    await page.page.type('#ob-name', 'Eve');
    await page.page.type('#ob-bio', 'Climbs');
    await page.click('#next-2');
    await page.reads('#next-2', /continue →$/i);
    // The link was copied from the first agent, so it must be removed by a save of its own accord,
    // without the user having touched it.
    await vi.waitFor(async () =>
      expect((await page.called('saveOnboardingConfig')).at(-1)).toMatchObject({ linkedRedditDmAgentId: '' }),
    );
  });

  test('can be replaced, and the agent then forgets what it learned with the old one', async () => {
    const agent = { personaName: 'A', personaBio: 'B', generatedPersona: 'Old' };
    await toPersona({ generatePersona: () => Promise.reject(new Error('no')) }, agent);
    // The option to reset is offered only while the text differs from the stored voice: it appears
    // with the added `!` and disappears when Backspace restores the old text.
    const hasReset = async () => await page.has('#reset-learning');
    expect(await hasReset()).toBe(false);
    await page.page.type('#persona-preview', '!');
    expect(await hasReset()).toBe(true);
    await press('Backspace');
    expect(await hasReset()).toBe(false);
    await page.click('#btn-regenerate-persona');
    await answered('Voice profile regeneration failed. Please try again.');
    // The failed attempt must not cost the user the voice that was there before.
    expect(await page.value('#persona-preview')).toBe('Old');
  });
});

describe('the language model', () => {
  // Finds the whole card by the radio button inside it, since the key field and the buttons exist
  // in the cards of several providers.
  const card = (provider: string) => `.provider:has(input[value="${provider}"])`;
  const ai = {
    aiProvider: 'openai',
    apiKey: 'open-key',
    openaiModel: 'gpt-4o',
    openaiModelName: 'GPT-4o',
  } as const;
  const agent = { ...ai, personaName: 'A', personaBio: 'B', generatedPersona: 'C', topics: ['x'] };
  // Opens a finished `linkedin-post` agent, unless `given` names another platform, and goes
  // through the first four steps to the choice of the model.
  const toModel = async (given: Partial<Agent> | undefined, answers: Answers = {}) => {
    await open(given && { platform: 'linkedin-post', ...given }, answers);
    for (const step of [1, 2, 3, 4]) await page.click(`#next-${step}`);
    await page.page.waitForSelector('#panel-5');
  };

  test('of one provider never gets the key of another', async () => {
    await toModel(agent, { testClaude: { ok: false, error: 'Wrong key' } });
    // The provider in use counts as verified and can be kept without a test. Choosing another one
    // blocks the step, and returning to the first one unblocks it, with its own key still in
    // place.
    await page.page.waitForSelector('#next-5:enabled');
    await page.click(`${card('claude')} > label input`);
    await page.page.waitForSelector('#next-5:disabled');
    await page.page.type(`${card('claude')} .key-field input`, 'claude-key');
    await page.click(`${card('openai')} > label input`);
    await page.page.waitForSelector('#next-5:enabled');
    await page.click('#btn-back-to-agents');
    await page.called('openDashboard');
    // The Claude key was typed but never verified, and the agent ended up with its old provider,
    // so there is nothing to save.
    expect(page.count('saveOnboardingConfig')).toBe(0);
  });

  test('that is the default for new agents is filled in once, and must answer', async () => {
    await open(undefined, { getDefaultAi: ai, testOpenAI: { ok: true, joke: 'A joke.' } });
    await page.click('input[value="linkedin-post"]');
    await page.click('#next-1');
    await page.page.type('#ob-name', 'Ada');
    await page.page.type('#ob-bio', 'Bakes bread');
    await page.click('#next-2');
    await page.reads('#next-2', 'Looks good, continue →');
    for (const step of [2, 3, 4]) await page.click(`#next-${step}`);
    await page.reads(
      '#default-ai-banner-label',
      /Using your default AI: GPT-4o \(OpenAI\) — test to continue/,
    );
    // The default fills in provider, key and model, but a new agent has never used them, so the
    // connection must be tested before the step can be left.
    await page.page.waitForSelector('#next-5:disabled');
    await page.click(`${card('openai')} .button:enabled::-p-text(Test connection)`);
    await page.click('#save-as-default');
    await page.click('#next-5:enabled');
    const [stored] = await page.called('setDefaultAi');
    expect(stored).toMatchObject(ai);
    await page.page.waitForSelector('#panel-6');
    // On returning to the step, the banner only offers the default instead of announcing it as in
    // use: it is filled in a single time. The successful test still counts.
    await page.click('#back-6');
    await page.reads('#default-ai-banner-label', '✦ Default available: GPT-4o (OpenAI)');
    await page.page.waitForSelector('#next-5:enabled');
  });

  test('of an agent is not replaced automatically by the default', async () => {
    const answers: Answers = { getDefaultAi: { aiProvider: 'claude', apiKey: 'k', claudeModel: 'opus' } };
    // The first versions stored no provider, and always used a model on this computer.
    await toModel({ ...agent, aiProvider: undefined, apiKey: '' }, answers);
    // The agent in this first part names no provider, and the local one is shown for it. It must
    // not be mistaken for an agent without a choice, so the default is merely offered.
    await page.reads('#default-ai-banner-label', '✦ Default available: opus (Claude)');
    await page.page.waitForSelector(`${card('ollama')} > label input:checked`);
    await page.page.waitForSelector('#next-5:enabled');
    await page.close();
    await toModel(agent, answers);
    // Taking over the default changes the provider to one that the agent has not used, which
    // blocks the step until a test. Going back to the old provider needs none.
    await page.click('#default-ai-banner-action');
    await page.page.waitForSelector('#next-5:disabled');
    await page.click(`${card('openai')} > label input`);
    await page.page.waitForSelector('#next-5:enabled');
  });

  test('that needs no key stays verified when it is only busy', async () => {
    await toModel({ ...agent, aiProvider: 'tarvo-ai' }, { testTarvoAi: { ok: false, error: 'Too busy.' } });
    await page.click(`${card('tarvo-ai')} .provider-fields .button`);
    await page.reads('#test-result-tarvo-ai', /Too busy\.$/);
    // The answer "busy" says nothing against the set-up, so a failed test does not lock the step
    // for a provider that was already in use.
    expect(await page.has('#next-5:enabled')).toBe(true);
  });

  test('on this computer needs no new test if it is in use, even if the agent does not name it', async () => {
    await toModel({ ...agent, aiProvider: 'ollama' }, { detectOllamaModels: ['small', 'qwen3:14b'] });
    // The model contains a colon, which would start a pseudo-class in a selector with `#`, so the
    // id is matched as an attribute.
    await page.page.waitForSelector('[id="ollama-model-qwen3:14b"]:checked');
    expect(await page.has('#next-5:enabled')).toBe(true);
    // The other model has not been used by this agent, so choosing it requires a test again.
    await page.click('#ollama-model-small');
    await page.page.waitForSelector('#next-5:disabled');
  });

  test('on this computer is selected if it is found', async () => {
    // The agent uses OpenAI, but models were found on this computer. The banner must lead to the
    // one that is picked there, not to the first in the list.
    await toModel(agent, { detectOllamaModels: ['small', 'large'] });
    await page.click('.banner .chip::-p-text(large)');
    await page.click('.banner .button::-p-text(Use local model)');
    await page.page.waitForSelector('#ollama-model-large:checked');
  });
});

test('an agent for messages to commenters gets the subreddits of the one that posts', async () => {
  const companion = { id: 'dm', platform: 'reddit-dm', personaName: 'Ada Reddit DM' } as LiveAgent;
  await open(
    { platform: 'reddit-post', onboardingComplete: false, isDraft: true, ...persona },
    {
      // Creating the companion also changes the answer to `getAgents`, so that the page finds it
      // when it reads the agents again. `page` is looked up only when the call arrives, by which
      // time `open` has assigned it.
      ensureRedditDmCompanion() {
        page.answers.getAgents = [companion];
        const names = { agentId: 'dm', agentName: 'Ada Reddit DM', linkedRedditDmAgentId: 'dm' };
        return { ok: true, created: true, needsSetup: false, ...names };
      },
    },
  );
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  // `r/SaaS` and `saas` differ only in their prefix and case and count as one subreddit. The first
  // spelling is kept, so `SaaS` and `startups` are expected.
  await page.page.type('#ob-rd-post-subreddits', 'r/SaaS, saas, startups');
  await page.click('#btn-create-rd-dm-companion');
  await page.reads('#rd-post-dm-create-status', /^Ada Reddit DM was created, linked, and left paused\./);
  expect(await page.value('#ob-linked-reddit-dm-agent')).toBe('dm');
  expect(await page.has('#btn-create-rd-dm-companion')).toBe(false);
  const stored = (await page.called('saveOnboardingConfig')).map(({ subreddits }) => subreddits);
  // The list must have been saved, but not necessarily by the last call, because linking the
  // companion can cause further saves.
  expect(stored).toContainEqual(['SaaS', 'startups']);
});

describe('facts generated for one product are not used for another', () => {
  // Puts the name of the product into the description and the keywords, so that each text tells
  // from which analysis it came.
  const customersOf = (product: string): IcpProfile => ({
    ...icpProfile,
    expandedDescription: `People who have long been waiting for ${product}.`,
    searchKeywords: [product],
  });
  const answers: Answers = {
    generateIcpProfile: ({ productUrl: url }) => ({
      ok: true,
      icpProfile: customersOf(url),
      scrapedSite: { url, title: url, description: '' },
    }),
  };
  // Both accounts are given for each platform, so that step 2 can be passed for whichever kind of
  // agent a test opens.
  const accounts = { twitterHandle: 'ada', instagramHandle: 'ada.ig' };
  const toCustomers = async (platform: SkillKey) => {
    await open({ ...persona, ...accounts, platform, onboardingComplete: false, isDraft: true }, answers);
    for (const step of [1, 2]) await page.click(`#next-${step}`);
  };
  // The status is compared with the address just entered. A mere "Profile built" would already be
  // satisfied by the result of the site before.
  const analyzeSite = async (address: string) => {
    await clear('#ob-dm-product-url');
    await page.page.type('#ob-dm-product-url', address);
    await page.click('#btn-generate-icp');
    await page.reads('#dm-icp-status', new RegExp(`^Profile built from ${address}`));
  };

  test('when another site is analysed', async () => {
    await toCustomers('twitter-dm');
    await analyzeSite('wrong.example');
    await analyzeSite('right.example');
    // The description in the field came from the first analysis. It must not be sent as the user's
    // own hint, or the facts about the first product would flow into the second profile.
    expect((await page.called('generateIcpProfile', 2))[1]).toMatchObject({ userIcpHint: '' });
    expect(await page.value('#ob-dm-icp')).toBe('People who have long been waiting for right.example.');
    expect(await page.value('#ob-dm-keywords')).toBe('right.example');
    // From here on the description contains words of the user, so the next analysis must leave the
    // whole text alone.
    await page.page.type('#ob-dm-icp', ' No agencies.');
    await analyzeSite('third.example');
    expect(await page.value('#ob-dm-icp'), 'what the user wrote stays').toMatch(
      /right\.example\. No agencies\.$/,
    );
  });

  test.each(['instagram-dm', 'twitter-dm'] as const)(
    'when another address is only typed for %s',
    async (kind) => {
      await toCustomers(kind);
      if (kind === 'instagram-dm') {
        // A word without a dot is no address, and the step says so before it asks for an analysis.
        // `analyzeSite` then clears the field again.
        await page.page.type('#ob-dm-product-url', 'northwind');
        await page.click('#next-3');
        await answered('Please enter a valid product or service URL.');
      }
      await analyzeSite('wrong.example');
      // Turns the analysed address into `wrong.example.org`, so the profile now belongs to a
      // different site than the one in the field.
      await page.page.type('#ob-dm-product-url', '.org');
      await page.click('#next-3');
      await answered(/^The product URL changed\. Analyze it again/);
      await clear('#ob-dm-icp');
      // With a description written by the user, the step can be left without a new analysis. The
      // old profile and its keywords are then removed from the agent, because they were made for
      // the other address.
      await page.page.type('#ob-dm-icp', 'Teachers who plan outings.');
      await page.click('#next-3');
      await reads('How do you want to power the AI?');
      const saves = await page.called('saveOnboardingConfig');
      expect(saves.at(-1)).toMatchObject({
        productUrl: expect.stringContaining('wrong.example.org'),
        icpProfile: null,
        icpDescription: 'Teachers who plan outings.',
        dmKeywords: [],
      });
    },
  );

  test('when a copied agent is described anew', async () => {
    // The cast lets the test give just the two fields of the site that matter here.
    const scrapedSite = { url: 'https://tax.example/', title: 'Tax' } as never;
    const copy = { ...persona, generatedPersona: 'Knows taxes.', topics: voice.topics, scrapedSite };
    await open({ ...copy, platform: 'twitter-post' }, answers);
    await page.click('#next-1');
    await page.reads('#next-2', 'Looks good, continue →');
    await clear('#ob-bio');
    await page.page.type('#ob-bio', 'A wall to climb');
    await page.click('#next-2');
    await page.page.waitForFunction(
      () => document.querySelector<HTMLTextAreaElement>('#persona-preview')?.value === 'Plain words.',
    );
    // The array must have the same length, so exactly one voice was generated. `scrapedSite: null`
    // shows that the site about taxes was not passed on with the new description.
    expect(await page.called('generatePersona')).toMatchObject([
      { bio: 'A wall to climb', scrapedSite: null },
    ]);
    await page.reads('#next-2', 'Looks good, continue →');
  });
});

test('the limit for invitations is the same as that for people, until the user sets it', async () => {
  const agent = {
    personaName: 'A',
    personaBio: 'B',
    generatedPersona: 'C',
    icpProfile,
    productUrl: 'https://a.example',
  };
  await open({ ...agent, platform: 'linkedin-outreach', onboardingComplete: false });
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  const more = async (stepper: string, times: number) => {
    for (let i = 0; i < times; i++) await page.click(`#${stepper}-up`);
  };
  // The limit starts at 5 and rises to 12 while the goal is raised by ten clicks. One click down
  // sets it to 11 by hand, and from then on ten more clicks on the goal, which brings that to 25,
  // no longer move it.
  await page.reads('#li-invite-cap-val', '5');
  await more('dm-goal', 10);
  await page.reads('#li-invite-cap-val', '12');
  await page.click('#li-invite-cap-down');
  await more('dm-goal', 10);
  await page.reads('#dm-goal-val', '25');
  await page.reads('#li-invite-cap-val', '11');
  await page.click('#next-3');
  // Leaving the step with these numbers needs a confirmation. Cancel must keep the user in step 3,
  // where they can be lowered.
  await page.reads('[role=alertdialog] .modal-body', /^Without LinkedIn Premium/);
  await page.click('[role=alertdialog] button::-p-text(Cancel)');
  await reads('Who should your agent reach out to?');
});

test('a private repository needs a token, and a folder needs none', async () => {
  const agent = { ...persona, topics: ['tea'], githubEnabled: true };
  const error = 'This repository is private.';
  await open(
    { ...agent, platform: 'linkedin-post' },
    { githubVerifyRepo: { ok: false, code: 'private_no_token', error } },
  );
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  await page.page.waitForSelector('#btn-github-verify');
  // As long as the source is a folder, there is no field for a token, not even an empty one.
  expect(await page.has('[data-setting="githubToken"]')).toBe(false);
  await page.click('input[name="github-source"][value="remote"]');
  await page.page.type('#ob-github-repo-url', 'https://github.com/ada/secret');
  await page.click('#btn-github-verify');
  await page.reads('#github-verify-status', error);
  // The field appears only after the check has found the repository to be private, and it takes
  // the focus. The token can therefore be typed without looking for the field.
  await page.page.waitForSelector('[data-setting="githubToken"] input[type="password"]:focus');
  await write('ghp_1');
  const stored = async () => (await page.called('saveOnboardingConfig')).at(-1);
  await expect.poll(stored).toMatchObject({ githubSource: 'remote', githubToken: 'ghp_1' });
  // The message belongs to the attempt without a token, so it disappears as soon as one is
  // entered.
  await page.reads('#github-verify-status', '');
});

test('two topics are too few, and are completed', async () => {
  await open({
    platform: 'twitter-post',
    personaName: 'A',
    personaBio: 'B',
    generatedPersona: 'C',
    topics: ['tea', 'milk'],
  });
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  // Changes one of the two topics but does not add a third, so the list is still too short when
  // the step is left.
  await page.page.type('#topics-list input', 's');
  await page.click('#next-3');
  await answered(/^We've added some starter topics/);
  // The list grows from two entries to seven. The user stays on the step to look at the additions,
  // and only the second click goes on.
  expect(await page.page.$$eval('#topics-list input', (all) => all.length)).toBe(7);
  await page.click('#next-3');
  await page.page.waitForSelector('#panel-4');
});

test('a list is sorted with the pointer and with keys, and keeps its entries', async () => {
  // The quotation marks, the ampersand and the tag show whether an entry survives each move as
  // plain text.
  const topics = ['a "quote" & <b>', 'B', 'C', 'D'];
  const agent = { personaName: 'A', personaBio: 'B', generatedPersona: 'C', topics };
  await open({ ...agent, platform: 'linkedin-post' });
  for (const step of [1, 2]) await page.click(`#next-${step}`);
  await page.page.waitForSelector('#topics-list, #li-topics-list');
  const entries = () =>
    page.page.$$eval('#li-topics-list input', (all) => all.map((one) => (one as HTMLInputElement).value));
  // Sends the drag events within the page instead of moving the mouse. All of them share one
  // `DataTransfer`, as in a real drag, because the list may use it to pass on which row is moved.
  const drag = (from: number, to: number) =>
    page.page.evaluate(
      (from, to) => {
        const row = (index: number) => document.querySelectorAll('#li-topics-list > li')[index];
        const dataTransfer = new DataTransfer();
        const send = (target: Element | null, type: string) =>
          target?.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }));
        const handle = row(from).querySelector('.handle');
        send(handle, 'dragstart');
        // The rows are looked up again for every event, in case the list has been drawn anew since
        // the last one.
        for (const type of ['dragover', 'drop']) send(row(to), type);
        send(handle, 'dragend');
      },
      from,
      to,
    );
  // The entry is taken out first and then put in at the given position: without the first entry
  // the list is B, C, D, and position 2 lies before D.
  await drag(0, 2);
  expect(await entries()).toEqual(['B', 'C', topics[0], 'D']);
  await drag(3, 1);
  expect(await entries()).toEqual(['B', 'D', 'C', topics[0]]);
  await page.page.focus('#li-topics-list li:first-child .handle');
  // The first entry, B, goes down twice and up once, which leaves it in second place. This works
  // only if the focus stays on the handle of the moved row.
  await press('ArrowDown', 'ArrowDown', 'ArrowUp');
  expect(await entries()).toEqual(['D', 'B', 'C', topics[0]]);
  await page.click('#li-topics-list li:first-child .remove');
  // D was removed, so the first row is now B. The added `!` must change this entry and none of its
  // neighbours.
  await page.page.type('#li-topics-list li:first-child input', '!');
  expect(await entries()).toEqual(['B!', 'C', topics[0]]);
});

test("a login shows the account, and what happens if it is not the agent's", async () => {
  const replies = { ...persona, ...skills['twitter-reply'].stored, twitterHandle: 'ada' };
  await open({ ...replies, platform: 'twitter-reply', aiProvider: 'tarvo-ai' });
  for (const step of [1, 2, 4, 5]) await page.click(`#next-${step}:enabled`);
  const warning = 'X is logged in as "eve", but this agent writes as "ada".';
  // Answers can be exchanged while the page is open; the new one applies from the next call on.
  page.answers.readLoginAccount = { ok: true, account: 'eve', warning };
  await page.click('#btn-open-browser');
  await page.reads('#login-status-text', warning);
  expect(await page.called('readLoginAccount')).toEqual([{ platform: 'twitter-reply', own: 'ada' }]);
  // The second attempt finds the right account and has no warning, so the status changes to the
  // message for a matching login.
  page.answers.confirmLogin = { ok: true };
  page.answers.readLoginAccount = { ok: true, account: 'ada' };
  await page.click('#btn-confirm-login');
  await page.reads('#login-status-text', "Logged in as ada. You're ready for the trial run.");

  // After another name was entered, the login is compared with that one.
  for (const step of [6, 5, 4]) await page.click(`#back-${step}`);
  // `#back-4` leads to step 2, because this skill has no step 3. The handle there becomes
  // `ada_bakes`, for which the account `ada` is no longer the right one.
  await page.page.type('#ob-handle', '_bakes');
  page.answers.readLoginAccount = { ok: true, account: 'ada', warning };
  for (const step of [2, 4, 5]) await page.click(`#next-${step}:enabled`);
  // The browser is not opened again here. Returning to the step is enough to compare the login
  // with the new name.
  await page.reads('#login-status-text', warning);
  expect((await page.called('readLoginAccount')).at(-1)).toMatchObject({ own: 'ada_bakes' });
});

test('the user can confirm the account that is logged in, and it is stored with its id', async () => {
  const replies = { ...persona, ...skills['twitter-reply'].stored, twitterHandle: 'eva-fotografie' };
  await open({ ...replies, platform: 'twitter-reply', aiProvider: 'tarvo-ai' });
  for (const step of [1, 2, 4, 5]) await page.click(`#next-${step}:enabled`);
  // The handle and the name that is shown for the account do not match, so only the user can say
  // whether they belong together.
  const found = { name: 'Eva Weber', id: '7' };
  const other = { ok: true, account: 'Eva Weber', found } as const;
  page.answers.readLoginAccount = { ...other, warning: 'Somebody else is logged in.' };
  await page.click('#btn-open-browser');
  await page.reads('#btn-write-as', 'Write as Eva Weber');
  // After the confirmation the same account is reported without a warning. The button must cause a
  // new reading, which brings this answer onto the page.
  page.answers.readLoginAccount = other;
  await page.click('#btn-write-as');
  await page.reads('#login-status-text', "Logged in as Eva Weber. You're ready for the trial run.");
  // The handle for which the account was confirmed is stored along with its name and id, so the
  // confirmation is tied to that handle.
  const confirmedAccount = { ...found, own: 'eva-fotografie' };
  expect((await page.called('readLoginAccount')).at(-1)).toMatchObject({ confirmedAccount });
  await vi.waitFor(async () =>
    expect((await page.called('saveOnboardingConfig')).at(-1)).toMatchObject({ confirmedAccount }),
  );
});
