// Eight weeks of e-mails in fast time, with everything that changes the times of planned ones: a later start,
// a raised limit, a second list, a pause, summer time, and a computer that is off for most of the day.

import { expect, test, vi } from 'vitest';
import { DAY, HOUR } from '../../../src/shared/shared.ts';
import { isoTime } from '../../../src/store/store.ts';
import type { MailServer } from '../../doubles/mail/mail.ts';
import { campaignsAt } from '../campaigns/setup.ts';
import { at } from '../store/temporary.ts';

// Pauses between e-mails end at once and still resolve with their value. Otherwise the simulated
// weeks would wait in real time.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  setTimeout: (_ms: number, value?: unknown) => Promise.resolve(value),
}));
// The mail server takes everything.
vi.mock('../../../src/email/sending/smtp.ts', () => ({
  submit: async (_login: unknown, { release }: { release(): void }) => release(),
}));

const agentId = 'a';
const ZONES = { Berlin: 'Europe/Berlin', 'New York': 'America/New_York', Sydney: 'Australia/Sydney' };
const PLACES = Object.keys(ZONES) as (keyof typeof ZONES)[];
const SERVER = { host: 'localhost', password: 'x', ports: { smtps: 1 } } as MailServer;

interface Sent {
  email: string;
  location: keyof typeof ZONES;
  sequence_step: number;
  sent_at: string;
}

/** The user, in Berlin, approves and plans everything once a day. Every seventh person answers. */
async function eightWeeks(open: number, shut: number) {
  // Has to come before the first date is made: hours given to new Date are then hours in Berlin,
  // wherever the test runs.
  vi.stubEnv('TZ', 'Europe/Berlin');
  const { db, ask, campaigns, sending, mailbox, draft, campaignId } = campaignsAt(SERVER);
  // Months count from zero, so this is 15 March 2027, a Monday.
  const begin = new Date(2027, 2, 15);
  at(begin.getTime() + open * HOUR);
  const accountId = mailbox();
  const limit = (cap: number) => db.getDb().run('UPDATE email_accounts SET daily_cap = ?', cap);
  const save = (changes: object) =>
    campaigns('email-save-campaign', { agentId, campaign: { id: campaignId, ...changes } });
  let people = 0;
  // The count of people goes on across calls: the first list has p0 to p59, the second p60 to p71.
  // Places take turns, so each of the three gets 24 of the 72.
  const list = (campaign: string, count: number) => {
    for (const last = people + count; people < last; people++) {
      const location = PLACES[people % PLACES.length];
      const prospectId = db.upsertProspect({ email: `p${people}@c${people}.example`, name: 'Bo', location });
      draft(null, { campaignId: campaign, prospectId, accountId });
    }
  };
  // The keys are days since the beginning. On day 0 the e-mails are already planned, so the later
  // start on day 1 has to move existing plans. The pause lasts from day 16 to day 18.
  const events: Record<number, () => unknown> = {
    0: () => [limit(3), list(campaignId, 60)],
    1: () => save({ settings: { startDate: '2027-03-18' } }),
    8: () => limit(12),
    9: () => list(db.createCampaign({ agentId, name: 'Cups' }), 12),
    16: () => save({ status: 'paused' }),
    18: () => save({ status: 'active' }),
  };
  const answers = new Map<string, string>();
  const sent = () =>
    db.getDb().all<Sent>(`SELECT email, location, sequence_step, sent_at
      FROM messages JOIN prospects ON prospects.id = prospect_id WHERE status = 'sent' ORDER BY sent_at`);
  for (let day = 0; day < 56; day++) {
    for (let hour = open; hour < shut; hour++) {
      // Days beyond the end of the month roll over: day 20 is 35 March, which is 4 April. Building
      // each date anew keeps the hour the same through summer time, which adding 24 hours would
      // not.
      const now = new Date(2027, 2, 15 + day, hour);
      at(now);
      if (hour === open) {
        await events[day]?.();
        // Follow-ups that are due become drafts linked to the e-mail before them, in time for the
        // approval just below.
        for (const { id, ...before } of db.dueFollowUps(agentId, 50)) {
          const { campaign_id, prospect_id: prospectId, next_step_index: sequenceStep } = before;
          draft(null, { campaignId: campaign_id, prospectId, accountId, sequenceStep, parentMessageId: id });
        }
        // Sunday is 0 and Saturday is 6, so both give 0 here, and nothing is approved on weekends.
        const messageIds = now.getDay() % 6 === 0 ? [] : db.idsToReview({ agentId });
        if (messageIds.length > 0) {
          await ask('email-approve', { agentId, messageIds });
          await ask('email-schedule-all', { agentId });
        }
      }
      sending.jobs[0].run();
      // The clock may only move on when this round is over, or e-mails would get the time of a
      // later hour.
      await vi.waitUntil(() => !sending.isSending(), { timeout: 280_000, interval: 1 });
    }
    for (const { email } of sent()) {
      if (Number.parseInt(email.slice(1), 10) % 7 !== 0 || answers.has(email)) continue;
      answers.set(email, isoTime());
      db.recordReplyDecision({ email, kind: 'replied', reason: 'They answered.' });
    }
  }
  return { sent: sent(), answers, unsent: db.listQueue(agentId, ['approved', 'pending_review'], 1000) };
}

