/*
 * Checks how answers are published on a test double of Reddit: finding the target comment, typing
 * into its composer, sending, and confirming the result. Each test starts from the same small
 * thread and, after the call, looks at the double's own list of comments, which shows what was
 * really published whatever the function reported. Many tests disturb the page with event
 * listeners or let the double lose something, to prove that an answer appears at most once, in
 * full, and in the right place. The browser page and its login are shared, so the tests that
 * change them restore them.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { HOUR } from '../../src/shared/shared.ts';
import { reddit as site } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import type { Comment, Post } from '../doubles/reddit/reddit.ts';
import { openReddit, type Setup } from './reddit-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * On the page the comments have the positions 0 for otto, 1 for mila's nested answer and 2 for
 * bea. That is why many tests below answer position 2.
 */
const THREAD = `
## How do you find your first customers?
r/SaaS by mila, 5h ago, 40 points

Nobody pays so far.

- otto, 4h ago, 30 points: I called ninety people from the public register.
  - mila, 3h ago, 20 points: And how many of them did talk to you?
- bea, 2h ago, 10 points: Did you ask anybody for money at all?
`;

let setup: Setup;
let post: Post;
beforeAll(async () => {
  setup = await openReddit();
});
afterAll(() => setup?.[Symbol.asyncDispose]());
// A fresh post is written for each test, so the comments of earlier ones do not count. Nobody is
// logged in again here, so a test that ends the session has to bring it back.
beforeEach(() => {
  hurry(setup.page);
  setup.reddit.trouble = {};
  [post] = setup.reddit.write(THREAD);
});

const address = () => `https://www.reddit.com/r/SaaS/comments/${post.id}/`;
/**
 * This returns the first comment of that author as the living object, so changing it changes what
 * the site shows. Comments added later at the end do not displace it.
 */
const by = (author: string) => post.comments.find((comment) => comment.author === author) as Comment;
/**
 * The name is compared exactly. A comment that a test adds as "Ada" is therefore not counted among
 * the published answers.
 */
const written = () => post.comments.filter(({ author }) => author === 'ada').map(({ text }) => text);
/**
 * The default index is often wrong on purpose: bea is at 2, but her target says 0. It can be
 * resolved only through author and text.
 */
const to = ({ author, text }: Comment, index = 0) => ({ author, text, index });
/** The target of a draft, in its stored form. */
const exactly = (comment: Comment) => ({ ...to(comment), url: `${address()}comment/${comment.id}/` });
const ROOT = { kind: 'root' as const };
const TEXT = 'Ask for money first.';

/**
 * release is the last chance to stop: it runs after the text has been typed and before it is sent.
 * By default it lets the answer pass.
 */
const outgoing = (text: string, release = async () => {}) => ({ text, release });

/**
 * executeReply opens the address itself and throws on failure, whereas postCommentReply works on
 * the page already loaded and returns a result. The tests below choose between them accordingly.
 */
async function reply(target: Parameters<typeof site.executeReply>[2], text = TEXT) {
  await site.executeReply(setup.page, address(), target, outgoing(text), { own: 'u/Ada' });
}

/** Leaves unsent text in the composer of a comment, or of the post. */
async function leaveUnsent(text: string, comment?: Comment): Promise<void> {
  await setup.page.goto(address());
  await setup.page.click(
    comment ? `[thingid="t1_${comment.id}"] [data-answer]` : '[data-testid="trigger-button"]',
  );
  // The keyboard types into whatever has the focus, so the click has to open the composer first.
  await setup.page.keyboard.type(text);
}

test('an answer is published below its comment as it was written, whatever is left in the composers', async () => {
  await leaveUnsent('Old', by('bea'));
  await leaveUnsent('Older', by('otto'));
  // The line "it works" directly follows a list item without a dash of its own. It belongs to the
  // list and is published as a second item.
  const text = '**Money** first.\n\n- it hurts\nit works\n\nSo ask.';
  expect(await site.postCommentReply(setup.page, 2, outgoing(text))).toEqual({ ok: true, verified: true });
  expect(post.comments.at(-1)).toMatchObject({
    parent: by('bea').id,
    text: '**Money** first.\n\n- it hurts\n- it works\n\nSo ask.',
  });
});

test('an answer to the post is published below the post', async () => {
  await leaveUnsent('Old');
  await reply(ROOT);
  expect(post.comments.at(-1)).toMatchObject({ text: TEXT, parent: undefined });
});

