/*
 * Checks how LinkedIn sends, invitations and page loads are limited per batch, per day, per week
 * and during an agent's first week. A test sets the clock with `at`, puts a state into a JSON file
 * or builds one up through recorded sends, pages and pauses, and then asks whether the next action
 * is allowed. The state lives in that file, so counts, pauses and strikes must survive reopening
 * it. Agents have counts of their own and also share those of the account, and either can refuse.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  type LinkedInAction,
  type LinkedInAgent,
  openOutreach,
  warmupCaps,
  weeklyCounts,
} from '../../src/outreach/outreach.ts';
import { DAY, HOUR } from '../../src/shared/shared.ts';
import { at, temporaryFolder } from './temporary.ts';

/**
 * Local time, because a day ends at local midnight. Month 2 is March, so this is the '2026-03-10'
 * used in the stored files.
 */
const NOON = new Date(2026, 2, 10, 12).getTime();
const iso = (time: number) => new Date(time).toISOString();
const FILE = 'linkedin-safety.json';

/** The account, as stored in a file. Each call reads the file again, as after a restart. */
function account(stored?: object | string) {
  const folder = temporaryFolder();
  const file = join(folder, FILE);
  // Without an argument no file is written, and an empty string also counts as none. A test that
  // needs an empty file writes it itself.
  if (stored) writeFileSync(file, typeof stored === 'string' ? stored : JSON.stringify(stored));
  const safety = () => openOutreach(folder).linkedinSafety;
  return {
    folder,
    file,
    safety,
    send: (action: LinkedInAction, agentId: string, count = 1) => {
      for (let sent = 0; sent < count; sent++) safety().recordSend(action, agentId);
    },
    // Gives undefined if the action is allowed, otherwise the reason and the gate. `batch` holds
    // what the current batch has already sent, nothing by default.
    refusal: (action: LinkedInAction, agent: LinkedInAgent = { id: 'a' }, batch = {}) => {
      const { ok, reason, gate } = safety().checkSend(action, agent, batch);
      return ok ? undefined : [reason, gate];
    },
  };
}

const INVITE = 'connection_request';
const MESSAGE = 'direct_message';
/**
 * The events share one time and are otherwise identical, but each counts as a send of its own.
 */
const events = (count: number, actionType: LinkedInAction, when: number, agentId = 'a') =>
  Array.from({ length: count }, () => ({ at: iso(when), actionType, agentId }));

test('a new agent starts with low limits, which rise to its own settings within the maximum', () => {
  at(NOON);
  const { safety } = account();
  // The day of the first outreach is day 1, so day 7 needs a first outreach six days before NOON.
  const caps = (day: number, agent: LinkedInAgent = {}) =>
    warmupCaps({ ...safety().load(), firstOutreachAt: iso(NOON - (day - 1) * DAY) }, agent);
  // In the first week the weekly limits are six times the daily ones: 6 × 8 = 48 and 6 × 15 = 90.
  // `binding` names the limit that holds invitations back, here the warm-up.
  expect(caps(7)).toMatchObject({
    day: 7,
    invitations: 8,
    total: 15,
    invitationWeek: 48,
    totalWeek: 90,
    ramping: true,
    nextStepDay: 8,
    nextInvitations: 12,
    nextTotal: 25,
    binding: 'warmup-invitations',
  });
  // From day 8 the weekly limits no longer follow the factor six: 12 a day gives 60, and 25 a day
  // gives 100. Nothing rises after this, so the next step is null.
  expect(caps(8)).toMatchObject({
    invitations: 12,
    total: 25,
    invitationWeek: 60,
    totalWeek: 100,
    ramping: false,
    nextStepDay: null,
    nextInvitations: null,
    binding: 'invitations',
  });
  // Settings below the warm-up limits (5 under 8, 10 under 15) apply from the first day, and a
  // week allows five times as much: 25 and 50.
  for (const day of [1, 30]) {
    expect(caps(day, { connectionRequestDailyCap: 5, dailyOutreachGoal: 10 })).toMatchObject({
      invitations: 5,
      total: 10,
      invitationWeek: 25,
      totalWeek: 50,
      binding: 'invitations',
    });
  }
  // Settings above the maximum are cut to it: 20 becomes 12, and 40 becomes 25.
  expect(caps(30, { connectionRequestDailyCap: 20, dailyOutreachGoal: 40 })).toMatchObject({
    userInvitations: 12,
    userTotal: 25,
  });
  // Calendar days count, not periods of 24 hours: from 23:00 to noon is only 13 hours, but it is
  // already day 2.
  const late = new Date(2026, 2, 9, 23).getTime();
  expect(warmupCaps({ ...safety().load(), firstOutreachAt: iso(late) }).day).toBe(2);
});

