/*
 * Takes an outreach campaign through its life in the running application: set-up, launch, and a
 * change asked for in the chat. The site, language model, mail server and keyring are doubles that
 * run beside it. The mailbox is saved through `ask`; after that the page is driven as a user would
 * drive it, and `ask` serves to read back what was stored. Each wait for a text on the page
 * therefore also marks the moment from which the stored campaign may be read.
 */
import { expect, onTestFinished, test } from 'vitest';
import { answerForCampaigns } from '../../scripts/sandbox/campaigns.ts';
import { answerInterview, NORTHWIND, northwindSite } from '../doubles/interview.ts';
import { startKeyring } from '../doubles/keyring.ts';
import { startLlm } from '../doubles/llm.ts';
import { startMailServer } from '../doubles/mail/mail.ts';
import { freePort } from '../doubles/port.ts';
import { serveSites } from '../doubles/sites.ts';
import { temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';

test("a first campaign is created from a product's address, and then changed with one sentence", async () => {
  const sites = await serveSites({ [NORTHWIND]: northwindSite });
  onTestFinished(sites.close);
  // The first answer that is not null or undefined wins: campaign requests, then the interview.
  // 'Fine.' keeps a request that neither recognises from going unanswered.
  const llm = await startLlm((request) => answerForCampaigns(request) ?? answerInterview(request) ?? 'Fine.');
  onTestFinished(llm.close);
  const mail = await startMailServer();
  onTestFinished(mail.close);
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  const { page, ask } = await startLoggedIn({
    userDataDir: temporaryUserData({ 'flags.json': { hasSeenIntro: true } }),
    port: String(await freePort()),
    sites,
    llm,
    cookies: [],
    env: { ...keyring.env, NODE_EXTRA_CA_CERTS: mail.certificateFile },
  });
  const click = (selector: string) => page.locator(selector).click();
  const fill = (selector: string, text: string) => page.locator(selector).fill(text);
  // Doubles as an assertion, because a locator's `wait` rejects if the text does not appear in
  // time.
  const shows = (selector: string, text: string) => page.locator(`${selector} ::-p-text(${text})`).wait();
  const account = {
    fromName: 'Maya',
    fromEmail: `maya@${NORTHWIND}`,
    physicalAddress: 'Harbour 12',
    smtpHost: mail.host,
    smtpPort: mail.ports.smtps,
    smtpSecure: true,
    username: `maya@${NORTHWIND}`,
  };
  expect(await ask('saveEmailAccount', { account, password: mail.password })).toMatchObject({ ok: true });

  await click('nav ::-p-text(Outreach)');
  await click('button::-p-text(Set up profile)');
  await fill('#site-address', NORTHWIND);
  await click('button::-p-text(Analyze website)');
  await page.locator('#profile-businessDescription').wait();
  await click('button::-p-text(Save Business Profile)');
  await shows('.profile-card', 'Northwind');

  await click('button:enabled::-p-text(Create campaign)');
  await click('.campaign-paths ::-p-text(Find prospects on the web)');
  await fill('#wizard-name', 'Studios in Bavaria');
  await fill('#wizard-goal', 'Show studio owners their own late invoices.');
  // The label names the step that comes next, so a click waits until the wizard has got that far
  // and cannot press the button of the step before.
  const next = (label: string) => click(`#campaign-wizard footer button:enabled::-p-text(${label})`);
  await next('Build audience plan');
  await next('Set up sequence');
  await next('Choose sending schedule');
  await next('Review campaign');
  await shows('#campaign-wizard', 'Google business search, Product Hunt');
  await next('Launch campaign');
  await shows('.campaign-head', 'Studios in Bavaria');

  const [profile] = await ask('getAgents');
  // Asks again on every call, so the same helper gives the state before and after the change.
  const stored = async () => (await ask('listEmailCampaigns', { agentId: profile.id })).campaigns[0];
  const steps = async () =>
    (await stored()).steps.map((step: { wait_days: number; prompt_hint: string }) => [
      step.wait_days,
      step.prompt_hint,
    ]);
  expect(await stored()).toMatchObject({
    status: 'active',
    contextSnapshot: { businessName: 'Northwind' },
    settings: { messageGoal: 'Show studio owners their own late invoices.', dailyProspectQuota: 10 },
  });
  expect((await steps()).map(([days]: [number]) => days)).toEqual([0, 3, 7]);

  await click('.campaign-head [aria-label="Manage campaign"]');
  await click('[role="menuitem"]::-p-text(Edit with AI)');
  await fill('.chat-input textarea', 'One follow-up is enough, after 5 days.');
  await click('.chat-input .primary');
  await shows('.chat-card', 'Proposed campaign change');
  // Read once the proposal is on the page, so a change made too early would already show here.
  expect(await steps(), 'nothing changes before it is taken').toHaveLength(3);
  await click('.chat-card .primary');
  await shows('.chat-card', '✓ Applied');
  // "One follow-up, after 5 days" turns waits of 0, 3 and 7 days into 0 and 5: the first e-mail
  // stays, and a single follow-up remains.
  expect(await steps()).toEqual([
    [0, 'initial cold email'],
    [5, 'ask how many of their invoices are open right now'],
  ]);
});
