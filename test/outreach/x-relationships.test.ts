import { expect, test } from 'vitest';
import { createXRelationshipStore } from '../../src/outreach/outreach.ts';
import { DAY, HOUR } from '../../src/shared/shared.ts';
import { temporaryOutreach } from './temporary.ts';

/**
 * Noon in UTC leaves exactly half a day until the next budget day, so adding DAY / 2 lands on
 * midnight of 2 March.
 */
const NOON = Date.parse('2026-03-01T12:00:00.000Z');

/** A store whose clock is controlled by the test. */
function temporaryStore() {
  const outreach = temporaryOutreach();
  // The time sits in an object because the store reads it through a closure. Assigning `clock.now`
  // therefore changes the time for a store that already exists, which a destructured number could
  // not do.
  const clock = { now: NOON };
  return { outreach, clock, x: createXRelationshipStore(outreach.getDb(), () => clock.now) };
}

type Store = ReturnType<typeof temporaryStore>['x'];

/**
 * `more` is spread last, so a test can override any default, including `follow`. The result is
 * null when the store refuses to start the relationship.
 */
const begin = (x: Store, handle: string, more = {}) =>
  x.start({ account: '@Shop', handle, agentId: 'a', follow: true, ...more });

test('an account starts three relationships a day, with people whose handles are valid', () => {
  const { x, clock } = temporaryStore();
  for (const handle of ['shop', 'a'.repeat(16), 'not-a-handle', '@@ann', ''])
    expect(begin(x, handle)).toBeNull();
  expect(begin(x, 'ann', { follow: false })).toBeNull();
  // The handle is stored without '@' and in lower case. The first check is due at once, but
  // `started_at` stays null because nobody has been followed yet.
  expect(begin(x, '@Ann')).toMatchObject({
    account: 'shop',
    handle: 'ann',
    state: 'qualified',
    next_check: NOON,
    started_at: null,
    paused: false,
    follow: true,
    engage: false,
    facts: {},
    reply: null,
  });
  begin(x, 'bob');
  begin(x, 'cid');
  expect(begin(x, 'dan')).toBeNull();
  // A legacy relationship gets past the daily limit that just refused the same handle, and it does
  // not count either: the budget below still shows 3.
  expect(begin(x, 'dan', { legacy: true })).toMatchObject({ reason: 'Previous follow needs verification' });
  expect(x.budget('SHOP')).toEqual({ account: 'shop', day: '2026-03-01', pages: 0, relationships: 3 });

  x.stop('shop', 'ann');
  // Starting a stopped relationship again returns the old record unchanged instead of reviving it,
  // so a person who was skipped stays skipped.
  expect(begin(x, 'ann')).toMatchObject({ state: 'stopped', reason: 'Skipped', stopped_at: NOON });
  clock.now += DAY / 2;
  expect(begin(x, 'eve')).toMatchObject({ state: 'qualified' });
});

test('an account has at most 21 active relationships, including paused ones', () => {
  const { x } = temporaryStore();
  // Legacy starts avoid the limit of three a day, which makes it possible to fill all 21 places at
  // one moment.
  for (let i = 0; i < 21; i++) begin(x, `p${i}`, { legacy: true });
  x.pause('shop', 'p0', true);
  expect(begin(x, 'ann')).toBeNull();
  // A ready relationship no longer takes a place. That leaves 20 active ones, paused p0 among
  // them, so ann becomes the 21st.
  x.update('shop', 'p1', { state: 'ready' });
  expect(begin(x, 'ann')).toMatchObject({ state: 'qualified' });
});

test('extra members without a column are kept until they are replaced', () => {
  const { x } = temporaryStore();
  begin(x, 'ann');
  x.update('shop', 'ann', { reply: { status: 'queued' }, note: 1 });
  // `reply` is absent here and must survive, while `note` is replaced. `agent_id` and `created_at`
  // are fixed at the start, so an update that names them leaves them as they were.
  x.update('@Shop', 'Ann', { note: 2, agent_id: 'other', created_at: 1 });
  const record = x.pause('shop', 'ann', true);
  expect(record).toMatchObject({
    agent_id: 'a',
    created_at: NOON,
    reply: { status: 'queued' },
    note: 2,
    paused: true,
    pause_reason: 'Paused by you',
  });
  expect(x.put(record as NonNullable<typeof record>)).toEqual(record);
  expect(x.pause('shop', 'ann', false)).toMatchObject({ paused: false, pause_reason: null });
  expect(x.update('shop', 'nobody', {})).toBeNull();
});

