/*
 * Drives the AI settings dialog in a browser page whose outside calls get prepared answers. Each
 * test calls open, which stores a new page in main, sends init and walks through the profile menu;
 * the selector helpers then act on that shared page, so open has to come first. A test can swap an
 * entry of main.answers between two steps to change the next reply. What the page sent is checked
 * through main.called and main.count, and what it shows through selectors scoped to one provider's
 * card.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import type { AiProvider, DefaultAiSettings } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * Launched once and awaited at module level, so the tests share one launch while each opens its
 * own page from it.
 */
const pages = await launchPages();
afterAll(() => pages.close());

/**
 * The helpers read this variable when they are called, which lets them be defined once although
 * the page changes with each test.
 */
let main: OpenPage;
async function open(answers: Answers = {}) {
  main = await pages.open('main', { answers });
  await main.send('init', initial([]));
  await reopen();
}
/**
 * Also used on its own after the dialog was closed, to have it built again from the stored
 * settings as they are then. The final wait is needed because the click only starts the opening.
 */
async function reopen() {
  await main.click('#btn-profile');
  await main.click('.menu [role=menuitem]::-p-text(AI settings)');
  await main.page.waitForSelector('#ai-settings-modal');
}
afterEach(() => main.close());

const SAVE = '#ai-settings-modal .primary';
const KEY = '.key-field input';
const ENDPOINT = '[aria-label="Custom base URL"]';
const SEARCH = '[aria-label="Search models"]';
/**
 * The const assertion keeps ok as the literal true instead of boolean, so the object fits the
 * successful kind of answer.
 */
const joke = { ok: true, joke: 'A joke.' } as const;

/**
 * Finds a card by the value of an input inside it, so the order of the cards doesn't matter.
 */
const card = (provider: AiProvider) => `.provider:has(input[value="${provider}"])`;
/**
 * Leaves out hidden fields, so a step on a provider that was not chosen finds nothing instead of
 * acting unseen.
 */
const fields = (provider: AiProvider) => `${card(provider)} .provider-fields:not([hidden])`;
/**
 * The child combinators matter: the list of models inside the same card also has labels with
 * inputs, and those must not match.
 */
const choose = (provider: AiProvider) => main.click(`${card(provider)} > label > input`);
/**
 * The label may be a part of the button's text: "connection" fits both "Verify connection" and
 * "Test connection". A disabled button does not match.
 */
const press = (provider: AiProvider, label: string) =>
  main.click(`${fields(provider)} button:enabled::-p-text(${label})`);
/**
 * Typing adds to what the field holds already; typing "first" and then "-and-more" leaves
 * "first-and-more".
 */
const type = async (provider: AiProvider, field: string, text: string) => {
  await main.page.type(`${fields(provider)} ${field}`, text);
};
/**
 * Gives the texts of the enabled buttons directly below the fields. An empty array means that
 * neither fetching nor testing is possible yet.
 */
const canPress = (provider: AiProvider) => main.texts(`${fields(provider)} > .button:enabled`);

