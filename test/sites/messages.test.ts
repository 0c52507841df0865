import { beforeEach, describe, expect, test, vi } from 'vitest';
import { emptyEditor } from '../../src/sites/editor.ts';
import { followRequests } from '../../src/sites/requests.ts';
import {
  type Conversation,
  instagram,
  reddit,
  type SentMessage,
  sendMessage,
  x,
} from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import type { ChatTrouble, Letters } from '../doubles/letters.ts';
import { accountId } from '../doubles/reddit/content.ts';
import { openInstagram } from './instagram-setup.ts';
import { openReddit } from './reddit-setup.ts';
import { openX } from './x-setup.ts';

// Vitest lifts this call above the imports, so the modules under test already get the double when
// they load the timers.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * The blank line matters: it makes two paragraphs, which have to arrive as one letter.
 */
const TEXT = 'Your post on unpaid invoices made me laugh.\n\nHow do you chase them today?';
const CHAT = `https://chat.reddit.com/user/${accountId('mila')}`;

interface Site {
  letters: Letters;
  closed: Set<string>;
  trouble: { chat?: ChatTrouble; writesTooMuch?: boolean };
}

/**
 * Each entry starts its own setup and adds close, site and open under the same names. X and
 * Instagram go to the person first and open the conversation from there, while Reddit goes
 * straight to the address of the chat.
 */
const sites = {
  X: async () => {
    const setup = await openX();
    const open = async () => {
      await x.openPerson(setup.page, 'Mila');
      return x.openConversation(setup.page, 'Mila');
    };
    return { ...setup, close: setup[Symbol.asyncDispose], site: setup.x as Site, open };
  },
  Reddit: async () => {
    const setup = await openReddit();
    const open = () => reddit.openConversation(setup.page, 'Mila', CHAT);
    return { ...setup, close: setup[Symbol.asyncDispose], site: setup.reddit as Site, open };
  },
  Instagram: async () => {
    const setup = await openInstagram('', 'mila, 90 followers: Waits for a client.');
    const open = async () => {
      await instagram.openPerson(setup.page, 'Mila');
      const opened = await instagram.openConversation(setup.page, 'Mila');
      // Instagram may answer with a string in place of a conversation. The error thrown here
      // matches the first alternative that the row about a person who accepts no messages expects.
      if (typeof opened === 'string') throw new Error('access is unavailable');
      return opened.conversation;
    };
    return { ...setup, close: setup[Symbol.asyncDispose], site: setup.instagram as Site, open };
  },
};

/**
 * The conversationUrl expected after sending, by the same names as in sites. For Instagram it is
 * the address of the profile, not of a chat.
 */
const addresses: Record<string, string> = {
  X: 'https://x.com/i/chat/mila',
  Reddit: CHAT,
  Instagram: 'https://www.instagram.com/mila/',
};

