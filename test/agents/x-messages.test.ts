import { beforeEach, expect, test, vi } from 'vitest';
import { createMessenger } from '../../src/agents/x-dm/messenger.ts';
import type { PageWork } from '../../src/engine/engine.ts';
import type { Agent, XDmConfig } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import { readPeople } from '../doubles/x/people.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { openX, type Setup } from '../sites/x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const TEXT = 'Your post on unpaid invoices made me laugh. How do you chase them?';

let setup: Setup;
beforeEach(async () => {
  setup = await openX();
  hurry(setup.page);
  // Vitest runs a function returned from beforeEach after the test, so each browser is closed even
  // if the test fails.
  return () => setup[Symbol.asyncDispose]();
});

function writer() {
  const outreach = temporaryOutreach();
  const agent: Agent = {
    id: 'a',
    platform: 'twitter-dm',
    twitterHandle: '@Ada',
    followQualifiedProspects: true,
  };
  const { platform } = agent;
  const work = { page: setup.page, platform, persona: { twitterHandle: 'ada' } } as PageWork<XDmConfig>;
  const messenger = createMessenger({ outreach, needs: () => undefined, stop: vi.fn() });
  const id = outreach.insertDraft({ agentId: 'a', handle: 'mila', draft: TEXT });
  const message = () => outreach.getMessage(id);
  return {
    outreach,
    messenger,
    message,
    agent,
    work,
    relationships: outreach.xRelationships(),
    // Reads the draft anew for each try and gives undefined if it no longer exists. The messenger
    // calls release before the message goes out; by default it lets the message pass.
    async send(release = async () => {}) {
      const now = message();
      return now && messenger.send(work, now, { text: TEXT, release });
    },
  };
}

test('a person whom the agent gets to know first gets a message once both follow each other', async () => {
  const { send, messenger, message, agent, relationships } = writer();
  const draft = message();
  if (!draft) throw new Error('No draft.');
  messenger.note?.(agent, draft, 'waits');
  expect(messenger.waits?.(agent, draft)).toBe(true);
  await expect(send()).rejects.toThrow('Relationship is not ready for messaging');

  // The stored state says ready, but on the site neither follows the other. Sending looks at the
  // site as well, refuses, and sets the state back to waiting.
  relationships.update('ada', 'mila', { state: 'ready' });
  expect(messenger.waits?.(agent, draft)).toBe(false);
  await expect(send()).rejects.toThrow('Messaging access changed. Your reviewed DM is waiting again.');
  expect(relationships.get('ada', 'mila')).toMatchObject({ state: 'waiting_for_follow_back' });

  relationships.update('ada', 'mila', { state: 'ready' });
  // The pairs are directed, the follower first, so both are needed for two people who follow each
  // other.
  for (const pair of ['ada mila', 'mila ada']) setup.x.follows.add(pair);
  const pausing = async () => void relationships.pause('ada', 'mila', true);
  // The last check comes right before the message is sent.
  vi.spyOn(setup.page.keyboard, 'sendCharacter').mockImplementationOnce(async (text) => {
    await pausing();
    await setup.page.keyboard.type(text.replaceAll('\n', ' '));
  });
  await expect(send()).rejects.toThrow('Messaging access or relationship approval changed. Draft kept.');
  expect(setup.x.letters.all).toEqual([]);

  relationships.pause('ada', 'mila', false);
  expect(await send()).toMatchObject({ finalText: TEXT });
});

test('a suspended person is dropped, which a page that loads slowly does not cause', async () => {
  const { send } = writer();
  setup.x.people = readPeople('- mila (Mila), 9 followers, since March 2020, suspended: Illustrator.');
  await expect(send()).rejects.toMatchObject({ code: 'person-gone', message: '@mila is gone from X.' });
  // The person is still suspended, but a blank page does not show it. So the code must be the one
  // for a profile that did not load, which is no proof that someone is gone.
  setup.x.trouble.blankProfiles = true;
  await expect(send()).rejects.toMatchObject({ code: 'no-profile' });
});

