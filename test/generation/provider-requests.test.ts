/*
 * Calls the handlers that createLlm returns against a local double of the model servers, and
 * checks both what is sent and what comes back to the caller. A test sets the double's answer, or
 * a page under a path, calls ask with a channel name, and then compares the result with the
 * recorded requests or visits. The double is started anew for each test, so its records begin
 * empty. The stored token lives outside that cycle: the null set by the quota test stays for the
 * tests after it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  CLAUDE_MODELS,
  createLlm,
  OPENAI_MODELS,
  providerEndpoints,
} from '../../src/generation/generation.ts';
import type { Channel, PayloadOf } from '../../src/shared/shared.ts';
import { json, type LlmDouble, startLlm } from '../doubles/llm.ts';

let models: LlmDouble;
let storedToken: string | null = 'stored-token';

beforeEach(async () => {
  // The joke has a space at both ends while the tests expect none, so a handler that passes on the
  // raw answer fails.
  models = await startLlm(() => ' Why did the test pass? ');
});
afterEach(() => models.close());

/**
 * Builds a new createLlm for each call, so nothing held inside one instance reaches the next call.
 * Only the double and storedToken connect two calls of one test.
 */
async function ask<C extends Channel>(channel: C, payload?: PayloadOf<C>): Promise<unknown> {
  const session = {
    apiBaseUrl: models.url,
    // Read at call time, so a test signs out by assigning null to storedToken.
    getStoredToken: () => storedToken,
    // Makes a real request to the double, which is how the token ends up in the recorded visits.
    apiGet: async (path: string, token: string) =>
      (await fetch(models.url + path, { headers: { authorization: `Bearer ${token}` } })).json(),
  };
  // The cast hides that only session is supplied: a handler that needs another dependency fails at
  // run time, not in the type check.
  const { handlers } = createLlm({ session } as never, {
    onSessionExpired: () => {},
    endpoints: providerEndpoints(models.url),
  });
  // biome-ignore lint/suspicious/noExplicitAny: the handlers are a partial map of differing functions
  return (handlers as any)[channel](payload, { via: 'app' });
}

test('each provider tells a joke with the settings in the form', async () => {
  // An empty key is accepted here because an address is given, and the slash at its end must not
  // keep the request from arriving.
  const typed = { apiKey: '', baseUrl: `${models.url}/v1/` };
  // The calls are awaited one after another, so the requests are recorded in this order, on which
  // the table of expected requests relies.
  const answers = [
    await ask('test-openai', typed),
    await ask('test-claude', { apiKey: 'k', baseUrl: '', model: 'claude-sonnet-4-6' }),
    await ask('test-openrouter', { apiKey: 'k', model: 'maker/model' }),
    await ask('test-gemini', { apiKey: 'k', model: '' }),
    await ask('test-ollama', 'tiny'),
    await ask('test-tarvo-ai'),
  ];
  expect(answers).toEqual(answers.map(() => ({ ok: true, joke: 'Why did the test pass?' })));
  // Shows which model is filled in: Gemini gets '' and sends 'gemini-2.5-flash', while
  // 'maker/model' goes out unchanged. The token limit is read under either spelling, and Ollama's
  // request has neither.
  expect(
    models.requests.map(({ form, body }) => [form, body.model, body.max_tokens ?? body.maxTokens]),
  ).toEqual([
    ['openai', 'gpt-4o-mini', 400],
    ['claude', 'claude-sonnet-4-6', 4000],
    ['openai', 'maker/model', 400],
    ['openai', 'gemini-2.5-flash', 400],
    ['ollama', 'tiny', undefined],
    ['hosted', undefined, 200],
  ]);
  expect(models.requests.at(-1)?.body.purpose).toBe('joke_test');
  // With an empty key the header must be absent, not a "Bearer" with nothing after it.
  expect(models.requests[0].headers.authorization).toBeUndefined();
});

test('a failed test says why, and a missing key does not lead to Ollama', async () => {
  models.answer = () => json({ error: { message: 'Bad key' } }, 401);
  expect(await ask('test-openai', { apiKey: 'k', baseUrl: '' })).toEqual({
    ok: false,
    error: 'OpenAI 401: Bad key',
  });
  // 'Bad key' is the double's own text, so a request goes out even without a key. Unlike OpenAI's,
  // this message has no provider or status in front.
  expect(await ask('test-gemini', { apiKey: '', model: '' })).toEqual({ ok: false, error: 'Bad key' });
  // Nothing is left once the thinking is removed, and that must count as a failure, not as an
  // empty joke.
  models.answer = () => '<think>Which joke?</think>';
  expect(await ask('test-ollama', 'tiny')).toMatchObject({
    ok: false,
    error: expect.stringContaining('empty'),
  });
});

test('the quota of the hosted model is requested only when signed in', async () => {
  expect(await ask('get-tarvo-ai-status')).toEqual({
    ok: true,
    dailyCap: 200_000,
    usedToday: 0,
    model: 'stand-in',
  });
  expect(models.visits[0].headers.authorization).toBe('Bearer stored-token');
  storedToken = null;
  expect(await ask('get-tarvo-ai-status')).toEqual({ ok: false });
  // Still the one visit from the signed-in call: without a token the handler answers without
  // asking the server.
  expect(models.visits).toHaveLength(1);
});

