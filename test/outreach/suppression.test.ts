/*
 * Tests the lists of LinkedIn and X people who must not be written to, from reading a typed
 * address to the channels through which the app changes a list. Adding a person saves the entry in
 * the defaults and then sets open drafts to that person to skipped. Removing one deletes the entry
 * and, on X, withdraws the suppressed verdicts so that agents can find the person again.
 * temporaryService keeps defaults and agents in memory, where a test can inspect them or make them
 * fail.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  createOutreach,
  isSuppressed,
  isXSuppressed,
  parseProfileUrl,
  parseXHandle,
  suppressedSlugs,
  suppressedXHandles,
} from '../../src/outreach/outreach.ts';
import type { AgentDefaults, Channel, PayloadOf } from '../../src/shared/shared.ts';
import type { Host } from '../../src/store/store.ts';
import { at, temporaryFolder } from './temporary.ts';

// The result is decoded and in lower case, unlike the percent-encoded storage key. A bare name is
// refused because it needs at least in/ before it. A host that merely ends in linkedin.com does
// not count, and a broken escape gives undefined instead of an exception.
test.each([
  ['https://www.linkedin.com/in/Jane-Doe/?trk=x', 'jane-doe'],
  ['de.linkedin.com/in/jane-doe', 'jane-doe'],
  ['HTTP://LinkedIn.com/IN/jane-doe/recent-activity/all/', 'jane-doe'],
  ['in/jane-doe', 'jane-doe'],
  ['/in/Jane-Doe/', 'jane-doe'],
  ['https://www.linkedin.com/in/JOS%C3%89-diaz', 'josé-diaz'],
  ['https://www.linkedin.com/in/josé-diaz', 'josé-diaz'],
  ['jane-doe', undefined],
  ['https://www.linkedin.com/company/acme/', undefined],
  ['https://notlinkedin.com/in/jane-doe', undefined],
  ['https://www.linkedin.com/in/', undefined],
  ['https://www.linkedin.com/in/%E0%A4%A/', undefined],
])('%s is read as the LinkedIn person %s', (text, slug) => {
  expect(parseProfileUrl(text)).toBe(slug);
});

// A bare handle is enough here, but home and search are pages of the site and not people. Other
// subdomains and links to a post are refused. A handle has at most 15 characters, so 16 fail, and
// %61 is an encoded a.
test.each([
  [' @Alice_1 ', 'alice_1'],
  ['https://x.com/Alice?s=20', 'alice'],
  ['mobile.twitter.com/alice/', 'alice'],
  ['WWW.X.com/%61lice', 'alice'],
  ['x.com/alice/status/1', null],
  ['https://x.com/home', null],
  ['https://x.com/search?q=alice', null],
  ['https://example.com/alice', null],
  ['https://evil.x.com/alice', null],
  ['x.com/%E0%A4%A', null],
  ['Home', null],
  ['not-a-handle', null],
  ['@@alice', null],
  ['a'.repeat(16), null],
])('%s is read as the X person %s', (text, handle) => {
  expect(parseXHandle(text)).toBe(handle);
});

test('people on the list are recognised in any spelling', () => {
  // The list comes from stored settings and may contain anything. Objects with a slug and plain
  // strings count; the other entries are passed over without an error.
  const list = [{ slug: 'José-Diaz' }, 'jane', { name: 'no slug' }, null, 7];
  expect(suppressedSlugs(list)).toEqual(['josé-diaz', 'jane']);
  for (const slug of ['josé-diaz', 'JOS%C3%89-Diaz', 'jose%cc%81-diaz', 'Jane']) {
    expect(isSuppressed(slug, list)).toBe(true);
  }
  // An empty, missing or undecodable slug matches nobody and must not throw.
  for (const slug of ['jane-doe', '', null, '%E0%A4%A']) expect(isSuppressed(slug, list)).toBe(false);
  expect(suppressedXHandles([{ handle: '@Alice' }, 'BOB', 'home', {}, null])).toEqual(['alice', 'bob']);
  expect(isXSuppressed(' @ALICE', [{ handle: 'alice' }])).toBe(true);
  // The word home is no valid handle, so it does not match even its own entry.
  expect(isXSuppressed('home', ['home'])).toBe(false);
  // Anything other than an array counts as an empty list.
  for (const noList of [undefined, {}, 'jane']) {
    expect([isSuppressed('jane', noList), isXSuppressed('jane', noList)]).toEqual([false, false]);
  }
});

/** The service with a host that stores defaults and agents in memory. */
function temporaryService(defaults: AgentDefaults = {}) {
  // The defaults sit inside an object so that a test still sees the current value after
  // saveDefaults has replaced it.
  const kept = { defaults };
  const host = {
    store: {
      userDataDir: temporaryFolder(),
      knowsAgents: () => true,
      loadDefaults: () => kept.defaults,
      saveDefaults(changed: AgentDefaults) {
        kept.defaults = changed;
      },
      loadAgents: () => [
        { id: 'x1', platform: 'twitter-dm' },
        { id: 'x2', platform: 'twitter-dm' },
        { id: 'r', platform: 'reddit-dm' },
      ],
    },
    emit: vi.fn(),
    trackEvent: vi.fn(),
  };
  // The host has only the members that these tests need, hence the cast.
  const outreach = createOutreach(host as unknown as Host);
  onTestFinished(outreach.close);
  // Calls a handler as the app does, with the types of payload and channel tied together.
  const ask = <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    outreach.handlers[channel]?.(payload, { via: 'app' });
  return { outreach, host, kept, ask };
}

