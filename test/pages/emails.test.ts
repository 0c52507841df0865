/*
 * Checks the queue of outreach e-mails in two ways: pure functions for order, blocking, days,
 * chart and steps are called directly, and the rest is tried in real pages with mouse and
 * keyboard. The page tests share one launch and the variable `main`, which `open` sets and
 * `afterEach` closes. The main process is played by answers that read the test's own `emails`
 * array at each request. So a test changes that array, announces it with `updated` or `progress`,
 * and then checks what the page shows or which requests it made.
 */
import { afterAll, afterEach, describe, expect, test } from 'vitest';
import { activityCells } from '../../src/pages/main/emails/activity.ts';
import { inOrder, isBlocked } from '../../src/pages/main/emails/order.ts';
import { stepsOf } from '../../src/pages/main/emails/steps.ts';
import { dayAndDot, relativeDay } from '../../src/pages/main/emails/times.ts';
import { DAY, type EmailQueueItem, type ReplyProtection, todayKey } from '../../src/shared/shared.ts';
import { initial } from './agents.ts';
import { campaign, email, mailbox, profile, queueAnswers } from './emails.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

test('e-mails that wait for the user come first, and each kind can be shown alone', () => {
  // The zero is part of the template, so only hours of one digit give a valid time.
  const at = (hour: number) => `2026-03-05T0${hour}:00:00.000Z`;
  const all = [
    email('skipped', { status: 'skipped' }),
    email('sent', { status: 'sent' }),
    email('scheduled', { status: 'approved', scheduledAt: at(9), sequenceStep: 1 }),
    email('approved', { status: 'approved' }),
    email('old', { createdAt: at(1) }),
    email('new', { createdAt: at(2), sequenceStep: 2 }),
    email('failed', { status: 'failed' }),
    email('sending', { status: 'sending' }),
  ];
  const ids = (items: EmailQueueItem[]) => items.map(({ id }) => id);
  // Status counts before date: "new" is from 02:00 and still precedes "approved", which has the
  // default 08:00. Among drafts to review the newer one is first. Sent and skipped e-mails are
  // left out, and so is the one with a planned time.
  expect(ids(inOrder(all, 'all'))).toEqual(['new', 'old', 'approved', 'sending', 'failed']);
  // "scheduled" is a follow-up too, with step 1, but its planned time keeps it out of this list.
  expect(ids(inOrder(all, 'followup'))).toEqual(['new']);
  expect(ids(inOrder(all, 'planned'))).toEqual(['scheduled']);
});

// A reply stops only the follow-ups, so step 0 may still go out after "replied". An address that
// is "held" is stopped at step 0 already.
test.each([
  ['replied', 0, false],
  ['replied', 1, true],
  ['held', 0, true],
] as const)('an address that is "%s" stops step %d: %s', (kind, sequenceStep, blocked) => {
  const replyProtection: ReplyProtection = { kind, reason: '', updated_at: '' };
  expect(isBlocked(email('a', { replyProtection, sequenceStep }))).toBe(blocked);
});

test.each([
  ['2026-03-05', 'today'],
  ['2026-03-06', 'tomorrow'],
  ['2026-03-04', 'yesterday'],
  ['2026-03-09', 'Mar 9'],
  ['soon', 'soon'],
  ['', ''],
])('the day %s is "%s"', (date, text) => {
  // Half an hour before midnight, local time, the next day is only 30 minutes away and must still
  // be "tomorrow". Counting elapsed periods of 24 hours would give another result. A text that is
  // not a date, such as "soon", comes back unchanged.
  expect(relativeDay(date, new Date(2026, 2, 5, 23, 30).getTime())).toBe(text);
});

test.each([
  ['Jul 17', 'Jul 17.'],
  ['17 juil.', '17 juil.'],
])('a sentence that ends with the day "%s" has one dot', (day, end) => {
  // Some languages shorten a month with a dot of its own, so a dot is added only where the text
  // does not end with one.
  expect(dayAndDot(day)).toBe(end);
});