test('a request of the site in place of a conversation is about the account, and opening it by hand leads there', async () => {
  const { send, messenger, message, agent, relationships, work, outreach } = writer();
  const draft = message();
  if (!draft) throw new Error('No draft.');
  setup.x.closed.add('mila');
  await expect(send()).rejects.toMatchObject({ code: 'wall' });
  // The refusal concerns the account, so this draft is not put among those that wait for the
  // person.
  expect(messenger.waits?.(agent, draft)).toBe(false);
  expect(await messenger.openComposer(work, draft)).toEqual({
    hint: expect.stringMatching(/^X asks for something .* The draft is on your clipboard\.$/),
  });
  expect(setup.page.url()).toBe('https://x.com/i/chat/mila');

  // People whom this agent only writes to are not followed first. So their message waits for another day, but
  // no relationship is stored.
  const aloof = { ...agent, followQualifiedProspects: false };
  messenger.note?.(aloof, draft, 'waits');
  outreach.setFollowWait(draft.id);
  relationships.migrate([aloof]);
  expect(relationships.get('ada', 'mila')).toBeNull();
  // The draft read at the start does not have the wait that was set since, so it is read again for
  // each question.
  const waits = () => messenger.waits?.(aloof, message() ?? draft);
  expect(waits()).toBe(true);
  // The spy still returns the real time while its argument is calculated. 25 hours are 90,000,000
  // ms, just over the day that the message has to wait.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 25 * 3_600_000);
  expect(waits()).toBe(false);
});

test('the user can write by hand to a person whom the agent is still getting to know', async () => {
  const { messenger, message, agent, work } = writer();
  const draft = message();
  if (!draft) throw new Error('No draft.');
  messenger.note?.(agent, draft, 'waits');
  // The wait applies to what the agent sends, not to the user. The conversation opens and is
  // watched although the relationship is not ready.
  expect((await messenger.openComposer(work, draft)).hint).toContain("I'll mark it Sent automatically.");
});

test("a message is sent only from the agent's own account", async () => {
  const { send } = writer();
  await setup.logIn('otto');
  await expect(send()).rejects.toMatchObject({ code: 'other-account' });
  await setup.logIn('ada');
  // The account is right this time, and the error from release must come through unchanged. As no
  // letter exists afterwards, release is called before the message is sent.
  await expect(
    send(async () => {
      throw new Error('Not now.');
    }),
  ).rejects.toThrow('Not now.');
  expect(setup.x.letters.all).toEqual([]);
});

test('a message that the user sends by hand is noticed even if it was changed, and answers do not count as one', async () => {
  const { messenger, message, work } = writer();
  const draft = message();
  if (!draft) throw new Error('No draft.');
  const { watch, hint } = await messenger.openComposer(work, draft);
  expect(hint).toContain("I'll mark it Sent automatically.");
  const { page, x } = setup;
  // Nothing has been written yet, so there is nothing to report.
  expect(await watch?.(page)).toBeUndefined();
  // In Puppeteer ">>>" also searches inside shadow roots, where a plain selector would find
  // nothing.
  const editor = '>>> textarea';
  await page.locator(editor).fill('Hello! Your post on unpaid invoices made me laugh out loud.');
  // A text that stands in the editor is not a message yet. Only sending it may mark the draft as
  // sent.
  expect(await watch?.(page)).toBeUndefined();
  await page.focus(editor);
  await page.keyboard.press('Enter');
  // The message appears some time after Enter, so the question is repeated until it is there. The
  // result has the words that were really sent, which differ from the draft, so that the record
  // shows what the person received.
  await vi.waitFor(async () =>
    expect(await watch?.(page)).toEqual({
      finalText: 'Hello! Your post on unpaid invoices made me laugh out loud.',
      conversationUrl: 'https://x.com/i/chat/mila',
    }),
  );
  expect(x.letters.to('mila')).toHaveLength(1);
});