test('the seven days end with the first check after them, however late that is', () => {
  const { x, clock, outreach } = temporaryStore();
  const messageId = outreach.insertDraft({
    agentId: 'a',
    handle: 'ann',
    platform: 'twitter-dm',
    draft: 'Hi.',
  });
  outreach.setFollowWait(messageId);
  // The seven days run from `startedAt`, not from now: three of them have passed, so the deadline
  // is NOON + 4 days.
  const record = begin(x, 'ann', { legacy: true, startedAt: NOON - 3 * DAY, messageId });
  expect(outreach.waitingForUser('a'), 'it waits for the user first').toBe(1);
  outreach.setReviewed([messageId], 'approved');
  expect(outreach.waitingForUser('a'), 'and then for the person').toBe(0);
  expect(record).toMatchObject({ deadline: NOON + 4 * DAY, next_check: NOON });
  // A start time that is not a number must not produce a deadline that is not a number. The record
  // gets its first check a day later instead of immediately.
  expect(begin(x, 'bob', { legacy: true, startedAt: Number.NaN })).toMatchObject({ next_check: NOON + DAY });
  clock.now = NOON + 4 * DAY;
  // This check falls exactly on the deadline and does not end the relationship: ann is still due
  // sixteen days later. Only the check after it brings the stop asserted below.
  if (record) x.observe(record, { following: true, followsUs: false });
  clock.now = NOON + 20 * DAY;
  expect(x.due('shop').map(({ handle }) => handle)).toEqual(['bob', 'ann']);
  if (record) x.observe(record, { following: true, followsUs: false });
  clock.now += DAY;
  expect(x.due('shop').map(({ handle }) => handle)).toEqual(['bob']);
  expect(x.get('shop', 'ann')).toMatchObject({
    state: 'stopped',
    reason: expect.stringContaining('No follow-back'),
  });
  expect(outreach.getMessage(messageId)?.status, 'the user decides what becomes of it').toBe(
    'pending_review',
  );
});

test('relationships that expire after seven days are checked first, two at a time', () => {
  const { x, clock } = temporaryStore();
  for (const handle of ['zoe', 'amy', 'new']) begin(x, handle);
  for (const handle of ['late', 'soon']) begin(x, handle, { legacy: true, startedAt: NOON - 2 * DAY });
  // Both legacy records would be due at NOON. One millisecond puts 'soon' ahead of 'late', which
  // makes the order testable.
  x.update('shop', 'soon', { next_check: NOON - 1 });
  clock.now += HOUR;
  const asked: string[] = [];
  // `push` returns the new length, so the first half is always true and merely records who was
  // asked. Refusing 'soon' shows that a rejected person does not take one of the two places.
  const due = x.due('shop', ({ handle }) => asked.push(handle) > 0 && handle !== 'soon');
  expect(due.map(({ handle }) => handle)).toEqual(['late', 'amy']);
  // Those with a running deadline come first, by their next check. The others share the same check
  // time and follow by handle, although zoe was started before amy.
  expect(asked).toEqual(['soon', 'late', 'amy', 'new', 'zoe']);
});

test('an action on X is not started twice while it may have worked', () => {
  const { x, clock } = temporaryStore();
  const record = begin(x, 'ann');
  if (!record) throw new Error('not begun');
  clock.now += HOUR;
  const first = x.beginAction(record, 'follow');
  // The follow, not the creation an hour earlier, starts the seven days.
  expect(x.get('shop', 'ann')).toMatchObject({
    started_at: clock.now,
    deadline: clock.now + 7 * DAY,
    next_check: clock.now + DAY,
  });
  expect(x.beginAction(record, 'reply')).not.toBeNull();
  // Even 'uncertain' blocks a second follow, since the first may have reached X. Only 'failed',
  // tried after the loop, opens the way for another attempt.
  for (const status of ['attempted', 'queued', 'uncertain', 'confirmed'] as const) {
    x.finishAction(String(first), status);
    expect(x.beginAction(record, 'follow')).toBeNull();
  }
  x.finishAction(String(first), 'failed', 'No button');
  clock.now += HOUR;
  expect(x.beginAction(record, 'follow')).not.toBeNull();
  // The retry keeps the start time of the first attempt, so repeated failures cannot push the
  // deadline back.
  expect(x.get('shop', 'ann')?.started_at).toBe(clock.now - HOUR);
  // The refused attempts left no rows: only the failed follow, the reply and the retry are listed,
  // in the order in which they began.
  expect(x.actions('@Shop', 'Ann').map(({ kind, status, detail }) => [kind, status, detail])).toEqual([
    ['follow', 'failed', 'No button'],
    ['reply', 'attempted', null],
    ['follow', 'attempted', null],
  ]);
});