// Each row has a name, the stored state, the arguments for `refusal`, the expected reason and the
// gate, which is left out where the refusal has none. A state reaches just the limit under test:
// 50 sends by agent a in a week use up its own 5 × 10, but not the 100 of the account. Events two
// days old count for the week and not for today.
test.each<[string, object, Parameters<ReturnType<typeof account>['refusal']>, string, string?]>([
  [
    'five invitations of a batch',
    {},
    [INVITE, undefined, { total: 5, invitations: 5 }],
    'Tarvo batch limit reached (5 per batch)',
  ],
  [
    'eight sends of a batch',
    {},
    [MESSAGE, undefined, { total: 8, invitations: 5 }],
    'Tarvo batch limit reached (8 per batch)',
  ],
  [
    'the daily limit of the account, whichever agent used it',
    { sendsToday: 25 },
    [MESSAGE, { id: 'new' }],
    'Tarvo safety ceiling: 25 LinkedIn first touches a day across your agents',
  ],
  [
    'the weekly limit of the account',
    { sendEvents: events(100, MESSAGE, NOON - 2 * DAY, 'other') },
    [MESSAGE],
    'Tarvo safety ceiling: 100 LinkedIn first touches per rolling 7 days across your agents',
  ],
  [
    'the daily limit of an agent in its first week',
    { agents: { a: { firstOutreachAt: iso(NOON - 2 * DAY), sendsToday: 15 } } },
    [MESSAGE],
    "This agent's daily outreach limit is 15 while it warms up (safety day 3 of 7). It rises to 25 (your own setting) on day 8.",
    'total',
  ],
  [
    'the weekly limit of the agent',
    { sendEvents: events(50, MESSAGE, NOON - 2 * DAY) },
    [MESSAGE, { id: 'a', dailyOutreachGoal: 10 }],
    "This agent's rolling outreach limit reached (50/7 days)",
  ],
  [
    'the daily limit for invitations',
    { invitationsToday: 12 },
    [INVITE],
    'Tarvo safety ceiling: 12 LinkedIn invitations a day across your agents',
    'invitations',
  ],
  [
    'the weekly limit for invitations',
    { sendEvents: events(60, INVITE, NOON - 2 * DAY, 'other') },
    [INVITE],
    'Tarvo safety ceiling: 60 LinkedIn invitations per rolling 7 days across your agents',
    'invitations',
  ],
  [
    "the agent's daily limit for invitations",
    { agents: { a: { firstOutreachAt: iso(NOON - 30 * DAY), invitationsToday: 4 } } },
    [INVITE, { id: 'a', connectionRequestDailyCap: 4 }],
    "This agent's daily invitation limit reached (4) — that is your own setting.",
    'invitations',
  ],
  [
    "the agent's weekly limit for invitations",
    { sendEvents: events(20, INVITE, NOON - 2 * DAY) },
    [INVITE, { id: 'a', connectionRequestDailyCap: 4 }],
    "This agent's rolling invitation limit reached (20/7 days)",
    'invitations',
  ],
])('nothing more is sent after %s', (_, stored, attempt, reason, gate) => {
  at(NOON);
  // The date must be today's, or the stored daily counts would be dropped as those of an earlier
  // day.
  const { refusal } = account({ date: '2026-03-10', ...stored });
  expect(refusal(...attempt)).toEqual([reason, gate]);
});