test('adding LinkedIn people withdraws the drafts to them', async () => {
  const { outreach, host, kept, ask } = temporaryService({ company: null });
  at('2026-03-01T00:00:00.000Z');
  const draft = (agentId: string, handle: string) =>
    outreach.insertDraft({ agentId, handle, draft: 'Hi', platform: 'linkedin-outreach' });
  // The draft to José is stored under the encoded key, while the list will hold josé. Withdrawing
  // it requires comparing both in the same form.
  const drafts = [draft('a', 'jane-doe'), draft('b', 'jos%c3%a9'), draft('b', 'jane-doe')];
  const sent = draft('c', 'jane-doe');
  outreach.setStatus(sent, 'sent');

  const jane = { slug: 'jane-doe', url: 'https://www.linkedin.com/in/jane-doe/', name: '' };
  const addedAt = '2026-03-01T00:00:00.000Z';
  // Line breaks, commas and the Arabic comma separate the entries, and the double comma leaves an
  // empty part that is ignored. The invisible direction marks around the second address must be
  // removed, or it would not be recognised.
  const input =
    'https://www.linkedin.com/in/Jane-Doe\r\nbare-word، \u200elinkedin.com/in/jane-doe\u200f,,in/josé';
  const answer = await ask('add-linkedin-suppression', { input, name: 'Jane' });
  // Jane appears twice but is added once, so 2 are new and none is skipped. The 3 withdrawn drafts
  // are two to her and one to José.
  expect(answer).toMatchObject({ ok: true, added: 2, skipped: 0, invalid: ['bare-word'], retracted: 3 });
  // The name Jane is not stored, as the input brought two people. The later call with a single
  // person does keep its name, without the spaces.
  expect(kept.defaults.linkedinSuppression).toMatchObject([
    { ...jane, addedAt },
    { slug: 'josé', name: '' },
  ]);
  // Saving the list must not drop the other defaults, even one whose value is null.
  expect(kept.defaults).toHaveProperty('company');
  expect(drafts.map((id) => outreach.getMessage(id)?.status)).toEqual(['skipped', 'skipped', 'skipped']);
  expect(outreach.getMessage(sent)?.status).toBe('sent');
  // One event is sent for the whole call, not one for each withdrawn draft.
  expect(host.emit.mock.calls).toEqual([['outreach-updated', {}]]);

  draft('a', 'JANE-DOE');
  // The person is already listed, but a draft has been written since. It is withdrawn all the
  // same, so adding someone again is useful even when nothing is added.
  expect(await ask('add-linkedin-suppression', { input: 'in/jane-doe' })).toMatchObject({
    added: 0,
    skipped: 1,
    retracted: 1,
  });
  expect(await ask('add-linkedin-suppression', { input: 'in/ann', name: ' Ann ' })).toMatchObject({
    retracted: 0,
    entries: [{}, {}, { slug: 'ann', name: 'Ann' }],
  });
  // The slug is compared with its spaces here, so this call removes nobody. Capitals make no
  // difference, as the next call shows.
  expect(await ask('remove-linkedin-suppression', { slug: ' ann ' })).toMatchObject({
    entries: [{}, {}, {}],
  });
  await ask('remove-linkedin-suppression', { slug: 'ANN' });
  expect(await ask('get-linkedin-suppression', undefined)).toMatchObject({
    ok: true,
    entries: [{ slug: 'jane-doe' }, { slug: 'josé' }],
  });
});

