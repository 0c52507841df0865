// Three weeks of a business that writes to people around the world, in fast motion. The e-mails are really
// sent. The agent is a stand-in, and stores its drafts like the real one.

import { expect, test, vi } from 'vitest';
import { campaignResearch } from '../../../src/email/campaigns/research.ts';
import type { RunOptions } from '../../../src/engine/engine.ts';
import { DAY } from '../../../src/shared/shared.ts';
import { mailServer } from '../sending/setup.ts';
import { at } from '../store/temporary.ts';
import { campaignsAt } from './setup.ts';

vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  // Pauses take only a thousandth of the time.
  setTimeout: (ms = 0, value?: unknown) => new Promise((done) => setTimeout(done, ms / 1000, value)),
}));

const server = mailServer();
const agentId = 'a';
/** Daylight saving time begins in America and Europe during these weeks. */
const BEGIN = Date.parse('2026-03-02T00:00:00');
const STEP = 30 * 60_000;
const PLACES = {
  'Austin, TX': 'America/Chicago',
  Berlin: 'Europe/Berlin',
  Tokyo: 'Asia/Tokyo',
  London: 'Europe/London',
};

test("each follow-up is sent on time, in the recipient's morning, and none to people who answered", async () => {
  const desk = campaignsAt(server());
  const { host, db, ask, sending, mailbox, campaignId, draft } = desk;
  at(BEGIN);
  mailbox();
  const campaigns = [campaignId, db.createCampaign({ agentId, name: 'Cups' })];
  const toFind = campaigns.map((_, campaign) =>
    Object.keys(PLACES).map((location, index) =>
      db.upsertProspect({ email: `p${index}@company${campaign}.example`, name: 'Bo', location }),
    ),
  );

  /** A run of the agent: first the follow-ups that are due, then a new person. */
  async function run(_agentId: string, { campaignId = '', prospectsOverride }: RunOptions = {}) {
    for (const sent of db.dueFollowUps(agentId)) {
      draft(null, {
        campaignId: sent.campaign_id,
        prospectId: sent.prospect_id,
        accountId: sent.account_id,
        sequenceStep: sent.next_step_index,
        parentMessageId: sent.id,
      });
    }
    const prospectId = prospectsOverride ? toFind[campaigns.indexOf(campaignId)].shift() : undefined;
    if (prospectId) draft(null, { campaignId, prospectId });
    return { ok: true as const };
  }
  const research = campaignResearch(host, {
    db,
    enqueueAgentRun: run,
    busyReason: () => undefined,
    isPaused: () => false,
  });

  /** At nine o'clock, the user plans everything that waits, at the suggested times. */
  async function review() {
    for (const { id: messageId } of db.listQueue(agentId, ['pending_review'])) {
      const suggested = await ask('email-schedule-default', { messageId });
      if (suggested.ok) await ask('email-schedule-send', { agentId, messageId, whenMs: suggested.whenMs });
    }
  }

  /** One person in each campaign answers when the follow-up is already planned. */
  function answer() {
    for (const { prospectId, sequenceStep, to } of db.listQueue(agentId, ['approved'])) {
      if (sequenceStep === 1 && to.email?.startsWith('p0@')) db.markReplied(agentId, prospectId);
    }
  }

  for (let now = BEGIN; now < BEGIN + 21 * DAY; now += STEP) {
    at(now);
    research.run();
    if (new Date(now).getHours() === 9 && new Date(now).getMinutes() === 0) {
      await review();
      answer();
    }
    for (const job of sending.jobs) await job.run();
    if (sending.isSending()) await vi.waitFor(() => expect(sending.isSending()).toBe(false));
  }

  const sent = db.listQueue(agentId, ['sent']).reverse();
  for (const { to, sentAt } of sent) {
    const timeZone = PLACES[to.location as keyof typeof PLACES];
    const time = new Date(sentAt ?? '').toLocaleTimeString('en-GB', { timeZone, timeStyle: 'short' });
    expect(time, `${to.location} ${sentAt}`).toBe('11:00');
    const day = new Date(sentAt ?? '').toLocaleDateString('en-GB', { timeZone, weekday: 'short' });
    expect(day).not.toMatch(/^S/);
  }
  const byReader = Map.groupBy(sent, ({ to }) => to.email ?? '');
  expect(byReader.size).toBe(8);
  for (const [email, letters] of byReader) {
    expect(await server().letters(email)).toHaveLength(letters.length);
    const days = letters.map(({ sentAt }) => Date.parse(sentAt ?? '') / DAY);
    expect(letters.map(({ sequenceStep }) => sequenceStep)).toEqual(
      email.startsWith('p0@') ? [0] : [0, 1, 2],
    );
    // Follow-ups are never early. They may be late by one night until they are drafted, one more after the
    // review, and a weekend.
    for (const [index, wait] of [3, 7].entries()) {
      const late = days[index + 1] - days[index] - wait;
      if (!Number.isNaN(late)) expect([0, 1, 2, 3, 4]).toContain(Math.round(late));
    }
  }
});