test('the chart of twenty weeks ends with this week, also when the clocks change', () => {
  // April 2, 2026 is a Thursday. The months of Date start at 0, so 3 is April.
  const thursday = new Date(2026, 3, 2, 9).getTime();
  const cells = activityCells([{ day: '2026-04-01', first_touch: 2, follow_ups: 5 }], thursday);
  expect(cells).toHaveLength(140);
  // 20 weeks of 7 days are 140 cells. If a change of the clocks made two cells fall on the same
  // day, the set would have fewer than 140 keys.
  expect(new Set(cells.map(({ at }) => todayKey(at))).size).toBe(140);
  expect(new Date(cells[0].at).getDay()).toBe(0);
  // The weeks run from Sunday to Saturday, so on a Thursday the last week has two days to come,
  // Friday and Saturday.
  expect(cells.filter(({ isFuture }) => isFuture)).toHaveLength(2);
  // The last cell is Saturday, April 4, so the fourth from the end is Wednesday, April 1, the day
  // with 2 first e-mails and 5 follow-ups.
  expect(cells.at(-4)).toMatchObject({ level: 4, first: 2, followUps: 5 });
});

test('a follow-up shows the previous steps and the next ones', () => {
  // Steps count from 0, so sequenceStep 2 is shown as the third of four. The time of the parent
  // belongs to the step just before it, here step 2. Noon in UTC is still January 2 in nearly
  // every time zone.
  const last = email('a', { sequenceStep: 2, totalSteps: 4, parentSentAt: '2020-01-02T12:00:00Z' });
  expect(stepsOf(last).map(({ mark, text }) => `${mark} ${text}`)).toEqual([
    '✓ Initial sent',
    '✓ Step 2 sent Jan 2 · no reply',
    '3 This draft',
    '4 Last check-in after send',
  ]);
  // A total of 0 is less than the e-mail's own position, and must not cut the list: step 1 still
  // gives two entries.
  expect(stepsOf(email('b', { sequenceStep: 1, totalSteps: 0 }))).toHaveLength(2);
});

/**
 * Launched once while the module loads, as each test needs only a page of its own and not a new
 * launch.
 */
const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
// The tests of the pure functions open no page, so `main` is still undefined when this first runs.
afterEach(() => main?.close());

/** Opens the workspace with these e-mails, which change as they would in the main process. */
async function open(emails: EmailQueueItem[], answers: Answers = {}, clock?: number) {
  // Changes the objects of the test's array in place. The page learns of it only when it asks for
  // the queue again, so a test calls `updated` afterwards. Ids that are not in the array are
  // ignored.
  const change = (ids: string[], changes: Partial<EmailQueueItem>) => {
    for (const one of emails) if (ids.includes(one.id)) Object.assign(one, changes);
  };
  // The answers of the test are spread last and replace the defaults. A test that replaces
  // `updateEmailDraft`, for example, also loses the default's change to the array.
  main = await pages.open('main', {
    clock,
    answers: {
      ...queueAnswers(emails),
      listEmailAccounts: { ok: true, accounts: [mailbox('maya')] },
      listEmailCampaigns: { ok: true, campaigns: [campaign('c1')] },
      getLearningMode: { ok: true, mode: 'adaptive' },
      updateEmailDraft({ messageId, subject, bodyText }) {
        change([messageId], { subject, bodyText });
        return { ok: true };
      },
      // One e-mail comes as `messageId` and many as `messageIds`. The default value turns the
      // first form into a list of one, so both take the same path.
      approveEmail({ messageId, messageIds = [messageId ?? ''] }) {
        change(messageIds, { status: 'approved' });
        return { ok: true, approved: messageIds, skipped: [] };
      },
      skipEmailMessage({ messageId }) {
        change([messageId], { status: 'skipped' });
        return { ok: true };
      },
      sendEmailNow: { ok: true },
      ...answers,
    },
  });
  // The workspace needs the profile from this message before there is a campaign to open, so the
  // clicks come after it.
  await main.send('init', initial([profile]));
  await main.click('nav button::-p-text(Outreach)');
  await main.click('.campaign-card .open');
  await main.click('[role=tab]::-p-text(Review queue)');
  // An empty queue never shows a row, and waiting for one would end in a timeout.
  if (emails.length > 0) await main.page.waitForSelector('.mail-row');
  return { change };
}

/**
 * Joined to `row(id)` without a space, this matches one element that is both, so a test can say
 * which e-mail is the current one.
 */
const current = '.mail-row.current';
const row = (id: string) => `.mail-row[data-key="${id}"]`;
const body = `${current} .body`;
const button = (text: string) => `${current} footer button::-p-text(${text})`;
/**
 * The page draws after the message has been handled, so a check made at once could still find the
 * old row. This waits until nothing matches.
 */
const gone = (css: string) => main.page.waitForFunction((one) => !document.querySelector(one), {}, css);
/**
 * Lets 550 ms pass in the page, as if the user had looked at it. A button that has just appeared
 * ignores a click that comes sooner.
 */
