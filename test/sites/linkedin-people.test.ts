/*
 * Runs the invitation, message and profile functions in a browser page that shows a LinkedIn
 * double. One setup serves all tests, so a hook clears the double's troubles, invitations and
 * letters and logs in before each of them. A test then sets a trouble through `have`, acts through
 * `invite` or `write`, and compares the outcome with what the double recorded. The `release`
 * callback stands for the last permission before sending, so its calls show how far an attempt
 * got. Page scripts that a test registers must be removed again, because the page is shared.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { sendMessage, linkedin as site } from '../../src/sites/sites.ts';
import { drawLate, hurry, pausedMs } from '../doubles/hurry.ts';
import type { Trouble } from '../doubles/linkedin/linkedin.ts';
import { openLinkedIn, type Setup } from './linkedin-setup.ts';

// Vitest lifts this call above the imports, so the site code already gets the replaced timers when
// it loads.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

let setup: Setup;
beforeAll(async () => {
  setup = await openLinkedIn();
});
// If opening failed, `setup` is still undefined, and the optional call keeps a second error from
// covering the first.
afterAll(() => setup?.[Symbol.asyncDispose]());
// The trouble is replaced before the login, so that nothing left by the previous test disturbs it.
// The lists are emptied in place, which keeps the arrays that the double holds.
beforeEach(async () => {
  hurry(setup.page);
  const { linkedin } = setup;
  linkedin.trouble = {};
  linkedin.introduce('zoë-łuczak: Zoë Łuczak, 2nd, menu | Painter');
  linkedin.invitations.length = 0;
  linkedin.letters.all.length = 0;
  await setup.logIn();
});

const NOTE = 'Your reminders name a day. Mine never did, and I would like to hear what clients answer.';
const address = (slug: string) => `https://www.linkedin.com/in/${slug}/`;
/**
 * The default `release` resolves at once and so permits the sending; a test passes its own to
 * count the calls, to refuse or to change the site at that moment.
 */
const invite = (slug: string, release = async () => {}, text = NOTE) =>
  site.sendInvitation(setup.page, address(slug), { text, release });
/**
 * The conversation is opened first, and its result is handed to `sendMessage`. A person who cannot
 * be messaged therefore causes a rejection before any text is typed.
 */
const write = async (slug: string, text: string, release = async () => {}) =>
  sendMessage(setup.page, await site.openConversation(setup.page, address(slug)), { text, release });
const have = (trouble: Trouble) => Object.assign(setup.linkedin.trouble, trouble);

test.each(['mila-kowalski', 'otto-brenner', 'zoë-łuczak'])(
  'an invitation with its note reaches %s, wherever the site hides "Connect", and only once',
  async (slug) => {
    const release = vi.fn(async () => {});
    // The exact comparison also rules out a defined `unconfirmed` or `alreadySent` on the first
    // attempt.
    expect(await invite(slug, release)).toEqual({ finalText: NOTE, conversationUrl: address(slug) });
    expect(release).toHaveBeenCalledOnce();
    expect(setup.linkedin.invitations).toEqual([{ from: 'ada', to: slug, note: NOTE }]);
    // The browser reports the path percent-encoded, so the slug with non-ASCII letters matches
    // only after decoding.
    expect(decodeURI(new URL(setup.page.url()).pathname)).toBe(`/in/${slug}/`);
    // The second attempt must notice the first one before it asks for permission, hence the
    // unchanged count of `release` calls.
    expect(await invite(slug, release)).toMatchObject({ alreadySent: true });
    expect(release).toHaveBeenCalledOnce();
    expect(setup.linkedin.invitations).toHaveLength(1);
  },
);

// The last column tells whether `release` is reached. With a dead Send button the permission has
// already been given when the failure shows; in the other rows the attempt ends earlier.
test.each<[string, string, Trouble, string, boolean]>([
  [
    'a question that only the user can answer',
    'mila-kowalski',
    { invitation: 'asks-how' },
    'LinkedIn asked how you know this person',
    false,
  ],
  ['a missing "Add a note"', 'mila-kowalski', { invitation: 'no-note' }, 'Add a note is unavailable', false],
  ['a person without "Connect"', 'henrik-aas', {}, 'Connect action is unavailable', false],
  ['a person who is a connection by now', 'maya-brandt', {}, 'Prospect is now connected', false],
  [
    'a button without effect',
    'mila-kowalski',
    { invitation: 'dead' },
    'The LinkedIn Send button did not respond. Nothing was sent',
    true,
  ],
  [
    'a button without effect on an empty page',
    'otto-brenner',
    { invitation: 'dead' },
    'The LinkedIn Send button did not respond. Nothing was sent',
    true,
  ],
  [
    'a restriction',
    'mila-kowalski',
    { notice: 'Unusual activity' },
    'LinkedIn safety stop: Unusual activity',
    false,
  ],
])('after %s no invitation is sent, and the user sees why', async (_, slug, trouble, message, isSent) => {
  have(trouble);
  const release = vi.fn(async () => {});
  // Turning the rejection into a value allows several checks on the same error. Should the
  // invitation succeed instead, the result has no message and the next line fails.
  const failure = await invite(slug, release).catch((error) => error);
  expect(failure.message).toContain(message);
  expect(release).toHaveBeenCalledTimes(isSent ? 1 : 0);
  // This tells the caller that the invitation does not count as sent.
  if (isSent) expect(failure.isRefused).toBe(true);
  expect(setup.linkedin.invitations).toEqual([]);
});

