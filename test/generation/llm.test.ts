import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  createLlm,
  type LlmCallConfig,
  type LlmCaller,
  llmStatsForEntry,
  providerEndpoints,
  resetLlmStats,
} from '../../src/generation/generation.ts';
import { BREAK_OFF, json, type LlmDouble, type ModelReply, SILENCE, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';

let models: LlmDouble;
let storedToken: string | null;
const onSessionExpired = vi.fn();

beforeEach(async () => {
  models = await startLlm();
  storedToken = 'stored-token';
  onSessionExpired.mockClear();
});
afterEach(() => models.close());

const MESSAGES = [
  { role: 'system' as const, content: 'Be kind.' },
  { role: 'user' as const, content: 'Hello' },
];

function client() {
  const session = { getStoredToken: () => storedToken, apiBaseUrl: models.url };
  return createLlm({ session } as never, { onSessionExpired, endpoints: providerEndpoints(models.url) });
}
const asAgent = (caller: LlmCaller, config: LlmCallConfig, options?: { maxTokens: number }) =>
  client().chatFor(caller)(MESSAGES, config, options);
const asMain = (config: LlmCallConfig) => client().llm(MESSAGES, config);

describe('requests to each provider', () => {
  test.each([
    {
      provider: 'openai',
      path: '/v1/chat/completions',
      headers: { authorization: 'Bearer sk-secret-key' },
      body: { model: 'gpt-4o-mini', messages: MESSAGES, max_tokens: 250, temperature: 0.7 },
    },
    {
      provider: 'openrouter',
      path: '/api/v1/chat/completions',
      headers: { authorization: 'Bearer sk-secret-key', 'x-title': 'Tarvo AI' },
      body: { model: 'openai/gpt-4o-mini', messages: MESSAGES, max_tokens: 400, temperature: 0.8 },
    },
    {
      provider: 'gemini',
      path: '/v1beta/openai/chat/completions',
      headers: { authorization: 'Bearer sk-secret-key' },
      body: { model: 'gemini-2.5-flash', messages: MESSAGES, max_tokens: 400, temperature: 0.8 },
    },
    {
      provider: 'claude',
      path: '/v1/messages',
      headers: { 'x-api-key': 'sk-secret-key', 'anthropic-version': '2023-06-01' },
      body: {
        model: 'claude-haiku-4-5-20251001',
        max_tokens: 250,
        system: 'Be kind.',
        messages: [{ role: 'user', content: 'Hello' }],
      },
    },
    {
      provider: 'nobody knows this one',
      path: '/api/chat',
      headers: {},
      body: {
        model: 'qwen3:14b',
        messages: MESSAGES,
        stream: false,
        think: false,
        options: { temperature: 0.7, num_predict: 250 },
      },
    },
    {
      provider: 'tarvo-ai',
      path: '/llm/complete',
      headers: { authorization: 'Bearer agent-token' },
      body: {
        system: 'Be kind.',
        messages: [{ role: 'user', content: 'Hello' }],
        maxTokens: 600,
        temperature: 0.8,
        purpose: 'generate',
        agentId: null,
      },
    },
  ])('$provider', async ({ provider, path, headers, body }) => {
    const config = { provider, apiKey: 'sk-secret-key', tarvoAiToken: 'agent-token', apiBaseUrl: models.url };
    expect(await asAgent('reddit', config)).toBe('Fine.');
    expect(models.requests).toHaveLength(1);
    expect(models.requests[0]).toMatchObject({ path, headers });
    expect(models.requests[0].body).toEqual(body);
  });

  test('a local server gets enough room for long prompts', async () => {
    const long = [{ role: 'user' as const, content: 'Bread, and more bread. '.repeat(1_000) }];
    await client().chatFor('reddit')(long, { provider: 'ollama' });
    expect(models.requests[0].body.options.num_ctx).toBe(8_192);
  });

  test('a custom endpoint gets no authorisation header without a key', async () => {
    const customBaseUrl = ` ${models.url.replace('http://', '')}/v1/ `;
    await asAgent('x', { provider: 'openai', customBaseUrl });
    await asAgent('x', { provider: 'claude', customBaseUrl });
    expect(models.requests.map(({ path }) => path)).toEqual(['/v1/chat/completions', '/v1/v1/messages']);
    for (const { headers } of models.requests) {
      expect(headers.authorization ?? headers['x-api-key']).toBeUndefined();
    }
  });

  test.each([
    ['claudeModel', 'Claude-OPUS-x', 250, 4000],
    ['claudeModel', 'Claude-OPUS-x', 5000, 5000],
    ['claudeModel', '', 250, 250],
  ])('%s "%s" with a budget of %i gets %i tokens', async (member, model, maxTokens, sent) => {
    await asAgent('x', { provider: 'claude', apiKey: 'k', [member]: model }, { maxTokens });
    expect(models.requests[0].body.max_tokens).toBe(sent);
  });

  test('the token limit of a call applies to every provider', async () => {
    const settings = { apiKey: 'k', tarvoAiToken: 't', apiBaseUrl: models.url };
    for (const provider of ['openai', 'openrouter', 'gemini', 'ollama', 'tarvo-ai']) {
      await asAgent('x', { ...settings, provider }, { maxTokens: 510 });
    }
    const sent = models.requests.map(
      ({ body }) => body.max_tokens ?? body.maxTokens ?? body.options.num_predict,
    );
    expect(sent).toEqual([510, 510, 510, 510, 510]);
  });

  test('Claude gets no empty system message', async () => {
    await client().llm([MESSAGES[1]], { provider: 'claude', apiKey: 'k' });
    expect(models.requests[0].body).not.toHaveProperty('system');
  });

  test('an emoji cut in half does not break the request', async () => {
    await client().llm([{ role: 'user', content: 'Nice 🎉'.slice(0, -1) }], { provider: 'ollama' });
    expect(models.requests[0].user).toBe('Nice \uFFFD');
  });
});

describe('providers that refuse part of a request', () => {
  const refuse = (message: string) => json({ error: { message } }, 400);

  test('are asked again without that member, once for each', async () => {
    models.answer = ({ body }) => {
      if (body.max_tokens) return refuse("Unsupported parameter: 'max_tokens'");
      if ('temperature' in body) return refuse("Unsupported value: 'temperature'");
      return 'Fine.';
    };
    expect(await asAgent('email', { provider: 'openai', apiKey: 'k', openaiModel: 'o4-mini' })).toBe('Fine.');
    expect(models.requests.map(({ body: { messages, ...rest } }) => rest)).toEqual([
      { model: 'o4-mini', max_tokens: 500, temperature: 0.6 },
      { model: 'o4-mini', max_completion_tokens: 500, temperature: 0.6 },
      { model: 'o4-mini', max_completion_tokens: 500 },
    ]);
  });

  test('are understood even if their answer has no member "error"', async () => {
    models.answer = ({ body }) =>
      body.max_tokens ? json({ object: 'error', message: 'max_tokens is gone' }, 400) : 'Fine.';
    expect(await asMain({ provider: 'openai', apiKey: 'k' })).toBe('Fine.');
    models.answer = () => json({ detail: 'Not Found' }, 404);
    await expect(asMain({ provider: 'openai', apiKey: 'k' })).rejects.toThrow(
      'OpenAI 404: {"detail":"Not Found"}',
    );
  });

  test('cause an error after the third refusal', async () => {
    models.answer = () => refuse('Neither max_tokens nor temperature');
    const call = asAgent('email', { provider: 'openrouter', apiKey: 'k' });
    await expect(call).rejects.toMatchObject({
      message: 'LLM 400: Neither max_tokens nor temperature',
      status: 400,
    });
    expect(models.requests).toHaveLength(3);
  });
});

describe('an answer that was cut off by the token limit', () => {
  const FORMS: Record<string, (text: string) => unknown> = {
    openai: (content) => ({ choices: [{ finish_reason: 'length', message: { content } }] }),
    claude: (text) => ({ stop_reason: 'max_tokens', content: text ? [{ type: 'text', text }] : [] }),
    ollama: (content) => ({ done_reason: 'length', message: { content } }),
  };
  const budgets = () => models.requests.map(({ body }) => body.max_tokens ?? body.options.num_predict);

  test.each(Object.entries(FORMS))('is requested again with a higher limit: %s', async (provider, inForm) => {
    // An incomplete text, no text after thinking, and thoughts that are part of the text.
    for (const half of ['We called ninety people. They', '', '<think>People, so']) {
      const replies: ModelReply[] = [json(inForm(half)), 'We called ninety people.'];
      models.answer = () => replies.shift() ?? 'never asked';
      models.requests.length = 0;
      expect(await asAgent('reddit', { provider, apiKey: 'k' })).toBe('We called ninety people.');
      expect(budgets()).toEqual([250, 4000]);
    }
  });

  test.each([
    ['We called ninety people. They bought "two." And th', 'We called ninety people. They bought "two."'],
    ['First line\nSecond li', 'First line'],
    ['Ask your customers, e.g. the ones who', ''],
    ['我们打了电话。然后', '我们打了电话。'],
    ['{"reply": "Long. And', '{"reply": "Long. And'],
  ])('twice is cut after a whole sentence, if there is one: %j', async (text, kept) => {
    for (const [provider, inForm] of Object.entries(FORMS)) {
      models.answer = () => json(inForm(text));
      expect(await asAgent('reddit', { provider, apiKey: 'k' })).toBe(kept);
    }
  });

  test('is used as it is when the provider refuses a higher limit', async () => {
    models.answer = ({ body }) =>
      body.max_tokens > 1000
        ? json({ error: { message: 'Too many tokens' } }, 400)
        : json(FORMS.claude('It is done. But'));
    expect(await asAgent('x', { provider: 'claude', apiKey: 'k' })).toBe('It is done.');
  });

  test('counts with all its tokens, and refused members are not sent again', async () => {
    const usage = { prompt_tokens: 10, completion_tokens: 5 };
    models.answer = ({ body }) => {
      if (body.max_tokens) return json({ error: { message: 'max_tokens is gone' } }, 400);
      const finish_reason = body.max_completion_tokens === 300 ? 'length' : 'stop';
      return json({ choices: [{ finish_reason, message: { content: 'Fine.' } }], usage });
    };
    const config: LlmCallConfig = { provider: 'openai', apiKey: 'k' };
    await asAgent('x', config);
    expect(models.requests).toHaveLength(3);
    expect(llmStatsForEntry(config).usage).toMatchObject({ calls: 1, inputTokens: 20, totalTokens: 30 });
  });
});

describe('answers', () => {
  test.each([
    ['<think>Hm.\nHm.</think>\n Hello', 'Hello'],
    ['Hello <THINK>a</THINK>you', 'Hello you'],
    ['<think>I thought so long that', ''],
    ['They want a greeting.\n</think>\n\nHello', 'Hello'],
    ['It forgot its </think> again', 'It forgot its </think> again'],
  ])('contain no thoughts, whoever provides the model: %j', async (content, expected) => {
    models.answer = () => content;
    expect(await asMain({ provider: 'ollama' })).toBe(expected);
    expect(await asAgent('x', { provider: 'openai', customBaseUrl: `${models.url}/v1` })).toBe(expected);
  });

  test('of Claude are the first text, and an error if there is none', async () => {
    const config = { provider: 'claude', apiKey: 'k' };
    const thinking = { type: 'thinking', thinking: 'Hm.' };
    models.answer = () => json({ content: [thinking, { type: 'text', text: ' Hello ' }] });
    expect(await asAgent('x', config)).toBe('Hello');

    models.answer = () => json({ content: [thinking], stop_reason: 'max_tokens' });
    const message = 'Claude returned no text block (stop_reason: max_tokens)';
    await expect(asAgent('x', config)).rejects.toThrow(message);
    await expect(asMain(config)).rejects.toThrow(message);
    await expect(asAgent('instagram', config)).rejects.toThrow(
      'Claude parse: {"content":[{"type":"thinking"',
    );
  });
});

describe('failures', () => {
  const error = json({ error: { message: 'No such model' } }, 404);
  const nonsense = { status: 502, body: '<html>Bad gateway' };

  test.each([
    ['openai', error, 'OpenAI 404: No such model', 'LLM 404: No such model'],
    ['openrouter', error, 'No such model', 'LLM 404: No such model'],
    [
      'gemini',
      json([{ error: { message: 'No such model' } }], 404),
      'No such model',
      'LLM 404: No such model',
    ],
    ['claude', error, 'Claude API: No such model', 'No such model'],
    [
      'ollama',
      json({ error: 'No such model' }, 404),
      'Ollama error: No such model',
      'Ollama error: No such model',
    ],
    ['openai', nonsense, 'OpenAI 502: <html>Bad gateway', 'LLM 502: <html>Bad gateway'],
    ['gemini', nonsense, 'Gemini parse: <html>Bad gateway', 'LLM 502: <html>Bad gateway'],
    ['claude', nonsense, 'Claude parse: <html>Bad gateway', 'Claude parse error: <html>Bad gateway'],
    ['ollama', nonsense, 'Ollama parse: <html>Bad gateway', 'Ollama parse error: <html>Bad gateway'],
    ['openai', json({}), 'OpenAI 200: unexpected response {}', 'LLM 200: unexpected response {}'],
    ['openai', { status: 500, body: '' }, 'OpenAI 500: empty response', 'LLM 500: empty response'],
    [
      'claude',
      json({ detail: 'Not Found' }, 404),
      'Claude parse: {"detail"',
      'Claude parse error: {"detail"',
    ],
  ])('%s answering %j', async (provider, reply, mainText, agentText) => {
    models.answer = () => reply;
    const config = { provider, apiKey: 'k' };
    await expect(asMain(config)).rejects.toThrow(mainText);
    await expect(asAgent('direct-message', config)).rejects.toThrow(agentText);
    expect(config).not.toHaveProperty('_llmStats');
  });

  const OFF = 'Ollama does not answer. Start it.';
  test.each([
    ['openai', 'The connection to the server broke off.', 'The server could not be reached.'],
    ['ollama', OFF, OFF],
  ])('%s closing the connection or not reachable', async (provider, brokenOff, unreachable) => {
    const config = { provider, apiKey: 'k' };
    models.answer = () => BREAK_OFF;
    await expect(asMain(config)).rejects.toThrow(brokenOff);
    await models.close();
    await expect(asMain(config)).rejects.toThrow(unreachable);
  });

  test('a key that is repeated in an error, or cannot be sent, is removed from the message', async () => {
    models.answer = ({ headers }) => json({ error: `Bad key "${headers.authorization}"` }, 401);
    await expect(asMain({ provider: 'openai', apiKey: 'sk-secret-key' })).rejects.toThrow(
      'OpenAI 401: Bad key "Bearer •••"',
    );
    // Long answers are shortened, possibly in the middle of the key.
    const blank = 'x'.repeat(85);
    models.answer = ({ headers }) => ({ status: 502, body: `${blank} ${headers['x-api-key']}` });
    await expect(asMain({ provider: 'claude', apiKey: 'sk-secret-key-of-ada' })).rejects.toThrow(
      `Claude parse: ${blank} •••`,
    );
    for (const config of [
      { apiKey: 'sk-secret\nkey' },
      { apiKey: 'k', customBaseUrl: 'http://me:secret@host' },
    ]) {
      const failed = asMain({ provider: 'openai', ...config });
      await expect(failed).rejects.toThrow('The address or the key holds characters that cannot be sent.');
    }
  });

  test.each([
    ['openai', 60, 'LLM timeout', 30],
    ['claude', 60, 'Claude timeout', 30],
    ['gemini', 60, 'LLM timeout', 60],
    ['ollama', 120, 'Ollama timeout', 60],
    ['tarvo-ai', 60, 'The model needs longer than 60 seconds.', 60],
  ])('%s is given up by agents after %i s', async (provider, agentSeconds, text, mainSeconds) => {
    const mainText = provider === 'tarvo-ai' ? text : 'timeout';
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      models.answer = () => SILENCE;
      const config = { provider, apiKey: 'k', tarvoAiToken: 't', apiBaseUrl: models.url };
      for (const [call, seconds, message] of [
        [() => asAgent('email', config), agentSeconds, text],
        [() => asMain(config), mainSeconds, mainText],
      ] as const) {
        const ended = vi.fn();
        const asked = models.requests.length;
        const failed = call().catch((error) => ended(error.message));
        await expectSoon(() => models.requests.length > asked);
        vi.advanceTimersByTime(seconds * 1000 - 1);
        expect(ended).not.toHaveBeenCalled();
        vi.advanceTimersByTime(1);
        await failed;
        expect(ended).toHaveBeenCalledWith(message);
      }
    } finally {
      vi.useRealTimers();
    }
  });
});