test('a person is ready once everything was confirmed with the right account', () => {
  const { x, clock } = temporaryStore();
  const record = begin(x, 'ann');
  if (!record) throw new Error('not begun');
  const all = { account: 'shop', recipient: 'ann', following: true, followsUs: true, composer: true };
  // Each case spoils the complete observation in one respect. The last one also brings its own
  // reason, which takes precedence over the general text for a missing composer.
  const reasons = [
    [{ account: 'other' }, 'Messaging access is unavailable'],
    [{ following: false }, 'Following is not confirmed'],
    [{ followsUs: false }, 'Waiting for follow-back'],
    [{ composer: false }, 'Messaging access is unavailable'],
    [{ composer: false, reason: 'Account is private' }, 'Account is private'],
  ] as const;
  for (const [missing, reason] of reasons) {
    expect(x.observe(record, { ...all, ...missing })).toMatchObject({
      state: 'waiting_for_follow_back',
      reason,
    });
  }
  clock.now += DAY;
  // `beginAction` was not called here, so the observations alone set `started_at`, and the later
  // check does not move it. A ready person needs no further check, hence the null.
  expect(x.observe(record, all)).toMatchObject({
    state: 'ready',
    reason: null,
    next_check: null,
    last_check: clock.now,
    started_at: NOON,
    deadline: NOON + 7 * DAY,
    facts: { ...all, observedAt: clock.now },
  });
  // Ready is not final: losing the follow-back returns the person to waiting.
  expect(x.observe(record, { ...all, followsUs: false })).toMatchObject({ state: 'waiting_for_follow_back' });
  x.pause('shop', 'ann', true);
  // `record` was fetched before the pause, yet the stored pause decides. A complete observation
  // does not make a paused person ready.
  expect(x.observe(record, all)).toMatchObject({ state: 'waiting_for_follow_back', paused: true });
});

test('pages are counted from midnight in UTC', () => {
  const { x, clock } = temporaryStore();
  clock.now = Date.parse('2026-03-01T23:59:00.000Z');
  // The second argument is the limit and the third the number of pages, one if omitted. A charge
  // that would pass the limit adds nothing: 69 + 2 exceeds 70, and the count stays at 69.
  expect(x.charge('shop', undefined, 69)).toBe(true);
  expect(x.charge('shop', 70, 2)).toBe(false);
  expect(x.charge('shop', 25)).toBe(false);
  expect(x.budget('shop').pages).toBe(69);
  for (const count of [0, 1.5]) expect(() => x.charge('shop', 70, count)).toThrow('Invalid page count');
  // One minute later it is midnight in UTC and the count starts from zero. Reaching the limit
  // exactly is allowed, so 25 of 25 passes and the next page does not.
  clock.now += 60_000;
  expect(x.charge('shop', 25, 25)).toBe(true);
  expect(x.charge('shop', 25)).toBe(false);
});

test('an account is checked once an hour', () => {
  const { x, clock } = temporaryStore();
  expect(x.claimDispatch('no account')).toBe(false);
  expect(x.claimDispatch('@Shop')).toBe(true);
  expect(x.claimDispatch('shop')).toBe(false);
  clock.now = NOON + HOUR;
  expect(x.claimDispatch('shop')).toBe(true);
  // The clock was a year ahead, and has been corrected.
  clock.now += 365 * 24 * HOUR;
  expect(x.claimDispatch('shop')).toBe(true);
  clock.now = NOON + HOUR;
  // The last claim now lies a year in the future. It must not block the account until that time
  // comes round again.
  expect(x.claimDispatch('shop')).toBe(true);
});

test('drafts that already waited for a follow-back are migrated once', () => {
  const { outreach, x } = temporaryStore();
  const draft = (agentId: string, handle: string) => {
    const id = outreach.insertDraft({ agentId, handle, draft: 'Hi' });
    outreach.setFollowWait(id);
    return id;
  };
  const waiting = draft('a', '@Ann');
  outreach.setStatus(draft('a', 'bob'), 'skipped');
  draft('b', 'cid');
  // All three drafts get a follow date two days before NOON. Only ann's is migrated: bob's was
  // skipped, and agent b has no valid X handle.
  outreach.getDb().run("UPDATE messages SET followed_at = '2026-02-27T12:00:00.000Z'");
  const agents = [
    { id: 'a', platform: 'twitter-dm', twitterHandle: '@Shop', followQualifiedProspects: true },
    { id: 'b', platform: 'twitter-dm', twitterHandle: 'no handle', followQualifiedProspects: true },
  ];
  x.migrate([{ ...agents[0], followQualifiedProspects: false }]);
  expect(x.get('shop', 'ann'), 'nobody is won over for an agent that does not want it').toBeNull();
  x.migrate(agents);
  const record = x.get('shop', 'ann');
  expect(record).toMatchObject({ message_id: waiting, started_at: NOON - 2 * DAY, legacy: true });
  x.migrate(agents);
  // A second migration must neither add a row nor reset the existing one, so it can be repeated.
  expect(outreach.getDb().all('SELECT * FROM x_relationships')).toHaveLength(1);
  expect(x.get('shop', 'ann')).toEqual(record);

  // Earlier versions migrated these people for every agent, and stopped after seven days.
  x.stop('shop', 'ann', 'Seven-day check window ended');
  x.migrate([{ ...agents[0], followQualifiedProspects: false }]);
  // With following switched off for the agent, migration removes the migrated record, even though
  // it was already stopped.
  expect(x.get('shop', 'ann')).toBeNull();
});
