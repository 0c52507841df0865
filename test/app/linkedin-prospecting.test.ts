/*
 * Lets a LinkedIn agent find people by itself, with a scripted language model that picks, scores
 * and writes. The model, the people and the agent are in place before the application starts, and
 * both tests begin from that state. The first follows two people from the search to the sent
 * message and then takes a further person from a post. The second covers the trial during the
 * set-up, where a text can be written anew.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Agent, OnboardingConfig, OutreachMessage } from '../../src/shared/shared.ts';
import { type Answerer, startLlm } from '../doubles/llm.ts';
import { sendAll, startMessages } from './messages.ts';

const PEOPLE = `
maya: Maya Brandt, 1st | Founder at Northwind | Hamburg | Northwind | Waited for most of her invoices.
mila: Mila Kowalski, 2nd, menu | Founder at Papertrail | Warsaw | Papertrail | Hates paperwork.`;

/**
 * Numbers the texts, so that no two are the same. The count runs on across both tests, so they may
 * rely on texts being different but not on a certain number.
 */
let drafts = 0;
/**
 * The selection is recognised by its system prompt and keeps both candidates, 0 and 1. Scoring
 * comes next, and whatever is left gets a numbered message.
 */
const answer: Answerer = ({ system, user }) => {
  if (system.includes('"keep"')) return '{"keep": [0, 1]}';
  if (user.endsWith('Score this prospect.')) return '{"score": 81, "reasoning": "Waits for money."}';
  return `Did anybody ever say why it took so long? (${++drafts})`;
};

const finder = {
  id: 'linkedin',
  platform: 'linkedin-outreach',
  personaName: 'Ada',
  onboardingComplete: true,
  aiProvider: 'ollama',
  productDesc: 'Asks late clients for the money.',
  linkedinPremium: true,
  icpDescription: 'Freelancers with late clients.',
  linkedinDiscoverySources: ['people'],
  icpProfile: { expandedDescription: 'Freelancers.', linkedinTitleQueries: ['founder'] },
};

/**
 * The model starts first because its address goes into the environment of the application. The
 * login comes last, once the application is running and signed in.
 */
async function begin() {
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const setup = await startMessages({ env: { TARVO_PROVIDERS_URL: llm.url } });
  setup.linkedin.introduce(PEOPLE);
  setup.store.saveAgents([finder as unknown as Agent]);
  const app = await setup.start();
  await app.signIn();
  await setup.logIn();
  return { ...setup, ...app };
}

test('people on LinkedIn are found, scored, drafted to, reviewed and written to, each once', async () => {
  const { ask, linkedin, output } = await begin();
  const agentId = finder.id;
  // Waits for the whole run, so the queue can be read straight afterwards without polling.
  expect(await ask('runNow', { agentId, waitUntilComplete: true })).toEqual({ ok: true });
  const { messages }: { messages: OutreachMessage[] } = await ask('getOutreachQueue', { agentId });
  // The degree of connection decides the action: Maya is 1st and gets a message, Mila is 2nd and
  // gets an invitation.
  expect(messages.map(({ handle, actionType, score }) => [handle, actionType, score]).sort()).toEqual([
    ['maya', 'direct_message', 81],
    ['mila', 'connection_request', 81],
  ]);
  const messageIds = messages.map(({ id }) => id);
  await ask('approveOutreach', { agentId, messageIds });
  await sendAll(ask, agentId, messageIds);
  expect(linkedin.letters.all.map(({ to }) => to)).toEqual(['maya']);
  expect(linkedin.invitations.map(({ to }) => to)).toEqual(['mila']);
  // A message and an invitation both count as sends, hence 2 sent and 1 invitation. Both
  // candidates have been drafted to, so the pool has nobody left to use.
  expect(await ask('getOutreachStats', { agentId })).toMatchObject({
    sentToday: 2,
    linkedinSafety: { sendsToday: 2, invitationsToday: 1 },
    candidatePool: { drafted: 2, usable: 0 },
  });

  // The people below a post that the user names.
  const [post] = linkedin.write(`
- bea, 2h ago: Every invoice of ours has one page, and it gets paid sooner.
  - maya, 1h ago: Ours have four pages, and they all get paid in the end.`);
  const url = `https://www.linkedin.com/feed/update/urn:li:activity:${post.id}/?utm_source=share`;
  expect(await ask('findProspectsFromLinkedInPost', { agentId, url, count: 5 })).toEqual({ ok: true });
  // The queue grows from two to three although two people took part in the post: Maya has been
  // written to already and is not added again. The other two messages are sent, so the one pending
  // review is the new one.
  const toBea = await vi.waitFor(
    async () => {
      const { messages: now } = await ask('getOutreachQueue', { agentId });
      expect(now).toHaveLength(3);
      return now.find(({ status }: OutreachMessage) => status === 'pending_review');
    },
    { timeout: 280_000, interval: 200 },
  );
  // The address is stored without its query, so the part added by sharing is gone.
  expect(toBea).toMatchObject({ handle: 'bea', sourceType: 'post', sourceUrl: url.replace(/\?.*/, '') });
  expect(output()).not.toContain('Agent error');
});

test('a LinkedIn agent finds its first person during the set-up, and writes another text on request', async () => {
  const { ask } = await begin();
  const ob = { ...finder, agentId: finder.id } as unknown as OnboardingConfig;
  const found = await ask('findTrialDmProspect', ob);
  expect(found).toMatchObject({
    ok: true,
    message: { handle: expect.stringMatching(/maya|mila/), score: 81 },
  });
  const { message } = found as { message: { id: number; draft: string } };
  const again = await ask('regenTrialDm', { ob, messageId: message.id });
  // The fixed part shows that the model wrote the text, and the number in brackets makes it differ
  // from the first draft. Returning the old draft again would fail the next check.
  expect(again).toMatchObject({ ok: true, draft: expect.stringContaining('why it took so long') });
  expect(again).not.toMatchObject({ draft: message.draft });
});
