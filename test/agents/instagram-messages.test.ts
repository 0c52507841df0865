/*
 * Checks how a drafted Instagram message is sent, refused, or turned into a reply that needs fresh
 * approval. One page and one simulated site serve all tests, so the state they share is reset
 * before each of them. The writer helper stores a draft from ada to mila and returns the messenger
 * bound to it; the tests then compare the outcome of a send with the letters the site holds. Where
 * mila has already written, a send must fail first, because it only replaces the draft, and a
 * later send delivers the new text.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { DraftInput } from '../../src/outreach/outreach.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import { openInstagram, type Setup } from '../sites/instagram-setup.ts';
import { finder, instagramFinder } from './instagram-dm-setup.ts';

// Vitest hoists this call above the imports, so modules that wait through node:timers/promises get
// the double instead. The factory imports the double itself because it may run before the imports
// above are ready.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * The blank line in the middle matters: comparing the delivered letter with this text also shows
 * that line breaks survive the editor.
 */
const TEXT = 'your post on unpaid invoices made me laugh.\n\nhow do you chase them?';

let setup: Setup;
beforeAll(async () => {
  setup = await openInstagram('', 'mila, 90 followers: Waits for a client.');
});
// If opening the site failed, setup is still undefined, and the optional call keeps a second error
// from covering the first.
afterAll(() => setup?.[Symbol.asyncDispose]());
// Letters, closed people and troubles would otherwise leak from one test into the next. The login
// is repeated as well, because one test signs in as otto.
beforeEach(async () => {
  hurry(setup.page);
  setup.instagram.trouble = {};
  setup.instagram.closed.clear();
  setup.instagram.letters.all.length = 0;
  await setup.logIn();
});

/**
 * Creates an agent with one stored draft. Fields in the first argument override the draft's
 * defaults, and those in the second override the agent's settings.
 */
function writer(draft: Partial<DraftInput> = {}, settings: Partial<Agent> = {}) {
  const agent = instagramFinder(setup, settings);
  const { outreach, module } = agent;
  const id = outreach.insertDraft({
    agentId: 'finder',
    handle: 'mila',
    accountKey: 'ada',
    platform: 'instagram-dm',
    draft: TEXT,
    ...draft,
  });
  // Reads the message from the store on each call, because a send can change its text, type and
  // status. A missing message fails the test at once.
  const message = () => outreach.getMessage(id) ?? expect.unreachable();
  const { messenger } = module;
  if (!messenger) throw new Error('It sends nothing.');
  return {
    ...agent,
    messenger,
    message,
    // Sends whatever draft is stored at this moment. After a send that replaced the draft with a
    // reply, calling it again therefore sends the reply and not the first text.
    send(release = async () => {}) {
      const now = message();
      return messenger.send(agent.work(), now, { text: now.draft, release });
    },
    known: () => outreach.social.get('instagram-dm', 'mila', 'ada'),
  };
}

test('a message is sent once, and the account remembers the conversation', async () => {
  const { send, messenger, message, agent, known } = writer();
  expect(await send()).toMatchObject({ finalText: TEXT });
  // Notes the outcome by hand, as send leaves this to its caller. The conversation state checked
  // next is read after this step.
  messenger.note?.(agent, message(), 'sent');
  expect(known()).toMatchObject({ state: 'outbound_exists', lastOutboundAt: expect.any(String) });
  expect(await send()).toMatchObject({ alreadySent: true });
  expect(setup.instagram.letters.all).toMatchObject([{ from: 'ada', to: 'mila', text: TEXT }]);
});

test('a conversation may have its own page', async () => {
  setup.instagram.trouble.opensPages = true;
  setup.instagram.letters.write('mila', 'ada', 'Hello?');
  const { send, answers } = writer();
  // Mila has already written, so the first send only replaces the draft with a reply; the second
  // one delivers it and returns the address of the conversation's page.
  await expect(send()).rejects.toThrow('A reply draft was generated for fresh approval');
  const conversationUrl = 'https://www.instagram.com/direct/t/mila/';
  expect(await send()).toMatchObject({ finalText: answers.reply, conversationUrl });
  expect(setup.instagram.letters.to('mila')).toEqual([answers.reply]);
});

test('a person who has written in the meantime gets an answer, after the user has seen the conversation', async () => {
  const { letters } = setup.instagram;
  const { send, message, answers, prompts } = writer();
  // Written after the draft was stored, so the draft is still a first message although mila now
  // waits for an answer.
  letters.write('mila', 'ada', 'When do you send a reminder?');
  await expect(send()).rejects.toThrow('A reply draft was generated for fresh approval');
  expect(message()).toMatchObject({
    draft: answers.reply,
    action_type: 'dm_reply',
    status: 'pending_review',
  });
  expect(prompts('reply')[0]).toContain('When do you send a reminder?');

  // Another letter makes the waiting reply outdated too. The next send refreshes it and fails
  // again, and only the third send, with no new letter in between, goes out.
  letters.write('mila', 'ada', 'Hello?');
  answers.reply = 'sorry, i was at the printer. two days before, and you?';
  await expect(send()).rejects.toThrow('Review the refreshed reply before sending');
  expect(await send()).toMatchObject({ finalText: answers.reply });
  expect(letters.to('mila')).toEqual([answers.reply]);
});

