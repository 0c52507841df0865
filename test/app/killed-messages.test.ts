// Whatever happens while messages are being sent, nobody gets two. By default, each site has one accident, at
// the worst moment. `KILLS=100 npm test -- test/app/killed-messages` tries 100 random accidents at random
// moments.

import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { browserSession } from '../../src/platform/browser-session.ts';
import type { OutreachMessage } from '../../src/shared/shared.ts';
import { startMessages, type Writer } from './messages.ts';

const WRITERS: Writer[] = ['x', 'reddit', 'linkedin', 'instagram'];
const ACCIDENTS = ['kill', 'crash', 'offline'] as const;
/**
 * Whether the variable is set decides between chance and the fixed plan; its value only gives the
 * number of rounds. Without it there are four: x is killed, reddit crashes, linkedin goes offline
 * and instagram is killed.
 */
const BY_CHANCE = process.env.KILLS !== undefined;
const KILLS = Number(process.env.KILLS || WRITERS.length);

/**
 * Waits until a message has arrived, but the page does not know it yet. With `KILLS`, half of the time it
 * waits for a random moment.
 */
async function badMoment(received: unknown[]): Promise<void> {
  // Only letters that arrive after this point count. A late moment is the first poll that sees a
  // new one, within about 5 ms; if none comes, the wait ends after 10 or 60 seconds and the
  // accident happens anyway. An early moment falls somewhere in the first 5 seconds, whatever has
  // arrived.
  const before = received.length;
  const isLate = !BY_CHANCE || Math.random() < 0.5;
  const longest = BY_CHANCE ? 10_000 : 60_000;
  const end = Date.now() + (isLate ? longest : Math.random() * 5000);
  while (Date.now() < end && !(isLate && received.length > before)) await pause(5);
}

test(
  `nobody gets a second message after ${KILLS} accidents while messages are sent`,
  async () => {
    const { start, logIn, draft, letters, linkedin, connect, connection, newDay } = await startMessages({
      pace: 0.03,
    });
    // Everybody who was meant to be written to, by site, for the count at the end.
    const people: Record<Writer, string[]> = { x: [], reddit: [], linkedin: [], instagram: [] };

    async function begin() {
      const app = await start();
      await app.signIn();
      await logIn();
      return app;
    }
    let app = await begin();
    const waiting = async (): Promise<OutreachMessage[]> =>
      (await app.ask('getOutreachQueue', {})).messages.filter(
        ({ status }: OutreachMessage) => status === 'approved' || status === 'pending_review',
      );

    for (let round = 0; round < KILLS; round++) {
      const agentId = WRITERS[round % WRITERS.length];
      const accident =
        ACCIDENTS[BY_CHANCE ? Math.floor(Math.random() * ACCIDENTS.length) : round % ACCIDENTS.length];
      const messageIds = (BY_CHANCE ? ['a', 'b'] : ['a']).map((letter) => {
        const person = `p${round}${letter}`;
        people[agentId].push(person);
        // On LinkedIn, one of the two gets an invitation.
        const isInvited = agentId === 'linkedin' && letter === 'b';
        // Being introduced as 1st makes a person reachable by message; the invited one is left
        // out.
        if (!isInvited) linkedin.introduce(`${person}: ${person}, 1st | Freelancer`);
        const text = `Hello ${person}, how do you chase your unpaid invoices?`;
        return draft(agentId, person, text, isInvited ? 'connection_request' : undefined);
      });
      newDay();
      await app.ask('approveOutreach', { agentId, messageIds });
      await app.ask('sendOutreachAll', { agentId });
      await badMoment(letters[agentId].all);
      if (accident === 'kill') {
        await app.kill();
        app = await begin();
      } else if (accident === 'crash') {
        const browser = await connect();
        const session = await browserSession(browser);
        // A browser that crashes may never answer the command, so a rejection is ignored and the
        // wait is limited to one second.
        await Promise.race([session.send('Browser.crash').catch(() => {}), pause(1000)]);
        await browser.disconnect().catch(() => {});
      } else {
        // The application keeps running here and has to cope with up to 1.5 seconds without a
        // connection.
        connection.isLost = true;
        await pause(Math.random() * 1500);
        connection.isLost = false;
      }
    }

    // The user tries again until no message is waiting.
    await vi.waitFor(
      async () => {
        newDay();
        // A failed login is ignored, as the next attempt follows three seconds later. Comparing
        // texts with handle and lastError makes a failure name the messages that are stuck.
        await logIn().catch(() => {});
        for (const agentId of WRITERS) await app.ask('sendOutreachAll', { agentId });
        expect((await waiting()).map(({ handle, lastError }) => `${handle}: ${lastError}`)).toEqual([]);
      },
      { timeout: 280_000 + KILLS * 6000, interval: 3000 },
    );
    for (const agentId of WRITERS) {
      const invited = linkedin.invitations.map(({ to }) => to);
      // Letters and invitations are added up, so a person who got one of each would count as two.
      // The maximum must be exactly 1, which also proves that something arrived on each site.
      const received = people[agentId].map(
        (person) => letters[agentId].to(person).length + invited.filter((to) => to === person).length,
      );
      expect(Math.max(...received)).toBe(1);
      const { messages } = await app.ask('getOutreachQueue', { agentId });
      // Somebody may have received nothing, but only if the application admits doubt: two people
      // without a letter need at least two messages with a lastError.
      const unconfirmed = messages.filter(({ lastError }: OutreachMessage) => lastError).length;
      expect(received.filter((count) => count === 0).length).toBeLessThanOrEqual(unconfirmed);
    }
  },
  300_000 + KILLS * 30_000,
);
