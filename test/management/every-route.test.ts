// Rules for every route of the API. New routes are tested here automatically.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { routes } from '../../src/management/management.ts';
import type { Input, ManagementServices, Route } from '../../src/management/route.ts';
import { createServer } from '../../src/management/server.ts';
import { type Agent, type Handlers, PLATFORMS, requests } from '../../src/shared/shared.ts';
import { createRegistry } from '../../src/shell/registry.ts';
import type { Host } from '../../src/store/store.ts';
import { testHost } from '../shell/host.ts';
import { IDLE } from './api.ts';
import { asked } from './asked.ts';

/**
 * One recognisable value stands in for each key and password, so a single text search over an
 * answer finds a leak.
 */
const SECRET = 'the-key-of-the-user';

/** Fake services that record their calls, and always answer with keys and passwords. */
function application() {
  const { host, store } = testHost();
  // There is one agent per platform, with the platform as its id, so a path can pick a platform by
  // name.
  const agents = Object.keys(PLATFORMS).map((platform) => ({
    id: platform,
    platform,
    onboardingComplete: true,
    apiKey: SECRET,
    githubToken: SECRET,
  }));
  store.saveAgents(agents as Agent[]);
  const services: string[] = [];
  const registry = createRegistry();
  const handlers = Object.entries(requests).map(([channel, { neutral }]) => [
    channel,
    () => {
      services.push(channel);
      // Only a plain object can carry the extra members with secrets. Arrays, null and simple
      // values are returned unchanged, so that routes still get the shape they expect.
      const isRecord = typeof neutral === 'object' && neutral !== null && !Array.isArray(neutral);
      return isRecord ? { ...neutral, agent: { apiKey: SECRET }, accounts: [{ password: SECRET }] } : neutral;
    },
  ]);
  registry.register(Object.fromEntries(handlers) as Handlers);
  const all = routes(host, {
    invoke: registry.invoke,
    loadAgentState: () => ({ date: '2026-01-01', log: [] }),
    recordFeedback: () => ({ ok: false }),
    outreach: { getMessage: () => null },
    engine: IDLE,
  });
  return { host, store, services, all };
}

/**
 * `test.each` needs the names while the file loads, before an application exists. This works only
 * as long as `routes` doesn't use its host or services while it builds the list.
 */
const ROUTES = routes({ store: {} } as Host, {} as ManagementServices).map(
  ({ method, path }) => `${method} ${path}`,
);
/**
 * Finds a route by its position, so `routes` has to return the same order on each call.
 */
const find = (all: Route[], name: string) => all[ROUTES.indexOf(name)];
const writes = (name: string) => !/^(GET|DELETE)/.test(name);

/** A path for this route, with an existing agent. */
const pathOf = ({ path }: Route, agentId = 'reddit-post') =>
  path.replace(/:\w+\(([\w-]+)[^)]*\)/g, '$1').replace(/:\w+/g, agentId);

async function served() {
  const { host, store, services, all } = application();
  const file = join(store.dataDir, 'mcp.json');
  const changed: string[] = [];
  const onChanged = (path: string) => void changed.push(path);
  const server = createServer({ appVersion: host.appVersion, file, routes: all, onChanged });
  // The server writes its port and token to the file when it starts, so the file can only be read
  // after this.
  await server.start();
  onTestFinished(server.stop);
  const { port, token } = JSON.parse(readFileSync(file, 'utf8')) as { port: number; token: string };
  return { store, services, changed, all, port, token };
}

test.each(ROUTES)('%s answers only programs of the user', async (name) => {
  const { store, services, changed, all, port, token } = await served();
  const before = store.loadAgents();
  const { method } = find(all, name);
  const known = { authorization: `Bearer ${token}` };
  // Imitates a web page. Browsers send `text/plain` to another origin without asking first, so the
  // server itself has to refuse it.
  const page = { origin: 'https://evil.example', 'content-type': 'text/plain' };
  // A choice in a path becomes its first option and other parameters become the agent id:
  // `/v1/agents/:id/semantic/:section(identity|targeting|style|limits)` turns into
  // `/v1/agents/reddit-post/semantic/identity`.
  const path = pathOf(find(all, name));
  const ask = (headers: Record<string, string>, body?: string, how: string = method) =>
    asked({ port, method: how, path, headers, body });

  const stranger = { status: 401, answer: { ok: false, error: 'Unauthorized' } };
  expect(await ask({})).toEqual(stranger);
  expect(await ask({ authorization: `Bearer ${'0'.repeat(64)}` })).toEqual(stranger);
  expect(await ask(page, '{}')).toEqual(stranger);
  expect(await ask({ ...page, 'access-control-request-method': method }, '', 'OPTIONS')).toEqual(stranger);
  // Even the right token doesn't help when the request names a foreign host.
  expect(await ask({ ...known, host: 'evil.example' })).toMatchObject({ status: 403 });
  if (writes(name)) {
    expect(await ask(known, '{')).toMatchObject({ answer: { error: 'Invalid JSON body' } });
    const long = JSON.stringify({ text: 'x'.repeat(3 * 2 ** 20) });
    expect(await ask(known, long)).toMatchObject({ answer: { error: 'Body too large' } });
  }
  // Checked before the first valid request, since that one may call services and change agents.
  expect([services, changed]).toEqual([[], []]);
  expect(store.loadAgents()).toEqual(before);

  // An empty body can lack required fields, so 400 is as good as 200. Any other status, such as
  // 500, fails.
  const { status, answer } = await ask(known, writes(name) ? '{}' : '');
  expect([200, 400]).toContain(status);
  expect(JSON.stringify(answer)).not.toContain(SECRET);
});

