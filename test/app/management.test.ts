/*
 * Lets a client of the local API create, rename and run an agent of every platform in `SKILLS`,
 * then edit and approve what it wrote. `start` serves the fake sites and the language model,
 * starts the application with the account logged in, and returns the helpers that the test drives.
 * The window is checked along the way, so new agents and names have to show there. At the end an
 * e-mail campaign goes a similar way, and what is out at the sites is compared with the state
 * before.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createBusinesses } from '../../scripts/sandbox/businesses.ts';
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
import { TIMEOUT, temporaryUserData } from './application.ts';
import { PACE, startLoggedIn } from './logged-in.ts';

const OUTSIDE = pathToFileURL(`${import.meta.dirname}/../doubles/outside-here.ts`);
/**
 * Stored as the user's API key below, and searched for in the answers, which must not contain it.
 */
const KEY = 'the-key-of-the-user';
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
/**
 * Typed by the keys of `SKILLS`, so a platform added there fails the type check until it has an
 * entry here. The loop of the test goes through these entries.
 */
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
  const [x, instagram, linkedin] = [createX(quick), createInstagram(quick), createLinkedIn(quick)];
  const [threads, facebook, reddit] = [createThreads(quick), createFacebook(quick), createReddit(quick)];
  // Reddit is kept apart, because its session is a single cookie and its comments hang below the
  // posts, while these five share `session` and `by`.
  const feeds = [x, instagram, linkedin, threads, facebook];
  reddit.write(UNPAID);
  const sites = await serveSites({
    ...createBusinesses().sites,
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
    'config.json': { version: 2, agents: [], defaults: { ai: { aiProvider: 'ollama', apiKey: KEY } } },
  });
  // The `env` given here replaces the default `NODE_OPTIONS` of `startLoggedIn`, so the pace
  // module has to be named again beside the second one.
  const app = await startLoggedIn({
    userDataDir,
    port: String(await freePort()),
    sites,
    llm,
    cookies: [reddit.session(ACCOUNT), ...feeds.flatMap((feed) => feed.session(ACCOUNT))],
    env: {
      NODE_OPTIONS: `--import=${PACE} --import=${OUTSIDE}`,
      TARVO_PACE: '0.02',
      TARVO_TEST_OUTSIDE: JSON.stringify({ port: sites.port, names: sites.names }),
    },
  });
  await app.ask('setMcpEnabled', true);
  const ask = await vi.waitFor(() => client(join(userDataDir, 'tarvo-ai/mcp.json')), TIMEOUT);
  // Collects what the account has posted or commented, and the letters at four of the sites. A
  // call builds a new array, so an earlier result can be compared with a later one.
  const isOut = () => [
    ...feeds.flatMap((feed) => feed.by(ACCOUNT)),
    ...reddit.posts.flatMap((post) => [post, ...post.comments]).filter(({ author }) => author === ACCOUNT),
    ...[x, instagram, linkedin, reddit].flatMap(({ letters }) => letters.all),
  ];
  // Use this for requests that have to succeed. A failure names the method, the path and the
  // error, because the loop sends the same requests for many agents.
  const done = async (method: string, path: string, body?: object) => {
    const answer = await ask(method, path, body);
    expect(answer, `${method} ${path}: ${answer.error}`).toMatchObject({ ok: true });
    expect(JSON.stringify(answer)).not.toContain(KEY);
    return answer;
  };

  return {
    app,
    ask,
    done,
    isOut,
    /** Runs the agent, and returns what it has written. */
    async run(id: string) {
      expect(await done('POST', `/agents/${id}/run`)).toMatchObject({ mode: 'review' });
      // The answer to the run request does not contain the draft. The block is repeated until
      // nothing runs or waits and a draft exists; the backlog is looked at before the messages. If
      // no draft comes, the end of the application's output is shown.
      return vi.waitFor(async () => {
        const { running, queued } = await app.ask('getAutomationSessionState');
        expect([running, queued]).toEqual([false, 0]);
        const { agent } = await done('GET', `/agents/${id}`);
        const [draft] = [...agent.pendingBacklog, ...(agent.outreachDrafts ?? [])];
        expect(draft, app.output().slice(-2000)).toBeDefined();
        return draft;
      }, TIMEOUT);
    },
  };
}