describe('an agent without key or address for its provider', () => {
  test.each([
    ['openai', 'OpenAI'],
    ['claude', 'Claude'],
    ['openrouter', 'OpenRouter'],
    ['gemini', 'Gemini'],
  ])('%s is refused before any request', async (provider, name) => {
    const message = `${name} is selected but no API key is set on this agent.`;
    await expect(asAgent('x', { provider, apiKey: '' })).rejects.toThrow(message);
    expect(models.requests).toEqual([]);
  });

  test('is refused, while the main process uses Ollama unless the user has set an endpoint', async () => {
    await asMain({ provider: 'openai' });
    await asMain({ provider: 'openai', customBaseUrl: `${models.url}/v1` });
    await asMain({ provider: 'gemini', customBaseUrl: `${models.url}/v1` });
    expect(models.requests.map(({ form }) => form)).toEqual(['ollama', 'openai', 'ollama']);
  });
});

describe('the hosted model', () => {
  const agent = () => ({ provider: 'tarvo-ai', tarvoAiToken: 'agent-token', apiBaseUrl: models.url });

  test('gets the stored session and the options from the main process', async () => {
    await asMain({
      provider: 'tarvo-ai',
      purpose: 'edit_chat',
      maxTokens: 1100,
      temperature: 0,
      agentId: 'a1',
    });
    expect(models.requests[0].headers.authorization).toBe('Bearer stored-token');
    expect(models.requests[0].body).toMatchObject({
      purpose: 'edit_chat',
      maxTokens: 1100,
      temperature: 0,
      agentId: 'a1',
    });
  });

  const tooLarge =
    'Tarvo AI request too large: the prompt exceeded the server size limit. Try shortening research/feedback context.';
  const limit = 'Tarvo AI token limit reached. Change AI model for the agent.';
  test.each([
    [json({ error: 'expired' }, 401), 'session_expired', 'Tarvo AI session expired.', undefined],
    [{ status: 413, body: '<html>' }, tooLarge, tooLarge, 'tarvo-ai-payload-too-large'],
    [json({}, 429), limit, limit, 'tarvo-ai-daily-limit'],
    [
      json({ error: 'Enough for today' }, 429),
      'Enough for today',
      'Enough for today',
      'tarvo-ai-daily-limit',
    ],
    [json({ error: 'No model set' }, 500), 'No model set', 'No model set', undefined],
    [
      { status: 502, body: '<html>' },
      'Tarvo AI parse: <html>',
      'Tarvo AI unexpected response (502): <html>',
      undefined,
    ],
  ])('refusing with %j', async (reply, mainText, agentText, code) => {
    models.answer = () => reply;
    await expect(asMain({ provider: 'tarvo-ai' })).rejects.toMatchObject({ message: mainText, code });
    await expect(asAgent('x', agent())).rejects.toMatchObject({ message: agentText, code });
    expect(onSessionExpired).toHaveBeenCalledTimes(mainText === 'session_expired' ? 1 : 0);
  });

  test('does not end a session that began after the refused call', async () => {
    models.answer = () => {
      storedToken = 'newer-token';
      return json({}, 401);
    };
    await expect(asMain({ provider: 'tarvo-ai' })).rejects.toThrow('session_expired');
    expect(onSessionExpired).not.toHaveBeenCalled();
  });

  test('needs a session and an address', async () => {
    storedToken = null;
    await expect(asMain({ provider: 'tarvo-ai' })).rejects.toThrow('Sign in to use Tarvo AI.');
    await expect(asAgent('x', { ...agent(), tarvoAiToken: '' })).rejects.toThrow('Tarvo AI not signed in.');
    await expect(asAgent('x', { ...agent(), apiBaseUrl: '' })).rejects.toThrow(
      'Tarvo AI API base URL missing.',
    );
    expect(models.requests).toEqual([]);
  });
});

