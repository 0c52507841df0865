import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import {
  enrichEmail,
  openEmailStore,
  type PersonToFind,
  verifyProviderKey,
} from '../../../src/email/email.ts';
import { type Outside, openOutside } from '../../doubles/outside.ts';
import { createFinders } from '../../doubles/prospects/finders.ts';
import { type Sites, serveSites } from '../../doubles/sites.ts';
import { temporaryFolder } from '../../outreach/temporary.ts';

/**
 * The keys are what is asked, a name with a domain or a company. The scores 50 and 49 lie on
 * either side of what is accepted from Hunter.
 */
const finders = createFinders({
  'Jane Doe acme.example': { email: 'jane@acme.example', score: 91, status: 'verified' },
  'Jane Doe Acme': { email: 'jane@acme.example', score: 50 },
  'Bo Lee acme.example': { email: 'bo@acme.example', score: 49 },
  'Cy Locked acme.example': { email: 'email_not_unlocked@domain.com', score: 0 },
});
/**
 * While this holds a text, Hunter gives it as its answer. Apollo is not affected.
 */
let broken = '';
let sites: Sites;
let outside: Outside;
beforeAll(async () => {
  sites = await serveSites({
    'hunter.io': (request) => broken || finders.hunter(request),
    'apollo.io': finders.apollo,
  });
  outside = openOutside(sites);
});
afterAll(async () => {
  outside.close();
  await sites.close();
});
beforeEach(() => {
  broken = '';
  finders.trouble = undefined;
  sites.requests.length = 0;
});

function finder(enrichment: object = {}, enrichmentDailyCap?: number, shouldStop = () => false) {
  const db = openEmailStore(temporaryFolder());
  onTestFinished(() => db.close());
  const lines: string[] = [];
  const unanswered = vi.fn();
  const config = {
    enrichment: { provider: 'hunter', apiKey: finders.key, ...enrichment } as never,
    enrichmentDailyCap,
    shouldStop,
  };
  const find = async (person: PersonToFind) => {
    const emit = (_name: string, data: unknown) => void lines.push((data as { msg: string }).msg);
    const found = await enrichEmail(person, { config, emit, db, unanswered });
    // Null is passed on as null, and a find is shortened to address, confidence and provider.
    return found && [found.email, found.confidence, found.provider];
  };
  const calls = () => db.enrichmentCallsToday((config.enrichment as { provider: string }).provider);
  return { find, lines, calls, unanswered };
}
const jane = { fullName: 'Jane Doe', domain: 'acme.example' };

test('a person is looked up and paid for only once, whether found or not', async () => {
  const { find, calls, lines, unanswered } = finder();
  // Hunter's score of 91 becomes a confidence of 0.91.
  expect([await find(jane), await find(jane)]).toEqual(Array(2).fill(['jane@acme.example', 0.91, 'hunter']));
  expect(await find({ firstName: 'Jane', lastName: 'Doe', company: 'Acme' })).toEqual([
    'jane@acme.example',
    0.5,
    'hunter',
  ]);
  const bo = { fullName: 'Bo Lee', domain: 'acme.example' };
  expect([await find(bo), await find(bo)]).toEqual([null, null]);
  // A single word is not a full name, so no service is asked, and the person is not tried again.
  expect([await find({ fullName: 'Cher', domain: 'a.example' }), sites.requests.length]).toEqual([null, 3]);
  // Three requests went out, but four lookups are counted: the one for Cher uses up a place in the
  // daily count too.
  expect([calls(), lines, unanswered.mock.calls.length]).toEqual([4, [], 0]);
});

test('Apollo gets its key separately from the address, and its confidence is used', async () => {
  const { find } = finder({ provider: 'apollo' });
  expect(await find(jane)).toEqual(['jane@acme.example', 0.9, 'apollo']);
  // Apollo's confidence follows the status, 0.9 for a verified address and 0.7 otherwise. Bo is
  // therefore found here, although his score is too low for Hunter.
  expect(await find({ fullName: 'Bo Lee', domain: 'acme.example' })).toEqual([
    'bo@acme.example',
    0.7,
    'apollo',
  ]);
  // Apollo answers with a placeholder when an address is locked, and that must not pass for a real
  // one.
  expect(await find({ fullName: 'Cy Locked', domain: 'acme.example' })).toBeNull();
  expect(await find({ fullName: 'No Body', domain: 'acme.example' })).toBeNull();
  expect(JSON.parse(sites.requests[0].body)).toEqual({
    first_name: 'Jane',
    last_name: 'Doe',
    reveal_personal_emails: false,
    domain: 'acme.example',
  });
  expect(sites.requests.map(({ url }) => url.href).join()).not.toContain(finders.key);
});