test("OpenAI's list contains only chat models, newest first; that of a custom endpoint everything", async () => {
  const ids = ['gpt-4o', 'gpt-4o-audio-preview', 'whisper-1', 'o3', 'llama-3-70b'];
  // The index serves as creation time, so 'gpt-4o' gets 0 and 'o3' gets 3, and a later entry is a
  // newer one.
  models.pages['/v1/models'] = json({ data: ids.map((id, created) => ({ id, created })) });
  expect(await ask('fetch-openai-models', { apiKey: 'k', baseUrl: '' })).toEqual({
    ok: true,
    models: [
      { id: 'o3', name: 'o3', created: 3 },
      { id: 'gpt-4o', name: 'gpt-4o', created: 0 },
    ],
  });
  const custom = await ask('fetch-openai-models', { apiKey: '', baseUrl: `${models.url}/v1` });
  // Nothing is filtered out here, but the order is still newest first, hence the reversed ids.
  expect(custom).toMatchObject({ ok: true, models: ids.toReversed().map((id) => ({ id })) });
  expect(models.visits.map(({ headers }) => headers.authorization)).toEqual(['Bearer k', undefined]);
});

test("Anthropic's list is newest first", async () => {
  // The older model comes first, so the expected order can only come from created_at. It also
  // lacks a display_name, and its id takes that place.
  models.pages['/v1/models'] = json({
    data: [
      { id: 'old', created_at: '2025-01-01T00:00:00Z' },
      { id: 'new', display_name: 'New', created_at: '2026-01-01T00:00:00Z' },
    ],
  });
  expect(await ask('fetch-anthropic-models', { apiKey: 'k', baseUrl: '' })).toEqual({
    ok: true,
    models: [
      { id: 'new', name: 'New' },
      { id: 'old', name: 'old' },
    ],
  });
  const { path, headers } = models.visits[0];
  expect([path, headers['anthropic-version'], headers['x-api-key']]).toEqual([
    '/v1/models?limit=100',
    '2023-06-01',
    'k',
  ]);
});

test('built-in models are used if the list is empty or cannot be read, but not for a custom endpoint', async () => {
  const official = { apiKey: 'k', baseUrl: '' };
  // This address has no '/v1', yet the page is served under '/v1/models', so the Anthropic handler
  // must add that part itself.
  const custom = { apiKey: 'k', baseUrl: models.url };
  models.pages['/v1/models'] = json({ data: [] });
  expect(await ask('fetch-anthropic-models', official)).toEqual({ ok: true, models: CLAUDE_MODELS });

  // The error text is taken from error.message, else from message, else it names the provider. A
  // page that is not JSON is a parse error even with status 200.
  for (const [page, openaiError, claudeError] of [
    [json({ error: { message: 'Bad key' } }, 401), 'Bad key', 'Bad key'],
    [json({}, 500), 'OpenAI error', 'Claude error'],
    [json({ message: 'Not for you' }, 403), 'Not for you', 'Not for you'],
    [{ status: 200, body: '<html>' }, 'Parse error', 'Parse error'],
  ] as const) {
    models.pages['/v1/models'] = page;
    expect(await ask('fetch-openai-models', official)).toMatchObject({
      ok: false,
      error: openaiError,
      models: OPENAI_MODELS,
    });
    expect(await ask('fetch-anthropic-models', custom)).toEqual({
      ok: false,
      error: claudeError,
      models: [],
    });
  }
});

test("OpenRouter's list keeps its order, and missing values are filled in", async () => {
  // 'b/b' stands before 'a/a', so sorting by id would show. The image price is expected to be
  // dropped.
  models.pages['/api/v1/models'] = json({
    data: [
      {
        id: 'b/b',
        name: 'B',
        context_length: 8000,
        pricing: { prompt: '0.1', completion: '0.2', image: '3' },
      },
      { id: 'a/a' },
    ],
  });
  expect(await ask('fetch-openrouter-models', '')).toEqual({
    ok: true,
    models: [
      { id: 'b/b', name: 'B', context_length: 8000, pricing: { prompt: '0.1', completion: '0.2' } },
      { id: 'a/a', name: 'a/a', context_length: 0, pricing: null },
    ],
  });
  models.pages['/api/v1/models'] = { status: 200, body: 'nonsense' };
  expect(await ask('fetch-openrouter-models', '')).toEqual({ ok: false, error: 'Parse error', models: [] });
});

test("Ollama's models are a plain list, empty after any failure", async () => {
  expect(await ask('detect-ollama-models')).toEqual(['qwen3:14b']);
  // A reply without a list of models gives a bare empty array, as this channel has no ok or error
  // field.
  models.pages['/api/tags'] = json({});
  expect(await ask('detect-ollama-models')).toEqual([]);
});
