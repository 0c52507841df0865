/*
 * Checks the messages that wait for the user, first through plain functions for order, limits,
 * times and texts, then through the queue in a browser. For the latter, `open` plays the main
 * process: it holds the `messages` of the test, changes them when the page approves, skips or
 * edits, and hands out copies whenever the page asks for the queue. A test can alter them behind
 * the page's back with the returned `change` and then send a progress event that makes the page
 * load them. Replacing an entry of `answers` simulates failures and recoveries.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { instagramDraftError } from '../../src/pages/main/messages/instagram-text.ts';
import { bulkCounts, limitResolved, rankOf } from '../../src/pages/main/messages/order.ts';
import { roomToday, type Sender } from '../../src/pages/main/messages/room.ts';
import { capsText, untilTime } from '../../src/pages/main/messages/warm-up.ts';
import { timeAgo } from '../../src/pages/main/prospects/threads.ts';
import { MINUTE, type OutreachMessage } from '../../src/shared/shared.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

/**
 * `message` uses the id of this agent by default, so a test with other agents has to set `agentId`
 * on its messages.
 */
const x = agent('x', { personaName: 'Hellos', platform: 'twitter-dm' });
const linkedin = agent('linkedin', { personaName: 'Notes', platform: 'linkedin-outreach' });

/** Messages with higher ids are newer. */
function message(id: number, fields: Partial<OutreachMessage> = {}): OutreachMessage {
  // Each id is one minute later than the one before, and `fields` comes last, so a test can
  // override any default.
  return {
    id,
    agentId: 'x',
    platform: 'twitter-dm',
    handle: `p${id}`,
    displayName: `Person ${id}`,
    draft: `Text ${id}`,
    status: 'pending_review',
    actionType: 'direct_message',
    prospect: {},
    createdAt: new Date(1_700_000_000_000 + id * 60_000).toISOString(),
    ...fields,
  };
}

describe('which messages are shown', () => {
  // The ids run from 25 down to 1, so the newest is first and `slice(0, 20)` means the ids 25 to
  // 6.
  const sent = Array.from({ length: 25 }, (_, index) => message(25 - index, { status: 'sent' }));
  const ids = (messages: OutreachMessage[]) => messages.map(({ id }) => id);

  test('all open ones, and the latest of the others', () => {
    const open = [message(99), message(98, { status: 'approved' })];
    // The limit of 20 applies to finished messages only. Pending and approved ones are kept in
    // addition and stay in their place, which gives 22 messages here.
    expect(ids(limitResolved([...sent, ...open]))).toEqual([...ids(sent.slice(0, 20)), 99, 98]);
    // `here` maps the id of a message to the status under which it is still listed. Such messages
    // are kept although they are the oldest, and they use up places: three of the 20 go to 3, 2
    // and 1, so 17 others remain, the ids 25 to 9.
    const here = new Map([1, 2, 3].map((id) => [id, 'approved'] as const));
    expect(ids(limitResolved(sent, here))).toEqual([...ids(sent.slice(0, 17)), 3, 2, 1]);
    // Message 25 is not in the map and ranks as sent. Message 1 is sent too but ranks as approved,
    // so it does not jump away under the eyes of the user.
    expect(rankOf(sent[0], here)).toBe(2);
    expect(rankOf(sent[24], here), 'where it was').toBe(
      rankOf(message(1, { status: 'approved' }), new Map()),
    );
  });

  test('which ones can be sent together', () => {
    const status = 'approved';
    const approved = [
      message(1, { status }),
      message(2, { status, actionType: 'dm_reply' }),
      message(3, { status, followState: 'waiting' }),
    ];
    // Of the three approved messages only the first can be sent in bulk: the second is a reply and
    // the third still waits for a follow. Message 4 is the pending one, and the 25 sent ones are
    // resolved.
    expect(bulkCounts([...approved, message(4), ...sent])).toEqual({ pending: 1, sendable: 1, resolved: 25 });
  });
});

// 605 letters are 5 too many, so the limit is 600 characters, and 81 words exceed the default of
// 80, which `maxWords` can raise. A bare northwind.io counts as a URL, northwind.iodine does not.
// In a reply a URL must have been asked for, must be the one of the product, and may occur once.
test.each([
  ['   ', {}, 'Enter a message to save.'],
  ['a'.repeat(605), {}, 'Trim 5 characters to save.'],
  ['a '.repeat(81), {}, 'Trim this message to 80 words to save.'],
  ['a '.repeat(81), { maxWords: 90 }, ''],
  ['Look at northwind.io', {}, 'Instagram first messages cannot include a URL.'],
  ['Look at northwind.iodine', {}, ''],
  [
    'Here: https://n.io/$&',
    { asked: 'Hello' },
    'Only include a URL when the prospect explicitly requested it.',
  ],
  [
    'Here: https://n.io',
    { asked: 'Send me the link' },
    'Use only the product URL configured for this agent.',
  ],
  ['Here: https://n.io/a', { asked: 'Send me the link', productUrl: 'https://n.io/a' }, ''],
  [
    'https://n.io/a https://n.io/a',
    { asked: 'Link?', productUrl: 'https://n.io/a' },
    'Include only the requested product URL, once.',
  ],
])('on Instagram "%.25s" %o: %s', (text, { asked, ...rules }: Record<string, unknown>, error) => {
  // Only rows with `asked` become replies. The others are checked as first messages, where a URL
  // is refused whatever the product is.
  const reply = { actionType: 'dm_reply' as const, relationshipSnapshot: { latestInboundText: asked } };
  expect(instagramDraftError(text, { ...rules, ...(asked ? reply : {}) })).toBe(error);
});