const read = () => main.page.evaluate(() => new Promise((next) => setTimeout(next, 550)));
/**
 * Says only that something has changed and carries no e-mails, so the page has to ask for the
 * queue again.
 */
const updated = () => main.send('outreach-email-updated', { agentId: 'profile' });
/**
 * `fields` is spread last, so a test can name another campaign than c1. The cast to never lets a
 * test send just the fields that matter to it.
 */
const progress = (fields: object) =>
  main.send('outreach-email-progress', { agentId: 'profile', campaignId: 'c1', ...fields } as never);

describe('a user who is writing is not disturbed', () => {
  test('while e-mails arrive, are sent and change their position', async () => {
    // "b" is an hour older than the default of "a", so it starts as the second row.
    const emails = [email('a'), email('b', { createdAt: '2026-03-05T07:00:00.000Z' })];
    const { change } = await open(emails);
    await main.page.click(`${row('b')} .text`);
    // The click puts the cursor somewhere in the text. Home gives the typing a known start.
    await main.page.keyboard.press('Home');
    await main.page.keyboard.type('Dear ');

    // Three changes arrive in one update: a newer draft, a status that moves "b" behind the
    // drafts, and the end of "a", the row above the field in use.
    emails.unshift(email('c', { createdAt: '2026-03-05T09:00:00.000Z' }));
    change(['b'], { status: 'approved' });
    change(['a'], { status: 'sent' });
    await updated();
    await gone(row('a'));
    // No click comes before this. The words land after "Dear " only if the field has kept both its
    // focus and its cursor.
    await main.page.keyboard.type('old ');
    expect(await main.value(body)).toBe('Dear old Text b');
    // The new draft waits behind this button until the user asks for it. Then "c" comes first,
    // because "b" is approved by now and drafts to review precede it.
    await main.click('.email-bar button::-p-text(1 new draft)');
    expect(
      await main.page.$$eval('.mail-row', (all) => all.map((one) => one.getAttribute('data-key'))),
    ).toEqual(['c', 'b']);

    // The edited text is kept when another row is selected, and the row shows a mark.
    await main.page.click(`${row('c')} .text`);
    await main.reads(`${row('b')} .mark`, 'Unsaved edit · Ready to send');
    await main.reads(`${row('b')} .text`, 'Dear old Text b');
  });

  test('and hears of an e-mail that is no longer needed, such as after an answer', async () => {
    const emails = [email('a'), email('b')];
    await open(emails);
    await main.page.click(`${row('b')} .text`);
    await main.page.keyboard.type('Dear ');
    // Removed from the array rather than given a status, so the next answer does not contain "b"
    // at all.
    emails.pop();
    await updated();
    await main.reads('.toast', /^The email to b@example.org has left the queue while you wrote it/);
    await gone(row('b'));
    await main.page.click(`${row('a')} .text`);
    await main.page.keyboard.type('Dear ');
    await main.click(button('Skip'));
    await gone(row('a'));
    // Skipping was the user's own decision, so the message about a lost text must not appear for
    // "a", although it was being edited too.
    expect((await main.texts('.toast')).join()).not.toContain('a@example.org');
  });

  test('and the text is not sent at its planned time before it is stored', async () => {
    await open([email('b'), email('a', { status: 'approved', scheduledAt: '2030-01-01T00:00:00.000Z' })]);
    await main.click('.email-bar [role=tab]::-p-text(Planned)');
    await main.page.waitForSelector(`${current}${row('a')}`);
    await main.page.type(body, '!');
    await main.reads(`${current} .mark`, /^Waits until you have saved your edit · /);
    const text = { agentId: 'profile', textId: 'a' };
    // Typing tells the main process once that the text is open, and saving tells it that the text
    // is closed. Without the second message the e-mail would be left marked as being edited.
    expect(await main.called('setTextOpen')).toEqual([{ ...text, isOpen: true }]);
    await main.click(`${current} button::-p-text(Save edit)`);
    expect((await main.called('setTextOpen', 2))[1]).toEqual({ ...text, isOpen: false });
  });

  test('a click into a shortened text puts the cursor at the same place in its field', async () => {
    await open([email('a'), email('b', { bodyText: 'One two\n\nthree four' })]);
    // The rows have their height only after they were drawn.
    await main.page.evaluate(
      () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
    );
    // Finds the place of "three" on the screen: an empty range before the word has the position of
    // a cursor there. One pixel to the right and half the height down is a point inside the first
    // letter's line.
    const at = await main.page.$eval(`${row('b')} .text`, (shown) => {
      const node = [...shown.childNodes].find(({ nodeType }) => nodeType === Node.TEXT_NODE) as Text;
      const range = document.createRange();
      range.setStart(node, node.data.indexOf('three'));
      range.collapse(true);
      const { left, top, height } = range.getBoundingClientRect();
      return { x: left + 1, y: top + height / 2 };
    });
    await main.page.mouse.click(at.x, at.y);
    await main.page.keyboard.type('!');
    // The blank line is still there and the mark stands right before "three", so the place in the
    // shown text was carried over to the full text.
    expect(await main.value(body)).toBe('One two\n\n!three four');
  });
});