describe.each(Object.entries(sites))('on %s', (name, start) => {
  let setup: Awaited<ReturnType<typeof start>>;
  let conversation: Conversation;
  beforeEach(async () => {
    setup = await start();
    hurry(setup.page);
    // Vitest calls a function returned from beforeEach after the test, so each setup is closed
    // even if the test fails.
    return setup.close;
  });

  // Keeps the conversation in the outer variable, so that a test can still read its editor after
  // sendMessage has failed.
  async function send(release = async () => {}): Promise<SentMessage> {
    conversation = await setup.open();
    return sendMessage(setup.page, conversation, { text: TEXT, release });
  }

  test('a message of several paragraphs arrives as one message', async () => {
    // The check runs inside release: at that moment nothing may have been delivered. If the
    // message went out first, this expectation would fail and send would reject.
    const released = vi.fn(async () => expect(setup.site.letters.all).toEqual([]));
    expect(await send(released)).toEqual({
      finalText: TEXT,
      conversationUrl: addresses[name],
    });
    // Without this, a sendMessage that skipped release would pass, because the check inside it
    // would not have run.
    expect(released).toHaveBeenCalledOnce();
    expect(setup.site.letters.all).toMatchObject([{ from: 'ada', text: TEXT }]);
  });

  const chat = (trouble: ChatTrouble) => (site: Site) => Object.assign(site.trouble, { chat: trouble });

  // A pattern as outcome means that sending must fail with such an error; an object means that it
  // succeeds with at least these properties. The number counts the letters to mila afterwards,
  // including one from before: after an earlier attempt that succeeded, the 1 is that earlier
  // letter. A letter from mila goes to ada, so that row expects 0.
  test.each<[string, (site: Site) => unknown, RegExp | Partial<SentMessage>, number]>([
    ['a lost answer of the site', chat('answer'), { finalText: TEXT }, 1],
    ['a page that never shows the message', chat('message'), { unconfirmed: true }, 1],
    ['a conversation with another person', chat('person'), /belongs to someone else/, 0],
    [
      'a person who accepts no messages',
      ({ closed }) => closed.add('mila'),
      /access is unavailable|asks for something|may be closed/,
      0,
    ],
    [
      'an earlier attempt that succeeded',
      ({ letters }) => letters.write('ada', 'mila', TEXT),
      { alreadySent: true },
      1,
    ],
    ['an earlier message from the person', ({ letters }) => letters.write('mila', 'ada', 'No.'), /before/, 0],
  ])('%s leads to no second message', async (_, prepare, outcome, received) => {
    // Has to come before send, which opens the conversation: the trouble must already be there
    // when the page loads.
    prepare(setup.site);
    if (outcome instanceof RegExp) await expect(send()).rejects.toThrow(outcome);
    else expect(await send()).toMatchObject(outcome);
    expect(setup.site.letters.to('mila')).toHaveLength(received);
  });

  test.skipIf(name === 'Instagram')('a conversation that contains only a picture counts as one', async () => {
    setup.site.letters.write('mila', 'ada', '');
    await expect(send()).rejects.toThrow('written to each other before');
  });

  test('a message that is refused at the last moment is removed from the editor', async () => {
    const refuse = async () => {
      throw new Error('Not now.');
    };
    await expect(send(refuse)).rejects.toThrow('Not now.');
    // An error from release has to stop the message itself, not only be passed on to the caller.
    expect(setup.site.letters.all).toEqual([]);
    expect((await conversation.read())?.written).toBe('');
  });

  test('unsent text in the editor is replaced if it is ours, and otherwise left alone', async () => {
    conversation = await setup.open();
    // Reddit replaces its editor soon after it appears.
    const write = (text: string) =>
      vi.waitFor(async () => {
        // Every attempt looks for the editor anew and empties it, so a repeated attempt does not
        // type the text behind what the last one left.
        const editor = await conversation.findEditor();
        await editor?.click();
        if (editor) await emptyEditor(setup.page, editor);
        await setup.page.keyboard.type(text);
        // Waits before reading, so that a text that vanishes together with a replaced editor is
        // noticed, and the attempt is repeated.
        await new Promise((drawn) => setTimeout(drawn, 100));
        expect((await conversation.read())?.written).toBe(text);
      });
    // Reads conversation when it is called, so it uses the one that was opened again further down.
    const sending = () => sendMessage(setup.page, conversation, { text: TEXT, release: async () => {} });
    await write('Dear Mila, about Sunday');
    await expect(sending()).rejects.toThrow('Another unsent text stands in this conversation.');
    expect((await conversation.read())?.written).toBe('Dear Mila, about Sunday');
    conversation = await setup.open();
    // The first 40 characters, up to "made me lau", are a beginning of TEXT and therefore count as
    // ours.
    await write(TEXT.slice(0, 40));
    expect(await sending()).toMatchObject({ finalText: TEXT });
    // The comparison is exact: had the 40 characters stayed in the editor, they would stand in the
    // letter as well.
    expect(setup.site.letters.to('mila')).toEqual([TEXT]);
  });

  test('if a key has no effect, the message is sent in another way or the user sees that it was not sent', async () => {
    chat('key')(setup.site);
    // Only Reddit is expected to get the message out without the key. On the others, isRefused
    // tells the caller that nothing was sent, and the count of 0 confirms it.
    const hasOtherWay = name === 'Reddit';
    if (hasOtherWay) expect(await send()).toMatchObject({ finalText: TEXT });
    else await expect(send()).rejects.toMatchObject({ isRefused: true });
    expect(setup.site.letters.all).toHaveLength(hasOtherWay ? 1 : 0);
  });
});