/**
 * A fixed time that is passed to both functions, so the expected texts do not depend on when the
 * tests run.
 */
const NOW = Date.parse('2026-03-05T12:00:00Z');

// Each time goes through both functions, so every row also shows what happens on the wrong side of
// now: "in a moment" for what is past, "just now" for what is still to come. Ahead, 90 minutes
// become 2h and 47 hours become 2d; back, 61 minutes become 1h.
test.each([
  [-5, 'in a moment', '5m ago'],
  [2 / 3, 'in a moment', 'just now'],
  [59, 'in 59m', 'just now'],
  [90, 'in 2h', 'just now'],
  [47 * 60, 'in 2d', 'just now'],
  [-61, 'in a moment', '1h ago'],
  [-40 * 1440, 'in a moment', '1mo ago'],
  [-365 * 1440, 'in a moment', '1y ago'],
  [Number.NaN, '', ''],
])('%d minutes from now is "%s" in the future and "%s" in the past', (minutes, ahead, back) => {
  // `toISOString` throws on an invalid date, so the row with NaN passes a text that cannot be
  // parsed instead. Both functions have to answer with an empty text.
  const time = Number.isNaN(minutes) ? '?' : new Date(NOW + minutes * MINUTE).toISOString();
  expect([untilTime(time, NOW), timeAgo(time, NOW)]).toEqual([ahead, back]);
});

test('a LinkedIn agent shows the limit that it will reach first', () => {
  const ramp = { day: 2, ramping: true, rampDays: 14, nextStepDay: 4 };
  // Invitations and total are both 5, so the total is named. The next step would not raise it
  // either, so no higher number is promised for day 4.
  expect(capsText({ ...ramp, invitations: 5, total: 5, nextTotal: 5 })).toEqual([
    'Safety day 2 of 14',
    '5/day stops sends',
    'your full number from day 4',
  ]);
  // 3 invitations are reached before 8 messages, so the text names the smaller number and says
  // what it counts. Without a ramp, the length and the next step are left out.
  expect(capsText({ day: 20, invitations: 3, total: 8, nextStepDay: null })).toEqual([
    'Safety day 20',
    '3/day stops sends (invites)',
  ]);
});

describe('how many approved messages can be sent today', () => {
  // The id is built from the handle and the number of messages, so two senders with the same
  // handle are still different agents.
  const sender = (twitterHandle: string, messages: number, remainingSends?: number): Sender => ({
    agent: { ...x, id: `${twitterHandle} ${messages}`, twitterHandle },
    standing: { remainingSends },
    messages,
    invitations: 0,
  });

  test.each<[string, Sender[], number]>([
    ['no limit is known', [sender('ada', 7)], 7],
    ['two agents share an account and its limit', [sender('ada', 5, 6), sender('@Ada', 4, 3)], 6],
    ['two agents have an account each', [sender('ada', 5, 6), sender('otto', 4, 3)], 8],
    ['two agents without a known account count as sharing one', [sender('', 5, 2), sender('', 4, 3)], 5],
  ])('%s', (_, senders, room) => expect(roomToday(senders)).toBe(room));

  test('on LinkedIn fewer invitations than messages', () => {
    const caps = { invitations: 3, inviteCeiling: 12 };
    const counts = { invitationsToday: 1, accountInvitationsToday: 1 };
    const linkedinSafety = { caps, ...counts, invitationSessionCap: 5, messageSessionCap: 10 } as never;
    const standing = { remainingSends: 8, linkedinSafety };
    // Of the 9 messages 6 are invitations, and 3 a day minus the 1 of today leaves 2 of them. With
    // the 3 other messages this makes 5, which is below the 8 that remain for the account.
    expect(roomToday([{ agent: linkedin, standing, messages: 9, invitations: 6 }])).toBe(5);
  });
});

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// The hook also runs after the tests of the plain functions above, which open no page, hence the
// `?.`.
afterEach(() => main?.close());