test('`onModelCall` is told about each call of an agent, with the error if there was one', async () => {
  const onModelCall = vi.fn();
  const config = { provider: 'openai', apiKey: 'k', onModelCall };
  await asAgent('reddit', config);
  models.answer = () => json({ error: { message: 'Overloaded' } }, 500);
  await expect(asAgent('reddit', config)).rejects.toThrow('Overloaded');
  expect(onModelCall.mock.calls).toEqual([[], [expect.objectContaining({ message: 'LLM 500: Overloaded' })]]);
});

describe('the user is told what only they can end', () => {
  const openai = { provider: 'openai', apiKey: 'k', openaiModel: 'gpt-9' };
  const refusal = (status: number, error: object) => () => json({ error }, status);

  test.each<[string, LlmCallConfig, () => ReturnType<typeof json>, string | undefined]>([
    ['a refused key', openai, refusal(401, { message: 'Nope' }), 'OpenAI refuses the key'],
    [
      'a key that Gemini does not know',
      { provider: 'gemini', apiKey: 'k' },
      refusal(400, { message: 'Nope', details: [{ reason: 'API_KEY_INVALID' }] }),
      'Gemini refuses the key',
    ],
    [
      'a used-up account',
      openai,
      refusal(429, { message: 'Quota', code: 'insufficient_quota' }),
      'no credit is left',
    ],
    [
      'a used-up account at Anthropic',
      { provider: 'claude', apiKey: 'k' },
      refusal(400, { message: 'Your credit balance is too low' }),
      'no credit is left',
    ],
    [
      'a withdrawn model',
      openai,
      refusal(404, { message: 'Gone' }),
      'does not offer the model "gpt-9" any more',
    ],
    [
      'a model that is not installed',
      { provider: 'ollama', ollamaModel: 'big' },
      refusal(404, { message: 'not found' }),
      'Ollama does not have the model "big"',
    ],
    ['many requests', openai, refusal(429, { message: 'Slow down' }), undefined],
    ['an outage', openai, refusal(503, { message: 'Overloaded' }), undefined],
  ])('%s', async (_what, config, answer, advice) => {
    models.answer = answer;
    const error = await asAgent('facebook', config).catch((error) => error);
    expect(error.advice).toEqual(advice && expect.stringContaining(advice));
  });

  test('before a run, and with a question only after earlier trouble', async () => {
    const { findTrouble } = client();
    models.answer = refusal(401, { message: 'Nope' });
    expect(await findTrouble(openai, false)).toBeUndefined();
    expect(await findTrouble({ provider: 'ollama' }, false)).toBeUndefined();
    expect(models.requests).toEqual([]);
    expect(await findTrouble(openai, true)).toMatchObject({ advice: expect.stringContaining('key') });
    models.answer = () => 'Yes.';
    expect(await findTrouble(openai, true)).toBeUndefined();

    const away = createLlm({ session: {} } as never, {
      onSessionExpired() {},
      endpoints: providerEndpoints(`http://127.0.0.1:${await freePort()}`),
    });
    expect(await away.findTrouble({ provider: 'ollama' }, false)).toMatchObject({
      advice: 'Ollama does not answer. Start it.',
    });
    expect(await away.findTrouble(openai, true), 'an outage of others').toBeUndefined();
  });
});