test('sent messages count for the agent, the account and the week, and a day ends at midnight', () => {
  at(NOON);
  const { safety, send, refusal } = account();
  // Eight invitations use up the agent's first-day limit for invitations, but only 8 of its 15
  // sends, so a message is still allowed.
  send(INVITE, 'a', 8);
  expect(refusal(INVITE)?.[0]).toMatch(/invitation limit is 8 while it warms up \(safety day 1 of 7\)/);
  expect(refusal(MESSAGE)).toBeUndefined();
  // Now the account has 8 + 4 = 12 invitations, which also stops agent c, although it has sent
  // nothing itself.
  send(INVITE, 'b', 4);
  expect(refusal(INVITE, { id: 'c' })?.[0]).toMatch(/12 LinkedIn invitations a day/);
  expect(safety().status({ id: 'b' })).toMatchObject({
    sendsToday: 4,
    accountSendsToday: 12,
    invitationsThisWeek: 4,
    accountInvitationsThisWeek: 12,
    firstOutreachAt: iso(NOON),
    pageCap: 20,
    pageDailyCap: 50,
  });
  // Five minutes after midnight the daily counts start again, while the rolling week still
  // contains all 12 sends.
  at(new Date(2026, 2, 11, 0, 5));
  expect(refusal(INVITE)).toBeUndefined();
  expect(weeklyCounts(safety().load(), { id: 'a' })).toEqual({
    account: { sends: 12, invitations: 12 },
    agent: { sends: 8, invitations: 8 },
  });
  // After eight days the sends have left the rolling week. An agent that never sent takes its
  // warm-up day from the first outreach of the account, so it is on day 9 and not on day 1.
  at(NOON + 8 * DAY);
  expect(safety().status({ id: 'new' })).toMatchObject({ accountSendsThisWeek: 0, caps: { day: 9 } });
});

test('all agents share twenty pages in three hours and fifty a day, or more with Premium', () => {
  at(NOON);
  const { safety, folder } = account();
  // A run limit of 30 is above the 20 pages per three hours, so the shared limit is reached first.
  const pages = (agent: LinkedInAgent) =>
    openOutreach(folder).pageBudget({ site: 'linkedin', agent, run: 30 });
  expect(pages({ id: 'a' }).take(19)).toBeNull();
  // The second argument is a number of pages to keep free: 19 + 1 + 1 is more than 20. A refusal
  // takes nothing, so the next call still gets the last page.
  expect(pages({ id: 'b' }).take(1, 1)).toEqual({ limit: 'window', used: 19, max: 20 });
  expect(pages({ id: 'b' }).take()).toBeNull();
  expect(safety().checkResearch({ id: 'c' })).toMatchObject({
    ok: false,
    ceiling: 'window',
    reason: 'Tarvo safety ceiling: 20 LinkedIn pages per 3 hours reached',
  });
  // Each step is more than three hours after the one before, so only the daily sum grows: 20 + 15
  // + 15 = 50.
  for (const hours of [4, 8]) {
    at(NOON + hours * HOUR);
    safety().recordPage(15);
  }
  // This is midnight, and the 50 pages still count: for pages a day is the last 24 hours, unlike
  // for sends. The last pages are four hours old, so the three-hour limit is free again.
  at(NOON + 12 * HOUR);
  expect(safety().checkResearch({ id: 'c' })).toMatchObject({
    ok: false,
    ceiling: 'day',
    reason: 'Tarvo safety ceiling: 50 LinkedIn pages a day reached',
  });
  expect(safety().checkResearch({ id: 'c', linkedinPremium: true }).ok).toBe(true);
  // Only the value true raises the limits. Another truthy value from the settings does not.
  expect(safety().checkResearch({ id: 'c', linkedinPremium: 'yes' as never }).ok).toBe(false);
  // One millisecond past 24 hours the first 20 pages no longer count, which leaves 30 of 50.
  at(NOON + DAY + 1);
  expect(safety().checkResearch({ id: 'c' }).ok).toBe(true);
});