test.each<[ChatTrouble, string]>([
  ['unnamed', 'a message is found in the text of the page, whatever element contains it'],
  ['answer', 'on a page that never stops loading, a message that has arrived is found'],
  ['key', 'on a page that never stops loading, a message that was not sent counts as unconfirmed'],
])('%s: %s', async (trouble) => {
  await using setup = await openReddit();
  hurry(setup.page);
  setup.reddit.trouble.chat = trouble;
  // The page keeps sending requests.
  Object.defineProperty(followRequests(setup.page), 'lastChange', { get: () => Date.now(), set() {} });
  // lastChange now gives the present moment at each reading and ignores what is assigned to it, so
  // a wait for the requests to calm down does not see them calm. The answer has to come from the
  // page itself.
  const conversation = await reddit.openConversation(setup.page, 'mila', CHAT);
  const sending = sendMessage(setup.page, conversation, { text: TEXT, release: async () => {} });
  // With the dead key nothing arrives, yet the result is unconfirmed rather than an error: on a
  // page that is still loading, a missing message does not prove that it was not sent.
  const isUnsure = trouble === 'key';
  if (isUnsure) expect(await sending).toMatchObject({ unconfirmed: true });
  else expect(await sending).not.toHaveProperty('unconfirmed');
  expect(setup.reddit.letters.to('mila')).toHaveLength(trouble === 'key' ? 0 : 1);
  expect((await conversation.read())?.written).toBe('');
});

test("Reddit's notice about too many messages is recognised, and the same words in a message are not", async () => {
  await using setup = await openReddit();
  hurry(setup.page);
  const send = async (text: string) => {
    const conversation = await reddit.openConversation(setup.page, 'mila', CHAT);
    return sendMessage(setup.page, conversation, { text, release: async () => {} });
  };
  setup.reddit.trouble.writesTooMuch = true;
  await expect(send(TEXT)).rejects.toMatchObject({ code: 'rate-limited', isRefused: true });
  setup.reddit.trouble.writesTooMuch = false;
  // The words "Try again later" stand in the message itself here. Taking them for the notice would
  // turn a delivered message into a refused or unconfirmed one.
  expect(await send('If your invoices bounce, call them. Try again later.')).not.toHaveProperty(
    'unconfirmed',
  );
});

test('Instagram shows a message before it refuses it, and may have accepted it nevertheless', async () => {
  await using setup = await openInstagram('', 'mila, 90 followers: Waits for a client.');
  hurry(setup.page);
  const { trouble, letters } = setup.instagram;
  const send = async () => {
    await instagram.openPerson(setup.page, 'mila');
    const opened = await instagram.openConversation(setup.page, 'mila');
    // unreachable throws, so the test fails here; the return also tells the compiler that opened
    // is no string below.
    if (typeof opened === 'string') return expect.unreachable();
    return sendMessage(setup.page, opened.conversation, { text: TEXT, release: async () => {} });
  };
  trouble.writesTooMuch = true;
  await expect(send()).rejects.toMatchObject({ code: 'rate-limited', isRefused: true });
  expect(letters.all).toEqual([]);
  // writesTooMuch stays on, so both troubles now apply together. The message counts as sent this
  // time, and the letters hold it once.
  trouble.chat = 'answer';
  expect(await send()).toMatchObject({ finalText: TEXT });
  expect(letters.to('mila')).toEqual([TEXT]);
});