describe('a provider that answers can be saved', () => {
  const small = { id: 'small', name: 'Small' };
  // Clicks the first entry of the list, which is the right one because the prepared answers hold
  // this single model.
  const pickSmall = async (provider: AiProvider) => {
    await press(provider, 'Fetch models');
    await main.click(`${fields(provider)} .model-list label input`);
    await main.reads(`${fields(provider)} .selected`, 'Selected: Small');
  };

  // In each row, enter makes the provider ready to be tested, method is the call that its test
  // button causes, sent is the argument expected there, and saved holds the settings that are
  // stored beyond the common ones.
  test.each<{
    provider: AiProvider;
    enter(): Promise<unknown>;
    method: keyof Answers;
    sent: unknown;
    saved: DefaultAiSettings;
  }>([
    {
      provider: 'tarvo-ai',
      async enter() {
        // Nothing has to be entered here. The button reads "Verify connection" until a test has
        // passed, and "Test connection" afterwards.
        await main.reads(`${fields('tarvo-ai')} .button`, 'Verify connection');
      },
      method: 'testTarvoAi',
      sent: null,
      saved: {},
    },
    {
      provider: 'openai',
      async enter() {
        // The spaces around the key must be gone both in the tested and in the saved settings.
        await type('openai', KEY, ' key-1 ');
        await pickSmall('openai');
      },
      method: 'testOpenAI',
      sent: { apiKey: 'key-1', baseUrl: '', model: 'small' },
      saved: { apiKey: 'key-1', openaiModel: 'small', openaiModelName: 'Small' },
    },
    {
      provider: 'claude',
      async enter() {
        await main.click(`${fields('claude')} [aria-label="Configure custom base URL"]`);
        // Goes to whatever has the focus, so this also checks that the click moved the focus into
        // the new field.
        await main.page.keyboard.type('localhost:8080/');
        await main.reads(`${fields('claude')} .endpoint`, 'Endpoint: localhost:8080');
        // No key is typed in this row: with a custom base URL, models can be fetched and tested
        // without one.
        await pickSmall('claude');
        // Takes the focus out of the address field before its value is read. By then
        // "localhost:8080/" has gained a scheme and lost its slash.
        await main.page.focus(`${fields('claude')} ${SEARCH}`);
        expect(await main.value(`${fields('claude')} ${ENDPOINT}`)).toBe('http://localhost:8080');
      },
      method: 'testClaude',
      sent: { apiKey: '', baseUrl: 'http://localhost:8080', model: 'small' },
      saved: {
        apiKey: '',
        customBaseUrl: 'http://localhost:8080',
        claudeModel: 'small',
        claudeModelName: 'Small',
      },
    },
    {
      provider: 'openrouter',
      async enter() {
        await type('openrouter', KEY, 'key-2');
        await pickSmall('openrouter');
      },
      method: 'testOpenRouter',
      sent: { apiKey: 'key-2', model: 'small' },
      saved: { apiKey: 'key-2', openrouterModel: 'small', openrouterModelName: 'Small' },
    },
    {
      provider: 'gemini',
      async enter() {
        await type('gemini', KEY, 'key-3');
        // The preset model is checked first, then another one is chosen, so the expected values
        // below can't come from the preset.
        expect(await main.value(`${fields('gemini')} select`)).toBe('gemini-2.5-flash');
        await main.page.select(`${fields('gemini')} select`, 'gemini-1.5-pro');
      },
      method: 'testGemini',
      sent: { apiKey: 'key-3', model: 'gemini-1.5-pro' },
      saved: { apiKey: 'key-3', geminiModel: 'gemini-1.5-pro', geminiModelName: 'Gemini 1.5 Pro' },
    },
    {
      provider: 'ollama',
      // This provider has one plain input for the model and no key, and its test gets the bare
      // model id instead of an object.
      enter: () => type('ollama', 'input', 'qwen3:14b'),
      method: 'testOllama',
      sent: 'qwen3:14b',
      saved: { ollamaModel: 'qwen3:14b' },
    },
  ])('$provider', async ({ provider, enter, method, sent, saved }) => {
    // All three lists are answered in every row, though a row fetches one at most. The computed
    // key adds the answer for the test call of the row at hand.
    await open({
      fetchOpenaiModels: { ok: true, models: [small] },
      fetchAnthropicModels: { ok: true, models: [small] },
      fetchOpenRouterModels: { ok: true, models: [{ ...small, context_length: 0, pricing: null }] },
      [method]: joke,
      setDefaultAi: { ok: true },
    });
    await choose(provider);
    // Before anything is entered no button may be enabled, except for the provider that needs no
    // input.
    if (provider !== 'tarvo-ai') expect(await canPress(provider)).toEqual([]);
    await enter();
    await press(provider, 'connection');
    await main.reads(`${fields(provider)} .test-result.good`, '✅ A joke.');
    await main.reads(`${fields(provider)} > .button:last-of-type`, 'Test connection');
    // The box starts out checked, so this click is what makes visionEnabled false in the saved
    // settings.
    await main.click('#ai-settings-modal .check input');
    await main.click(`${SAVE}:enabled`);
    await main.gone('#ai-settings-modal');
    // Exactly one entry shows that saving did not repeat a test that had passed for the same
    // values. The cast is for the type checker only; method still holds the name of the row.
    expect(await main.called(method as 'testOpenAI')).toEqual([sent]);
    // The fields of the row are spread last, so a custom base URL replaces the empty one.
    expect(await main.called('setDefaultAi')).toEqual([
      { aiProvider: provider, customBaseUrl: '', visionEnabled: false, ...saved },
    ]);
  });
});