test('slow comments are waited for, and a click that had no effect is repeated', async () => {
  // The script runs in each document that is opened from now on. It takes the comments out as soon
  // as the page is parsed and puts them back 400 ms later.
  const { identifier } = await setup.page.evaluateOnNewDocument(() => {
    addEventListener('DOMContentLoaded', () => {
      const comments = document.querySelector('#comments') as Element;
      const late = [...comments.childNodes];
      comments.replaceChildren();
      setTimeout(() => comments.replaceChildren(...late), 400);
    });
    // Clicks have no effect before the page's script has loaded.
    const lose = (event: Event) => event.stopImmediatePropagation();
    // Listening on the window in the capture phase stops the click before any button sees it. It
    // happens once per document, so a repeated click works.
    addEventListener('click', lose, { capture: true, once: true });
  });
  const began = Date.now() - HOUR;
  const found = reply(to(by('bea'))).then(() =>
    site.findRecentReply(setup.page, address(), 'ada', TEXT, began),
  );
  // The script would affect each later test on the shared page, so it is removed even if the reply
  // fails. The promise is awaited again below for its value.
  await found.finally(() => setup.page.removeScriptToEvaluateOnNewDocument(identifier));
  expect(post.comments.at(-1)).toMatchObject({ text: TEXT, parent: by('bea').id });
  expect(await found).toMatchObject({ text: expect.stringContaining(TEXT) });
});

test('if the composer loses the focus while an answer is typed, the answer is still complete', async () => {
  await setup.page.goto(address());
  await setup.page.evaluate(() => {
    addEventListener(
      'keyup',
      (event) => event.key === 'f' && (event.composedPath()[0] as HTMLElement).blur(),
      true,
    );
  });
  expect(
    await site.postCommentReply(setup.page, 2, outgoing('Ask for money first, for a start.')),
  ).toMatchObject({
    ok: true,
  });
  expect(written()).toEqual(['Ask for money first, for a start.']);
});

test('if the composer is closed while an answer is typed, the other letters do not vote', async () => {
  await setup.page.goto(address());
  await setup.page.evaluate(() => {
    // The first "f" closes the composer, and the rest of the text consists largely of the letters
    // that vote outside of it. A score that is still 40 proves that the typing stopped.
    const close = ({ key }: KeyboardEvent) =>
      key === 'f' && document.querySelector('shreddit-comment shreddit-composer')?.remove();
    addEventListener('keyup', close, true);
  });
  expect(await site.postCommentReply(setup.page, 2, outgoing('Ask first. Aa a zzz a'))).toEqual({
    ok: false,
    error: 'composer-disturbed',
  });
  expect([post.score, written()]).toEqual([40, []]);
});

test('an answer is not sent if the user has typed into it', async () => {
  await setup.page.goto(address());
  await setup.page.evaluate(() => {
    // execCommand inserts text without key events, so the listener does not trigger itself. The
    // composer then holds more than was typed, and such a mixture must not be sent.
    const type = ({ key }: KeyboardEvent) => key === 'f' && document.execCommand('insertText', false, 'mine');
    addEventListener('keyup', type, { capture: true });
  });
  expect(
    await site.postCommentReply(setup.page, 2, outgoing('Ask for money, and only then begin to work.')),
  ).toEqual({ ok: false, error: 'composer-disturbed' });
  expect(written()).toEqual([]);
});

test('an incomplete answer is not sent', async () => {
  await setup.page.goto(address());
  await setup.page.evaluate(() => {
    // These letters are swallowed before they reach the editor, including the one in "money",
    // which arrives as "mone". Comparing the editor with the intended text is what reveals the
    // gap.
    addEventListener('keydown', (event) => 'xyz'.includes(event.key) && event.preventDefault(), true);
  });
  const answer = site.postCommentReply(setup.page, 2, outgoing('Ask for money first. xyz xyz'));
  expect(await answer).toEqual({ ok: false, error: 'composer-disturbed' });
  expect(written()).toEqual([]);
});

test.each([ROOT, 'bea'])('if the keys do not send an answer, the button does, once (%j)', async (whom) => {
  setup.reddit.trouble.loses = 'keys';
  const target = typeof whom === 'string' ? to(by(whom)) : whom;
  await reply(target);
  // The exact list matters: a second attempt with the button must not publish the text twice.
  expect(written()).toEqual([TEXT]);
});

