// The e-mail agent finds businesses in all its sources, in the world of the sandbox.

import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { createBusinesses } from '../../scripts/sandbox/businesses.ts';
import { emailAgents } from '../../scripts/sandbox/email.ts';
import { answer } from '../../scripts/sandbox/model.ts';
import type { EmailQueueItem, OnboardingConfig } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { serveSites } from '../doubles/sites.ts';
import { noonZone, temporaryUserData } from './application.ts';
import { PACE, startLoggedIn } from './logged-in.ts';

/**
 * Node loads this module before the program through --import, which takes a URL, so the path is
 * converted to one.
 */
const OUTSIDE = pathToFileURL(`${import.meta.dirname}/../doubles/outside-here.ts`);

test('the set-up finds a first person, and all sources lead to others whose address accepts mail', async () => {
  const sites = await serveSites(createBusinesses().sites);
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const [agent] = emailAgents({ onboardingComplete: true, aiProvider: 'ollama' });
  const agentId = agent.id;
  const secrets = { available: false, seal: String, open: String };
  // Written before the start, so that the application finds the agent in its data folder.
  createStore({ userDataDir, secrets }).saveAgents([agent]);
  const { ask, page, output } = await startLoggedIn({
    userDataDir,
    port: String(await freePort()),
    sites,
    llm,
    cookies: [],
    env: {
      NODE_OPTIONS: `--import=${PACE} --import=${OUTSIDE}`,
      TARVO_PACE: '0.01',
      // At night, the agent would start automatically.
      TZ: noonZone(),
      TARVO_TEST_OUTSIDE: JSON.stringify({ port: sites.port, names: sites.names }),
    },
  });

  await page.locator('#btn-add-agent').click();
  // When a page loads, it ends any trial that is running.
  await page.locator('#btn-switch-manual').wait();
  // The trial may search only one source, which makes its result predictable: the person from
  // hacker-news. The runs further down use the stored agent, with the sources it was saved with.
  const ob = { ...agent, agentId, discoverySources: ['hacker-news'] } as unknown as OnboardingConfig;
  const { ok, message, campaignId } = await ask('findTrialEmailProspect', ob);
  expect([ok, message?.to.email, message?.status]).toEqual([true, 'wim@paperboat.example', 'pending_review']);
  // Writing the text again must keep the message. In the list below, this person still appears
  // once.
  expect(await ask('regenTrialEmail', { ob, messageId: message.id })).toMatchObject({ ok: true });

  const drafts = async (): Promise<EmailQueueItem[]> =>
    (await ask('getEmailQueue', { agentId, campaignId })).messages;
  // Each run is awaited before the next begins. Together, the four have to add five messages to
  // the one from the trial, so a single run may bring more than one.
  for (let run = 0; run < 4; run++) {
    expect(await ask('runNow', { agentId, waitUntilComplete: true })).toEqual({ ok: true });
  }
  // The order in which people are found does not matter. Without a comparator, sort compares each
  // row as text joined by commas, so the rows are ordered by source and then by address.
  expect(
    (await drafts()).map(({ source, to, emailMethod }) => [source, to.email, emailMethod]).sort(),
  ).toEqual([
    ['github', 'sam@stampwerk.example', 'scraped'],
    ['google-local', 'j.mueller@formwerk.example', 'scraped'],
    ['google-local', 'nora.finch@kestrelfinch.example', 'mailto'],
    ['google-local', 'tom@lumenworks.example', 'pattern-name'],
    ['hacker-news', 'wim@paperboat.example', 'scraped'],
    ['product-hunt', 'lea@inkpot.example', 'pattern-name'],
  ]);
  // An error of the agent may show only in the log, even when the list is complete.
  expect(output()).not.toContain('Agent error');
});