test('saving tests settings that were not tested in their current form', async () => {
  let answer = (_: typeof joke) => {};
  await open({
    // Each call puts its own resolve function into answer, which lets the test decide when the
    // connection test ends.
    testGemini: () => new Promise((resolve) => (answer = resolve)),
    setDefaultAi: { ok: true },
  });
  // The tip names the first thing that is missing: the provider, and once that is chosen, the key.
  await main.page.waitForSelector(`${SAVE}:disabled[data-tip="Choose a provider first"]`);
  await choose('gemini');
  await main.page.waitForSelector(`${SAVE}:disabled[data-tip="Enter the API key first"]`);
  await type('gemini', KEY, 'first');
  await press('gemini', 'Test connection');
  // The call must have arrived before answer is used, or the placeholder would run and the promise
  // would stay pending.
  await main.called('testGemini');
  await main.reads(`${fields('gemini')} > .button:disabled`, 'Testing...');
  await type('gemini', KEY, '-and-more');
  answer(joke);
  await main.reads(`${fields('gemini')} .test-result`, /joke/);

  // What was typed during the test of the key has not been tested.
  await main.click(`${SAVE}:enabled`);
  // Waiting for the second call ensures that answer belongs to the new promise; resolving the
  // first one again would do nothing.
  await main.called('testGemini', 2);
  expect(main.count('setDefaultAi')).toBe(0);
  answer(joke);
  // The dialog closes by itself after the second answer, without another click on save.
  await main.gone('#ai-settings-modal');
  expect(await main.called('setDefaultAi')).toMatchObject([{ apiKey: 'first-and-more' }]);
});

test('a failed test says why, and nothing is saved', async () => {
  // Stored settings fill the form, so saving is enabled at once, and it runs the test because
  // nothing was tested since the opening.
  await open({ getDefaultAi: { aiProvider: 'ollama', ollamaModel: 'qwen3:14b' } });
  // The dialog stays open between the rounds. The three texts differ, so a result left from the
  // round before can't satisfy the next check. Markup in an error has to appear as plain
  // characters.
  for (const [testOllama, text] of [
    [{ ok: false, error: 'Model <b>not</b> found.' }, '❌ Model <b>not</b> found.'],
    [{ ok: false }, '❌ Could not connect.'],
    [() => Promise.reject(new Error('gone')), '❌ Something went wrong.'],
  ] as const) {
    main.answers.testOllama = testOllama;
    await main.click(`${SAVE}:enabled`);
    await main.reads(`${fields('ollama')} .test-result.bad`, text);
  }
  expect(main.count('setDefaultAi')).toBe(0);
});