// The hours are those of successive pauses of one kind. The repeated last number shows that the
// length stops growing.
test.each([
  ['challenge', [6, 24, 72, 72]],
  ['throttle', [0.5, 2, 6, 6]],
  ['volume', [6, 24, 24]],
] as const)('a %s stops the account for %j hours, one pause after another', (kind, hours) => {
  const { safety } = account();
  const lasted = (day: number) => {
    at(NOON + day * DAY);
    const { pausedAt, pausedUntil } = safety().pause(kind, 'Stop');
    return (Date.parse(pausedUntil ?? '') - Date.parse(pausedAt ?? '')) / HOUR;
  };
  // Four days are longer than the longest pause of 72 hours, so each pause starts after the
  // previous one ended, but short enough that the strikes still add up.
  const days = hours.map((_, day) => day * 4);
  expect(days.map(lasted)).toEqual(hours);
  // The last pause was 15 days ago, so the strikes are forgotten and the first length applies
  // again.
  expect(lasted((hours.length - 1) * 4 + 15), 'two quiet weeks later').toBe(hours[0]);
  // Resuming ends the pause but keeps its strike, so the pause on the next day has the second
  // length.
  safety().resume();
  expect(lasted((hours.length - 1) * 4 + 16), 'after the user resumed').toBe(hours[1]);
});

test('a pause stops everything until it is over, a limit for invitations only those', () => {
  at(NOON);
  const { safety, refusal, folder } = account();
  safety().pause('challenge', 'LinkedIn asks for a security verification');
  // The gate is undefined because this pause holds for everything, not only for invitations.
  expect(refusal(MESSAGE)).toEqual(['LinkedIn asks for a security verification', undefined]);
  expect(safety().checkResearch({})).toMatchObject({ ok: false, paused: true });
  const budget = openOutreach(folder).pageBudget({ site: 'linkedin', agent: {}, run: 30 });
  expect(budget.take()).toMatchObject({ limit: 'pause' });
  // The first pause for a challenge lasts six hours, and at exactly that moment it is over.
  at(NOON + 6 * HOUR);
  expect(refusal(MESSAGE)).toBeUndefined();

  safety().pause('volume', 'weekly limit');
  expect(refusal(INVITE)).toEqual(['weekly limit', 'invitations']);
  expect(refusal(MESSAGE)).toBeUndefined();
  expect(safety().checkResearch({}).ok).toBe(true);

  // A pause of half an hour does not end the limit for invitations.
  safety().pause('throttle', '429');
  expect(refusal(MESSAGE)).toEqual(['429', undefined]);
  at(NOON + 7 * HOUR);
  expect(refusal(MESSAGE)).toBeUndefined();
  expect(refusal(INVITE)).toEqual(['weekly limit', 'invitations']);
  safety().pause('throttle', '429');
  // Resuming by hand lifts both the pause and the longer limit for invitations.
  safety().resume();
  expect(refusal(INVITE)).toBeUndefined();
});

// The contents are a JSON text cut off in the middle, an empty file, and valid JSON of the wrong
// shape.
test.each(['{"sendsToday": 3, "pageVi', '', '[]', '{"pageVisits": {}}'])(
  'a file that contains %j counts as if all limits of today were used up, and is kept',
  (content) => {
    at(NOON);
    const { safety, refusal, folder, file } = account({});
    writeFileSync(file, content);
    // The second look matters because the first one sets the file aside. If that left a fresh
    // state with zero counts, sending would be allowed from then on.
    for (let look = 0; look < 2; look++) {
      expect(refusal(MESSAGE)?.[0]).toMatch(/25 LinkedIn first touches a day/);
      expect(safety().checkResearch({ linkedinPremium: true })).toMatchObject({ ok: false });
    }
    const [aside] = readdirSync(folder).filter((name) => name.includes('unreadable'));
    expect(readFileSync(join(folder, aside), 'utf8')).toBe(content);
    // The assumed counts belong to one day, so a damaged file blocks the account for a day at
    // most.
    at(NOON + DAY);
    expect(refusal(INVITE)).toBeUndefined();
    expect(safety().checkResearch({}).ok).toBe(true);
  },
);