test.each(['comment', 'answer', 'truth'] as const)(
  'after a lost %s an answer is neither reported as published nor sent again',
  async (what) => {
    setup.reddit.trouble.loses = what;
    // Somebody else wrote the same text, and another composer contains unsent text.
    by('otto').text = TEXT;
    await leaveUnsent('Old');
    const began = Date.now();
    const result = await site.postCommentReply(setup.page, 2, outgoing(TEXT));
    expect(result).toEqual({ ok: false, verified: false });
    // Only in the first case was nothing stored. In the other two the answer exists although the
    // function could not confirm it, so the result says unverified and leaves sending again to a
    // later check.
    const sent = what === 'comment' ? [] : [TEXT];
    expect(written()).toEqual(sent);

    // In the meantime, many new comments were written, so the answered comment is far down.
    const newer = { ...by('bea'), score: 1, created: Date.now(), text: 'Me too, by the way.' };
    // The thirty newer comments have a score of 1 and push the answered one down, so looking at
    // the top of the thread is not enough to find the answer.
    post.comments.push(...Array.from({ length: 30 }, (_, id) => ({ ...newer, id: `${id}` })));
    const found = await site.findRecentReply(setup.page, address(), 'u/Ada', TEXT, began);
    // An object is the answer that was found; a string is a reason why there is none. Only the
    // lost comment may end with a reason, since its text never reached the site.
    expect(typeof found).toBe(what === 'comment' ? 'string' : 'object');
  },
);

test('a recent comment of an account is found by its text, and not without the name of the account', async () => {
  const created = Date.now();
  const own = { ...by('bea'), author: 'ada', created };
  // Each outcome becomes one comparable value: the time of the comment found, the reason as a
  // string, or 'unknown' if the search rejects.
  const find = (name: string, text: string) =>
    site.findRecentReply(setup.page, address(), name, text, created - HOUR).then(
      (seen) => (typeof seen === 'object' ? seen.at : seen),
      () => 'unknown',
    );
  // Having seen nothing of zoe is no proof of absence, so the reply is 'cannot-tell'. For ada,
  // whose "Hello" is two hours old and thus before the limit of one hour, it is a definite
  // 'not-there'.
  expect(await find('zoe', 'Hello')).toBe('cannot-tell');
  post.comments.push({ ...own, id: 'old', created: created - 2 * HOUR, text: 'Hello' });
  // The stored text is Markdown while the page shows a list, bold type and a link, so the
  // comparison has to bridge the two forms.
  post.comments.push({ ...own, id: 'new', text: '1. **Ask** [them](https://example.com) first.' });
  expect(await find('ada', '1. **Ask** [them](https://example.com) first.')).toBe(created);
  expect([await find('ada', 'Hello'), await find('', 'Hello')]).toEqual(['not-there', 'unknown']);
});

test('a refusal because of too many comments is reported', async () => {
  setup.reddit.trouble.writesTooMuch = true;
  await expect(reply(to(by('bea')))).rejects.toThrow('Reddit rate limit hit. Pausing this account.');
  await expect(reply(ROOT)).rejects.toThrow('Reddit rate limit hit. Pausing this account.');
  expect(written()).toEqual([]);
});

test('a text about refusals is not taken for a refusal', async () => {
  // Both the neighbouring comment and the answer itself contain the words of a refusal. Searching
  // the whole page for them would report a limit that does not exist.
  by('otto').text = 'You are doing that too much, said the site. RateLimit!';
  const text = 'A RateLimit means: try again in a few minutes.';
  await reply(to(by('bea')), text);
  expect(written()).toEqual([text]);
});

test('an answer that is refused at the last moment is removed from the composer', async () => {
  await setup.page.goto(address());
  const no = async () => {
    throw new Error('Not now.');
  };
  await expect(site.postCommentReply(setup.page, 2, outgoing('Ask first.', no))).rejects.toThrow('Not now.');
  // One entry that is empty means that the composer is still open but cleared, so the refused text
  // cannot be sent later by accident.
  const left = await setup.page.$$eval('shreddit-comment [contenteditable]', (editors) =>
    editors.map((editor) => editor.textContent.trim()),
  );
  expect([written(), left]).toEqual([[], ['']]);
});