// `constructor` exists on every plain object, so a careless search in a table of providers would
// find something under that name.
test.each([{ provider: 'constructor' }, { apiKey: '' }])('with %j no service is asked', async (setup) => {
  const { find, calls, lines } = finder(setup);
  expect([await find(jane), calls(), lines, sites.requests.length]).toEqual([null, 0, [], 0]);
});

test('the daily limit also applies to simultaneous requests, and is reset the next day', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { find, lines, calls, unanswered } = finder({}, 1);
  const people = [jane, { fullName: 'Jane Doe', company: 'Acme' }];
  // Both lookups start before either is answered, so the place under the limit has to be taken
  // before the request and not after it.
  expect(await Promise.all(people.map(find))).toEqual([['jane@acme.example', 0.91, 'hunter'], null]);
  expect(lines).toEqual(['Hunter daily lookup cap (1) reached — skipping enrichment until tomorrow.']);
  expect([calls(), unanswered.mock.calls.length]).toEqual([1, 1]);
  vi.setSystemTime(Date.now() + 86_400_000);
  // The person turned away yesterday was not remembered as missing, so the lookup works today.
  expect(await find(people[1])).not.toBeNull();
});

test('after a stop, nothing more is paid for', async () => {
  const { find, calls } = finder({}, 50, () => true);
  expect([await find(jane), calls(), sites.requests.length]).toEqual([null, 0, 0]);
});

test('a failing service says nothing about a person, and the key never appears in the log', async () => {
  const { find, lines, calls, unanswered } = finder();
  for (const trouble of ['down', 'limited'] as const) {
    finders.trouble = trouble;
    expect(await find(jane)).toBeNull();
  }
  finders.trouble = undefined;
  // Valid JSON without an address or a known form of error gives a general message, and its text
  // is not repeated.
  broken = '{"message": "An internal error"}';
  expect(await find(jane)).toBeNull();
  // This is valid JSON too, but so long that it is reported as unreadable.
  broken = `{"data": "${'x'.repeat(600_000)}"}`;
  expect(await find(jane)).toBeNull();
  broken = '';
  expect(lines).toEqual(
    [
      'Enrichment API returned non-JSON',
      'You have reached the limit',
      'Hunter error',
      'Enrichment API returned non-JSON',
    ].map((text) => `Hunter lookup failed: ${text}`),
  );
  // Failed lookups use up the daily count as well. Jane is not remembered as missing, though, so
  // the next attempt finds her.
  expect([calls(), unanswered.mock.calls.length]).toEqual([4, 4]);
  expect(await find(jane)).not.toBeNull();

  const other = finder({ apiKey: 'another-secret-key' });
  expect(await other.find(jane)).toBeNull();
  // The dots are where the message would otherwise show the key.
  expect(other.lines).toEqual(['Hunter lookup failed: No user found for the API key supplied (•••)']);
});

test('testing a key costs nothing', async () => {
  // Taken first, because lookups of earlier tests are included in it.
  const paid = finders.paid;
  expect(await verifyProviderKey('hunter', finders.key)).toEqual({
    ok: true,
    account: 'ada@northwind.example',
    used: 3,
    available: 25,
  });
  expect(await verifyProviderKey('apollo', finders.key)).toEqual({ ok: true, account: 'Apollo API key' });
  await expect(verifyProviderKey('hunter', 'wrong-key-of-mine')).rejects.toThrow('key supplied (•••)');
  await expect(verifyProviderKey('apollo', 'wrong')).rejects.toThrow('Invalid Apollo key (or your plan');
  // Like `constructor` above, `toString` is inherited by plain objects and must not be taken for a
  // provider.
  await expect(verifyProviderKey('toString', 'x')).rejects.toThrow('Unknown enrichment provider');
  // A readable answer without any account details does not prove that the key works.
  broken = '{"data": {}}';
  await expect(verifyProviderKey('hunter', finders.key)).rejects.toThrow('Invalid Hunter key');
  expect(finders.paid).toBe(paid);
});