/** Opens the page with the queue, whose messages change as they would in the main process. */
async function open(messages: OutreachMessage[], answers: Answers = {}, agents = [x, linkedin]) {
  // Changes the objects of the caller in place, so the next answer to `getOutreachQueue` contains
  // the changes. Ids that are not in the list have no effect.
  const change = (ids: number[], changes: Partial<OutreachMessage>) => {
    for (const one of messages) if (ids.includes(one.id)) Object.assign(one, changes);
  };
  main = await pages.open('main', {
    answers: {
      // Each answer is a snapshot. A later `change` reaches the page only when it asks again, and
      // this is what the tests about reloading rely on.
      getOutreachQueue: () => ({ ok: true, messages: structuredClone(messages) }),
      // The page approves one message with `messageId` and several with `messageIds`. A single id
      // is turned into a list of one, so both take the same path.
      approveOutreach({ messageId, messageIds = [messageId ?? 0] }) {
        change(messageIds, { status: 'approved' });
        return { ok: true, approved: messageIds, skipped: [] };
      },
      skipOutreachMessage({ messageId }) {
        change([messageId], { status: 'skipped' });
        return { ok: true };
      },
      // A new text puts the message back to pending, even if it was approved before. The page
      // therefore has to approve it again after saving.
      updateOutreachDraft({ messageId, draft }) {
        change([messageId], { draft, status: 'pending_review' });
        return { ok: true, status: 'pending_review' };
      },
      sendOutreachNow: { ok: true },
      getLearningMode: { ok: true, mode: 'adaptive' },
      ...answers,
    },
  });
  await main.send('init', initial(agents));
  await main.page.click('nav button::-p-text(Actions)');
  return { change };
}

const current = '.queue-row.current';
/**
 * Finds a row by the id of its message, so it is still the same one after the queue has been
 * sorted anew.
 */
const row = (id: number) => `[data-key="message ${id}"]`;
/**
 * The cast lets any string through the closed type of Puppeteer's keys, so a misspelled key is
 * noticed only when the test runs.
 */
const press = (key: string) => main.page.keyboard.press(key as 'Enter');
const pressMainButton = async () => {
  await main.page.keyboard.down('Control');
  await press('Enter');
  // Without the release, every later key of the test would be pressed together with Control.
  await main.page.keyboard.up('Control');
};
/**
 * Waits as long as a reader would. Two decisions within a second count as one, and new buttons do not react
 * at once.
 */
const read = () => main.page.evaluate(() => new Promise((next) => setTimeout(next, 1050)));
const answer = (text: string) => main.click(`.question button::-p-text(${text})`);
const focused = () => main.page.evaluate(() => document.activeElement?.textContent?.trim());
const texts = () => main.texts('.queue-row .text');

describe('with the keyboard', () => {
  test('messages are read, edited, approved and skipped, and only then sent', async () => {
    await open([message(4), message(3), message(2)]);
    await main.reads(`${current} .text`, 'Text 4');
    await pressMainButton();
    // A decision moves the user on to the next pending message, so a whole queue can be handled
    // without the arrow keys.
    await main.reads(`${current} .text`, 'Text 3');
    await press('e');
    await main.page.waitForSelector('#draft-text');
    await main.page.keyboard.type(' and more ');
    // In the editor the same keys save the text. The queue stays at this message instead of moving
    // on, and the space at the end of the input is dropped.
    await pressMainButton();
    await main.reads(`${current} .text`, 'Text 3 and more');

    await read();
    await press('x');
    await press('x'); // too fast to be meant for the next one
    await main.reads(`${current} .text`, 'Text 2');
    await main.reads(`${row(3)} .status`, 'Skipped');
    // What still needs a decision comes first, then what is ready to send, then what is done: 2 is
    // pending, 4 approved and 3 skipped.
    expect(await texts()).toEqual(['Text 2', 'Text 4', 'Text 3 and more']);

    // Pressing the key for "Approve" twice does not send the message.
    await press('ArrowDown');
    await main.reads(`${current} .status`, 'Ready to send');
    await read();
    await pressMainButton();
    await pressMainButton();
    // The two presses have only put the focus on the button. Sending takes a key press of its own,
    // which follows below.
    expect(await focused()).toMatch(/^Send now/);
    expect(main.count('sendOutreachNow')).toBe(0);
    await press('Enter');
    expect(await main.called('sendOutreachNow')).toEqual([{ agentId: 'x', messageId: 4 }]);
    await main.reads(`${row(4)} .status`, 'In send queue');
    const feedback = (await main.called('saveFeedback', 2)).map(({ entry }) => entry);
    // `toMatchObject` tolerates more fields in an entry but not more entries, so the approval of
    // message 4 without a change must have left no feedback. An edit is marked to teach, a skip is
    // not.
    expect(feedback).toMatchObject([
      { action: 'edited', final: 'Text 3 and more', context: '@p3', platform: 'twitter-dm', teach: true },
      { action: 'deleted', original: 'Text 3 and more', teach: false },
    ]);
  });

  test('a message that can no longer be skipped is not shown as skipped', async () => {
    await open([message(1)], { skipOutreachMessage: { ok: false, error: 'It is on its way.' } });
    await main.page.waitForSelector(current);
    await press('x');
    await main.reads('.toast', 'It is on its way.');
    // The skip has not happened, so it must not be recorded as a judgement on the text either.
    expect(main.count('saveFeedback')).toBe(0);
  });

  test('nobody is added to the do-not-contact list by mistake', async () => {
    const profile = { agentId: 'linkedin', platform: 'linkedin-outreach', handle: 'józef' };
    await open([message(1, profile)], {
      addLinkedinSuppression: { ok: false, error: 'Disk full', invalid: [] },
    });
    await main.page.waitForSelector(current);
    await press('m');
    // Three steps lead from the start of the menu to this item. Another item above it would need
    // another step here.
    for (let item = 0; item < 3; item++) await press('ArrowDown');
    expect(await focused()).toBe('Never contact');
    await press('Enter');
    await main.reads('.question p', /^Never contact Person 1\?/);
    // The question must not have its dangerous button in focus: a second Enter closes it without
    // adding anyone. The next attempt uses the mouse to confirm on purpose.
    await press('Enter');
    expect(main.count('addLinkedinSuppression')).toBe(0);
    await press('m');
    await main.click('.menu .danger');
    await answer('Never contact');
    // The handle has to be encoded for the address: "ó" becomes the two UTF-8 bytes %C3%B3.
    const input = 'https://www.linkedin.com/in/j%C3%B3zef/';
    expect(await main.called('addLinkedinSuppression')).toEqual([{ input }]);
    await main.reads('.toast', 'Disk full');
    expect(main.count('saveFeedback')).toBe(0);
  });
});