// Each row holds the end of the test's name, a change to the site, and the reason expected in the
// error.
test.each<[string, (site: Setup['instagram']) => unknown, RegExp]>([
  ['takes no messages', ({ closed }) => closed.add('mila'), /does not currently accept messages/],
  [
    'got a message from the user before',
    ({ letters }) => letters.write('ada', 'mila', 'Hi!'),
    /founder-sent Instagram conversation/,
  ],
  [
    'shares a conversation with others',
    ({ trouble }) => (trouble.chat = 'person'),
    /belongs to someone else/,
  ],
])('no message is sent to a person who %s', async (_, prepare, reason) => {
  const { send, messenger, work, message } = writer();
  prepare(setup.instagram);
  // Counted after the preparation, because the second row itself adds a letter from ada: there the
  // count must stay at 1, in the other rows at 0.
  const before = setup.instagram.letters.all.length;
  await expect(send()).rejects.toThrow(reason);
  await expect(messenger.openComposer(work(), message())).rejects.toThrow();
  expect(setup.instagram.letters.all).toHaveLength(before);
});

test('a person without an account is reported as gone', async () => {
  const { people } = setup.instagram;
  // Swaps the map instead of emptying it, so the same people can be put back. The reset before
  // each test does not cover them, and the callback also runs if an assertion fails.
  setup.instagram.people = new Map();
  onTestFinished(() => {
    setup.instagram.people = people;
  });
  await expect(writer().send()).rejects.toMatchObject({
    code: 'person-gone',
    message: '@mila is gone from Instagram.',
  });
});

test('a first message contains no link, an answer only a link that was asked for', async () => {
  const { send, messenger, agent, message } = writer({ draft: 'look at northwind.example' });
  await expect(send()).rejects.toThrow('First message failed the Instagram no-link or length safety check');
  // Returns the reason why a text may not be sent, or undefined if nothing speaks against it.
  const flaw = (text: string) => messenger.flaw?.(agent, message(), text);
  expect(flaw('look at northwind.example')).toContain('cannot include a URL');
  expect(flaw('how do you chase them?')).toBeUndefined();
  // Here mila has asked for a link, so the address refused in a first message is accepted in the
  // answer, while a different host is still refused.
  const answer = writer({
    actionType: 'dm_reply',
    relationshipSnapshot: { latestInboundText: 'Can you send me the link?' },
  });
  const answerFlaw = (text: string) => answer.messenger.flaw?.(agent, answer.message(), text);
  expect(answerFlaw('here you go: https://northwind.example/')).toBeUndefined();
  expect(answerFlaw('here you go: https://elsewhere.example/')).toContain('only include the product URL');
});

test('a message is sent only from the account for which it was drafted', async () => {
  const { send, messenger, agent, message } = writer();
  await setup.logIn('otto');
  await expect(send()).rejects.toMatchObject({
    code: 'other-account',
    message: 'Instagram is signed in as @otto, not @ada',
  });
  // Compares the draft's account with the agent's settings alone, without a look at the page, so
  // it also notices a handle that was changed after drafting.
  expect(messenger.refusal?.({ ...agent, instagramHandle: 'otto' }, message())).toBe(
    'This draft belongs to a different Instagram account.',
  );
  // With ada signed in again, the release callback is the only thing left that can stop the send.
  await setup.logIn();
  // An error from release must reach the caller and stop the send before the text leaves, which is
  // why no letter may exist afterwards.
  const loggedOutMeanwhile = async () => {
    throw new Error('Not now.');
  };
  await expect(send(loggedOutMeanwhile)).rejects.toThrow('Not now.');
  expect(setup.instagram.letters.all).toEqual([]);
});

test('messages that the user sends by hand are noticed, and count for all agents of the account', async () => {
  const { messenger, message, work, outreach, store, agent } = writer({}, { dailyProspectGoal: 2 });
  const { watch } = await messenger.openComposer(work(), message());
  const { page, instagram } = setup;
  expect(await watch?.(page)).toBeUndefined();
  const editor = '[data-lexical-editor="true"]';
  // Differs from the draft in its last word, so the match below proves that the text really sent
  // is reported. Typing alone must not count as sending.
  await page.type(editor, 'your post on unpaid invoices made me laugh. how do you chase yours?');
  expect(await watch?.(page)).toBeUndefined();
  await page.focus(editor);
  await page.keyboard.press('Enter');
  await vi.waitFor(() => expect(instagram.letters.to('mila')).toHaveLength(1));
  // A later, unrelated message must not hide the first: watch still has to report the one that
  // ends in "chase yours?".
  await page.type(editor, 'Sorry, I mean Sunday.');
  await page.focus(editor);
  await page.keyboard.press('Enter');
  await vi.waitFor(async () =>
    expect(await watch?.(page)).toMatchObject({ finalText: expect.stringContaining('chase yours?') }),
  );
  await vi.waitFor(() => expect(instagram.letters.to('mila')).toHaveLength(2));

  // Both agents use ada, and each gets one message marked as sent. Together, 1 + 1 reaches the
  // goal of 2, so opening another composer is refused.
  store.saveAgents([agent, { ...finder, id: 'other', instagramHandle: 'ada' }]);
  for (const [agentId, handle] of [
    ['finder', 'pia'],
    ['other', 'otto'],
  ]) {
    const draft = { agentId, handle, draft: TEXT, accountKey: 'ada', platform: 'instagram-dm' };
    outreach.setStatus(outreach.insertDraft(draft), 'sent');
  }
  await expect(messenger.openComposer(work(), message())).rejects.toThrow(
    'Daily Instagram DM limit (2) reached for @ada.',
  );
});