// The first clock time is when the sends happen, the second is what the clock shows afterwards.
// The recorded times then lie in the future, and in the first row the date goes back too.
test.each([
  ['an hour, back over midnight', new Date(2026, 2, 11, 0, 30), new Date(2026, 2, 10, 23, 30)],
  ['three days', new Date(2026, 2, 11, 12), new Date(2026, 2, 8, 12)],
  ['a year', new Date(2027, 2, 11, 12), new Date(2026, 2, 11, 12)],
])('a clock that is set back by %s allows nothing extra, and blocks nobody forever', (_, before, after) => {
  const { safety, send, refusal } = account();
  at(before);
  // 10 + 15 reach the 25 of the account, while neither agent goes over the 15 of its first day.
  send(MESSAGE, 'a', 10);
  send(MESSAGE, 'b', 15);
  safety().recordPage(50);
  at(after);
  expect(refusal(MESSAGE)?.[0]).toMatch(/25 LinkedIn first touches a day/);
  expect(safety().checkResearch({}).ok).toBe(false);
  // For the two small steps the clock also returns to its first time. The counts must still be
  // there, so setting it back may not have deleted them.
  if (before.getTime() - after.getTime() < 7 * DAY) {
    at(before);
    expect(refusal(MESSAGE)?.[0], 'back where it was').toMatch(/25 LinkedIn first touches a day/);
    at(after);
  }
  // In the row of a year the recorded times are still far in the future here, yet they must not
  // block any longer.
  at(after.getTime() + 5 * DAY);
  expect(refusal(MESSAGE)).toBeUndefined();
  expect(safety().checkResearch({}).ok).toBe(true);
});

test('files of earlier versions are read, and unused members removed', () => {
  at(NOON);
  const { safety, file } = account({
    date: '2026-03-09',
    sendsToday: 9,
    invitationsToday: -3,
    firstOutreachAt: iso(NOON - 3 * DAY),
    agents: { a: { sendsToday: 'many' }, b: { firstOutreachAt: iso(NOON - DAY), sendsToday: 4, more: 1 } },
    pageVisits: [iso(NOON - 25 * HOUR), 'nonsense', iso(NOON - HOUR)],
    sendEvents: [iso(NOON - 2 * DAY), { at: iso(NOON - DAY), actionType: 'odd', agentId: '' }, iso(0)],
    pausedReason: 'old',
    pausedUntil: null,
    pauseStrikes: 1,
    pauseStrikeClass: 'throttle',
    inviteLedger: [1],
    note: 'kept',
  });
  // The stored date is yesterday, so the daily counts become zero, whether they were 9, -3 or a
  // text.
  const none = { sendsToday: 0, invitationsToday: 0 };
  // Agent a has no first outreach and gets that of the account. Of the page visits only the one
  // within 24 hours stays. A bare timestamp or an unknown action becomes a message, an absent or
  // empty agent becomes '__default__', and the event from 1970 is dropped.
  expect(safety().load()).toMatchObject({
    date: '2026-03-10',
    ...none,
    note: 'kept',
    pausedReason: null,
    pauseStrikes: 1,
    agents: {
      a: { firstOutreachAt: iso(NOON - 3 * DAY), ...none },
      b: { firstOutreachAt: iso(NOON - DAY), ...none },
    },
    pageVisits: [iso(NOON - HOUR)],
    sendEvents: [
      { actionType: MESSAGE, agentId: '__default__' },
      { actionType: MESSAGE, agentId: '__default__' },
    ],
  });
  // Recording a page writes the file, which is when the unused member disappears from it. The file
  // used during writing must be gone afterwards.
  safety().recordPage();
  expect(JSON.parse(readFileSync(file, 'utf8'))).not.toHaveProperty('inviteLedger');
  expect(existsSync(`${file}.tarvo-new`)).toBe(false);
});