describe('usage statistics', () => {
  test('count every answer since the last reset', async () => {
    const config: LlmCallConfig = { provider: 'openai', apiKey: 'k', openaiModelName: 'GPT-4o' };
    expect(llmStatsForEntry(config)).toEqual({ model: 'GPT-4o', usage: null });
    await asAgent('x', config);
    resetLlmStats(config);

    const message = { content: 'Fine.' };
    const replies = [
      json({ choices: [{ message }], model: 'gpt-4o-2', usage: { prompt_tokens: 10, completion_tokens: 5 } }),
      json({ choices: [{ message }] }),
      json({ error: 'no' }, 500),
    ];
    models.answer = () => replies.shift() ?? 'Fine.';
    await asAgent('x', config);
    await asAgent('x', config);
    await expect(asAgent('x', config)).rejects.toThrow();
    expect(llmStatsForEntry(config)).toEqual({
      model: 'gpt-4o-mini',
      usage: { calls: 2, inputTokens: 10, outputTokens: 5, totalTokens: 15 },
    });
  });

  test('list the hosted model without tokens', async () => {
    const config = { provider: 'tarvo-ai', tarvoAiToken: 't', apiBaseUrl: models.url };
    await asAgent('x', config);
    expect(llmStatsForEntry(config)).toEqual({ model: '✦ Tarvo AI', usage: null });
  });
});

async function expectSoon(condition: () => boolean): Promise<void> {
  while (!condition()) await new Promise((resolve) => setImmediate(resolve));
}
