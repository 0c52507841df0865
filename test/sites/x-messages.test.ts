/*
 * Checks that a direct message on X reaches the person once or not at all. Each test opens its own
 * site, and `send` goes through the profile to the conversation before it writes. Troubles are set
 * on the double beforehand, and its stored letters, not the returned result alone, show what
 * really arrived.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { type SentMessage, sendMessage, x } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import type { ChatTrouble } from '../doubles/letters.ts';
import type { XDouble } from '../doubles/x/x.ts';
import { openX, type Setup } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const TEXT = 'Your post on unpaid invoices made me laugh.\n\nHow do you chase them today?';

let setup: Setup;
beforeEach(async () => {
  setup = await openX();
  hurry(setup.page);
  return () => setup[Symbol.asyncDispose]();
});

async function send(text = TEXT, release = async () => {}): Promise<SentMessage> {
  const { page } = setup;
  await x.openPerson(page, 'mila');
  await x.openConversation(page, 'mila');
  return sendMessage(page, x.conversationWith(page, 'mila'), { text, release });
}

test('a message of several paragraphs reaches the person as one', async () => {
  // The expectation sits inside the callback to prove the order: nothing may have been sent when
  // `release` is called.
  const released = vi.fn(async () => {
    expect(setup.x.letters.all).toEqual([]);
  });
  expect(await send(TEXT, released)).toEqual({
    finalText: TEXT,
    conversationUrl: 'https://x.com/i/chat/mila',
  });
  expect(released).toHaveBeenCalledOnce();
  expect(setup.x.letters.all).toMatchObject([{ from: 'ada', to: 'mila', text: TEXT }]);
});

/**
 * Returns the preparation for a table row. Its inner `x` is the double and hides the imported `x`.
 */
const chat = (trouble: ChatTrouble) => (x: XDouble) => Object.assign(x.trouble, { chat: trouble });

// A string is the expected error, an object part of the expected result, and the number is how
// many letters mila holds afterwards. An earlier attempt therefore counts 1, and an answer from
// mila 0, because that letter went to ada.
test.each<[string, (x: XDouble) => unknown, string | Partial<SentMessage>, number]>([
  ['an answer that got lost', chat('answer'), { finalText: TEXT }, 1],
  ['a page that never shows it', chat('message'), { unconfirmed: true }, 1],
  ['a key that did nothing', chat('key'), 'nothing was sent', 0],
  ["another person's conversation", chat('person'), 'belongs to someone else', 0],
  ['a person who takes no messages', (x) => void x.closed.add('mila'), 'Messaging access is unavailable', 0],
  ['an earlier attempt', (x) => void x.letters.write('ada', 'mila', TEXT), { alreadySent: true }, 1],
  ['somebody who has answered', (x) => void x.letters.write('mila', 'ada', 'No thanks.'), 'before', 0],
])('%s leads to no second message', async (_, prepare, outcome, received) => {
  prepare(setup.x);
  if (typeof outcome === 'string') await expect(send()).rejects.toThrow(outcome);
  else expect(await send()).toMatchObject(outcome);
  expect(setup.x.letters.to('mila')).toHaveLength(received);
});

test('what is held back at the last moment does not stay in the editor', async () => {
  const refuse = async () => {
    throw new Error('Not now.');
  };
  await expect(send(TEXT, refuse)).rejects.toThrow('Not now.');
  expect(setup.x.letters.all).toEqual([]);
  // If the conversation cannot be read, `written` is undefined and the test fails, so an
  // unreadable editor does not pass as an empty one.
  const { written } = (await x.conversationWith(setup.page, 'mila').read()) ?? {};
  expect(written).toBe('');
});