describe('the stored provider', () => {
  // Closes and reopens the dialog, because a changed answer only counts when the settings are read
  // again.
  const store = async (stored: DefaultAiSettings) => {
    main.answers.getDefaultAi = stored;
    await main.click('#ai-settings-modal footer .button::-p-text(Cancel)');
    await reopen();
  };

  test('is shown by name', async () => {
    await open();
    // Without a stored provider the line about the current default is missing altogether.
    expect(await main.has('.ai-settings > p:nth-of-type(2)')).toBe(false);
    // A stored model name wins over the id, as with "Opus"; the id is used when there is no name,
    // as with "maker/model". With neither, a fallback of the provider is shown, and ollama appears
    // without its model.
    for (const [stored, label] of [
      [{ aiProvider: 'openrouter', openrouterModel: 'maker/model' }, 'maker/model (OpenRouter)'],
      [{ aiProvider: 'gemini' }, 'Gemini (Gemini)'],
      [{ aiProvider: 'claude', claudeModel: 'opus', claudeModelName: 'Opus' }, 'Opus (Claude)'],
      [{ aiProvider: 'openai' }, 'GPT-4o mini (OpenAI)'],
      [{ aiProvider: 'tarvo-ai', visionEnabled: false }, '✦ Tarvo AI'],
      [{ aiProvider: 'ollama', ollamaModel: 'qwen3:14b' }, 'ollama'],
    ] satisfies [DefaultAiSettings, string][]) {
      await store(stored);
      await main.reads('.ai-settings > p:nth-of-type(2)', `Current default: ${label}`);
      expect(await main.has(`${card(stored.aiProvider)} > label > :checked`)).toBe(true);
      // A missing visionEnabled counts as on; only an explicit false clears the box.
      expect(await main.has('#ai-settings-modal .check :checked')).toBe(stored.visionEnabled !== false);
    }
  });

  test('has a masked key, which can be revealed, copied and replaced', async () => {
    await open();
    const shown = () => main.value(`${fields('openai')} ${KEY}`);
    const keep = (apiKey: string) => store({ aiProvider: 'openai', apiKey, openaiModel: 'gpt-4o' });
    await keep('secret');
    // A short key is masked entirely: six characters become six dots.
    expect(await shown()).toBe('••••••');
    await keep('sk-123456789');
    // Twelve characters: the first four and the last two stay readable, with six dots between
    // them.
    expect(await shown()).toBe(`sk-1${'•'.repeat(6)}89`);
    const key = `sk-proj-${'x'.repeat(28)}abcd`;
    await keep(key);
    // Forty characters: six at the start and four at the end stay, and thirty dots keep the
    // length.
    expect(await shown()).toBe(`sk-pro${'•'.repeat(30)}abcd`);

    await main.click('[aria-label="Reveal"]');
    expect(await shown()).toBe(key);
    await main.click('[aria-label="Hide"]');
    expect(await shown()).not.toBe(key);
    // Replaces the clipboard by one that writes into the page title, where the test can read the
    // copied text.
    await main.page.evaluate(() => {
      const writeText = async (text: string) => {
        document.title = text;
      };
      Object.defineProperty(navigator, 'clipboard', { value: { writeText } });
    });
    await main.click('[aria-label="Copy"]');
    // Writing is asynchronous, so the mark has to appear before the title is read.
    await main.page.waitForSelector('.copied');
    expect(await main.page.title()).toBe(key);

    expect(await canPress('openai')).toEqual(['Fetch models', 'Test connection']);
    // Replacing empties the field and focuses it. The buttons stay disabled until something is
    // typed, and the new key is shown unmasked.
    await main.click('[aria-label="Replace"]');
    expect(await canPress('openai')).toEqual([]);
    await main.page.keyboard.type('new');
    expect(await shown()).toBe('new');
    expect(await canPress('openai')).toEqual(['Fetch models', 'Test connection']);
  });

  test('can be cleared after a question, and a refusal is shown', async () => {
    await open({
      getDefaultAi: { aiProvider: 'openai', apiKey: 'k' },
      clearDefaultAi: { ok: false, error: 'The disk is full.' },
    });
    await main.click('#ai-settings-modal button::-p-text(Clear Default)');
    await main.reads('.question .modal-body', /Its key is deleted/);
    // Asking alone must not clear anything; the call is made only after the red button is pressed.
    expect(main.count('clearDefaultAi')).toBe(0);
    await main.click('.question button.danger');
    await main.reads('.toast', 'The disk is full.');
    await main.gone('#ai-settings-modal');
  });
});