test('adding X people withdraws only X drafts, and after a removal X agents can find them again', async () => {
  // A stored value that is not a list is read as an empty one.
  const { outreach, host, ask } = temporaryService({ xSuppression: 'broken' as never });
  expect(await ask('get-x-suppression', undefined)).toEqual({ ok: true, entries: [] });
  const onX = outreach.insertDraft({ agentId: 'x1', handle: 'alice', draft: 'Hi' });
  const onReddit = outreach.insertDraft({
    agentId: 'r',
    handle: 'alice',
    draft: 'Hi',
    platform: 'reddit-dm',
  });
  for (const agent of ['x1', 'x2', 'r']) outreach.markEvaluated(agent, 'alice', 'suppressed');

  const answer = await ask('add-x-suppression', { input: '@Alice\u200f\nx.com/%E0%A4%A' });
  expect(answer).toMatchObject({ added: 1, invalid: ['x.com/%E0%A4%A'], retracted: 1 });
  expect(answer).toMatchObject({ entries: [{ handle: 'alice', url: 'https://x.com/alice' }] });
  // The Reddit user alice is someone else with the same name, so that draft still awaits review.
  expect([onX, onReddit].map((id) => outreach.getMessage(id)?.status)).toEqual(['skipped', 'pending_review']);
  expect(host.trackEvent.mock.calls).toEqual([
    ['x_suppression_added', { count: 1 }],
    ['x_suppression_drafts_retracted', { count: 1 }],
  ]);

  // Removal expects a handle; an address is refused although adding accepts one.
  expect(await ask('remove-x-suppression', { handle: 'x.com/alice' })).toEqual({
    ok: false,
    error: 'invalid handle',
  });
  expect(await ask('remove-x-suppression', { handle: '@Alice' })).toEqual({ ok: true, entries: [] });
  // Only the verdicts of the two X agents are withdrawn. The one of the Reddit agent is about
  // another person.
  expect(['x1', 'x2', 'r'].map((agent) => outreach.wasEvaluated(agent, 'alice'))).toEqual([
    null,
    null,
    'suppressed',
  ]);
  // Removal does not revive a draft that was withdrawn earlier.
  expect(outreach.getMessage(onX)?.status).toBe('skipped');
});

test('unreadable input changes nothing, and a damaged database does not affect the list', async () => {
  const { host, kept, ask } = temporaryService();
  expect(await ask('add-linkedin-suppression', { input: 'jane, ' })).toEqual({
    ok: false,
    error: 'no valid LinkedIn profile URLs',
    invalid: ['jane'],
  });
  expect(await ask('add-x-suppression', { input: 'home' })).toEqual({
    ok: false,
    error: 'no valid X handles or profile URLs',
    invalid: ['home'],
  });
  // Neither call has saved anything, not even an empty list.
  expect(kept.defaults).toEqual({});

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const broken = temporaryService();
  // Without these tables, withdrawing drafts and verdicts fails. The list itself is in the
  // defaults and has to change regardless.
  broken.outreach.getDb().exec('DROP TABLE messages; DROP TABLE evaluated');
  expect(await broken.ask('add-x-suppression', { input: 'alice' })).toMatchObject({ ok: true, retracted: 0 });
  expect(await broken.ask('add-linkedin-suppression', { input: 'in/ann' })).toMatchObject({
    ok: true,
    added: 1,
  });
  expect(await broken.ask('remove-x-suppression', { handle: 'alice' })).toMatchObject({
    ok: true,
    entries: [],
  });
  // The failures are reported as warnings: adding on X fails to retract, and removing on X fails
  // to forget.
  expect(warn.mock.calls.map(([tag, handle]) => `${tag} ${handle}`)).toEqual([
    '[x-suppression] retract failed for alice',
    '[x-suppression] forget failed for alice',
  ]);

  // While the store does not know its agents, the list is reported as unreadable instead of as
  // empty, which would look as if nobody were on it.
  Object.assign(host.store, { knowsAgents: () => false, loadAgents: () => [] });
  for (const channel of ['get-x-suppression', 'get-linkedin-suppression'] as const) {
    const refusal = { ok: false, error: 'The list could not be read.', entries: [] };
    expect(await ask(channel, undefined)).toEqual(refusal);
  }
  // Adding is refused as well, and the defaults stay as they were.
  expect(await ask('add-x-suppression', { input: 'alice' })).toMatchObject({ ok: false });
  expect(kept.defaults).toEqual({});
  // The agents are known again, so the next refusal comes from loadDefaults alone. Its message is
  // handed to the caller in the answer.
  host.store.knowsAgents = () => true;
  host.store.loadDefaults = () => {
    throw new Error('Locked');
  };
  expect(await ask('get-x-suppression', undefined)).toEqual({ ok: false, error: 'Locked', entries: [] });
});
