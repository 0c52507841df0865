/*
 * Starts the real account service on temporary folders and checks its answers over HTTP, from the
 * sign-in page and its tokens to the terms, the stored feedback and the language model. Most tests
 * talk to the service through `call` and `signIn`. The last two go through `hostedModel`, which
 * gives the application's own client the address and a token of the service. A double takes the
 * place of the model server, so a request passes from the client through the service to the
 * double, whose recorded requests show what arrived.
 */
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createLlm } from '../../src/generation/generation.ts';
import { TERMS_VERSION } from '../../src/shared/shared.ts';
import { json, type LlmDouble, startLlm } from '../doubles/llm.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { pressButton, ticketOf } from './press-button.ts';
import { accountService } from './service.ts';

test('one click signs the user in, once per sign-in page, and only for a program on this computer', async () => {
  const { url, call } = await accountService(temporaryFolder());
  // Nothing has to listen on port 9, because `pressButton` reads the `location` header and does
  // not follow the redirect.
  const back = await pressButton(url, 'http://127.0.0.1:9/callback?state=s1');
  expect(back.href).toContain('http://127.0.0.1:9/callback?state=s1&token=');
  const { answer } = await call('/auth/validate', undefined, { token: back.searchParams.get('token') });
  expect(answer).toEqual({ ok: true, user: { name: expect.stringMatching(/./) } });

  const ticket = (await ticketOf(url, 'http://localhost:9/')) ?? '';
  // Each press posts the same ticket. Without `manual`, fetch would follow the redirect to port 9,
  // and the 303 could not be seen.
  const press = () =>
    fetch(`${url}/auth/google`, {
      method: 'POST',
      body: new URLSearchParams({ ticket }),
      redirect: 'manual',
    });
  const pressed = await press();
  expect(pressed.status).toBe(303);
  // A double click on the button.
  expect((await press()).headers.get('location')).toBe(pressed.headers.get('location'));
  // The clock jumps by three seconds, so the test need not wait. Until then, a repeated press gets
  // the same address with the same token; afterwards, the same ticket is refused.
  const now = performance.now();
  vi.spyOn(performance, 'now').mockReturnValue(now + 3000);
  expect((await press()).status).toBe(403);
  vi.restoreAllMocks();

  for (const strange of [
    '',
    'https://127.0.0.1/',
    'http://evil.example/',
    'http://127.0.0.1.evil.example/',
    'http://127.0.0.1@evil.example/',
    'javascript:alert(1)',
  ]) {
    expect(await ticketOf(url, strange), strange).toBeNull();
  }
});

test('only complete, unexpired tokens of this computer open a session, also after a restart', async () => {
  const folder = temporaryFolder();
  const first = await accountService(folder);
  const token = await first.signIn();
  // This service has its own folder, so its tokens have the right form but must not be valid for
  // the other one.
  const elsewhere = await accountService(temporaryFolder());
  const [header, claims, signature] = token.split('.');
  const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
  // Only the name changes, so the old signature no longer belongs to these claims.
  const forged = encode({ ...JSON.parse(Buffer.from(claims, 'base64url').toString()), name: 'Eve' });

  // This service has only the folder in common with the one that issued the token, as after a
  // restart.
  const restarted = await accountService(folder);
  expect((await restarted.call('/llm/ping', token)).status).toBe(200);
  // In order: changed claims with the old signature, a header that asks for no signature, a
  // missing signature, a token of another service, text that is no token, and no token at all.
  for (const bad of [
    `${header}.${forged}.${signature}`,
    `${encode({ alg: 'none' })}.${forged}.`,
    `${header}.${claims}`,
    await elsewhere.signIn(),
    'x',
    undefined,
  ]) {
    expect((await restarted.call('/llm/ping', bad)).status, bad).toBe(401);
    expect((await restarted.call('/auth/validate', undefined, { token: bad })).answer.ok, bad).toBe(false);
  }

  // Both tokens belong to the same folder. A logout must end only the session whose token was
  // sent.
  const other = await restarted.signIn();
  await restarted.call('/auth/logout', undefined, { token: other });
  expect((await restarted.call('/llm/ping', other)).status).toBe(401);
  expect((await restarted.call('/llm/ping', token)).status).toBe(200);

  // The argument is evaluated when the spy already exists, but a spy calls the real function until
  // it gets a return value. So this is 91 days from the real time.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 91 * 24 * 3600_000);
  expect((await restarted.call('/llm/ping', token)).status).toBe(401);
  // The battery of the computer's clock is empty.
  clock.mockReturnValue(Date.UTC(2099));
  expect((await restarted.call('/llm/ping', token)).status).toBe(200);

  if (process.platform === 'win32') return;
  const own = join(folder, 'account-service');
  // The mask keeps the rights of the group and of others. 0o600 & 0o077 is 0, whereas 0o644 would
  // leave 0o044 and fail.
  for (const name of readdirSync(own)) expect(statSync(join(own, name)).mode & 0o077, name).toBe(0);
});

test('a page of another site gets nothing, whatever host name it uses for this computer', async () => {
  const { url, signIn } = await accountService(temporaryFolder());
  const authorization = `Bearer ${await signIn()}`;
  const ask = (host: string) =>
    new Promise<{ status?: number; shared?: string }>((resolve, reject) => {
      // Token and origin are the same in each request, so only the host name decides about the
      // status.
      const headers = { host, authorization, origin: 'http://evil.example' };
      request(`${url}/llm/ping`, { headers }, (response) => {
        response.resume();
        const shared = response.headers['access-control-allow-origin'];
        resolve({ status: response.statusCode, shared });
      })
        .on('error', reject)
        .end();
    });
  // `toEqual` ignores properties that are undefined. So this also checks that the header that
  // would share the answer with the other site is missing.
  expect(await ask('evil.example')).toEqual({ status: 403 });
  expect(await ask('127.0.0.1.evil.example:80')).toEqual({ status: 403 });
  expect(await ask('localhost')).toEqual({ status: 200 });
});