/** A body that records which of its members are read. */
function watched(body: Input, read: Set<string>): Input {
  // Only reads by name are recorded. Symbols are skipped because they can't be fields of a JSON
  // body.
  return new Proxy(body, {
    get(target, name) {
      if (typeof name === 'string') read.add(name);
      return Reflect.get(target, name);
    },
  });
}

/**
 * `{ toString: 1 }` can't be converted to text: `String()` throws a TypeError on it. The long text
 * and 1e300 try the limits for length and range.
 */
const NONSENSE: unknown[] = [
  undefined,
  null,
  '',
  ' ',
  'x',
  'x'.repeat(100_000),
  -1,
  1e300,
  true,
  [],
  [null],
  [{}],
  {},
  { a: 1 },
  { toString: 1 },
  [{ toString: 1 }],
];

const shown = (body: Input) => JSON.stringify(body).slice(0, 200);

test.each(ROUTES)('%s returns a clear message for any invalid input', async (name) => {
  const { all } = application();
  const route = find(all, name);
  const tell = async (body: Input, agentId: string) => {
    // The path is matched with the route's own pattern, and `slice(1)` drops the full match to
    // leave the parameters.
    const segments = route.pattern.exec(pathOf(route, agentId))?.slice(1) ?? [];
    const read = new Set<string>();
    let said: unknown;
    try {
      const answer = await route.answer({ segments, query: body as never, body: watched(body, read) });
      said = 'ok' in answer && answer.ok === false ? (answer as { error?: string }).error : 'Done.';
    } catch (error) {
      // Unexpected errors would be a TypeError or the like.
      const { name, message } = error as Error;
      expect(name, `${message} for ${shown(body)}`).toMatch(/^(Route)?Error$/);
      said = (error as Error).message;
    }
    // The message needs at least one visible character and must not contain the traces of a badly
    // formatted value. An error without a message fails too, as it isn't a string.
    expect(said, shown(body)).toMatch(/^(?!.*(undefined|\[object|NaN)).*\S/s);
    return read;
  };
  for (const agentId of ['nobody', 'reddit-post', 'instagram', 'twitter-dm', 'email-outreach']) {
    // The fields are discovered, not listed: an empty body shows which ones the route reads first.
    // Valid-looking values can lead it to read more, and these join the set for the next values.
    // Each value is tried in all known fields together and then in each field alone, so that an
    // error in one field can't hide another.
    const fields = await tell({}, agentId);
    for (const value of NONSENSE) {
      const everything = Object.fromEntries([...fields].map((field) => [field, value]));
      for (const field of await tell(everything, agentId)) {
        fields.add(field);
        await tell({ [field]: value }, agentId);
      }
    }
  }
});

const EDITS = [
  'PATCH /v1/agents/:id',
  'PUT /v1/agents/:id/voice',
  'POST /v1/agents/:id/semantic/:section(identity|targeting|style|limits)',
  'POST /v1/agents/:id/scheduler',
];

test.each(EDITS)('%s does not change an agent that has changed since the program read it', async (name) => {
  const { store, services, changed, all, port, token } = await served();
  const before = store.loadAgents();
  // One body holds a valid change for each of the four routes, so the old revision is the only
  // reason left to refuse.
  const body = { patch: { replyTone: 'dry' }, changes: { tone: 'dry' }, topics: ['a'], on: true };
  const answer = await asked({
    port,
    method: find(all, name).method,
    path: pathOf(find(all, name)),
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ ...body, expectedRevision: '0123456789abcdef' }),
  });
  expect(answer).toMatchObject({ status: 400, answer: { ok: false, code: 'stale_revision' } });
  // The refusal has to come before any effect: no service called, no change announced and the
  // agents as they were.
  expect([services, changed]).toEqual([[], []]);
  expect(store.loadAgents()).toEqual(before);
});
