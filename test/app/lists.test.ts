// A list is imported as the user has it, and is processed completely even if the application crashes in
// between. `ROWS=2000 KILLS=20 npm test -- test/app/lists` tries longer lists and more crashes.

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openEmailStore } from '../../src/email/email.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startLlm } from '../doubles/llm.ts';
import { MAILBOX } from '../email/store/mailbox.ts';
import { startApplication, TIMEOUT, temporaryUserData } from './application.ts';
import { PACE } from './logged-in.ts';

/**
 * Use a multiple of 20. The expected counts divide ROWS by 20, so 50 rows would expect 2.5
 * duplicates and could not pass. An empty variable falls back to the default like an unset one.
 */
const ROWS = Number(process.env.ROWS || 40);
const KILLS = Number(process.env.KILLS || 2);
const AGENT: Agent = {
  id: 'shop',
  personaName: 'Shop',
  platform: 'email-outreach',
  icpDescription: 'Everybody',
  isOutreachProfile: true,
};

test(
  `a list of ${ROWS} rows is processed completely although the application is killed ${KILLS} times`,
  async () => {
    const llm = await startLlm(({ user }) =>
      user.includes('Score this prospect')
        ? '{"score": 80, "reasoning": "Drinks coffee."}'
        : '{"subject": "Coffee at noon", "body": "Hi there,\\n\\nyou asked for coffee at noon. Who brews yours today?"}',
    );
    onTestFinished(() => llm.close());
    const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
    const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
    store.saveAgents([AGENT]);
    store.saveDefaults({ ai: { aiProvider: 'ollama', ollamaModel: 'qwen3:14b' } });
    const before = openEmailStore(userDataDir);
    before.setAccountVerified(before.saveAccount(MAILBOX));
    before.close();
    // Used for the first start and after each kill. The directory stays the same, so a new process
    // finds what the killed one had stored.
    const start = async () => {
      const app = await startApplication({
        userDataDir,
        env: { TARVO_PROVIDERS_URL: llm.url, NODE_OPTIONS: `--import=${PACE}`, TARVO_PACE: '0.0001' },
      });
      await app.signIn();
      return app;
    };

    let app = await start();
    const file = join(userDataDir, 'Café-Liste.csv');
    // Some people are in the list twice, have no name, or have an invalid address.
    const rows = Array.from({ length: ROWS }, (_, index) => {
      // In every 20 rows, one repeats the address of the row before it, as row 39 becomes person
      // 38. Row 25 gets the host `gmx`, which has no dot, and row 30 has no name but still counts
      // as drafted.
      const person = index % 20 === 19 ? index - 1 : index;
      const [name, host] = [index % 20 === 10 ? '' : `Zoë ${person}`, index % 20 === 5 ? 'gmx' : 'gmx.net'];
      return `"${name}";"zoe${person}@${host}";"trinkt ""viel"" Kaffee;\r\nmittags"`;
    });
    // Latin-1 stores `ë` as the single byte EB, which is not valid UTF-8 at this place. The notes
    // add semicolons, doubled quotes and line breaks inside quoted fields, which plain splitting
    // at separators would tear apart.
    writeFileSync(file, Buffer.from(`Name;E-Mail;Notiz\r\n${rows.join('\r\n')}`, 'latin1'));
    const { page } = app;
    await page.locator('nav button::-p-text(Outreach)').click();
    await page.locator('button::-p-text(Create campaign)').click();
    await page.locator('.campaign-paths button::-p-text(Upload an existing list)').click();
    // Start waiting before the click, or the chooser could open unnoticed.
    const chooser = page.waitForFileChooser();
    await page.locator('#list-import button::-p-text(Choose CSV file…)').click();
    await (await chooser).accept([file]);
    await page.locator('#list-import button::-p-text(Continue)').click();
    await page.locator('#import-personalize').click();
    await page.locator('#list-import button::-p-text(Import & personalize)').click();
    await page.locator('.list-card').wait();

    // This connection belongs to the test, so it outlives the kills.
    const db = openEmailStore(userDataDir, { readOnly: true });
    onTestFinished(db.close);
    const [{ id: campaignId }] = db.listCampaigns(AGENT.id);
    const scope = { agentId: AGENT.id, campaignId };
    const counts = () => db.listRowFunnel(campaignId).byStatus;
    for (let kill = 0; kill < KILLS; kill++) {
      const { drafted = 0 } = counts();
      // With 40 rows and 2 kills, `more` lies between 1 and about 14.3, so at least two new drafts
      // are needed before a kill. The wait also ends when no row is pending, since the list may be
      // done before the last kill.
      const more = 1 + (Math.random() * ROWS) / (KILLS + 1);
      await vi.waitUntil(() => (counts().drafted ?? 0) > drafted + more || !counts().pending, TIMEOUT);
      await pause(Math.random() * 500);
      await app.kill();
      app = await start();
      await app.ask('emailListProcess', scope);
    }
    await vi.waitUntil(() => !counts().pending && !counts().processing, {
      timeout: 280_000 + ROWS * 1000,
      interval: 200,
    });

    // Each row has its own draft, or a reason why it has none.
    const twentieths = ROWS / 20;
    // For 40 rows this is 36 drafted, 2 duplicates and 2 without a domain. A row left in another
    // status would add a key and fail the comparison.
    expect(counts()).toEqual({
      drafted: ROWS - 2 * twentieths,
      duplicate: twentieths,
      no_domain: twentieths,
    });
    const drafts = db
      .getDb()
      .all<{ id: string; email: string }>(
        'SELECT m.id, p.email FROM messages m JOIN prospects p ON p.id = m.prospect_id',
      );
    // A person drafted a second time after a restart would make the set smaller than the list.
    expect(new Set(drafts.map(({ email }) => email)).size).toBe(drafts.length);
    const told = db
      .getDb()
      .all<{ message_id: string }>(`SELECT message_id FROM list_rows WHERE status = 'drafted'`)
      .map(({ message_id: id }) => id);
    // Compared in both directions: a draft that no row knows fails as much as a row whose draft is
    // missing.
    expect(new Set(told)).toEqual(new Set(drafts.map(({ id }) => id)));

    // The user can correct a row where the list is shown.
    const shown = app.page;
    await shown.locator('nav button::-p-text(Outreach)').click();
    await shown.locator('.campaign-card .open').click();
    await shown.locator('.campaign-workspace [role=tab]::-p-text(Prospects)').click();
    await shown.locator('.list-card .counts button::-p-text(no website)').click();
    await shown.locator('.list-rows input').fill('coffee.example');
    await shown.keyboard.press('Enter');
    // One row was corrected, so 2 becomes 1. With 20 rows the last one goes and the status may be
    // absent, hence `?? 0`.
    await vi.waitUntil(() => (counts().no_domain ?? 0) === twentieths - 1 && !counts().processing, TIMEOUT);
  },
  300_000 + KILLS * 60_000 + ROWS * 1000,
);