test('the current e-mail stays open, and the one under the pointer does not move', async () => {
  const emails = [email('a'), email('b', { createdAt: '2026-03-05T07:00:00.000Z' })];
  const { change } = await open(emails);
  // Here the hour must have two digits, unlike in the test of the order.
  const arrives = async (id: string, hour: number) => {
    emails.unshift(email(id, { createdAt: `2026-03-05T${hour}:00:00.000Z` }));
    await updated();
  };
  // The pointer is on its way to the list.
  await main.page.mouse.move(5, 5);
  // With the pointer over the page, a new draft is only counted on the button and gets no row,
  // since a new row would push the others down.
  await arrives('c', 10);
  await main.reads('.email-bar > .button', '1 new draft');
  expect(await main.has(row('c'))).toBe(false);
  // What was never on the screen is not approved.
  await main.click('.email-tools button::-p-text(Approve all \\(2\\))');
  await main.reads('.question p', /^Approve 2 drafts\?/);
  await main.click('.question button::-p-text(Cancel)');
  await main.page.waitForSelector(`${current}${row('a')}`);

  await main.page.hover(button('Send now'));
  // Reads the text of the button under the pointer. The pointer stays where it is, so another text
  // would mean that the list has moved beneath it.
  const pointed = () => main.page.evaluate(() => document.querySelector('button:hover')?.textContent ?? '');
  await arrives('d', 11);
  await main.reads('.email-bar > .button', '2 new drafts');
  expect(await pointed()).toMatch(/^Send now/);
  expect(await main.has(`${current}${row('a')}`)).toBe(true);
  // The user cannot have read the next one yet, so none is selected.
  change(['a'], { status: 'skipped' });
  await updated();
  await gone(row('a'));
  // With "a" gone, selecting the next row would put its buttons under a pointer that was aimed at
  // "a".
  expect(await main.has(current)).toBe(false);

  await main.page.click('.email-bar > .button');
  await main.page.waitForSelector(row('d'));
  await main.page.click(row('d'));
  await main.page.waitForSelector(`${current}${row('d')}`);
});

test('drafts that arrive while the list is out of sight are all there when it is opened', async () => {
  const emails = [email('a')];
  await open(emails);
  await main.click('nav button::-p-text(Agents)');
  await main.page.mouse.move(5, 5);
  emails.unshift(email('b', { createdAt: '2026-03-05T10:00:00.000Z' }));
  await updated();
  // The row is expected in the document while another tab is in front. Nobody is reading the list
  // then, so the draft need not wait behind the button.
  await main.page.waitForFunction((row) => document.querySelector(row), {}, row('b'));
  await main.click('nav button::-p-text(Outreach)');
  expect(await main.has('.email-bar > .button')).toBe(false);
});

