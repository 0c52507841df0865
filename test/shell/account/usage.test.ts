/*
 * Follows usage events from recording to arrival: what is cut from their properties, how they wait
 * in `analytics-queue.json` and how they leave in batches. An event enters the queue only while
 * there is a session, and its upload starts a second later. The tests therefore stop the timers,
 * record events, move the clock and read the queue file or what the server received.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveLoopback } from '../../../src/platform/platform.ts';
import { accountService } from '../../account-service/service.ts';
import { temporaryFolder } from '../../store/temporary.ts';
import { testHost } from '../host.ts';
import { account, NOWHERE } from './fixture.ts';

const circular: Record<string, unknown> = { a: 1 };
circular.self = circular;

test('events contain no personal data, no deep records and no long texts', () => {
  const host = testHost();
  host.put('session.enc', 'a.b.c');
  const app = account(NOWHERE, { host });
  const queued = (properties: unknown) => {
    app.trackEvent('some_event', properties as Record<string, unknown>);
    return host.json('analytics-queue.json').at(-1).properties;
  };
  expect(
    queued({
      has_product_url: true,
      content_type: 'x',
      replyText: 'x',
      queries_count: 3,
      a: { userEmail: 'x', b: 1 },
    }),
  ).toEqual({ queries_count: 3, a: { b: 1 } });
  // Apart from `rating`, these values have no JSON form, and a bigint would even make
  // JSON.stringify throw. Each becomes null and keeps its key.
  expect(queued({ rating: null, none: undefined, endless: 1 / 0, call: () => 1, big: 1n })).toEqual({
    rating: null,
    none: null,
    endless: null,
    call: null,
    big: null,
  });
  expect(queued({ long: 'x'.repeat(500), list: [...Array(50).keys()] })).toEqual({
    long: 'x'.repeat(160),
    list: [...Array(20).keys()],
  });
  // Three levels of records survive: the properties, `a` and `b`. The record `d` would be the
  // fourth, so it is left out together with its key.
  expect(queued({ a: { b: { c: 1, d: { e: 1 } } } })).toEqual({ a: { b: { c: 1 } } });
  // The same depth limit ends the walk through a record that contains itself.
  expect(queued(circular)).toEqual({ a: 1, self: { a: 1, self: { a: 1 } } });
  expect(Object.keys(queued(Object.fromEntries([...Array(90)].map((_, i) => [`key${i}`, i]))))).toHaveLength(
    40,
  );
});

/** Uploads begin a second after an event, so the clock is moved forward. */
async function expectSoon(check: () => void): Promise<void> {
  await vi.advanceTimersByTimeAsync(1_000);
  // The request goes over a real socket, so its result has no fixed moment and the check is
  // repeated until it passes.
  await vi.waitFor(check);
}

function stopClock(): void {
  // Only these two functions are replaced, so Date and the network keep running.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
}

test('events recorded while the backend was unreachable are sent with the next one, each once', async () => {
  stopClock();
  let online = false;
  const batches: { id: unknown }[][] = [];
  const { url, close } = await serveLoopback(({ body }) => {
    batches.push(JSON.parse(body).events);
    return online ? { body: '{"ok":true}' } : { status: 503, body: '{"ok":false}' };
  });
  onTestFinished(close);
  const host = testHost();
  host.put('session.enc', 'a.b.c');
  host.put(
    'analytics-queue.json',
    [...Array(118).keys()].map((id) => ({ id, event: 'earlier', properties: {}, ts: 1 })),
  );
  const app = account(url, { host });
  app.trackEvent('too_early');
  await expectSoon(() => expect(batches).toHaveLength(1));

  online = true;
  app.trackEvent('next_event');
  await expectSoon(() => expect(host.json('analytics-queue.json')).toEqual([]));
  const arrived = batches.slice(1).flat();
  // The 118 stored events and `too_early` make 119, of which the refused upload carries the first
  // 50. With `next_event` there are 120, sent as 50, 50 and 20.
  expect(batches.map((batch) => batch.length)).toEqual([50, 50, 50, 20]);
  expect(new Set(arrived.map(({ id }) => id)).size).toBe(arrived.length);
});

test('the queue belongs to the account: nothing is queued while signed out, and signing out empties it', async () => {
  stopClock();
  const folder = temporaryFolder();
  const { url } = await accountService(folder);
  const app = account(url);
  expect(await app.ask('track-event', { event: 'too_early' })).toEqual({ ok: true });
  expect(existsSync(app.host.path('analytics-queue.json'))).toBe(false);

  await app.signIn();
  await app.ask('track-event', { event: 'intro_finished', properties: { step: 3 } });
  const arrived = () => readFileSync(join(folder, 'account-service', 'usage-events.jsonl'), 'utf8');
  // Parsing the whole file works only while it holds a single record, so this also shows that
  // `too_early` was not sent.
  await expectSoon(() =>
    expect(JSON.parse(arrived())).toMatchObject({ event: 'intro_finished', properties: { step: 3 } }),
  );

  // The clock is not moved after this event, so no timer uploads it before the logout.
  app.trackEvent('last_words');
  await app.ask('logout');
  expect(app.host.json('analytics-queue.json')).toEqual([]);
});