// Here the notice comes after the click, so the attempt must end as a restriction with
// `ofInvitations` set, not as an ordinary unconfirmed result.
test('an invitation that the site answers with a limit stops the run', async () => {
  have({ afterInvitation: 'You have reached the weekly limit for invitations.' });
  const failure = await invite('mila-kowalski').catch((error) => error);
  expect(failure).toBeInstanceOf(site.RestrictionError);
  expect(failure).toMatchObject({ ofInvitations: true, message: expect.stringContaining('weekly limit') });
});

// The double records the invitation, but the page never gets the answer. The count of 1 shows that
// the check did not send it again.
test('an invitation whose answer is lost is found on the profile', async () => {
  have({ loses: 'answer' });
  expect(await invite('mila-kowalski')).not.toHaveProperty('unconfirmed');
  expect(setup.linkedin.invitations).toHaveLength(1);
});

// Neither case proves whether the invitation went out, so the call resolves with a mark instead of
// rejecting. The second text speaks of one person and must not be taken for the account limit of
// the test above.
test.each<Trouble>([
  { refuses: true },
  { afterInvitation: 'Your invitation was not sent. You can invite Mila again in 3 weeks.' },
])('an invitation that the site refuses with %o counts as unconfirmed', async (trouble) => {
  have(trouble);
  expect(await invite('mila-kowalski')).toMatchObject({ unconfirmed: true });
});

test('an invitation whose result cannot be checked counts as unconfirmed', async () => {
  have({ invitation: 'dead' });
  // The timer fires only after `release` has returned, so the steps up to the permission still
  // meet a working site. A dead button alone would count as refused; with the later check blocked
  // as well, the result stays open.
  const release = async () => void setTimeout(() => have({ tooManyRequests: true }));
  expect(await invite('mila-kowalski', release)).toMatchObject({ unconfirmed: true });
});

test('a note that is refused at the last moment is removed from the field', async () => {
  const refuse = async () => {
    throw new Error('No.');
  };
  await expect(invite('mila-kowalski', refuse)).rejects.toThrow('No.');
  // The refusal comes when the note is already typed, so the field must be emptied, or the text
  // would stay in the open dialog.
  expect(await setup.page.$eval('textarea', ({ value }) => value)).toBe('');
  expect(setup.linkedin.invitations).toEqual([]);
  // With 201 characters the length error wins over the refusal "No.", which shows that the length
  // is checked before `release` is called.
  await expect(invite('mila-kowalski', refuse, 'x'.repeat(201))).rejects.toThrow('1 to 200 characters');
});

test('an invitation is cancelled if the user opens another page in the meantime', async () => {
  const { page, linkedin } = setup;
  // The script changes the address without loading a page, just as the note dialog opens. The code
  // can notice this only by comparing the address again before it sends.
  const { identifier } = await page.evaluateOnNewDocument(() =>
    addEventListener('click', ({ target }) => {
      if ((target as Element).textContent === 'Add a note') history.pushState(0, '', '/in/bea-ferreira/');
    }),
  );
  await expect(invite('mila-kowalski')).rejects.toThrow('taken elsewhere');
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  expect(linkedin.invitations).toEqual([]);
});

test('a message reaches the right person although another conversation is open, and only once', async () => {
  have({ chat: true });
  const text = 'Nine years of invoices, Maya.\n\nWhich month was the worst?';
  expect(await write('maya-brandt', text)).not.toHaveProperty('unconfirmed');
  expect(setup.linkedin.letters.all).toMatchObject([{ from: 'ada', to: 'maya-brandt', text }]);
  // The same text counts as already sent, while a different text to the same person is blocked,
  // because only a first message may go out.
  expect(await write('maya-brandt', text)).toMatchObject({ alreadySent: true });
  await expect(write('maya-brandt', 'Something else, dear Maya, about your work.')).rejects.toThrow(
    'Existing LinkedIn conversation found. First-touch send blocked',
  );
  expect(setup.linkedin.letters.all).toHaveLength(1);
});