test('the comment is found again if it has moved or was edited, and otherwise nothing is written', async () => {
  const { page } = setup;
  const [otto, , bea] = post.comments;
  // The order on the page now: bea's comment (edited), dora's two, and otto's with mila's answer.
  post.sort = 'new';
  // The target is taken before the edit below, so it keeps the old text and the old position, like
  // a draft stored earlier.
  const wasBea = to(bea, 2);
  bea.text = 'I wrote something else now, sorry about that.';
  const dora = { ...bea, author: 'dora', created: bea.created - 1 };
  post.comments.push({ ...dora, id: 'd1', text: 'The first thing that I said.' });
  post.comments.push({ ...dora, id: 'd2', text: 'The second thing that I said.' });
  await page.goto(address());
  // Author and text together find otto at 3, and his text alone does so after a renaming. An
  // edited comment is found by its author if it is the only one. Dora has two, so the index
  // decides: 1 is hers, but 3 is otto's, and guessing is refused with -1. Plain numbers are
  // accepted from 0 to 4.
  const cases: [Parameters<typeof site.executeReply>[2], number][] = [
    [to(otto, 0), 3],
    [{ ...to(otto, 0), author: 'u/renamed' }, 3],
    [wasBea, 0],
    [{ author: 'dora', text: 'Edited since', index: 1 }, 1],
    [{ author: 'dora', text: 'Edited since', index: 3 }, -1],
    [{ author: 'gone', text: 'Deleted', index: 3 }, -1],
    [4, 4],
    [5, -1],
  ];
  for (const [target, position] of cases) {
    expect([target, await site.resolveCommentTarget(page, target, 'ada')]).toEqual([target, position]);
  }
  for (const comment of [bea, otto]) {
    // The target is built before the deletion, while the author and the text are still there.
    const target = to(comment);
    setup.reddit.delete(comment);
    await expect(reply(target)).rejects.toThrow('no longer findable on the post');
  }
  expect(written()).toEqual([]);
});

test('a person whom the user has answered by hand gets no second answer, however long the thread is', async () => {
  const own = { ...by('bea'), author: 'Ada', created: Date.now() };
  // The copies have bea's name and text and a score of 99, so they bury the original comments.
  // Only the address in the target tells the original bea from them.
  const crowd = (parent?: string) =>
    post.comments.push(
      ...Array.from({ length: 30 }, (_, id) => ({ ...by('bea'), id: `${parent}${id}`, parent, score: 99 })),
    );
  crowd();
  await reply(exactly(by('otto')));
  expect(written()).toEqual([TEXT]);
  post.comments.push({ ...own, id: 'own', text: 'Forty of them.', parent: by('mila').id });
  crowd(by('otto').id);
  crowd(by('mila').id);
  // The answer is below otto's comment as well, since it answers the reply to it.
  for (const person of ['otto', 'mila']) {
    await expect(reply(exactly(by(person)))).rejects.toThrow('You have answered there already.');
  }
  // The answers below comments do not count as an answer to the post, so the first one passes. The
  // second is refused because the first now stands there.
  await reply(ROOT, 'Ask around.');
  await expect(reply(ROOT)).rejects.toThrow('You have answered there already.');
  await reply(exactly(by('bea')), 'Ask her.');
  expect(written()).toEqual([TEXT, 'Ask around.', 'Ask her.']);
});

test('nothing is typed where no answer can be written', async () => {
  const { page } = setup;
  // The answers below a deleted comment can still be answered.
  setup.reddit.delete(by('otto'));
  await page.goto(address());
  expect(await site.postCommentReply(page, 0, outgoing('a'))).toEqual({
    ok: false,
    error: 'reply-button-not-found',
  });
  post.marks.push('locked');
  await expect(reply(ROOT)).rejects.toThrow('This post takes no comments');
  // Outside of a composer, typed letters would vote.
  expect(await site.submitComposer(page, outgoing('a'))).toEqual({
    ok: false,
    error: 'composer-not-focused',
  });
  expect([post.score, written()]).toEqual([40, []]);
});

test('a thread that the site does not show at the moment is not taken for a deleted one', async () => {
  // A blocked page shows no comments, just like a thread whose comments are gone. A separate code
  // keeps the two apart, so that the draft is not given up as unfindable.
  setup.reddit.trouble.blocks = '/comments/';
  await expect(reply(exactly(by('bea')))).rejects.toMatchObject({
    code: 'account-rests',
    message: 'Reddit wants this account to read less for a while. Nothing was posted.',
  });
});

test('a session that has ended is reported as a missing login', async () => {
  // The cookie is kept for the end of the test, where the session is set again for ada with the
  // same attributes.
  const [cookie] = (await setup.page.browserContext().cookies()).filter(
    ({ name }) => name === 'reddit_session',
  );
  // Logging out within release makes the session end between typing and sending, after the checks
  // at the start have passed.
  const release = async () => setup.reddit.logOut();
  const late = site.executeReply(setup.page, address(), exactly(by('bea')), outgoing(TEXT, release), {
    own: 'u/Ada',
  });
  // The text was not published, so it can be sent again after a login.
  await expect(late).rejects.toMatchObject({ code: 'login_required', isRefused: true });
  await expect(reply(ROOT)).rejects.toThrow('You are logged out of Reddit.');
  await setup.page.browserContext().setCookie({ ...cookie, ...setup.reddit.session('ada') });
});
