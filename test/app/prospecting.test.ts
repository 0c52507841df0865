/*
 * Tests prospecting on X, from the search for people to the direct message, with the application
 * running against doubles of the site and of the model. `start` stores two linked agents, launches
 * the application logged in as ada, and returns helpers to run the finder and to bring waiting
 * times to an end. The tests drive everything through `ask`, then compare the queue with
 * `x.letters`, which shows what was really sent.
 */
import { expect, onTestFinished, test } from 'vitest';
import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent, OnboardingConfig, OutreachMessage } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { serveSites } from '../doubles/sites.ts';
import { createX } from '../doubles/x/x.ts';
import { temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';
import { messageIn } from './messages.ts';

/**
 * Only ines is marked `reserved, friendly`, and hers is the relationship that the first test
 * follows from waiting for a follow back to being ready.
 */
const PEOPLE = `
- pia (Pia Lund), 5120 followers, in Malmö: Freelance designer for clinics.
- ines (Inês Duarte), 720 followers, reserved, friendly: Freelance illustrator with slow clients.
`;
const POSTS = `
- pia, 5h ago: A client paid my invoice after 94 days today. I have framed the bank statement.
- ines, 9h ago: I drew a sad otter next to a second reminder, and they paid within the hour.
`;

/**
 * Shared by the tests here, so that no two DM texts are equal: the first ends in `(1)`, the next
 * in `(2)`. The check for a rewritten draft depends on this.
 */
let drafts = 0;
/**
 * Tells the kinds of request apart by phrases in the prompt, and the first match wins. A prompt
 * that matches none gets the otter text, which is the public reply that the first test expects
 * from ada.
 */
const answer: Answerer = ({ system, user }) => {
  if (system.includes('You shortlist')) return '{"keep": []}';
  if (user.endsWith('Score this prospect.')) return '{"score": 81, "reasoning": "Waits for money."}';
  if (user.includes('Write the DM.')) return `Did they ever say why it took so long? (${++drafts})`;
  if (user.includes('relevanceConfirmed')) {
    return '{"pick": 0, "reason": "Late.", "relevanceConfirmed": true, "evidence": "second reminder"}';
  }
  return '{"reply": "The otter deserves a third letter.", "reason": ""}';
};

async function start() {
  const x = createX({ conversations: POSTS, people: PEOPLE, thinks: 30 });
  const sites = await serveSites({ 'x.com': x.site });
  // Registered as soon as the server runs, so that it is closed even if a later step of the set-up
  // fails.
  onTestFinished(sites.close);
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const common = {
    personaName: 'Ada',
    twitterHandle: 'ada',
    onboardingComplete: true,
    schedulerOn: true,
    aiProvider: 'ollama',
    approvalMode: 'auto',
    productDesc: 'Asks late clients for the money.',
  };
  const finder = {
    ...common,
    id: 'finder',
    platform: 'twitter-dm',
    dmKeywords: ['freelance'],
    icpDescription: 'Freelancers with late clients.',
    icpProfile: { expandedDescription: 'Freelancers.' },
    engageBeforeMessaging: true,
    followQualifiedProspects: true,
    linkedTwitterReplyAgentId: 'replier',
  };
  // The finder refers to the second agent by `linkedTwitterReplyAgentId`, so the id `replier` has
  // to be the same in both places.
  const agents = [finder, { ...common, id: 'replier', platform: 'twitter-reply' }] as Agent[];
  // `String` returns a text unchanged, so sealing and opening have no effect here.
  const secrets = { available: false, seal: String, open: String };
  createStore({ userDataDir, secrets }).saveAgents(agents);
  const port = String(await freePort());
  const app = await startLoggedIn({
    userDataDir,
    port,
    sites,
    llm,
    cookies: x.session('ada'),
    env: { TARVO_PACE: '0.02' },
  });
  return {
    ...app,
    x,
    finder,
    /** Pretends that a day has passed since the last contact with the people on X. */
    aDayLater() {
      // Opens the same database as the running application and moves both times to the distant
      // past, so they are due at once. Rows without a planned check keep their NULL, for otherwise
      // they would get a check that nobody planned.
      const outreach = openOutreach(userDataDir);
      outreach.getDb().run('UPDATE x_relationship_dispatch SET next_at = 0');
      outreach.getDb().run('UPDATE x_relationships SET next_check = 1 WHERE next_check IS NOT NULL');
      outreach.close();
    },
    run: () => app.ask('runNow', { agentId: 'finder', waitUntilComplete: true }),
  };
}

test("people are found, drafted to, followed first if necessary, and written to after the user's approval", async () => {
  const { ask, run, x, aDayLater, output } = await start();
  expect(await run()).toEqual({ ok: true });
  const { messages }: { messages: OutreachMessage[] } = await ask('getOutreachQueue', { agentId: 'finder' });
  expect(messages.map(({ handle, status }) => `${handle}: ${status}`).sort()).toEqual([
    'ines: pending_review',
    'pia: pending_review',
  ]);
  // The check above has already shown that ines is in the queue, so the 0 only satisfies the type.
  const toInes = messages.find(({ handle }) => handle === 'ines')?.id ?? 0;

  // Each run takes the relationship one step further, while the draft itself remains
  // `pending_review` both times.
  for (const state of ['waiting_for_follow_back', 'ready']) {
    aDayLater();
    expect(await run()).toEqual({ ok: true });
    const message = await messageIn(ask, toInes, 'pending_review');
    expect(message.relationship).toMatchObject({ state });
  }
  // Exactly one public reply after three runs shows that the engagement is not repeated, and
  // nobody has received a letter before the approval.
  expect(x.by('ada').map(({ text }) => text)).toEqual(['The otter deserves a third letter.']);
  expect(x.letters.all).toEqual([]);

  await ask('approveOutreach', { agentId: 'finder', messageIds: messages.map(({ id }) => id) });
  await ask('sendOutreachAll', { agentId: 'finder' });
  for (const { id } of messages) await messageIn(ask, id, 'sent');
  expect(x.letters.all.map(({ to }) => to).sort()).toEqual(['ines', 'pia']);
  expect(output()).not.toContain('Agent error');
});

test('an agent finds its first person during the set-up, and writes another text on request', async () => {
  const { ask, finder, x } = await start();
  // The set-up names the agent by `agentId` while the stored agent has `id`, so the same value is
  // given under both names.
  const ob = { ...finder, agentId: 'finder' } as unknown as OnboardingConfig;
  const found = await ask('findTrialDmProspect', ob);
  expect(found).toMatchObject({ ok: true, message: { handle: expect.any(String), score: 81 } });
  const { message } = found as { message: { id: number; draft: string } };
  const again = await ask('regenTrialDm', { ob, messageId: message.id });
  expect(again).toMatchObject({ ok: true, draft: expect.stringContaining('why it took so long') });
  expect(again).not.toMatchObject({ draft: message.draft });
  // The message exists but belongs to the finder, so a request in the name of another agent is
  // refused.
  expect(await ask('regenTrialDm', { ob: { ...ob, agentId: 'other' }, messageId: message.id })).toEqual({
    ok: false,
    error: 'Draft does not belong to this agent.',
  });
  expect(x.letters.all).toEqual([]);
});