describe('all at once', () => {
  const status = 'approved';
  // A function, so that a test gets its own objects, as `open` changes the messages that it is
  // given.
  const approved = () => [
    message(9, { status, agentId: 'linkedin', platform: 'linkedin-outreach' }),
    message(8, { status }),
    message(7, { status, actionType: 'dm_reply' }),
  ];

  test('approved messages are sent after a question, and stop only on purpose', async () => {
    await open(approved(), {
      sendOutreachAll: ({ agentId }) =>
        agentId === 'linkedin' ? { ok: false, error: 'Paused' } : { ok: true, queued: 1 },
      cancelOutreachSends: { ok: false, error: 'Not now' },
    });
    // Three messages are approved, but the reply is not sent in bulk and therefore not counted.
    await main.reads('#outreach-send-all', 'Send 2 approved DMs');
    await main.page.focus('#outreach-send-all');
    await press('Enter');
    await main.page.waitForSelector('.question');
    await press('Enter');
    // The second Enter has to dismiss the question, not confirm it, so that holding or repeating
    // the key sends nothing.
    await main.page.waitForFunction(() => !document.querySelector('.question'));
    expect(main.count('sendOutreachAll')).toBe(0);

    // This works only if the focus has returned to the button after the question was closed.
    await press('Enter');
    await answer('Send 2 DMs');
    // There is one call for each agent. The first one is refused, which must not keep the second
    // from being made; the toast then reports both results.
    expect(await main.called('sendOutreachAll', 2)).toEqual([{ agentId: 'linkedin' }, { agentId: 'x' }]);
    await main.reads('.toast', 'Could not start sending for Notes. 1 DM from other agents queued.');

    await main.send('outreach-send-progress', { phase: 'queued', agentId: 'x', messageId: 8, remaining: 1 });
    await main.reads(`${row(8)} .status`, 'In send queue');
    // These inputs were meant for the buttons that were there before.
    await press('Enter');
    await main.click('#outreach-stop');
    expect(main.count('cancelOutreachSends')).toBe(0);
    // Only after this wait does the button for stopping react, so the click before it has to be
    // without effect.
    await read();
    await main.click('#outreach-stop');
    await main.reads('.toast', 'Not now');
    // After a refusal the button has to remain, or the user could no longer stop. Once the stop
    // succeeds, the queued message returns to "Ready to send".
    main.answers.cancelOutreachSends = { ok: true, dropped: 3 };
    await main.click('#outreach-stop');
    await main.reads('.toast', 'Stopping — 3 drafts kept for later.');
    await main.reads(`${row(8)} .status`, 'Ready to send');
    await main.send('outreach-send-progress', { phase: 'sending', agentId: 'x', messageId: 8, remaining: 0 });
    main.answers.cancelOutreachSends = { ok: true, dropped: 0 };
    await main.click('#outreach-stop');
    await main.reads('.toast', 'Stopping — 0 drafts kept for later.');
    await main.send('outreach-send-progress', { phase: 'idle', remaining: 0 });
    await main.reads('#outreach-send-all', 'Send 2 approved DMs');
  });

  test('messages beyond the daily limit are announced before, and stay visible afterwards', async () => {
    const messages = [3, 2, 1].map((id) => message(id, { status }));
    const stats = { remainingSends: 2, sentToday: 8, sendCap: 10 };
    const { change } = await open(messages, {
      // The object is spread anew on each request, so the `Object.assign` further down changes
      // what the page gets next.
      getOutreachStats: () => ({ ok: true, ...stats }) as never,
      sendOutreachAll: { ok: true, queued: 3 },
    });
    await main.reads('#outreach-send-all', 'Send 3 approved DMs');
    expect(await main.texts('.kept')).toEqual([]);
    await main.click('#outreach-send-all');
    // The limit leaves room for 2 of the 3 messages, and this has to be said before the user
    // agrees and not only afterwards.
    await main.reads('.question p', /^Send 3 approved DMs\? 2 of them today: .* The others wait here until/);
    await answer('Send 3 DMs');
    await main.called('sendOutreachAll');
    Object.assign(stats, { remainingSends: 0, sentToday: 10 });
    change([1, 2], { status: 'sent' });
    // The messages are changed before the event is sent, because the page loads the queue on that
    // event and would otherwise get the old state.
    change([3], { lastError: 'Daily DM limit (10) reached.' });
    await main.send('outreach-send-progress', { phase: 'idle', remaining: 0 });
    await main.reads('.kept', /Today's 10 are sent, 1 waits for you\. Send it tomorrow\./);
    await main.reads(`${row(3)} .note`, 'Not sent: Daily DM limit (10) reached.');

    // A temporary problem needs no action from the user, but the reason is shown.
    change([3], { lastError: 'The site could not be reached.' });
    await main.send('outreach-send-progress', { phase: 'queued', agentId: 'x', messageId: 3, remaining: 0 });
    // The same field `lastError` reads "Not sent" for a message that was left behind and "Waits"
    // for one that is in the send queue again. In the second case the notice disappears too, as
    // there is nothing to do for the user.
    await main.reads(`${row(3)} .note`, 'Waits: The site could not be reached. It is tried again by itself.');
    expect(await main.texts('.kept')).toEqual([]);
  });

  test('the notices of many agents leave room for the list', async () => {
    const agents = Array.from({ length: 15 }, (_, place) => agent(`x${place}`, { platform: 'twitter-dm' }));
    const approved = agents.map(({ id }, place) => message(place, { agentId: id, status }));
    // No agent has room left, so each of the 15 approved messages leads to a notice of its own.
    // Together they must not squeeze the rows to 200 pixels or less.
    const stats = { remainingSends: 0, sentToday: 10 };
    await open(approved, { getOutreachStats: () => ({ ok: true, ...stats }) as never }, agents);
    await main.page.waitForFunction(() => document.querySelectorAll('.kept').length === 15);
    const height = await main.page.$eval('.queue-rows', (rows) => rows.clientHeight);
    expect(height).toBeGreaterThan(200);
  });

  test('pending ones are approved agent by agent', async () => {
    // The status decides on the words: with "sent" the other agent has already messaged the
    // person, with "approved" it only has a message too. The question counts the two kinds
    // separately, one of each here.
    const crossAgentWarning = { agentId: 'y', agentName: 'Y', text: 'Hi', status: 'sent', sentAt: '' };
    const alsoDrafted = { ...crossAgentWarning, status: 'approved' };
    await open([
      message(3, { crossAgentWarning: alsoDrafted }),
      message(2, { agentId: 'linkedin' }),
      message(1, { crossAgentWarning }),
    ]);
    await main.reads(row(3), /Y has a message for this person too/);
    await main.reads(row(1), /Y already messaged this person/);
    await main.reads('#outreach-approve-all', 'Approve all DMs (3)');
    await main.click('#outreach-approve-all');
    await main.reads(
      '.question p',
      'Approve 3 DM drafts? 1 of them was already contacted by another agent. For 1 of them another agent has a message too. Nothing is sent until you choose to send.',
    );
    await answer('Approve');
    // The messages 3, 2 and 1 are regrouped by agent, as one call can only approve for one of
    // them. The toast still reports a single sum.
    expect(await main.called('approveOutreach', 2)).toEqual([
      { agentId: 'x', messageIds: [3, 1] },
      { agentId: 'linkedin', messageIds: [2] },
    ]);
    await main.reads('.toast', '3 drafts ready to send.');
    await main.reads('#outreach-send-all', 'Send 3 approved DMs');
  });
});

test('the state of a message is shown while it is being sent, and its position does not change', async () => {
  const { change } = await open([message(3), message(2, { status: 'approved' }), message(1)]);
  const tell = (phase: 'sending' | 'sent' | 'failed', error?: string) =>
    main.send('outreach-send-progress', { phase, messageId: 2, handle: 'p2', remaining: 0, error });
  await main.page.waitForSelector(current);
  // The approved message 2 comes after both pending ones although it is newer than 1. The test
  // expects the same order at the end, after it was sent.
  expect(await texts()).toEqual(['Text 3', 'Text 1', 'Text 2']);
  const reads = main.count('getOutreachQueue');
  await tell('sending');
  await main.reads(`${row(2)} .status`, 'Sending…');
  await main.click(row(2));
  // While it is on its way, a message can be neither edited nor skipped, so no button may be
  // offered.
  expect(await main.page.$$(`${current} .buttons button`)).toHaveLength(0);
  await tell('failed', 'The message box did not open');
  await main.reads('.toast', '@p2: The message box did not open');
  await tell('sending');
  // A message can be sent and carry an error at the same time: the row then shows the status, the
  // text as it was really sent and the doubt as a note.
  change([2], { status: 'sent', finalSentText: 'Text 2!', lastError: 'Not seen to arrive.' });
  await tell('sent');
  await main.reads(`${row(2)} .status`, 'Sent');
  await main.reads(`${row(2)} .text`, 'Text 2!');
  await main.reads(`${row(2)} .note`, 'Not seen to arrive.');
  const seen = { agentId: 'x', messageId: 2, handle: 'p2', sentText: 'Text 2!', at: '' };
  await main.send('dm-sent-detected', { ...seen, unconfirmed: true });
  await main.reads('.toast', /, but not confirmed\. Check the conversation\.$/);
  await main.send('dm-sent-detected', seen);
  await main.reads('.toast', /^DM to .* sent ✓$/);
  // The list is loaded again only at the end of an attempt, and only once for two ends close together.
  expect(main.count('getOutreachQueue')).toBeLessThanOrEqual(reads + 2);
  expect(await texts()).toEqual(['Text 3', 'Text 1', 'Text 2!']);
});

test('a message that is edited while it waits is sent with the new text, or not at all', async () => {
  const { change } = await open([message(1, { status: 'approved' }), message(2, { status: 'approved' })]);
  const edit = async (id: number) => {
    await main.click(row(id));
    await press('e');
    await main.page.waitForSelector('#draft-text');
    await main.page.keyboard.type('!');
  };
  // Both messages are already in the send queue when the editing starts, so the text could be sent
  // at any moment.
  for (const messageId of [1, 2]) {
    await main.send('outreach-send-progress', { phase: 'queued', agentId: 'x', messageId, remaining: 1 });
  }
  await edit(1);
  await main.reads('#draft-problem + small', 'Its turn comes once you are done here.');
  await pressMainButton();
  // Saving has put the message back to pending. Without this second approval the edited message
  // would silently drop out of the send queue.
  expect(await main.called('approveOutreach')).toEqual([{ agentId: 'x', messageId: 1 }]);
  await main.gone('#draft-text');
  // The page reports the opening and then the closing of the editor. If the second call were
  // missing, message 1 would go on counting as being edited.
  expect(await main.called('setTextOpen', 2)).toMatchObject([
    { textId: '1', isOpen: true },
    { isOpen: false },
  ]);
  // Saving still works, only the approval fails. The editor may close because the text is kept,
  // but the user has to learn that the message no longer waits to be sent.
  main.answers.approveOutreach = { ok: false, error: 'The disk is full.', approved: [], skipped: [] };
  await edit(1);
  await pressMainButton();
  await main.reads('.toast', 'Your change is saved, but the message has to be approved again.');
  await main.gone('#draft-text');
  await edit(2);
  // The message is sent while its editor is open. Saving must then be refused instead of changing
  // the text of something that has already left.
  change([2], { status: 'sent' });
  await main.send('outreach-send-progress', { phase: 'sent', agentId: 'x', messageId: 2, remaining: 0 });
  await pressMainButton();
  await main.reads('.toast', 'This message was sent or skipped meanwhile.');
  // Both updates belong to message 1. The attempt for message 2 must not have reached the main
  // process.
  expect(main.count('updateOutreachDraft')).toBe(2);
});

test('a queue that cannot be read is not shown as an empty one', async () => {
  // The list of messages is empty here as well, so the page has to look at `ok` to tell a failure
  // from a queue without messages.
  await open([], { getOutreachQueue: { ok: false, error: 'Locked', messages: [] } });
  await main.reads('.queue .notice p', 'What waits for you could not be read.');
  main.answers.getOutreachQueue = { ok: true, messages: [message(1)] };
  await main.click('.queue .notice button');
  await main.reads(`${row(1)} .text`, 'Text 1');
});

test('a run in the background does not close the queue that the user is reading', async () => {
  await open([message(2), message(1, { agentId: 'linkedin' })]);
  const chosen = '.queue-tabs [aria-selected=true]';
  await main.click('.queue-tabs button::-p-text(Hellos)');
  // The user is on this tab already, so even a run that may switch tabs changes only the label of
  // the browser, not the chosen queue.
  for (const switchTab of [false, true]) {
    await main.send('show-agent-browser', { agentId: 'linkedin', label: null, switchTab });
    await main.reads('#browser-agent', 'Running: Notes');
    await main.reads(chosen, /Hellos/);
  }
  // A user who starts a run on another page wants to see it.
  await main.page.click('nav button::-p-text(Agents)');
  // Taken after the click on "Agents", so the request is newer than the last input of the user and
  // the page may follow it.
  const asked = { switchTab: true, askedAt: Date.now() };
  await main.send('show-agent-browser', { agentId: 'linkedin', label: null, ...asked });
  await main.reads(chosen, /Notes/);
});

describe('looking for people', () => {
  test('can start with a thread that was used before', async () => {
    const reddit = agent('reddit', { personaName: 'Threads', platform: 'reddit-dm' });
    const thread = { subreddit: 'SaaS', requested: 4, useCount: 1, found: 1, lastUsedAt: '' };
    const url = 'https://www.reddit.com/r/SaaS/comments/abc/how/';
    const recent = [{ ...thread, url, title: 'How?', note: 'Be short' }];
    await open([], { getThreadSuggestions: { ok: true, recent, commented: [] } }, [reddit]);
    main.answers.findProspectsFromThread = { ok: false, error: 'Not now' };
    await main.page.click('nav button::-p-text(Agents)');
    await main.click('#agent-card-reddit button::-p-text(Find prospects)');
    await main.click('.starting-point::-p-text(a specific conversation)');
    await main.click('.link::-p-text(Change research source)');
    // Going back to the choice has to put the focus on a starting point, so that the user can
    // continue with the keyboard.
    await main.page.waitForSelector('.starting-point:focus');
    await main.click('.starting-point::-p-text(a specific conversation)');
    await main.click('#fp-start');
    await main.reads('.toast', 'Paste a Reddit post link first.');
    await main.page.type('#fp-link', 'https://example.com/r/SaaS');
    await main.click('#fp-start');
    await main.reads('.toast', /^That doesn't look like/);
    await main.click('.thread');
    // 250 is above the limit, so the button already says 100 before anything is started, and the
    // same number is sent.
    await main.page.type('#fp-custom-count', '250');
    await main.reads('#fp-start', 'Find 100 prospects');
    await main.click('#fp-start');
    await main.reads('.toast', 'Not now');
    main.answers.findProspectsFromThread = { ok: true };
    await main.click('#fp-start');
    // The second call is compared, the one after the failure. Link, note and number have to be
    // complete there, so the failed attempt must not have cleared the form. Link and note come
    // from the chosen thread.
    expect((await main.called('findProspectsFromThread', 2))[1]).toEqual({
      agentId: 'reddit',
      url,
      count: 100,
      note: 'Be short',
    });
    await main.reads('.queue-tabs [aria-selected=true]', /Threads/);
    await main.reads('.toast', /Come back and check later/);
  });

  test('is limited to the number of people that a LinkedIn post can have', async () => {
    await open([], { findProspectsFromLinkedInPost: { ok: true } }, [linkedin]);
    await main.click('#outreach-more');
    await main.click('.menu button::-p-text(Find another)');
    await main.click('.starting-point::-p-text(search or post)');
    // The number is entered before the link, so the limit of 20 has to take effect even though the
    // field was filled first. A Reddit thread in the test above allows 100.
    await main.page.type('#fp-custom-count', '50');
    await main.page.type('#fp-link', 'https://www.linkedin.com/posts/mila_x-1');
    await main.reads('#fp-start', 'Find 20 prospects');
    await main.click('#fp-start');
    expect(await main.called('findProspectsFromLinkedInPost')).toMatchObject([{ count: 20 }]);
  });
});

test('people are added to the list and removed from it', async () => {
  // Reassigned on removal below. The answers read this variable on each call, so the list changes
  // for later requests too.
  let entries = [{ handle: 'grumpy', url: '', name: '', addedAt: '2026-01-02T12:00:00Z' }];
  await open([], {
    listXSuppression: { ok: false, error: 'Locked', entries: [] },
    addXSuppression: { ok: false, error: 'no valid X handles', invalid: ['???'] },
    removeXSuppression: { ok: false, error: 'The disk is full.' },
  });
  await main.click('#outreach-more');
  await main.page.waitForSelector('.menu');
  // With two agents, it is not clear which one to edit.
  expect(await main.has('.menu button::-p-text(Edit agent)')).toBe(false);
  await main.click('.menu button::-p-text(X do not contact list)');
  await main.reads('.suppression .notice p', 'The list could not be read.');
  main.answers.listXSuppression = () => ({ ok: true, entries });
  await main.click('.suppression .notice button');
  await main.reads('.suppression td', '@grumpy');
  await main.page.type('#suppression-input', '???');
  await main.click('#suppression-add');
  await main.reads('#suppression-report', /^None of that looked like an X account/);
  const typed = () => main.value('#suppression-input');
  // An input that was refused stays in the field, so it can be corrected instead of typed again.
  expect(await typed()).toBe('???');
  const invalid = ['1', '2', '3', '4', '5'];
  // A mixed result: one entry is added and five are refused. The report names only the first three
  // of them, while the field keeps all five, one on each line, and loses what was accepted.
  main.answers.addXSuppression = { ok: true, added: 1, skipped: 0, invalid, retracted: 1, entries };
  await main.click('#suppression-add');
  await main.reads('#suppression-report', 'Skipped 5 lines that were not X handles or profile URLs: 1, 2, 3');
  await main.reads('.toast', 'Added. 1 queued draft dropped.');
  expect(await typed()).toBe(invalid.join('\n'));
  await main.click('.suppression button[aria-label="Remove @grumpy"]');
  await answer('Remove');
  await main.reads('.toast', 'The disk is full.');
  main.answers.removeXSuppression = () => {
    entries = [];
    return { ok: true, entries };
  };
  // The same button is used again, so the failed removal must have left the entry in the list.
  await main.click('.suppression button[aria-label="Remove @grumpy"]');
  await answer('Remove');
  await main.reads('.suppression .notice p', 'Nobody on the list yet.');
});

test('cards show how many messages were sent, and which limit stops them', async () => {
  const caps = {
    day: 2,
    ramping: true,
    rampDays: 14,
    invitations: 3,
    total: 5,
    inviteCeiling: 12,
    nextStepDay: 4,
    nextInvitations: 5,
    nextTotal: 7,
  };
  const safety = { caps, pausedReason: 'Too many pages', pagesInWindow: 7, pageCap: 20, invitationsToday: 1 };
  const stats = {
    x: { pending: 1, approved: 1, sentToday: 7, sendCap: 25, lastSentAt: '2026-03-04T09:30:00Z' },
    linkedin: { pending: 0, approved: 0, sentToday: 5, sendCap: 5, linkedinSafety: safety },
  };
  await open([], {
    // The cast only satisfies the type of the key; at run time the ids `x` and `linkedin` both
    // occur. `as never` allows an answer that has just the fields this test needs.
    getOutreachStats: ({ agentId }) => ({ ok: true, ...stats[agentId as 'x'] }) as never,
    resumeLinkedInSafety: { ok: false, error: 'Disk full' },
  });
  await main.page.click('nav button::-p-text(Agents)');
  // The badge adds what is pending and what is approved: 1 + 1.
  await main.reads('#outreach-badge-x', '2');
  await main.reads('#agent-card-x .today p', /^7 \/ 25 DMs sent Last action Mar 4, 2026$/);
  await main.reads('#warmup-x', 'Up to 25 DMs/day · the ceiling we hold every account to');
  // 5 of 5 are sent. The other agent, with 7 of 25, gets no such expectation.
  await main.reads('#limit-note-linkedin', /^Daily limit reached/);
  // 3 invitations are reached before the total of 5, so they are the limit that is named, and the
  // next step raises them to 5. The last number is 0 because the answer has no count for the whole
  // account.
  await main.reads(
    '#warmup-linkedin',
    /^Safety day 2 of 14 · 3\/day stops sends \(invites\) · rises to 5 on day 4 · 0 saved candidates · 7\/20 account pages · 1\/3 agent invites · 0\/12 across Tarvo agents Beta ?Paused: Too many pages Resume now$/,
  );
  await main.click('#warmup-linkedin button');
  await main.reads('.toast', 'Disk full');
  await main.click('#review-drafts-x');
  await main.reads('.queue-tabs [aria-selected=true]', /Hellos/);
});

test('while LinkedIn restricts the account, the cards of its other agents show this and can end it', async () => {
  const agents = ['linkedin-comment', 'linkedin-post'].map((platform) =>
    agent(platform, { platform } as never),
  );
  // Shared by both answers: resuming clears it, so the next request for the state reports no
  // pause.
  let pausedReason: string | null = 'LinkedIn safety stop: captcha';
  const pausedUntil = new Date(Date.now() + 5 * 3_600_000).toISOString();
  // Opened without the helper, as no messages are needed. Assigning it to `main` still matters,
  // because the hook above closes only that page.
  main = await pages.open('main', {
    answers: {
      getLinkedInSafety: () => ({ ok: true, pausedReason, pausedUntil, pausedClass: 'challenge' }) as never,
      resumeLinkedInSafety() {
        pausedReason = null;
        return { ok: true } as never;
      },
    },
  });
  await main.send('init', initial(agents));
  await main.page.click('nav button::-p-text(Agents)');
  for (const { id } of agents) {
    await main.reads(
      `#agent-card-${id} + .banners p`,
      /^All LinkedIn automation rests\. .*captcha · resumes on its own in 5h$/,
    );
  }
  // The pause belongs to the account, so ending it on one card has to remove the banner of the
  // other card too.
  await main.click('#agent-card-linkedin-post + .banners button');
  await main.gone('.banner');
});