describe('exactly the text on the page is sent', () => {
  test('so an edit is stored before its e-mail is approved, and an error prevents the approval', async () => {
    await open([email('a'), email('b')], { updateEmailDraft: { ok: false, error: 'Draft not found' } });
    await main.page.type(body, ', one word more');
    await main.click(button('Approve'));
    await main.reads('.toast', 'Draft not found');
    // Storing comes first and approving depends on it. After the refusal no approval may be
    // requested, and the typed text has to stay in the field.
    expect(main.count('approveEmail')).toBe(0);
    expect(await main.value(body)).toBe('Text a, one word more');

    delete main.answers.updateEmailDraft;
    main.answers.updateEmailDraft = { ok: true };
    // The second click of a double click would hit the next e-mail.
    await main.page.click(button('Approve'), { count: 2 });
    await main.page.waitForSelector(`${current}${row('b')}`);
    // The whole list of calls is compared, so a second approval, for "b", would fail here.
    expect(await main.called('approveEmail')).toEqual([{ agentId: 'profile', messageId: 'a' }]);
    expect((await main.called('updateEmailDraft', 2))[1]).toMatchObject({
      bodyText: 'Text a, one word more',
    });
  });

  test('all approved ones are sent after a question, with the typed changes', async () => {
    // Both are approved, but "b" has a planned time and goes out by itself. That is why the button
    // and the question speak of 1 e-mail.
    await open(
      [email('a', { status: 'approved' }), email('b', { status: 'approved', scheduledAt: '2030-01-01' })],
      {
        sendEmailAll: { ok: true, queued: 1 },
      },
    );
    await main.page.type(`${current} .subject`, '!');
    await main.click('.email-tools button::-p-text(Send 1 approved)');
    await main.reads('.question p', /^Send 1 approved email\? They go out one by one/);
    await main.click('.question button::-p-text(Send 1 email)');
    await main.called('sendEmailAll');
    expect(await main.called('updateEmailDraft')).toMatchObject([{ messageId: 'a', subject: 'Subject a!' }]);
  });

  test('and if there are more than the daily limit, the question says how many will be sent', async () => {
    // Of the 3 that can still go out today, 2 are reserved for planned e-mails, which leaves 1.
    // With two approved ones, the question has to say that only 1 goes today.
    const box = mailbox('box', { remainingToday: 3, unplannedToday: 1 });
    await open([email('a', { status: 'approved' }), email('b', { status: 'approved' })], {
      listEmailAccounts: { ok: true, accounts: [box] },
      sendEmailAll: { ok: true, queued: 2 },
    });
    await main.click('.email-tools button::-p-text(Send 2 approved)');
    await main.reads('.question p', /\? 1 of them today: the rest .* is kept for emails planned/);
    await main.click('.question button::-p-text(Send 2 emails)');
    await main.called('sendEmailAll');
    main.answers.listEmailAccounts = { ok: true, accounts: [{ ...box, unplannedToday: 0 }] };
    // The new numbers of the mailbox show once a run has ended with "idle". The 10 in the notice
    // is the mailbox's `effectiveCap`, and the 2 are the approved e-mails still in the array.
    progress({ phase: 'queued', messageId: 'a' });
    progress({ phase: 'idle' });
    await main.reads('.inbox-notice', /^Today's 10 are sent or planned, 2 wait for you\./);
  });

  test('or each gets a suitable time', async () => {
    await open([email('a', { status: 'approved' }), email('b', { status: 'approved' })], {
      listEmailAccounts: { ok: true, accounts: [mailbox('box')] },
      scheduleAllEmails: { ok: true, scheduled: 2, lastAt: Date.now() },
    });
    await main.click('.email-tools button::-p-text(Send 2 approved)');
    await main.click('.question button::-p-text(At a good hour for each)');
    await main.reads('.toast', '2 emails planned. The last one goes out today.');
    expect(main.count('sendEmailAll')).toBe(0);
    // This answer changes nothing in the array, so the same button is there again for 2 e-mails. A
    // last date 30 days away makes the message explain the delay with the daily limit of 50, the
    // mailbox's `daily_cap`.
    main.answers.scheduleAllEmails = { ok: true, scheduled: 2, lastAt: Date.now() + 30 * DAY };
    await main.click('.email-tools button::-p-text(Send 2 approved)');
    await main.click('.question button::-p-text(At a good hour for each)');
    await main.reads('.toast', /sends 50 a day at most\.$/);
  });

  test('an improved text is an edit like any other, and can be undone', async () => {
    await open([email('a')], { polishEmailDraft: { ok: true, bodyText: 'Short.' } });
    await main.click(button('Polish'));
    await main.click('.menu button::-p-text(Make it concise)');
    await main.reads('.toast', 'Tightened — hit Save edit to keep it');
    expect(await main.value(body)).toBe('Short.');
    await main.click(button('Undo'));
    expect(await main.value(body)).toBe('Text a');
    // Neither the improvement nor its undoing is stored. Only saving or sending does that.
    expect(main.count('updateEmailDraft')).toBe(0);

    await main.page.type(body, '!');
    await main.click(`${current} .under-buttons input`);
    await main.click(`${current} button::-p-text(Save edit)`);
    const [{ entry }] = await main.called('saveFeedback');
    // Feedback holds the text before and after the edit. The click on the box under the buttons is
    // what makes `teach` false here.
    expect(entry).toMatchObject({ action: 'edited', original: 'Text a', final: 'Text a!', teach: false });
  });
});

describe('while e-mails are being sent', () => {
  test('the page counts down alone and loads nothing', async () => {
    // The page's clock starts at this time and moves on with `pass`, so the seconds below are
    // exact and the test need not wait for them.
    const start = Date.now();
    await open([email('a', { status: 'approved' }), email('b', { status: 'approved' })], {}, start);
    await main.click(button('Send now'));
    expect(await main.called('sendEmailNow')).toEqual([{ agentId: 'profile', messageId: 'a' }]);
    await main.reads(`${row('a')} .status`, 'In send queue');
    await progress({ phase: 'queued', messageId: 'b', remaining: 1 });
    await progress({ phase: 'sending', messageId: 'a', remaining: 1 });
    // `remaining` does not include the e-mail being sent: 0 sent, 1 under way and 1 remaining make
    // 2. After "sent" it is 1 and 1, again 2.
    await main.reads('.sending-line p', 'Sent 0 of 2 sending to a@example.org…');
    await progress({ phase: 'sent', messageId: 'a', remaining: 1 });
    await progress({ phase: 'waiting', messageId: 'b', remaining: 1, resumeAt: start + 45_000 });
    await main.pass(1000);
    // 45 seconds were announced and 1 has passed. After 30 more, 14 are left.
    await main.reads('.sending-line p', 'Sent 1 of 2 next to b@example.org in 44 s');
    const reads = main.count('getEmailQueue');
    await main.pass(30_000);
    await main.reads(`${row('b')} .status`, 'Next send in 14s…');
    // The countdown needs only the time from the last message, so half a minute of waiting must
    // not cause a single request.
    expect(main.count('getEmailQueue')).toBe(reads);
    // Now 46 seconds have passed and the announced time is over without news, so the page asks for
    // the queue once more.
    await main.pass(15_000);
    await main.called('getEmailQueue', reads + 1);
    await progress({
      phase: 'failed',
      messageId: 'b',
      email: 'b@example.org',
      error: 'Refused',
      remaining: 0,
    });
    await main.reads('.toast', 'b@example.org: Refused');
    await progress({ phase: 'idle' });
    await main.page.waitForFunction(() => !document.querySelector('.sending-line'));
  });

  test('they can be stopped, but not by a click that was meant for something else', async () => {
    await open([email('a', { status: 'approved' })], { cancelEmailSends: { ok: true, dropped: 1 } });
    await progress({ phase: 'queued', messageId: 'a', remaining: 1 });
    await main.click('.sending-line button');
    // The button has only just appeared where something else may have been. Its first click is
    // ignored, and the same click counts after the pause.
    expect(main.count('cancelEmailSends')).toBe(0);
    await read();
    await main.click('.sending-line button');
    await main.reads('.toast', 'Stopping — remaining drafts are kept for later.');
    await main.reads(`${row('a')} .status`, 'Ready to send');
  });

  test('other campaigns keep their buttons, and do not show who gets them', async () => {
    await open([email('a', { status: 'approved' }), email('b', { campaignId: 'c2', status: 'approved' })], {
      listEmailCampaigns: { ok: true, campaigns: [campaign('c1'), campaign('c2')] },
      sendEmailAll: { ok: true, queued: 1 },
    });
    const send = '.email-tools button::-p-text(Send 1 approved)';
    await progress({ phase: 'sending', messageId: 'a', email: 'a@example.org', remaining: 0 });
    await main.reads('.sending-line p', /^Sent 0 of 1 sending to a@example.org/);
    // While its own campaign is being sent, the workspace offers no second start. The list of
    // campaigns shows the progress too, and campaign c2 keeps its button.
    expect(await main.has(send)).toBe(false);
    await main.click('.back');
    await main.reads('.sending-line p', /^Sent 0 of 1 sending to a@example.org/);
    await main.click('.campaign-card:nth-child(2) .open');
    await main.page.waitForSelector(send);
    expect(await main.has('.sending-line')).toBe(false);
    await progress({ phase: 'queued', messageId: 'b', campaignId: 'c2', remaining: 1 });
    // E-mails of c2 now wait behind those of c1. The line says so without the address, and the
    // button says that stopping concerns all campaigns.
    await main.reads('.sending-line p', 'Sent 0 of 1 after the emails of another campaign');
    await main.reads('.sending-line button', 'Stop all campaigns');
    expect(await main.has(send)).toBe(false);
  });

  test('one whose answer may be elsewhere is sent once the user has looked there', async () => {
    const refused = { ok: false, code: 'look-first', error: 'Look there first.' } as const;
    await open([email('a')], { sendEmailNow: refused });
    await main.click(button('Send now'));
    await main.reads('.question p', 'Look there first.');
    main.answers.sendEmailNow = { ok: true };
    await main.click('.question button::-p-text(I have looked)');
    const requests = await main.called('sendEmailNow', 2);
    // The confirmation repeats the request with `hasLooked`, which tells the main process that the
    // question has been answered.
    expect(requests[1]).toEqual({ agentId: 'profile', messageId: 'a', hasLooked: true });
  });

  test('one that is refused does not change, nor move away from the mouse', async () => {
    const refused = { ok: false, error: 'Draft is sent' } as const;
    await open([email('a'), email('b'), email('c')], { sendEmailNow: refused });
    await main.page.click(button('Send now'));
    await main.reads('.toast', 'Draft is sent');
    // The mouse has not moved since the click, so the match shows that the button of the current
    // row is still under it.
    await main.page.waitForSelector(`${current} footer .primary:hover`);
  });
});

test('an e-mail gets a planned time, which cannot be in the past', async () => {
  await open([email('a')], {
    getEmailScheduleDefault: { ok: true, whenMs: 0, zone: '', basis: 'user', localLabel: '' },
    scheduleEmailSend: {
      ok: true,
      scheduledAt: '2030-05-06T09:00:00.000Z',
      heldBack: 'The campaign of this email is paused.',
    },
  });
  await main.page.type(body, '!');
  await main.click(button('Schedule'));
  // Puts the value straight into the field, as typing a date depends on the language of the
  // browser. A value set by code fires no event, so the input event is sent by hand.
  const pick = async (value: string) => {
    await main.page.$eval(
      '.schedule-panel input',
      (field, at) => {
        (field as HTMLInputElement).value = at;
        field.dispatchEvent(new Event('input', { bubbles: true }));
      },
      value,
    );
    await main.click('.schedule-panel button::-p-text(Schedule send)');
  };
  await main.page.waitForSelector('.schedule-panel');
  await pick('');
  await main.reads('.toast', 'Pick a valid date and time.');
  await pick('2020-05-06T11:00');
  await main.reads('.toast', 'That time is in the past — pick a future time.');
  expect(main.count('scheduleEmailSend')).toBe(0);
  await pick('2030-05-06T11:00');
  // A value without a time zone is read as local time, and so are these numbers, where 4 is May.
  // The two agree wherever the test runs.
  const whenMs = new Date(2030, 4, 6, 11).getTime();
  // The request carries the edited text itself, so what is planned is what the page shows.
  expect(await main.called('scheduleEmailSend')).toMatchObject([
    { messageId: 'a', whenMs, bodyText: 'Text a!' },
  ]);
  await main.reads('.toast', /^Scheduled for .* it will wait: The campaign of this email is paused\.$/);
});

test('a wrong address is corrected in every draft to the person', async () => {
  await open([email('a')], { updateEmailRecipient: { ok: false, error: 'That address is suppressed' } });
  const pencil = `${current} .address button`;
  await main.click(pencil);
  // The click on the pencil has put the focus into the field, and the typing replaces the old
  // address.
  await main.page.keyboard.type('A@example.org');
  await main.page.keyboard.press('Enter');
  await main.page.waitForSelector(pencil);
  // Differs from the stored address only in its capital letter, so the field closes without a
  // request.
  expect(main.count('updateEmailRecipient')).toBe(0);
  await main.click(pencil);
  await main.page.keyboard.type('b@example.org');
  await main.page.keyboard.press('Enter');
  await main.reads('.toast', 'That address is suppressed');
  // After a refusal the field stays open with what was typed, so the user can correct it.
  expect(await main.value(`${current} .address input`)).toBe('b@example.org');
});

test('drafts are approved together only where they are shown, and none that the page has not shown', async () => {
  const all = [email('a')];
  await open(all, {
    listEmailCampaigns: { ok: true, campaigns: [campaign('c1', { awaiting_review: 1 })] },
  });
  const approveAll = '.email-tools button::-p-text(Approve all \\(1\\))';
  await main.page.waitForSelector(approveAll);
  // There is no call of `updated` here, so the page does not know of this draft, and the question
  // must still speak of 1.
  all.unshift(email('new', { createdAt: new Date().toISOString() }));
  await main.click(approveAll);
  await main.reads('.question p', /^Approve 1 draft\?/);
  await main.click('.question button::-p-text(Cancel)');
  await main.click('[role=tab]::-p-text(Overview)');
  await main.page.waitForSelector('.to-review');
  expect(await main.has(approveAll)).toBe(false);
});

test('all numbers agree if there are more drafts than the page has loaded, and "Approve all" includes every one', async () => {
  // 490 first e-mails and 10 follow-ups. The follow-ups are n490 to n499, beyond what the page
  // loads at first.
  const all = Array.from({ length: 500 }, (_, i) => email(`n${i}`, { sequenceStep: i < 490 ? 0 : 1 }));
  await open([...all, email('planned', { status: 'approved', scheduledAt: '2030-01-01' })], {
    listEmailCampaigns: { ok: true, campaigns: [campaign('c1', { awaiting_review: 500 })] },
  });
  await main.reads('.email-bar [role=tab]', /^To review\s*500/);
  await main.reads('.campaign-workspace [role=tab][aria-selected=true]', /500/);
  // The list has 200 rows while the tabs say 500, so those numbers cannot come from counting rows.
  expect(await main.page.$$eval('.mail-row', (rows) => rows.length)).toBe(200);
  await main.click('.email-bar [role=tab]::-p-text(Follow-ups)');
  // This row was not among the first 200. It can appear because the queue is asked for by part,
  // and the follow-ups are only 10.
  await main.page.waitForSelector(row('n499'));
  await main.click('.email-bar [role=tab]::-p-text(Planned)');
  await main.page.waitForSelector(`${current}${row('planned')}`);
  // Above a part of the list, nobody expects the others to be approved.
  expect(await main.has('.email-tools button::-p-text(Approve all)')).toBe(false);
  await main.click('.email-bar [role=tab]::-p-text(To review)');
  await main.click('.email-tools button::-p-text(Approve all \\(500\\))');
  await main.reads('.question p', /^Approve 500 drafts\?/);
  await main.click('.question button::-p-text(Approve)');
  const [{ messageIds }] = await main.called('approveEmail');
  // All 500 ids are in one request, including those of e-mails that never had a row.
  expect(messageIds).toHaveLength(500);
});

test('each list starts with its first draft, wherever the user was in another list', async () => {
  // Each campaign gets two first e-mails and two follow-ups, with the failed one last in each
  // part, so the expected start differs from the row chosen before.
  const of = (campaignId: string) => [
    email(`${campaignId}-first`, { campaignId }),
    email(`${campaignId}-next`, { campaignId, sequenceStep: 1 }),
    email(`${campaignId}-asked`, { campaignId, sequenceStep: 1, status: 'failed' }),
    email(`${campaignId}-last`, { campaignId, status: 'failed' }),
  ];
  await open([...of('c1'), ...of('c2')], {
    listEmailCampaigns: { ok: true, campaigns: [campaign('c1'), campaign('c2')] },
  });
  await main.page.click(`${row('c1-last')} .text`);
  await main.click('.email-bar [role=tab]::-p-text(Follow-ups)');
  // "c1-last" is not among the follow-ups, so the choice falls back to the first draft there.
  await main.page.waitForSelector(`${current}${row('c1-next')}`);
  await main.page.click(`${row('c1-asked')} .text`);
  await main.click('.back');
  await main.click('.campaign-card:nth-child(2) .open');
  await main.click('[role=tab]::-p-text(Review queue)');
  await main.page.waitForSelector(`${current}${row('c2-first')}`);
});

test('e-mails that cannot be read are not shown as "none"', async () => {
  // The queue is empty as well as unreadable, so `open` does not wait for a row.
  await open([], { getEmailQueue: { ok: false, error: 'Locked', messages: [] } });
  await main.reads('#tab-outreach .notice p', 'The drafts could not be read.');
  main.answers.getEmailQueue = { ok: true, messages: [email('a')] };
  await main.click('#tab-outreach .notice button');
  await main.page.waitForSelector(row('a'));
  main.answers.getEmailQueue = { ok: false, error: 'Locked', messages: [] };
  const reads = main.count('getEmailQueue');
  await updated();
  // Waits for the new request before looking at the row, which would otherwise be found before the
  // page had even asked. A failed reading must leave the e-mails already shown.
  await main.called('getEmailQueue', reads + 1);
  await main.page.waitForSelector(row('a'));
});