describe('the list of models', () => {
  const entries = (provider: AiProvider) => main.texts(`${fields(provider)} .model-list label`);
  // Fill replaces the former text, where typing would add to it, so one test can search several
  // times.
  const search = async (provider: AiProvider, text: string) => {
    await main.page.locator(`${fields(provider)} ${SEARCH}`).fill(text);
  };

  test('accepts a typed id that is not in the list', async () => {
    const models = [
      { id: 'gpt-4o', name: 'GPT-4o' },
      { id: 'o4-mini', name: '<i>Mini</i>' },
    ];
    // A failed fetch may still bring models, and these are listed while the button offers a retry.
    await open({ fetchOpenaiModels: { ok: false, error: 'Incorrect API key', models } });
    await choose('openai');
    await type('openai', KEY, 'wrong');
    await press('openai', 'Fetch models');
    await main.reads(`${fields('openai')} > .button`, 'Retry fetch');
    expect(await entries('openai')).toEqual(['GPT-4o gpt-4o', '<i>Mini</i> o4-mini']);
    await search('openai', 'MINI');
    // Case is ignored in the search, but the custom entry keeps the text as typed. It is offered
    // because no id equals "MINI".
    expect(await entries('openai')).toEqual(['<i>Mini</i> o4-mini', 'Use "MINI" Custom model id']);
    await search('openai', 'O4-Mini');
    // This text equals an id apart from case, so no custom entry is added.
    expect(await entries('openai')).toEqual(['<i>Mini</i> o4-mini']);
    await search('openai', 'llama');
    // Nothing matches "llama", so the first entry is the custom one.
    await main.click(`${fields('openai')} .model-list label input`);
    await main.reads(`${fields('openai')} .selected`, 'Selected: llama');

    main.answers.fetchOpenaiModels = { ok: false, error: 'timeout', models: [] };
    await press('openai', 'Retry fetch');
    await main.reads(
      `${fields('openai')} .model-list .dim`,
      'Could not fetch list. Enter the model id manually.',
    );
  });

  test('of OpenRouter shows sizes and prices, and without it an id can be typed', async () => {
    const models = Array.from({ length: 90 }, (_, index) => ({
      id: `maker/model-${index}`,
      name: `Model ${index}`,
      context_length: index === 0 ? 127_600 : 0,
      pricing: index === 0 ? { prompt: '0.000003', completion: '0.000015' } : null,
    }));
    await open({ fetchOpenRouterModels: { ok: true, models } });
    await choose('openrouter');
    await type('openrouter', KEY, 'key');
    await press('openrouter', 'Fetch models');
    await main.reads(`${fields('openrouter')} > .button`, 'Fetched 90 models');
    const [first, second, ...others] = await entries('openrouter');
    // 127,600 is rounded to 128k, and prices per token are multiplied by a million: 0.000003
    // becomes $3.00. A size of 0 and a price of null are left out.
    expect(first).toBe('Model 0 maker/model-0 · 128k ctx · $3.00/M in · $15.00/M out');
    expect(second).toBe('Model 1 maker/model-1');
    // With the two entries above this makes 80 shown, although the button counts all 90.
    expect(others.length).toBe(78);
    await search('openrouter', 'nothing like it');
    await main.reads(`${fields('openrouter')} .model-list .dim`, 'No matches');

    main.answers.fetchOpenRouterModels = { ok: false, error: 'timeout', models: [] };
    await press('openrouter', 'Fetched');
    await main.reads(`${fields('openrouter')} > .button`, 'Retry fetch');
    // With no list to pick from, the text in the search field is itself the selection, without a
    // click.
    await search('openrouter', 'maker/new');
    await main.reads(`${fields('openrouter')} .selected`, 'Selected (manual): maker/new');
    expect(await canPress('openrouter')).toEqual(['Retry fetch', 'Test connection']);
  });
});

test('the settings open above another dialog when the page is asked for it', async () => {
  await open({ getTarvoAiStatus: { ok: true, dailyCap: 200_000, usedToday: 0, model: 'any' } });
  await main.reads(
    `${card('tarvo-ai')} .hint`,
    /up to 200,000 tokens\/day\. Switch models if you need more\.$/,
  );
  await main.click('#ai-settings-modal footer .button::-p-text(Cancel)');
  await main.click('#btn-profile');
  await main.click('.menu [role=menuitem]::-p-text(Give feedback)');
  await main.page.evaluate(() => dispatchEvent(new CustomEvent('open-ai-settings')));
  // The sibling selector checks that the settings come later in the document than the feedback
  // dialog, and that only the lower one is inert.
  await main.page.waitForSelector('#feedback-modal[inert] ~ #ai-settings-modal:not([inert])');
});
