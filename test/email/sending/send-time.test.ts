/*
 * Checks how a free-text location becomes a time zone, and how that zone leads to a suggested
 * sending time. The suggestion is 11 o'clock on a later working day, in the recipient's zone if it
 * is known and wanted, otherwise in the user's. A campaign can narrow it with a sending window and
 * a start date. Moments are fixed in 2026, so that weekends and the clock change fall on known
 * days.
 */
import { expect, test, vi } from 'vitest';
import { defaultSendTime, inferZone, zonedWallTimeToUtcMs } from '../../../src/email/sending/send-time.ts';

// The same two letters can be a state or a country, and the place before them helps to decide:
// "San Francisco, CA" is in California, but "Toronto, CA" is in Canada. A country alone, such as
// "Canada", gives null.
test.each([
  ['San Francisco, CA', 'America/Los_Angeles'],
  ['Austin TX startup scene', 'America/Chicago'],
  ['Portland, Maine', 'America/New_York'],
  ['123 Main St, Athens, GA 30601, USA', 'America/New_York'],
  ['Dublin OH 43017', 'America/New_York'],
  ['Paris, Texas', 'America/Chicago'],
  ['London, ON', 'America/Toronto'],
  ['London, UK', 'Europe/London'],
  ['Berlin, DE', 'Europe/Berlin'],
  ['Berlin,', 'Europe/Berlin'],
  ['Berlin, European Union', 'Europe/Berlin'],
  ['San Jose, Costa Rica', 'America/Costa_Rica'],
  ['Valencia, Venezuela', 'America/Caracas'],
  ['12 Hay St, Perth WA 6000, Australia', 'Australia/Perth'],
  ['Via Dante 3, 20121 Milan MI, Italy', 'Europe/Rome'],
  ['Como, CO, Italy', 'Europe/Rome'],
  ['Portland, Maine, United States', 'America/New_York'],
  ['Pune, India', 'Asia/Kolkata'],
  ['Toronto, CA', 'America/Toronto'],
  ['New Orleans, LA', 'America/Chicago'],
  ['Baton Rouge, LA', 'America/Los_Angeles'],
  ['Baton Rouge, Louisiana', 'America/Chicago'],
  ['Washington, DC', 'America/New_York'],
  ['Washington', 'America/Los_Angeles'],
  ['Toronto, ON, Canada', 'America/Toronto'],
  ['São Paulo', 'America/Sao_Paulo'],
  ['St. Louis', 'America/Chicago'],
  ['Carmel, IN', 'America/Indiana/Indianapolis'],
  ['somewhere in the mountains', null],
  ['Canada', null],
  ['Remote', null],
  ['東京', null],
  ['München, DE', 'Europe/Berlin'],
  ['Linz, AT', 'Europe/Vienna'],
  ['Santiago de Compostela, España', 'Europe/Madrid'],
  ['Genève, Suisse', 'Europe/Zurich'],
  [null, null],
])('%s is in the time zone %s', (location, zone) => {
  expect(inferZone(location)).toBe(zone);
});

// DE stands for Delaware or Germany, and Dover does not settle it here, so the user's own zone
// does.
test.each([
  ['Europe/Vienna', 'Europe/Berlin'],
  ['America/Chicago', 'America/New_York'],
])('for a user in %s, "DE" is in %s', (TZ, zone) => {
  vi.stubEnv('TZ', TZ);
  expect(inferZone('Dover, DE')).toBe(zone);
});

const inNewYork = (day: number, hour: number, minute = 0, month = 3) =>
  zonedWallTimeToUtcMs('America/New_York', { year: 2026, month, day }, hour, minute);

test('the next working morning of the recipient is suggested, also when the clocks change', () => {
  // Daylight saving time begins on Sunday the 8th.
  for (const [day, hour] of [
    [6, 9],
    [7, 0],
    [7, 23],
    [8, 12],
  ]) {
    // These moments run from Friday morning to Sunday noon and share one answer, Monday at 11:00.
    // Friday at 9:00 does not get Friday at 11:00. After the clock change 11:00 is 15:00 UTC,
    // where it would have been 16:00 the week before.
    expect(defaultSendTime('New York', inNewYork(day, hour))).toEqual({
      whenMs: Date.parse('2026-03-09T15:00:00Z'),
      zone: 'America/New_York',
      basis: 'prospect',
      localLabel: '11:00 AM Mon for them (America/New York)',
    });
  }
});

// 11:00 is kept if the window contains it, as from 09:00 to 16:00. A start that cannot be read,
// such as "9 am", also leaves 11:00.
test.each([
  ['14:30', '15:00', 14, 30],
  ['09:00', '09:30', 9, 0],
  ['09:00', '16:00', 11, 0],
  ['9 am', undefined, 11, 0],
])('a window from %s to %s gives %i:%i', (sendWindowStart, sendWindowEnd, hour, minute) => {
  const { whenMs } = defaultSendTime('Boston', inNewYork(2, 12), { sendWindowStart, sendWindowEnd });
  expect(whenMs).toBe(inNewYork(3, hour, minute));
});

test("if the recipient's time zone is unknown or not wanted, the user's morning is suggested", () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  // This is 23:30 on Monday in Berlin, so the next morning is Tuesday, and 11:00 there is 10:00
  // UTC.
  const now = Date.parse('2026-03-02T22:30:00Z');
  const whenMs = Date.parse('2026-03-03T10:00:00Z');
  const unknown = defaultSendTime('', now);
  expect(unknown).toMatchObject({ whenMs, zone: null, basis: 'user' });
  expect(unknown.localLabel).toBe("11:00 AM Tue your time (couldn't infer their timezone)");
  const chosen = defaultSendTime('Boston', now, { recipientTimezone: false });
  expect(chosen).toMatchObject({ whenMs, localLabel: '11:00 AM Tue your time' });
});

// The start date is a day in the user's zone. 11:00 on the 20th in Tokyo is 02:00 UTC, which is
// 03:00 on the 20th in Berlin and therefore allowed.
test.each([
  ['', 'Europe/Berlin', '2026-03-20T10:00:00Z'],
  ['San Francisco', 'Europe/Berlin', '2026-03-20T18:00:00Z'],
  ['Tokyo', 'Europe/Berlin', '2026-03-20T02:00:00Z'],
  // When it is 11 o'clock on the 20th in Tokyo, it is still the evening of the 19th in New York. The 21st is a
  // Saturday.
  ['Tokyo', 'America/New_York', '2026-03-23T02:00:00Z'],
])(
  'for a person in "%s" no time before the start of the campaign is suggested, for a user in %s',
  (location, TZ, expected) => {
    vi.stubEnv('TZ', TZ);
    const { whenMs } = defaultSendTime(location, Date.parse('2026-03-02T12:00:00Z'), {
      startDate: '2026-03-20',
    });
    expect(new Date(whenMs).toISOString()).toBe(expected.replace('Z', '.000Z'));
  },
);