test.each([
  ['by day', 9, 19, PLACES],
  // When it is 11 PM in Berlin, it is 7 AM in Sydney, from April on.
  ['in the evening', 17, 23, ['Berlin', 'New York']],
])(
  'with a computer that is on %s, everybody gets their e-mails by day, within days of what the settings promise',
  async (_, open, shut, reached) => {
    const { sent, answers, unsent } = await eightWeeks(open, shut);
    // Midnight on 18 March in Berlin is 23:00 UTC on the 17th. Times in this format sort as text,
    // and the list is in order of sending, so checking the first is enough.
    expect(sent[0].sent_at >= '2027-03-17T23:00').toBe(true);
    for (const { email, location, sent_at } of sent) {
      // Writes the moment as the clock shows it there and reads that back as if it were local, so
      // getDay and getHours give the recipient's day and hour.
      const there = new Date(new Date(sent_at).toLocaleString('en-US', { timeZone: ZONES[location] }));
      expect(there.getDay() % 6, `${email} ${there}`).not.toBe(0);
      expect(there.getHours(), `${email} ${there}`).toBeGreaterThanOrEqual(8);
      expect(there.getHours(), `${email} ${there}`).toBeLessThan(20);
      // '3000' sorts after every time in the test and stands for people who did not answer.
      expect(answers.get(email) ?? '3000', email).toSatisfy((answered: string) => sent_at <= answered);
    }
    const everybody = Map.groupBy(sent, ({ email }) => email);
    for (const [email, emails] of everybody) {
      // Steps must be 0, 1, 2 in this order, with none left out or repeated, also for those who
      // answered and got fewer.
      expect(emails.map(({ sequence_step }) => sequence_step)).toEqual(emails.map((_, step) => step));
      if (!reached.includes(emails[0].location) || answers.has(email)) continue;
      expect(emails, email).toHaveLength(3);
      const days = emails.map(({ sent_at }) => Date.parse(sent_at) / DAY);
      // The follow-ups are expected after 3 and 7 days. The ten days on top leave room for
      // weekends, the pause and the daily limit.
      expect(days[1] - days[0], email).toBeLessThan(3 + 10);
      expect(days[2] - days[1], email).toBeLessThan(7 + 10);
    }
    // That is 72 people by day, and 48 in the evening, when Sydney is out of reach.
    expect([...everybody.values()].filter(([{ location }]) => reached.includes(location))).toHaveLength(
      (72 / 3) * reached.length,
    );
    // Those who could not be reached have an e-mail that says why.
    for (const { error, to } of unsent) {
      // By day every place is reached, so a single unsent e-mail would fail here.
      expect(reached).not.toContain(to.location);
      expect(error).toMatch(/day where they are|Where they are, it is day/);
    }
  },
  60_000,
);