test('a person whose name only starts the same gets no message', async () => {
  const { page, linkedin } = setup;
  linkedin.introduce('pia-lind: Pia Lind, 1st | Painter');
  have({ chat: true });
  // Listening in the capture phase lets the script swallow the click before the button's own
  // handler sees it. Her conversation never opens, so only the other one is there, and typing into
  // it would reach the wrong person.
  const { identifier } = await page.evaluateOnNewDocument(() =>
    addEventListener(
      'click',
      (event) => (event.target as Element).matches('[data-message]') && event.stopImmediatePropagation(),
      true,
    ),
  );
  await expect(write('pia-lind', 'Hello Pia.')).rejects.toThrow('Could not place');
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  expect(linkedin.letters.all).toEqual([]);
});

test("a person without a message button gets no message through somebody else's button", async () => {
  await expect(write('mila-kowalski', 'Hello Mila.')).rejects.toThrow('no longer a messageable');
  expect(setup.linkedin.letters.all).toEqual([]);
});

test('a connection whose page loads slowly can be opened, and one whose page is empty gives an error', async () => {
  const { page } = setup;
  await drawLate(page, 'main');
  const open = () => site.openConversation(page, address('maya-brandt'), { isAwaited: true });
  await open();
  // Removing the main part at DOMContentLoaded leaves a page that never fills. Waiting for slow
  // content must therefore end in an error.
  const { identifier } = await page.evaluateOnNewDocument(() =>
    addEventListener('DOMContentLoaded', () => document.querySelector('main')?.remove()),
  );
  await expect(open()).rejects.toThrow('could not be read');
  await page.removeScriptToEvaluateOnNewDocument(identifier);
});

test('a person without an account gets neither a message nor an invitation, and is reported as gone', async () => {
  const { page } = setup;
  const { identifier } = await page.evaluateOnNewDocument(() =>
    addEventListener('DOMContentLoaded', () => {
      const main = document.querySelector('main');
      if (main) main.innerHTML = '<h1>This page doesn’t exist</h1>';
    }),
  );
  // The page shows no name any more, so the message uses the slug. Both ways of contact must give
  // the same code, which a caller can tell from a passing failure.
  const gone = { code: 'person-gone', message: 'maya-brandt is gone from LinkedIn.' };
  await expect(write('maya-brandt', 'Hello Maya.')).rejects.toMatchObject(gone);
  await expect(invite('maya-brandt')).rejects.toMatchObject(gone);
  await page.removeScriptToEvaluateOnNewDocument(identifier);
});

test('opening a profile does not wait for buttons that the person does not have', async () => {
  // The difference is what counts, as the total may already contain pauses from earlier steps.
  const before = pausedMs();
  await site.openProfile(setup.page, address('otto-brenner'), { isAwaited: true });
  expect(pausedMs() - before).toBeLessThan(10_000);
});

test('connections are read to the end and then from the start, also if the list loads slowly', async () => {
  const { page, linkedin } = setup;
  // The 60 added people make the list longer than one part of 40. The second read starts at 40,
  // reaches the end and therefore points back to 0.
  for (const at of Array(60).keys()) linkedin.introduce(`p${at}: Person ${at}, 1st | Painter`);
  await drawLate(page, 'main');
  const { identifier } = await page.evaluateOnNewDocument(() => {
    const { fetch } = window;
    window.fetch = async (...request) => {
      const answer = await fetch(...request);
      // Each answer is held back until three separate draw events have passed, since a new
      // listener is added only after the previous event. A reader that takes the first drawn state
      // for the whole list would stop too early.
      for (const _ of Array(3))
        await new Promise((come) => addEventListener('draw-late', come, { once: true }));
      return answer;
    };
  });
  const { people, nextOffset } = await site.readConnections(page, 0);
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  expect([people.length, nextOffset]).toEqual([40, 40]);
  expect(await site.readConnections(page, nextOffset)).toMatchObject({ start: 40, nextOffset: 0 });
});

test('a profile shows how a person can be reached, also through its menu', async () => {
  const read = async (slug: string) => {
    await site.openProfile(setup.page, address(slug));
    return site.readProfileActionState(setup.page);
  };
  const state = { connectAvailable: true, pendingInvitation: false, messageAvailable: false, degree: '2nd' };
  expect(await read('otto-brenner')).toEqual(state);
  // Reading may have to open the profile's menu to find the actions, and it must leave it closed
  // afterwards.
  expect(await setup.page.$('[role="menu"]')).toBeNull();
  expect(await read('henrik-aas')).toEqual({ ...state, connectAvailable: false, degree: '3rd' });
  expect(await read('maya-brandt')).toEqual({
    connectAvailable: false,
    pendingInvitation: false,
    messageAvailable: true,
    degree: '1st',
  });
});
