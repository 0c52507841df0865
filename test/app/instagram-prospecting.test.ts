/*
 * Finds people on a double of Instagram, drafts to them and sends, with a scripted language model
 * writing the texts. The sites, the model, the port and the user data are set up once, and the
 * application can then be started on them repeatedly, so what it knows after a kill must come from
 * the disk. One test restarts it between finding and sending, and checks that nobody is drafted to
 * twice and that the daily limit holds. The other goes from the set-up to a person who writes
 * first.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, OnboardingConfig, OutreachMessage } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { serveSites } from '../doubles/sites.ts';
import { temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';
import { messageIn } from './messages.ts';

const NAMES = ['pia', 'ines', 'mila', 'otto'];

const answer: Answerer = ({ user }) => {
  const person = /^Instagram: @(\w+)$/m.exec(user)?.[1];
  if (user.endsWith('Score this prospect.')) {
    return '{"score": 81, "reasoning": "Waits for money.", "primaryHook": "94 days"}';
  }
  return user.includes('Write the reply.')
    ? 'Never on a Friday. When do yours go out?'
    : `94 days, ${person}? Did they ever say why?`;
};

async function prepare() {
  // Each name gets one post with the hashtag the agent searches for: pia's is 1 hour old and about
  // client number 0, otto's is 4 hours old and about client number 3.
  const instagram = createInstagram({
    thinks: 30,
    people: NAMES.map((name) => `${name}, 90 followers: Draws for a living.`).join('\n'),
    conversations: NAMES.map(
      (name, at) => `- ${name}, ${at + 1}h ago: Client number ${at} paid after 94 days. #freelance`,
    ).join('\n'),
  });
  const sites = await serveSites({ 'instagram.com': instagram.site });
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  // The scheduler is on, but 1e9 ms puts the next run more than eleven days ahead, so the runs in
  // these tests are those asked for.
  const finder = {
    id: 'finder',
    platform: 'instagram-dm',
    personaName: 'Ada',
    instagramHandle: 'ada',
    onboardingComplete: true,
    schedulerOn: true,
    nextRunAt: Date.now() + 1e9,
    aiProvider: 'ollama',
    productDesc: 'Asks late clients for the money.',
    productUrl: 'https://northwind.example/',
    icpDescription: 'Freelancers with late clients.',
    dmKeywords: ['freelance'],
    dailyProspectGoal: 2,
  };
  // The copy keeps the handle ada, so both agents work with one account. Its limit of 12 pages is
  // therefore measured against what the first agent has loaded as well.
  const other = { ...finder, id: 'other', personaName: 'Otto', maxPagesPerDay: 12 };
  const store = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  store.saveAgents([finder, other] as Agent[]);
  // Picked once and outside start, so that a restarted application gets the same port.
  const port = String(await freePort());

  // The helpers returned here are bound to the process just started. After a kill, a test must use
  // those of the next start, which is why the first test reassigns app and looks it up at each
  // poll.
  async function start() {
    const app = await startLoggedIn({
      userDataDir,
      port,
      sites,
      llm,
      cookies: instagram.session('ada'),
      env: { TARVO_PACE: '0.02' },
    });
    const drafts = async (agentId = 'finder'): Promise<OutreachMessage[]> =>
      (await app.ask('getOutreachQueue', { agentId })).messages;
    const find = (agentId = 'finder') => app.ask('findProspectsNow', { agentId, count: 2 });
    return { ...app, drafts, find };
  }
  return { instagram, finder, start };
}

test('people on Instagram are found, drafted to and written to only once, whatever is restarted', async () => {
  const { instagram, start } = await prepare();
  let app = await start();
  const drafted = (count: number) =>
    vi.waitFor(async () => expect(await app.drafts()).toHaveLength(count), { timeout: 280_000 });
  await app.find();
  await drafted(2);
  await app.kill();
  app = await start();
  // The second search, after the kill, has to pass over the two people already drafted to. Four
  // drafts with four different names prove it; a repeated person would make the lists differ.
  await app.find();
  await drafted(4);
  const messages = await app.drafts();
  expect(messages.map(({ handle }) => handle).sort()).toEqual(NAMES.toSorted());
  // Drafting alone sends nothing; letters go out only after the approval below.
  expect(instagram.letters.all).toEqual([]);

  // The account has loaded more pages today than the limit of this agent allows.
  await app.ask('runNow', { agentId: 'other', waitUntilComplete: true });
  expect(await app.drafts('other')).toEqual([]);

  const ids = messages.map(({ id }) => id);
  await app.ask('approveOutreach', { agentId: 'finder', messageIds: ids });
  await app.ask('sendOutreachAll', { agentId: 'finder' });
  await vi.waitFor(
    async () => {
      const states = (await app.drafts()).map(({ status }) => status).sort();
      // Two messages a day is the user's own limit.
      expect(states).toEqual(['approved', 'approved', 'sent', 'sent']);
    },
    { timeout: 280_000 },
  );
  await app.kill();
  app = await start();
  // The two messages left over are queued again, but the count of the day has outlived the
  // restart. No sends remain, and the number of letters stays at two.
  expect(await app.ask('sendOutreachAll', { agentId: 'finder' })).toEqual({ ok: true, queued: 2 });
  await vi.waitFor(
    async () => expect((await app.ask('getOutreachStats', { agentId: 'finder' })).remainingSends).toBe(0),
    { timeout: 280_000 },
  );
  expect(instagram.letters.all).toHaveLength(2);
});

test('an Instagram agent finds its first person during the set-up; people who have written meanwhile get an answer', async () => {
  const { instagram, finder, start } = await prepare();
  const { ask } = await start();
  const ob = { ...finder, agentId: 'finder' } as unknown as OnboardingConfig;
  const found = await ask('findTrialDmProspect', ob);
  expect(found).toMatchObject({ ok: true, message: { score: 81, draft: expect.stringMatching(/^94 days/) } });
  const { message } = found as { message: OutreachMessage };
  expect(await ask('regenTrialDm', { ob, messageId: message.id })).toMatchObject({ ok: true });

  // The person writes before the first message goes out. Sending must then not deliver the old
  // draft: the same message returns for review as a dm_reply with a new text.
  instagram.letters.write(message.handle, 'ada', 'Do you write reminders on Fridays?');
  const send = () => ask('sendOutreachNow', { agentId: 'finder', messageId: message.id });
  await ask('approveOutreach', { agentId: 'finder', messageId: message.id });
  await send();
  const draft = await messageIn(ask, message.id, 'pending_review');
  expect(draft).toMatchObject({ actionType: 'dm_reply', draft: 'Never on a Friday. When do yours go out?' });
  // Polled separately, so the test does not depend on lastError being set together with the
  // status.
  await vi.waitFor(async () =>
    expect((await messageIn(ask, message.id, 'pending_review')).lastError).toBeTruthy(),
  );
  await ask('approveOutreach', { agentId: 'finder', messageId: message.id });
  await send();
  await messageIn(ask, message.id, 'sent');
  // The reply is the only letter; the first draft was never delivered.
  expect(instagram.letters.to(message.handle)).toEqual(['Never on a Friday. When do yours go out?']);
});
