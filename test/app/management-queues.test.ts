/*
 * Prepares posts, a message to a person and an e-mail in the stores, starts the application on
 * them, and then changes them through its local API while the window is open. After a change the
 * test polls the page until the new text shows up, without reloading it. It goes through the pages
 * for actions, the schedule and the outreach in turn, and later steps build on drafts that earlier
 * ones have changed.
 */
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openEmailStore } from '../../src/email/store/store.ts';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { client } from '../management/api.ts';
import { startApplication, TIMEOUT, temporaryUserData } from './application.ts';

const common = { personaName: 'Ada', onboardingComplete: true, twitterHandle: 'ada' };
const AGENTS = [
  { ...common, id: 'p', platform: 'twitter-post' },
  { ...common, id: 'm', platform: 'twitter-dm' },
  { ...common, id: 'e', platform: 'email-outreach', isOutreachProfile: true },
] as Agent[];
/** In the week that the calendar shows first. */
const TONIGHT = new Date().setHours(23, 59, 0, 0);

/**
 * Fills the stores before the application starts, and returns the ids that the two databases gave
 * out. The posts have the fixed ids 1 and 2, which the paths in the test use. In both databases
 * the prospect is stored before its draft, and both are closed before the application opens the
 * same directory.
 */
function drafted() {
  const post = { id: '1', type: 'post', content: 'A post.', context: {}, status: 'pending', generatedAt: 1 };
  const planned = { id: '2', type: 'post', content: 'Planned.', context: {}, scheduledAt: TONIGHT };
  const userDataDir = temporaryUserData({
    'flags.json': { hasSeenIntro: true },
    'config.json': { version: 2, agents: AGENTS, defaults: {} },
    'pending-backlog.json': { p: [post] },
    'scheduled-backlog.json': { p: [planned] },
  });
  const outreach = openOutreach(userDataDir);
  const platform = 'twitter-dm';
  outreach.upsertProspect({ handle: 'mila', platform });
  const message = outreach.insertDraft({ agentId: 'm', handle: 'mila', platform, draft: 'A message.' });
  outreach.close();
  const emails = openEmailStore(userDataDir);
  const campaignId = emails.createCampaign({ agentId: 'e', name: 'Cafés' });
  const prospectId = emails.upsertProspect({ email: 'bob@cafe.example', name: 'Bob' });
  const texts = { subject: 'Coffee', bodyText: 'An e-mail.' };
  const email = emails.insertDraft({ campaignId, agentId: 'e', prospectId, ...texts });
  emails.close();
  return { userDataDir, message, email };
}

test('changes that another program makes to the queues appear in the window at once', async () => {
  const { userDataDir, message, email } = drafted();
  const app = await startApplication({ userDataDir });
  await app.signIn();
  await app.ask('setMcpEnabled', true);
  // Retried, because the file that the client reads may appear some time after the API was
  // enabled.
  const ask = await vi.waitFor(() => client(join(userDataDir, 'tarvo-ai/mcp.json')), TIMEOUT);
  const show = (page: string) => app.page.locator(`nav button::-p-text(${page})`).click();
  // The texts of the matching elements are joined, so it does not matter which row shows a text or
  // in which order.
  const textOf = (selector: string) =>
    app.page.$$eval(selector, (all) => all.map((one) => one.textContent).join());
  const see = async (selector: string, ...texts: string[]) => {
    for (const text of texts) await expect.poll(() => textOf(selector), TIMEOUT).toContain(text);
  };
  const change = async (method: string, path: string, body?: object) =>
    expect(await ask(method, path, body)).toMatchObject({ ok: true });

  await show('Actions');
  await see('.queue-row', 'A post.', 'A message.');
  await change('PATCH', '/agents/p/backlog/pending/1', { content: 'A better post.' });
  await change('PATCH', `/outreach/dm/${message}`, { agentId: 'm', draft: 'A better message.' });
  await see('.queue-row', 'A better post.', 'A better message.');
  await change('POST', '/agents/p/post-drafts/save', { drafts: [{ content: 'From outside.' }] });
  await change('DELETE', '/agents/p/backlog/pending/1');
  await change('POST', `/outreach/dm/${message}/skip`, { agentId: 'm' });
  await see('.queue-row', 'From outside.', 'Skipped');
  // The new row alone would not prove that the deleted one is gone, so its absence is polled for
  // separately.
  await expect.poll(() => textOf('.queue-row'), TIMEOUT).not.toContain('better post');

  await show('Schedule');
  await see('[data-event="2"]', 'Planned.');
  await change('PATCH', '/agents/p/backlog/scheduled/2', { content: 'Rewritten.' });
  await see('[data-event="2"]', 'Rewritten.');

  await show('Outreach');
  await see('.campaign-card', 'Cafés');
  const campaign = { name: 'Bakers', goal: 'A call', audience: 'Bakers with a shop of their own' };
  await change('POST', '/email/campaigns', { campaign });
  await see('.campaign-card', 'Bakers');
  await app.page.locator('.campaign-card ::-p-text(Cafés)').click();
  await app.page.locator('[role="tab"]::-p-text(Review queue)').click();
  // Reads the field's value, because a textarea does not reflect later edits in its text content.
  const body = () => app.page.$eval('.campaign-workspace textarea', (field) => field.value);
  await expect.poll(body, TIMEOUT).toBe('An e-mail.');
  // The draft is open in the editor at this moment, and the editor has to take over the change
  // too.
  await change('PATCH', `/outreach/email/${email}`, { agentId: 'e', bodyText: 'A better e-mail.' });
  await expect.poll(body, TIMEOUT).toBe('A better e-mail.');
});