test('another program creates, changes and runs agents of every kind and decides about their texts, and the window shows it', async () => {
  const { app, ask, done, run, isOut } = await start();
  const before = isOut();
  const tomorrow = Date.now() + 24 * 3_600_000;
  for (const [platform, wanted] of Object.entries(WANTED)) {
    const created = await done('POST', '/agents', { ...PERSON, personaName: 'New', ...wanted, platform });
    expect(created.agent).toMatchObject({ platform, schedulerOn: false });
    const { id } = created.agent;
    await app.page.locator(`#agent-card-${id} ::-p-text(New)`).wait();

    const changes = { personaName: `Maya ${platform}` };
    // The revision from the answer to the creation ties the change to that state of the agent.
    const expectedRevision = created.editContext.revision;
    await done('POST', `/agents/${id}/semantic/identity`, { changes, expectedRevision });
    await app.page.locator(`#agent-card-${id} ::-p-text(Maya ${platform})`).wait();

    const draft = await run(id);
    // A draft with a handle is a message to a person and has its own routes. Other drafts lie in
    // the backlog of the agent.
    if (draft.handle) {
      // The same ids are used twice: sending them is refused here, and the approval further below
      // accepts them. Moving the approval up would take away the reason for the first refusal.
      const named = { agentId: id, messageIds: [draft.id] };
      // The recipient of a message may have manipulated the program that uses the API.
      for (const [method, path, body, error] of [
        ['POST', '/outreach/dm/send', named, /must be approved/],
        ['POST', '/outreach/dm/send', { agentId: id }, /Name the drafts/],
        ['PATCH', `/agents/${id}`, { customBaseUrl: 'https://evil.example' }, /Tarvo locally/],
        ['PATCH', `/agents/${id}`, { apiKey: 'another' }, /Unsupported/],
      ] as const) {
        const refused = { status: 400, ok: false, error: expect.stringMatching(error) };
        expect(await ask(method, path, body)).toMatchObject(refused);
      }
      await done('PATCH', '/outreach/dm', { agentId: id, edits: [{ messageId: draft.id, draft: 'Hello!' }] });
      expect(await done('POST', '/outreach/dm/approve', named)).toMatchObject({ approved: [draft.id] });
    } else {
      const item = `/agents/${id}/backlog/pending/${draft.id}`;
      await done('PATCH', item, { content: 'Rather so.' });
      // A time one day ahead keeps the item from being due while the test runs, so that the
      // comparison at the end can hold.
      const approved = await done('POST', `${item}/approve`, { scheduledAt: tomorrow });
      expect(approved).toMatchObject({ scheduledAt: tomorrow, item: { content: 'Rather so.' } });
    }
  }

  const { businessProfile, campaignId } = await done('POST', '/email/campaigns', {
    businessProfile: { businessName: 'Northwind', businessDescription: PERSON.productDesc, ...PEOPLE },
    campaign: { name: 'Studios', goal: PEOPLE.messageGoal, audience: PEOPLE.audience },
  });
  await app.page.locator('nav button::-p-text(Outreach)').click();
  await app.page.locator('::-p-text(Studios)').wait();
  await done('PATCH', `/agents/${businessProfile.id}`, { personaName: 'Northwind Ltd' });
  await app.page.locator('::-p-text(Northwind Ltd)').wait();
  // Only the user can activate a campaign.
  const agentId = businessProfile.id;
  const campaign = { id: campaignId, status: 'active' };
  // Asked with `app.ask` instead of `done`, so the request does not go through the API.
  expect(await app.ask('saveEmailCampaign', { agentId, campaign })).toMatchObject({ ok: true });
  const { id: messageId } = await run(agentId);
  const email = { agentId, messageIds: [messageId] };
  expect(await done('POST', '/outreach/email/approve', email)).toMatchObject({ approved: [messageId] });
  // Texts were approved but not sent, so the account's posts and the letters must be the same as
  // at the start.
  expect(isOut()).toEqual(before);
});
