/*
 * Tests the HTTP server of the management API, the helpers that work through lists of texts, and
 * the setting that turns access on. `server` starts a server with small routes that mostly echo
 * their input, then reads port and token from the file which the server writes. Its `ask` sends
 * that token unless a test overrides the header. The last two tests build the whole management on
 * a test host instead, where a stored flag decides whether `startIfEnabled` opens the server.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createManagement } from '../../src/management/management.ts';
import { type ManagementServices, RouteError, route } from '../../src/management/route.ts';
import { createServer } from '../../src/management/server.ts';
import { bulkEdit, sendEach } from '../../src/management/several.ts';
import { createRegistry } from '../../src/shell/registry.ts';
import { isClosedToOthers } from '../doubles/closed-to-others.ts';
import { testHost } from '../shell/host.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { client } from './api.ts';
import { asked } from './asked.ts';

async function server() {
  const file = join(temporaryFolder(), 'mcp.json');
  const changed: string[] = [];
  const api = createServer({
    appVersion: '1.2.3',
    file,
    // Collects the paths that the server reports as changed, so tests can tell which requests
    // count as a change.
    onChanged: (path) => void changed.push(path),
    routes: [
      route('GET', '/v1/status', () => ({ ok: true })),
      route('GET', '/v1/agents/:id', ({ segments, query }) => ({ ok: true, segments, query })),
      route('POST', '/v1/agents/:id/semantic/:section(identity|style)', ({ segments, body }) => ({
        segments,
        body,
      })),
      route('DELETE', '/v1/agents/:id', ({ body }) => ({ ok: true, body })),
      route('PATCH', '/v1/agents/:id', () => ({ ok: false, error: 'No.', code: 'stale_revision' })),
      route('PUT', '/v1/agents/:id', () => {
        // A thrown `RouteError` brings its own status, here 404, while the PATCH route above
        // returns `ok: false` and is answered with 400.
        throw new RouteError(404, 'Agent not found');
      }),
      route('GET', '/v1/secrets', () => ({
        apiKey: 'a',
        accounts: [
          { smtpPassword: 'b', client_secret: 'c', secretEnc: 'd', 'refresh-token': 'e', port: 465 },
        ],
      })),
    ],
  });
  await api.start();
  // Registered right after the start, so the server is also stopped when an expectation fails.
  onTestFinished(api.stop);
  // The file is the only source of port and token here, and it can be read only once `start` has
  // finished.
  const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
  // The headers of a test are spread last, so they can replace the valid authorization or add a
  // foreign host.
  const ask = (
    method: string,
    path: string,
    { body, headers }: { body?: string; headers?: Record<string, string> } = {},
  ) => asked({ port, method, path, body, headers: { authorization: `Bearer ${token}`, ...headers } });
  return { api, file, token, changed, ask };
}

test('only requests with the token are answered, and only from this computer', async () => {
  const { ask, token } = await server();
  expect((await ask('GET', '/v1/status')).status).toBe(200);
  for (const authorization of [
    '',
    `bearer ${token}`,
    `Bearer ${token.slice(1)}`,
    `Bearer ${'0'.repeat(64)}`,
  ]) {
    // The unknown path gets the same 401 as the known one: the token is checked before a route is
    // looked up. The header has to match exactly, so `bearer` in lower case or a token without its
    // first character is refused.
    for (const path of ['/v1/status', '/nowhere']) {
      expect(await ask('GET', path, { headers: { authorization } })).toEqual({
        status: 401,
        answer: { ok: false, error: 'Unauthorized' },
      });
    }
  }
  // This request carries the valid token and is refused for its Host header alone.
  expect(await ask('GET', '/v1/status', { headers: { host: 'tarvo.example' } })).toEqual({
    status: 403,
    answer: { ok: false, error: 'Loopback only' },
  });
});

test('switching the API off and on creates a new token, in a file that nobody else can read', async () => {
  const { api, ask, file, token } = await server();
  expect(isClosedToOthers(file)).toBe(true);
  // Stopping deletes the file and closes the port, so the next request gets no answer at all, not
  // even a refusal.
  api.stop();
  expect(existsSync(file)).toBe(false);
  await expect(ask('GET', '/v1/status')).rejects.toThrow();
  await api.start();
  // A program that kept the old token must read the file again after a restart.
  expect(JSON.parse(readFileSync(file, 'utf8')).token).not.toBe(token);
});

test('paths and bodies reach their route unchanged', async () => {
  const { ask, changed } = await server();
  // The encoded slash belongs to the id. The path is split before it is decoded, so the route
  // receives 'a/b' as one segment.
  const section = '/v1/agents/a%2Fb/semantic/style';
  expect((await ask('POST', section, { body: '{"changes":{"tone":"dry"}}' })).answer).toEqual({
    segments: ['a/b', 'style'],
    body: { changes: { tone: 'dry' } },
  });
  // When a parameter is repeated the last value counts, and it remains a text.
  expect((await ask('GET', '/v1/agents/a?limit=1&limit=2')).answer).toMatchObject({ query: { limit: '2' } });
  // The body of a DELETE is not parsed. The same '{' fails in a POST as invalid JSON, but here the
  // route gets an empty object.
  expect((await ask('DELETE', '/v1/agents/a', { body: '{' })).answer).toEqual({ ok: true, body: {} });
  // The GET is missing, since reading changes nothing. The path is reported as it was sent, still
  // encoded.
  expect(changed).toEqual([section, '/v1/agents/a']);
});

// The status tells where a request failed. A broken or oversized body and a malformed percent code
// give 500. A section other than identity or style, or a missing id, matches no route and gives
// 404. The large body is a JSON text of 3 * 2 ** 20 = 3145728 characters plus its two quotes.
test.each([
  ['POST', '/v1/agents/a/semantic/style', '{', 500, 'Invalid JSON body'],
  ['POST', '/v1/agents/a/semantic/style', `"${'x'.repeat(3 * 2 ** 20)}"`, 500, 'Body too large'],
  ['POST', '/v1/agents/a/semantic/limits', '{}', 404, 'No route: POST /v1/agents/a/semantic/limits'],
  ['GET', '/v1/agents/', undefined, 404, 'No route: GET /v1/agents/'],
  ['GET', '/v1/agents/%A', undefined, 500, 'URI malformed'],
  ['PUT', '/v1/agents/a', undefined, 404, 'Agent not found'],
  ['PATCH', '/v1/agents/a', undefined, 400, 'No.'],
])('%s %s is refused', async (method, path, body, status, error) => {
  const { ask, changed } = await server();
  expect(await ask(method, path, { body })).toMatchObject({ status, answer: { ok: false, error } });
  // This also holds for PUT and PATCH, whose routes did run: only a successful request is reported
  // as a change.
  expect(changed).toEqual([]);
});

test('a request to an unknown address is answered with the known ones', async () => {
  const { ask } = await server();
  const { answer } = await ask('GET', '/');
  expect(answer).toMatchObject({ routes: expect.arrayContaining(['GET /v1/status']) });
});

test('no answer contains a key or a password', async () => {
  const { ask } = await server();
  // Secret fields are removed together with their names, at the top and inside lists, in camel
  // case, snake case and with hyphens. `secretEnc` and ordinary fields such as `port` remain.
  expect((await ask('GET', '/v1/secrets')).answer).toEqual({ accounts: [{ secretEnc: 'd', port: 465 }] });
});

test('several texts are edited or sent individually, and only those that are listed', async () => {
  const edit = (item: { messageId?: unknown }) =>
    item.messageId === 2 ? { ok: false, error: 'Already sent' } : { ok: true };
  expect(await bulkEdit({ agentId: 'a', edits: [{ messageId: 1 }, { messageId: 2 }, {}] }, edit)).toEqual({
    ok: true,
    updated: [1],
    failed: [
      { messageId: 2, error: 'Already sent' },
      { messageId: null, error: 'messageId required' },
    ],
  });
  // Without a single success the whole answer fails, and the reason of the failed edit is taken
  // into the message.
  expect(await bulkEdit({ agentId: 'a', edits: [{ messageId: 2 }] }, edit)).toMatchObject({
    ok: false,
    error: 'No drafts updated: Already sent',
  });
  const send = (id: unknown) => {
    if (id === 2) throw new Error('Not approved');
  };
  expect(await sendEach({ agentId: 'a', messageIds: [], messageId: 7 }, send, '')).toEqual({
    ok: false,
    error: 'messageIds[] required. Name the drafts to send.',
  });
  // The empty id appears neither under `queued` nor under `failed`: it is dropped before anything
  // is sent.
  expect(await sendEach({ agentId: 'a', messageIds: [1, '', 2] }, send, '')).toMatchObject({
    ok: true,
    queued: [1],
    failed: [{ messageId: 2, error: 'Not approved' }],
  });
});

test('access for other programs stays on after a restart, until the user switches it off', async () => {
  const { host, store } = testHost();
  const file = join(store.dataDir, 'mcp.json');
  // Each call acts as one start of the app. All calls share the host and its store, so the second
  // start finds what the first one saved. The services can be empty because no API route is
  // called.
  const begin = async () => {
    const management = createManagement(host, {} as ManagementServices);
    onTestFinished(management.stop);
    const { register, answer: ask } = createRegistry();
    register(management.handlers);
    await management.startIfEnabled();
    return { ...management, ask };
  };
  const first = await begin();
  expect(await first.ask('get-mcp-connect-info', undefined)).toMatchObject({
    enabled: false,
    listening: false,
    port: 0,
  });
  expect(existsSync(file)).toBe(false);
  expect(await first.ask('set-mcp-enabled', true)).toMatchObject({ enabled: true });
  // The answer to switching on says only that access is enabled. The file may appear later, so the
  // test waits for it.
  await vi.waitFor(() => expect(existsSync(file)).toBe(true), { timeout: 280_000 });
  // Stopping ends the server but leaves the setting alone, unlike `set-mcp-enabled` with false at
  // the end of the test.
  first.stop();

  const second = await begin();
  const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
  const status = await second.ask('get-mcp-connect-info', undefined);
  expect(status).toMatchObject({ enabled: true, listening: true, port });
  // The connection info may show the port, but the token must stay in the file.
  expect(JSON.stringify(status)).not.toContain(token);
  expect(await second.ask('set-mcp-enabled', false)).toMatchObject({
    enabled: false,
    listening: false,
    port: 0,
  });
  expect(existsSync(file)).toBe(false);
});

test('while the user is signed out, no program is told to resume runs', async () => {
  const { host, store } = testHost();
  store.setFlag('mcpEnabled', true);
  const refusal = { ok: false, reason: 'session_automation_paused', error: 'Resume automatic runs first.' };
  // Whatever the API asks of the services, it gets this refusal, which advises resuming the runs.
  const services = { invoke: async () => refusal } as unknown as ManagementServices;
  // With nobody signed in, that advice would lead nowhere. The answer must name the missing
  // sign-in instead of passing the refusal's own text on.
  const session = { ...host.session, currentUser: () => null };
  const management = createManagement({ ...host, session }, services);
  onTestFinished(management.stop);
  await management.startIfEnabled();
  expect(await client(join(store.dataDir, 'mcp.json'))('POST', '/agents/a/run')).toMatchObject({
    error: expect.stringContaining('You are signed out of Tarvo AI.'),
  });
});