test('only the current version of the terms can be accepted; feedback and events are stored', async () => {
  const folder = temporaryFolder();
  const { call, signIn } = await accountService(folder);
  const token = await signIn();
  const status = async () => (await call('/terms/status', token)).answer;
  const accept = async (body: object) => (await call('/terms/accept', token, body)).answer;

  expect(await status()).toEqual({ ok: true, accepted: false, currentVersion: TERMS_VERSION });
  expect(await accept({ termsVersion: '2020-01-01', agentId: 'a1', platform: 'x' })).toMatchObject({
    ok: false,
    currentVersion: TERMS_VERSION,
  });
  // Without a version, the acceptance counts for the current one.
  expect(await accept({ agentId: 'a1', platform: 'x' })).toEqual({ ok: true });
  expect((await status()).accepted).toBe(true);

  // The line break in the message must be escaped in the file, or one entry would take two lines
  // and `lines` could not parse it.
  await call('/feedback', token, { rating: 5, message: 'Two\nlines' });
  await call('/feedback', token, { rating: null, message: 'More' });
  await call('/analytics/events', token, { events: [{ id: '1' }, { id: '2' }] });
  const lines = (name: string) =>
    readFileSync(join(folder, 'account-service', name), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  expect(lines('feedback.jsonl')).toMatchObject([{ rating: 5, message: 'Two\nlines' }, { rating: null }]);
  expect(lines('usage-events.jsonl')).toEqual([{ id: '1' }, { id: '2' }]);
});

/** The hosted model, as used by agents and the wizard. */
async function hostedModel(env: NodeJS.ProcessEnv) {
  const service = await accountService(temporaryFolder(), env);
  const token = await service.signIn();
  const onSessionExpired = vi.fn();
  // The client gets the token of the session only. The key of the model server is known to the
  // service alone, through `env`.
  const session = { apiBaseUrl: service.url, getStoredToken: () => token };
  // biome-ignore lint/suspicious/noExplicitAny: the client needs no more of a session
  const { llm } = createLlm({ session } as any, { onSessionExpired });
  const get = async (path: string) => (await service.call(path, token)).answer;
  return { llm, get, onSessionExpired };
}

async function languageModel(): Promise<LlmDouble> {
  const double = await startLlm();
  onTestFinished(double.close);
  return double;
}

const PICTURE = {
  type: 'image' as const,
  source: { type: 'base64' as const, media_type: 'image/png', data: 'iVBO' },
};
const CHAT = [
  { role: 'system' as const, content: 'Be brief.' },
  { role: 'user' as const, content: [{ type: 'text' as const, text: 'What is this?' }, PICTURE] },
];

test('the hosted model is the server that the user has configured', async () => {
  const server = await languageModel();
  const { llm, get } = await hostedModel({
    TARVO_MODEL_URL: `${server.url}/v1`,
    TARVO_MODEL_KEY: 'key-of-the-user',
    TARVO_MODEL: 'own-model',
  });
  expect(await llm(CHAT, { provider: 'tarvo-ai', maxTokens: 77 })).toBe('Fine.');
  const [asked] = server.requests;
  expect(asked).toMatchObject({ form: 'openai', system: 'Be brief.', user: 'What is this?', images: 1 });
  expect(asked.body).toMatchObject({ model: 'own-model', max_tokens: 77 });
  // The service has replaced the session token by the user's key.
  expect(asked.headers.authorization).toBe('Bearer key-of-the-user');
  expect(await get('/llm/ping')).toEqual({
    ok: true,
    usedToday: expect.toSatisfy((tokens) => tokens > 0),
    dailyCap: 0,
    model: 'own-model',
  });

  // The settings that the wizard gets can be used for a call, and contain no key.
  const settings = await get('/config/persona-key');
  expect(JSON.stringify(settings)).not.toContain('key-of-the-user');
  expect(await llm(CHAT, settings)).toBe('Fine.');

  // The server repeats the key in its error, so the service has to remove it before the text
  // reaches the client.
  server.answer = () => json({ error: { message: 'Incorrect API key provided: key-of-the-user' } }, 401);
  // If the call succeeded, this would be the answer of the model, and the next check would fail.
  const refusal = await llm(CHAT, { provider: 'tarvo-ai' }).catch((error) => error.message);
  expect(refusal).toMatch(/own-model.*Incorrect API key.*TARVO_MODEL_KEY/);
  expect(refusal).not.toContain('key-of-the-user');
});

test('without a configured server, Ollama answers; if it is missing too, the error says what to do', async () => {
  const ollama = await languageModel();
  vi.stubEnv('TARVO_PROVIDERS_URL', ollama.url);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { llm, onSessionExpired } = await hostedModel({});
  expect(await llm(CHAT, { provider: 'tarvo-ai' })).toBe('Fine.');
  expect(ollama.requests[0]).toMatchObject({ form: 'ollama', user: 'What is this?', images: 1 });

  ollama.answer = () => json({ error: "model 'qwen3:14b' not found" }, 404);
  await expect(llm(CHAT, { provider: 'tarvo-ai' })).rejects.toThrow('Run "ollama pull qwen3:14b"');

  // `languageModel` closes the double again when the test finishes, so `close` is called twice.
  await ollama.close();
  await expect(llm(CHAT, { provider: 'tarvo-ai' })).rejects.toThrow(
    /^No language model runs on this computer\..*ollama\.com/,
  );
  // Errors of the model must not be taken for an expired session.
  expect(onSessionExpired).not.toHaveBeenCalled();
});
