import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { answer } from '../../scripts/sandbox/model.ts';
import { UNPAID } from '../../scripts/sandbox/unpaid.ts';
import type { SKILLS } from '../../src/shared/shared.ts';
import { createFacebook } from '../doubles/facebook/facebook.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { NORTHWIND, northwindSite } from '../doubles/interview.ts';
import { createLinkedIn } from '../doubles/linkedin/linkedin.ts';
import { startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { serveSites } from '../doubles/sites.ts';
import { createThreads } from '../doubles/threads/threads.ts';
import { createX } from '../doubles/x/x.ts';
import { client } from '../management/api.ts';
import { PATIENCE, temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';

const ACCOUNT = 'maya_builds';
const PERSON = {
  personaBio: 'Runs Northwind. Was a freelance designer for nine years and waited for most of the invoices.',
  productDesc: 'Northwind tells freelancers which invoices will be late, and asks for the money politely.',
  platformHandle: ACCOUNT,
};
const PEOPLE = {
  productUrl: NORTHWIND,
  audience: 'Freelancers and small studios who wait for their money',
  messageGoal: 'Get them curious enough to try it',
};
const WORDS = ['invoices', 'clients', 'getting paid'];
const WANTED: Record<keyof typeof SKILLS, object> = {
  'twitter-post': { topics: WORDS },
  'twitter-reply': { searchTerms: WORDS },
  'twitter-dm': { ...PEOPLE, searchTerms: WORDS },
  'threads-post': { topics: WORDS },
  'threads-reply': { searchTerms: WORDS },
  instagram: { hashtags: ['freelance', 'invoices', 'smallbusiness'] },
  'instagram-dm': { ...PEOPLE, searchTerms: WORDS },
  facebook: { searchTerms: WORDS },
  'linkedin-post': { topics: WORDS },
  'linkedin-comment': { searchTerms: ['client', 'invoice'] },
  'linkedin-outreach': { ...PEOPLE, searchTerms: WORDS, linkedinPremium: true },
  'reddit-post': { communities: ['SaaS', 'freelance'], searchTerms: WORDS },
  'reddit-reply': { communities: ['SaaS', 'freelance'], searchTerms: WORDS },
  'reddit-dm': { ...PEOPLE, communities: ['freelance'] },
};

async function start() {
  const quick = { thinks: 30 };
  const feeds = [
    createX(quick),
    createThreads(quick),
    createInstagram(quick),
    createLinkedIn(quick),
    createFacebook(quick),
  ];
  const [x, threads, instagram, linkedin, facebook] = feeds;
  const reddit = createReddit(quick);
  reddit.write(UNPAID);
  const sites = await serveSites({
    'reddit.com': reddit.site,
    'x.com': x.site,
    'threads.com': threads.site,
    'instagram.com': instagram.site,
    'linkedin.com': linkedin.site,
    'facebook.com': facebook.site,
    [NORTHWIND]: northwindSite,
  });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({
    'flags.json': { hasSeenIntro: true },
    'config.json': { version: 2, agents: [], defaults: { ai: { aiProvider: 'ollama' } } },
  });
  const cookies = [reddit.session(ACCOUNT), ...feeds.flatMap((feed) => feed.session(ACCOUNT))];
  const app = await startLoggedIn({
    userDataDir,
    port: String(await freePort()),
    sites,
    llm,
    cookies,
    env: { TARVO_PACE: '0.02' },
  });
  await app.ask('setMcpEnabled', true);
  const file = join(userDataDir, 'tarvo-ai/mcp.json');
  const ask = await vi.waitFor(() => client(file), PATIENCE);
  const isOut = () => feeds.flatMap((feed) => feed.by(ACCOUNT));
  return { app, ask, isOut };
}

test('another program creates, changes and runs an agent of every kind, and the window shows it at once', async () => {
  const { app, ask, isOut } = await start();
  const before = isOut();
  for (const [platform, wanted] of Object.entries(WANTED)) {
    const created = await ask('POST', '/agents', { ...PERSON, personaName: 'New', ...wanted, platform });
    expect(created, created.error).toMatchObject({ ok: true, agent: { platform, schedulerOn: false } });
    const { id } = created.agent;
    await app.page.locator(`#agent-card-${id} ::-p-text(New)`).wait();

    const changes = { personaName: `Maya ${platform}` };
    const expectedRevision = created.editContext.revision;
    const edited = await ask('POST', `/agents/${id}/semantic/identity`, { changes, expectedRevision });
    expect(edited, edited.error).toMatchObject({ ok: true, changed: ['personaName'] });
    await app.page.locator(`#agent-card-${id} ::-p-text(Maya ${platform})`).wait();

    expect(await ask('POST', `/agents/${id}/run`)).toMatchObject({ ok: true, mode: 'review' });
    const drafts = await vi.waitFor(async () => {
      const { running, queued } = await app.ask('getAutomationSessionState');
      expect([running, queued]).toEqual([false, 0]);
      const { agent } = await ask('GET', `/agents/${id}`);
      return [...agent.pendingBacklog, ...(agent.outreachDrafts ?? [])];
    }, PATIENCE);
    expect(drafts, `${platform} has written nothing:\n${app.output().slice(-2000)}`).not.toEqual([]);
  }
  expect(isOut()).toEqual(before);
});
