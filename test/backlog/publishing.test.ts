/*
 * Drives drafts and planned texts through publishing with named requests (ask) and scheduler
 * passes (tick), then compares what reached site.texts with what the stored lists still hold.
 * Drafts sit in the pending list and leave on request; planned items sit in the scheduled list and
 * leave when a pass finds them due, or at once on request. The site's two hooks decide where a
 * send breaks: in beforeSending the text is not out yet, in afterSending it already is. Much of
 * the checking is about that difference, because a text that may be out must not be sent twice.
 */
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { RateLimitError } from '../../src/browser/browser.ts';
import { DAY, type DraftItem, HOUR, MINUTE, type ScheduledItem } from '../../src/shared/shared.ts';
import { SendError } from '../../src/sites/sites.ts';
import { at } from '../outreach/temporary.ts';
import { backlogOf, replier } from './setup.ts';

// Runs after a failed test too, so a test that replaced setTimeout cannot leave the later ones
// waiting on timers that nobody advances.
afterEach(() => void vi.useRealTimers());

const reply = (id = '1', content = `Reply ${id}`): DraftItem => ({
  id,
  type: 'reply',
  content,
  context: { postUrl: `https://site.example/${id}`, author: 'r/SaaS' },
});
/**
 * Due a second ago unless told otherwise, so the next tick picks it up. The overrides are spread
 * last and may replace even the time, which makes inMs irrelevant when they contain scheduledAt.
 */
const planned = (id = '1', inMs = -1000, more: Partial<ScheduledItem> = {}): ScheduledItem => ({
  ...reply(id),
  scheduledAt: Date.now() + inMs,
  ...more,
});
const posting = { ok: false, error: 'This item is already posting.' };

test('an approved draft is published once, recorded, and removed from the queue', async () => {
  const { backlog, site, ask, state, sent } = backlogOf();
  backlog.persistDraft('a', reply());
  const now = { agentId: 'a', item: reply() };
  // Both requests start before either is awaited, so the second one meets the first in flight and
  // is turned away instead of queued behind it.
  expect(await Promise.all([ask('execute-backlog-item', now), ask('execute-backlog-item', now)])).toEqual([
    { ok: true },
    posting,
  ]);
  // Once the first send has finished, the same request is no longer an error: it reports success
  // with alreadyPosted, and site.texts still holds the text once.
  expect(await ask('execute-backlog-item', now)).toEqual({ ok: true, alreadyPosted: true });
  expect(site.texts).toEqual(['Reply 1']);
  expect(state()).toMatchObject({
    redditReplyCount: 1,
    log: [{ type: 'reply', reply: 'Reply 1' }],
    lastActionAt: expect.any(String),
  });
  expect(sent('action')).toMatchObject([{ agentId: 'a', type: 'reply', url: 'https://site.example/1' }]);
  expect(await ask('get-pending-backlog', 'a')).toEqual([]);
  // The page that published it also removes it from the list.
  expect(await ask('delete-pending-item', { agentId: 'a', itemId: '1' })).toEqual({ ok: true });

  // A draft with another id and text goes out as usual, so what blocked the repeat belongs to that
  // one draft and not to the agent.
  expect(backlog.persistDraft('a', reply('2'))).toBe(true);
  await ask('execute-backlog-item', { agentId: 'a', item: reply('2') });
  expect(site.texts).toEqual(['Reply 1', 'Reply 2']);
});

test('a text that is published while nothing can be stored counts as published, and leaves its list later', async () => {
  const { backlog, store, site, ask, tick, sent } = backlogOf();
  const lists = ['pending', 'scheduled'].map((name) => join(store.dataDir, `${name}-backlog.json`));
  // A directory standing under the name that a new version of a file is written to makes that
  // write fail. This covers the agent's state as well as both lists, so neither the record of the
  // send nor the removal from the list can be stored.
  const inTheWay = [store.getStateFile('a', 'reddit-reply'), ...lists].map((file) => `${file}.tarvo-new`);
  // Has to run between two sends, because afterSending creates the directories again and mkdirSync
  // throws if they still exist.
  const mend = () => inTheWay.forEach((file) => void rmdirSync(file));
  site.afterSending = () => inTheWay.forEach((file) => void mkdirSync(file));
  backlog.persistDraft('a', reply('1'));
  const post = () => ask('execute-backlog-item', { agentId: 'a', item: reply('1') });
  // The text is out, so the answer is a plain success even though nothing could be written down.
  // An error here would invite the user to send it a second time.
  expect(await post()).toEqual({ ok: true });
  mend();
  // With storage working again, the repeated request sends nothing and is also what clears the
  // draft from the pending list.
  expect(await post()).toEqual({ ok: true, alreadyPosted: true });
  expect(store.loadPendingBacklog()).toEqual({ a: [] });
  store.saveScheduledBacklog({ a: [planned('2')] });
  // The same for the schedule: this pass sends the text while its list cannot be written, so the
  // item is still stored as planned. The pass after mend has to remove it without sending it again
  // or reporting a failure.
  await tick();
  mend();
  await tick();
  expect(site.texts).toEqual(['Reply 1', 'Reply 2']);
  expect(store.loadScheduledBacklog()).toEqual({ a: [] });
  expect(sent('scheduled-item-failed')).toEqual([]);
});

test('the browser is shown only for texts that the user sends, and interrupts nobody for a program', async () => {
  const { backlog, ask, host, site } = backlogOf();
  const own = reply('2');
  // Three senders in a row: the user with an ordinary draft, the same channel with a draft marked
  // automatic, and further down a program that comes in through mcp-api.
  for (const item of [reply('1'), { ...own, context: { ...own.context, automatic: true } }]) {
    backlog.persistDraft('a', item);
    await ask('execute-backlog-item', { agentId: 'a', item });
  }
  backlog.persistDraft('a', reply('3'));
  await ask('execute-backlog-item', { agentId: 'a', item: reply('3') }, 'mcp-api');
  expect(site.texts).toEqual(['Reply 1', 'Reply 2', 'Reply 3']);
  // The third argument of the calls, in the order of the sends. Only the user's own request
  // carries askedAt, the automatic draft does not switch the tab, and the program's request
  // switches it but has no askedAt. toEqual would fail if a time turned up in the last two.
  expect(vi.mocked(host.showAgentBrowser).mock.calls.map(([, , how]) => how)).toEqual([
    { switchTab: true, askedAt: expect.any(Number) },
    { switchTab: false },
    { switchTab: true },
  ]);
});

test('a draft that was rejected or changed while it waited for the browser is not sent', async () => {
  const { backlog, engine, site, ask } = backlogOf();
  for (const id of ['1', '2']) backlog.persistDraft('a', reply(id));
  const { promise: free, resolve: end } = Promise.withResolvers<object>();
  // This job holds the browser until end is called, so both drafts are still queued while one is
  // deleted and the other edited.
  engine.enqueueBrowserJob('other', () => free);
  const answers = ['1', '2'].map((id) => ask('execute-backlog-item', { agentId: 'a', item: reply(id) }));
  await ask('delete-pending-item', { agentId: 'a', itemId: '1' });
  // The waiting request still carries “Reply 2” while the stored draft now says “Better”. Sending
  // either would be a guess about what the user approved, so the send is refused and the draft has
  // to be read again.
  await ask('update-pending-item', { agentId: 'a', itemId: '2', content: 'Better' }, 'mcp-api');
  end({});
  // A request made after the deletion fails as well, so the content that a page still holds is not
  // enough to publish a rejected draft.
  expect(await ask('execute-backlog-item', { agentId: 'a', item: reply('1') })).toMatchObject({ ok: false });
  expect(await Promise.all(answers)).toEqual([
    { ok: false, error: 'This draft was rejected before its turn. Nothing was posted.' },
    { ok: false, error: 'This draft was changed while it waited. Read it again before you post it.' },
  ]);
  expect(site.texts).toEqual([]);
});

test('a text that waits for the browser can be taken back, and then sent after all', async () => {
  const { backlog, engine, site, ask } = backlogOf();
  const other = Promise.withResolvers<{ ok: true }>();
  // The browser is busy until other is resolved, which keeps the first send in the queue long
  // enough to be taken back.
  const busy = engine.enqueueBrowserJob('a', () => other.promise);
  backlog.persistDraft('a', reply('1'));
  const send = () => ask('execute-backlog-item', { agentId: 'a', item: reply('1') });
  const takeBack = () => ask('take-back-backlog-item', { agentId: 'a', itemId: '1' });
  const first = send();
  expect(await takeBack()).toEqual({ ok: true });
  // The first answer arrives while the browser is still occupied. Taking a text back settles its
  // request at once and does not wait for its turn.
  expect(await first).toMatchObject({ ok: false, reason: 'taken-back' });
  // Queued before the browser is released, so the withdrawn request and the new one for the same
  // draft share the queue. The single text at the end shows that the first one left nothing behind
  // that could still send, and nothing that blocks the second.
  const second = send();
  other.resolve({ ok: true });
  await busy;
  expect(await second).toMatchObject({ ok: true });
  expect(site.texts).toEqual(['Reply 1']);
  // After publication there is nothing left to take back, so the request is refused.
  expect(await takeBack()).toMatchObject({ ok: false });
});

test('drafts that are sent together leave an account one by one, and show when', async () => {
  // Agents a and b send from the same account, p from one on another site. With an hour as the
  // gap, b has to wait behind a, while p is not delayed by either.
  const { backlog, site, ask, sent } = backlogOf(
    [replier(), replier('b'), replier('p', { platform: 'linkedin-post' })],
    {},
    HOUR,
  );
  const send = (agentId: string, id: string) => {
    backlog.persistDraft(agentId, reply(id));
    return ask('execute-backlog-item', { agentId, item: reply(id) });
  };
  const now = Date.now();
  const [first, second, elsewhere] = [send('a', '1'), send('b', '2'), send('p', '3')];
  // The second send is left out on purpose: its turn is about an hour away, and awaiting it here
  // would hang the test.
  expect(await Promise.all([first, elsewhere])).toMatchObject([{ ok: true }, { ok: true }]);
  expect(site.texts).toEqual(['Reply 1', 'Reply 3']);
  // Turn messages without a leaving time count as 0 and drop out. Half an hour as the threshold
  // separates a text that leaves now from one that was put off by the full gap.
  const waits = (sent('backlog-item-turn') as { itemId: string; leavesAt?: number }[]).filter(
    ({ leavesAt = 0 }) => leavesAt > now + HOUR / 2,
  );
  expect(waits).toMatchObject([{ agentId: 'b', itemId: '2' }]);
  // Also ends the wait of the second request, which would otherwise stay open beyond the test.
  expect(await ask('take-back-backlog-item', { agentId: 'b', itemId: '2' })).toEqual({ ok: true });
  expect(await second).toMatchObject({ reason: 'taken-back' });
});

test('a text for which today has no room left is refused at once, not when the browser is free', async () => {
  const { backlog, engine, site, ask } = backlogOf([replier('a', { commentLimitPerDay: 1 })]);
  const free = Promise.withResolvers<object>();
  // The browser stays blocked until both answers about the limit have been checked. A refusal that
  // only came at the text's turn would not arrive before that.
  engine.enqueueBrowserJob('other', () => free.promise);
  const send = (id: string) => {
    backlog.persistDraft('a', reply(id));
    return ask('execute-backlog-item', { agentId: 'a', item: reply(id) });
  };
  const first = send('1');
  // The count is 0/1 because nothing is published yet. The first text occupies the only place
  // while it is under way, so the second is refused although the day's counter still has room.
  const error = "The texts that are on their way use up today's limit (0/1 replies).";
  expect(await send('2')).toMatchObject({ ok: false, reason: 'daily_limit', error });
  // Whoever takes the first one back can send the other.
  await ask('take-back-backlog-item', { agentId: 'a', itemId: '1' });
  const second = send('2');
  free.resolve({});
  expect(await Promise.all([first, second])).toMatchObject([{ reason: 'taken-back' }, { ok: true }]);
  expect(site.texts).toEqual(['Reply 2']);
});

test('a page that opens meanwhile is told which drafts are being sent, and which ones will not be', async () => {
  const { backlog, engine, site, ask, events } = backlogOf();
  // Collects the payloads of one event in the order they were sent, so later checks can look at
  // what was added since.
  const told = (name: string) => events.filter(([event]) => event === name).map(([, payload]) => payload);
  const free = Promise.withResolvers<object>();
  engine.enqueueBrowserJob('other', () => free.promise);
  backlog.persistDraft('a', reply('1'));
  const draft = { agentId: 'a', itemId: '1' };
  const answer = ask('execute-backlog-item', { agentId: 'a', item: reply('1') });
  // Repeats the current state for a page that was not there when the send began. The draft is
  // still queued behind the other job, so the page learns that it is waiting.
  backlog.tellSends();
  expect(told('backlog-item-turn')).toEqual([{ ...draft, isWaiting: true }]);
  site.isLoggedIn = false;
  free.resolve({});
  expect(await answer).toMatchObject({ ok: false });
  // The login is gone by the time the browser is free, so the send fails. One more turn message
  // without isWaiting ends the waiting display, and a separate message hands the draft back
  // together with the reason.
  expect(told('backlog-item-turn').slice(1)).toEqual([draft]);
  expect(told('backlog-item-back')).toMatchObject([{ ...draft, reason: 'login_required' }]);
  // Nothing is under way any more, so this call adds no message and the number stays at two.
  backlog.tellSends();
  expect(told('backlog-item-turn')).toHaveLength(2);
});

test('a sent draft that was still waiting when the application ended says so, until it is sent again', async () => {
  const its = backlogOf();
  // This job does not end, so the draft sent below is still queued when the restart happens. That
  // request is not awaited, because it would get no answer.
  its.engine.enqueueBrowserJob('other', () => new Promise<object>(() => {}));
  its.backlog.persistDraft('a', reply('1'));
  its.ask('execute-backlog-item', { agentId: 'a', item: reply('1') });
  const { ask } = its.restart();
  // The time of the request was stored with the draft while it was still waiting. That is the only
  // way a new process can know that the user had already pressed send.
  expect(await ask('get-pending-backlog', 'a')).toMatchObject([{ _sentAt: expect.any(Number) }]);
  its.site.isLoggedIn = false;
  // This attempt gets a definite answer, a failure for lack of a login, so the mark from the
  // earlier process no longer applies and is cleared.
  await ask('execute-backlog-item', { agentId: 'a', item: reply('1') });
  expect((await ask('get-pending-backlog', 'a'))[0]._sentAt).toBeUndefined();
  // Pages that have read the draft in the meantime read it again.
  expect(its.sent('pending-backlog-updated')).toMatchObject([{ itemId: '1', action: 'updated' }]);
});

test('“Post now” and the schedule together publish a text only once, and texts that are not due wait', async () => {
  const { site, ask, tick, lines, store } = backlogOf();
  // Items 1 and 2 are due. Item 3 is a minute away, and item 4 is due by its time but still awaits
  // approval, so both must remain in the list.
  for (const item of [
    planned('1'),
    planned('2'),
    planned('3', 60_000),
    planned('4', -1, { awaitsApproval: true }),
  ]) {
    await ask('save-scheduled-item', { agentId: 'a', item });
  }
  // Not awaited, so the manual request and two passes compete for item 1 at the same moment. If
  // they did not agree on who has it, “Reply 1” would appear more than once.
  const now = ask('execute-scheduled-item-now', { agentId: 'a', itemId: '1' });
  await Promise.all([now, tick(), tick()]);
  expect(site.texts).toEqual(['Reply 1', 'Reply 2']);
  expect(store.loadScheduledBacklog().a.map(({ id }) => id)).toEqual(['3', '4']);
  expect(lines()).toContainEqual(expect.stringMatching(/^Posted scheduled reply for "Ada" \(due .+\)$/));
});

test('a planned text waits as long as the user has it open, and does not delay others', async () => {
  const { site, ask, tick, store, engine } = backlogOf();
  const setOpen = (isOpen: boolean) =>
    engine.handlers['set-text-open']?.({ agentId: 'a', textId: '1', isOpen }, { via: 'app' });
  for (const id of ['1', '2']) await ask('save-scheduled-item', { agentId: 'a', item: planned(id) });
  // The mark concerns item 1 alone. Item 2, due at the same time, must go out in the same pass
  // instead of queueing behind an item that somebody is editing.
  setOpen(true);
  await tick();
  expect(site.texts).toEqual(['Reply 2']);
  expect(store.loadScheduledBacklog().a).toMatchObject([
    { id: '1', note: 'You have this text open. It goes out once you are done with it.' },
  ]);
  // Edited while it is open, then closed. The next pass sends the new wording, so holding the item
  // back is what keeps a half-finished text from leaving.
  await ask('update-scheduled-item', { agentId: 'a', id: '1', content: 'The whole reply' });
  setOpen(false);
  await tick();
  expect(site.texts).toEqual(['Reply 2', 'The whole reply']);
});

test('a text that was open when the application ended may be half-written, so the user is asked', async () => {
  const { site, ask, tick, store } = backlogOf();
  // The open mark comes with the stored item, and no set-text-open was made in this process, which
  // is the state after a restart. Nobody is going to close the text, so waiting as in the test
  // above would not end. The item fails and leaves the decision to the user.
  await ask('save-scheduled-item', { agentId: 'a', item: planned('1', -1000, { _isOpen: true }) });
  await tick();
  expect(site.texts).toEqual([]);
  expect(store.loadScheduledBacklog().a).toMatchObject([{ id: '1', status: 'failed', reason: 'too-late' }]);
});

test('an item sent with “Post now” is not published again by the schedule', async () => {
  const { site, ask, tick, store } = backlogOf();
  for (const id of ['1', '2']) await ask('save-scheduled-item', { agentId: 'a', item: planned(id) });
  let now: Promise<unknown> | undefined;
  const states: unknown[] = [];
  site.beforeSending = async () => {
    // The hook runs for both texts. Without ??= the second run would ask for item 2 again from
    // within its own publication and replace the promise that is awaited below.
    now ??= ask('execute-scheduled-item-now', { agentId: 'a', itemId: '2' });
    states.push(store.loadScheduledBacklog().a.map(({ status }) => status));
    // Long enough for the scheduler to reach the second item.
    for (let turns = 0; turns < 20; turns++) await turn();
    states.push(store.loadScheduledBacklog().a.map(({ status }) => status));
  };
  await tick();
  expect(await now).toEqual({ ok: true });
  expect(site.texts).toEqual(['Reply 1', 'Reply 2']);
  // The first two entries were read while item 1 was being sent: item 2 has no status, so neither
  // the schedule nor the manual request had claimed it early. The last two were read during item
  // 2, when item 1 had already left the list.
  expect(states).toEqual([['executing', undefined], ['executing', undefined], ['executing'], ['executing']]);
});

test('an item cannot be changed while it is being published, but it can be cancelled before that', async () => {
  const { site, ask, tick } = backlogOf();
  const one = { agentId: 'a', itemId: '1' };
  // The requests run one after another in this order. Cancelling comes last, so when all three
  // succeed the item is gone afterwards.
  const changes = async () => [
    await ask('update-scheduled-item', { agentId: 'a', id: '1', content: 'New' }),
    await ask('reschedule-scheduled-item', { agentId: 'a', id: '1', scheduledAt: 1 }),
    await ask('cancel-scheduled-item', one),
  ];
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  let during: unknown[] = [];
  // The hook runs in the middle of publishing, when the item is claimed but not yet sent. This is
  // the moment at which a change could still make the stored text and the published one differ.
  site.beforeSending = async () => {
    during = [
      ...(await changes()),
      await ask('retry-scheduled-item', one),
      await ask('reschedule-item-to-now', one),
      await ask('execute-scheduled-item-now', one),
    ];
    // Saving an item under the same id is another way to change it. The checks below show that
    // “Again” is neither published nor left in the list once the original has gone out.
    await ask('save-scheduled-item', { agentId: 'a', item: planned('1', 0, { content: 'Again' }) });
  };
  await tick();
  const cannot = (what: string) => ({
    ok: false,
    error: `This item is currently posting and cannot be ${what}.`,
  });
  expect(during).toEqual([
    cannot('edited'),
    cannot('rescheduled'),
    cannot('cancelled'),
    posting,
    posting,
    posting,
  ]);
  expect(site.texts).toEqual(['Reply 1']);
  expect(await ask('get-scheduled-items', 'a')).toEqual([]);

  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  // The same three requests succeed when nothing is being published. The last of them cancels the
  // item, so the following tick has nothing to send and the number of texts stays at one.
  expect(await changes()).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
  await tick();
  expect(site.texts).toHaveLength(1);
});

test('stopping the agent while it types a planned text keeps the text, clearing the plan does not', async () => {
  const { site, ask, tick, store, engine } = backlogOf([
    replier('a', { schedulerOn: true, scheduleFreqHrs: 24 }),
  ]);
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  // The stop arrives after the item was claimed but before it is sent. The item goes back to
  // waiting without a status, so it counts neither as failed nor as being published.
  site.beforeSending = () => engine.stopAgentScheduler('a');
  await tick();
  const [kept] = store.loadScheduledBacklog().a;
  expect(kept).toMatchObject({ note: expect.stringContaining('This agent is paused') });
  expect(kept).not.toHaveProperty('status');

  engine.startAgentScheduler('a');
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  // Clearing the plan at the same moment is meant for the item itself: it must not be sent, and
  // the interrupted publication must not write it back into the list.
  site.beforeSending = () => ask('clear-all-scheduled', 'a');
  await tick();
  expect([store.loadScheduledBacklog().a, site.texts]).toEqual([[], []]);
});

test('a pause holds back what was planned before it, and nothing that the user plans afterwards', async () => {
  const { site, ask, tick, store, engine } = backlogOf([replier('a', { schedulerOn: true })]);
  const save = (id: string) => ask('save-scheduled-item', { agentId: 'a', item: planned(id) });
  const waits = { note: expect.stringMatching(/^You paused this agent/) };
  await Promise.all(['1', '2', '3'].map(save));
  engine.stopAgentScheduler('a');
  // Moves the clock past the pause, so that what is planned from here on can be told apart from
  // what was planned before it.
  at(Date.now() + MINUTE);
  expect(await save('4')).toEqual({ ok: true });
  const move = (id: string, scheduledAt: number) =>
    ask('reschedule-scheduled-item', { agentId: 'a', id, scheduledAt });
  // Giving an older item a time after the pause is a decision made since then, so item 3 is free
  // to leave although it was first planned earlier.
  expect(await move('3', Date.now())).toEqual({ ok: true });
  const [, { scheduledAt }] = store.loadScheduledBacklog().a;
  // Item 2 is moved an hour on and then onto the time read from the second stored item. That time
  // is not a new one chosen after the pause, so the answer is still ok but says that the item is
  // held back.
  await move('2', scheduledAt + HOUR);
  expect(await move('2', scheduledAt)).toEqual({ ok: true, heldBack: waits.note });
  await tick();
  // Sorted because the test is about which texts leave, not in what order.
  expect(site.texts.toSorted()).toEqual(['Reply 3', 'Reply 4']);
  expect(store.loadScheduledBacklog().a).toMatchObject([waits, waits]);

  engine.startAgentScheduler('a');
  await tick();
  expect(site.texts).toHaveLength(4);
});

test('who plans a text is told what would keep it from leaving', async () => {
  const { ask, book } = backlogOf([replier('a', { commentLimitPerDay: 1 })]);
  // The site has just asked this account to slow down. A text planned a minute from now falls
  // within that rest, while one planned a day from now does not.
  book.recordSiteLimit({ site: 'reddit', account: '' });
  const plan = (inMs: number, id = '1') =>
    ask('save-scheduled-item', { agentId: 'a', item: planned(id, inMs) });
  expect(await plan(MINUTE)).toEqual({ ok: true, heldBack: expect.stringContaining('rests until') });
  expect(await plan(DAY)).toEqual({ ok: true });
  // With one reply a day, item 1 takes the place on the day after today. Item 2 is planned for the
  // same time, so it is accepted but announced for a day later, which is two days from now.
  const full = expect.stringContaining(`It goes out on ${new Date(Date.now() + 2 * DAY).toLocaleString()}`);
  expect(await plan(DAY, '2')).toEqual({ ok: true, heldBack: full });
});

test('a text that the user stopped while it was being typed is not sent automatically later', async () => {
  const { site, ask, tick, store, engine } = backlogOf();
  // The stop comes while the text is being typed. Item 1 gets there through the schedule and item
  // 2 through a manual request, because both ways have to respect it.
  site.beforeSending = () => engine.stopRun('a');
  await ask('save-scheduled-item', { agentId: 'a', item: planned('1') });
  await tick();
  await ask('save-scheduled-item', { agentId: 'a', item: planned('2') });
  await ask('execute-scheduled-item-now', { agentId: 'a', itemId: '2' });
  site.beforeSending = () => {};
  // Six minutes is beyond the five after which an ordinary failure is tried again, so an automatic
  // retry would show up in this pass.
  at(Date.now() + 6 * MINUTE);
  await tick();
  const stopped = { status: 'failed', reason: 'stopped' };
  expect(store.loadScheduledBacklog().a).toMatchObject([stopped, stopped]);
  expect(site.texts).toEqual([]);
});

test('texts that a clock ahead of its time found too late are planned again once it is right', async () => {
  const { ask, store, tick, site } = backlogOf();
  const now = Date.now();
  await ask('save-scheduled-item', { agentId: 'a', item: planned('1', DAY) });
  // Seen from a year ahead, an item planned for tomorrow is far overdue, so the pass gives it up
  // as too late.
  at(now + 365 * DAY);
  await tick();
  expect(store.loadScheduledBacklog().a).toMatchObject([{ reason: 'too-late' }]);
  at(now);
  await tick();
  const [again] = store.loadScheduledBacklog().a;
  // With the clock back, the planned time lies in the future again. The item keeps its original
  // time and loses both status and error, so it goes out a day later as if nothing had happened.
  expect([again.scheduledAt, again.status, again.error]).toEqual([now + DAY, undefined, undefined]);
  at(now + DAY);
  await tick();
  expect(site.texts).toEqual(['Reply 1']);
});

test('a failed text that gets a new time is published then', async () => {
  const { ask, store, tick, site } = backlogOf();
  await ask('save-scheduled-item', {
    agentId: 'a',
    item: planned('1', 0, { status: 'failed', error: 'No.' }),
  });
  // The new time also lifts the failed status. A pass leaves failed items alone, so changing only
  // the time would not get the text published.
  await ask('reschedule-scheduled-item', { agentId: 'a', id: '1', scheduledAt: Date.now() });
  await tick();
  expect([store.loadScheduledBacklog().a, site.texts]).toEqual([[], ['Reply 1']]);
});

test('an open calendar is told about every change of what is planned', async () => {
  const { ask, sent } = backlogOf();
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  await ask('reschedule-due-items', 'a');
  await ask('update-scheduled-item', { agentId: 'a', id: '1', content: 'New' });
  await ask('reschedule-scheduled-item', { agentId: 'a', id: '1', scheduledAt: Date.now() + 60_000 });
  await ask('cancel-scheduled-item', { agentId: 'a', itemId: '1' });
  await ask('cancel-scheduled-item', { agentId: 'a', itemId: '1' });
  // Six requests but five messages: the second cancellation finds the item already gone, so there
  // is no change to tell.
  expect(sent('calendar-updated')).toEqual(Array(5).fill({ agentId: 'a' }));
});

test('if the process ends after sending but before recording, the text is found and not sent again', async () => {
  const { backlog, site, ask, tick, store, restart, state } = backlogOf();
  await ask('save-scheduled-item', { agentId: 'a', item: planned('1') });
  backlog.persistDraft('a', reply('2'));
  // The send reaches the site but does not return, which is how it looks when the process ends
  // between publishing and recording. The pass is not awaited for that reason.
  site.afterSending = () => new Promise(() => {});
  void tick();
  await vi.waitFor(() => expect(site.texts).toEqual(['Reply 1']));
  // Stored before the text went out. After a restart, this status and the time of the first
  // attempt show that the item may already be on the site.
  expect(store.loadScheduledBacklog().a).toMatchObject([
    { status: 'executing', _firstAttemptAt: expect.any(Number) },
  ]);

  const second = restart();
  // Leaves the draft in the same state in a second process, so that the third one finds one
  // planned item and one draft that were sent but not recorded.
  void second.ask('execute-backlog-item', { agentId: 'a', item: reply('2') });
  await vi.waitFor(() => expect(site.texts).toHaveLength(2));

  site.afterSending = () => {};
  const third = restart();
  await third.tick();
  const again = await third.ask('execute-backlog-item', { agentId: 'a', item: reply('2') });
  expect(again).toMatchObject({ ok: true, alreadyPosted: true });
  expect(site.texts).toEqual(['Reply 1', 'Reply 2']);
  // Both texts are counted although neither process got as far as recording its own. The third one
  // found them on the site, recorded them and emptied both lists.
  expect(state()?.redditReplyCount).toBe(2);
  expect([store.loadScheduledBacklog().a, store.loadPendingBacklog().a]).toEqual([[], []]);
});

test('a text that was only being typed when the process ended is published after the next start', async () => {
  const { site, ask, tick, restart, store } = backlogOf();
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  const typing = vi.fn(() => new Promise(() => {}));
  // Here it stops before the text is out. The stored item looks started, but the site does not
  // have the text, so the next process must send it instead of counting it as published.
  site.beforeSending = typing;
  void tick();
  await vi.waitFor(() => expect(typing).toHaveBeenCalled());
  site.beforeSending = () => {};
  await restart().tick();
  expect(site.texts).toEqual(['Reply 1']);
  expect(store.loadScheduledBacklog().a).toEqual([]);
});

test('a text that an earlier version was publishing when it ended is searched for, and not sent again automatically', async () => {
  const { site, tick, store, state } = backlogOf();
  const scheduledAt = Date.now() - DAY; // the same for both, so that neither waits for the other
  // These items are marked as being published but have no _firstAttemptAt, so it is not known
  // whether typing had even begun.
  const left = { status: 'executing', scheduledAt, _claimedAt: scheduledAt, _claimPid: 1 } as const;
  store.saveScheduledBacklog({ a: [planned('1', 0, left), planned('2', 0, left)] });
  // Puts only the first text on the site. Item 1 is found and counted, while item 2 is not found
  // and fails with a request to look, because a failed search is not enough reason to send it
  // again unasked.
  site.texts.push('Reply 1');
  await tick();
  expect(site.texts).toEqual(['Reply 1']);
  expect(state()?.redditReplyCount).toBe(1);
  expect(store.loadScheduledBacklog().a).toMatchObject([
    { id: '2', status: 'failed', error: expect.stringContaining('Look there first') },
  ]);
});

test('if the site cannot be searched for a text, the user is told to check before it is sent again', async () => {
  const { backlog, site, ask } = backlogOf();
  // The text does reach the site, but a search cannot confirm it. The warning to the user is then
  // the only protection against a duplicate.
  site.canFind = false;
  site.afterSending = () => {
    throw new Error('The page went away.');
  };
  backlog.persistDraft('a', reply());
  const press = () => ask('execute-backlog-item', { agentId: 'a', item: reply() });
  expect(await press()).toMatchObject({ mayBeOut: true, error: expect.stringContaining('The page went') });
  site.afterSending = () => {};
  const told = { mayBeOut: true, error: expect.stringContaining('Look there first') };
  expect(await press()).toMatchObject(told);
  // An hour later the warning from the previous press no longer counts as read, so this press
  // warns again. The one directly after it is taken as the user's confirmation and really sends:
  // its answer has no alreadyPosted.
  at(Date.now() + DAY / 24);
  expect(await press()).toMatchObject(told);
  expect(site.texts).toHaveLength(1);
  expect(await press()).toEqual({ ok: true });
});

test('a text that the user sends again although it may exist is still sent after the account has rested', async () => {
  const { site, ask, tick, store } = backlogOf();
  const now = Date.now();
  const hour = DAY / 24;
  // Removing the text again means that a later search does not find it, while the error still
  // leaves open whether it went out.
  site.afterSending = () => {
    site.texts.pop();
    throw new Error('The page went away.');
  };
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  await tick();
  const item = () => store.loadScheduledBacklog().a[0];
  expect(item()).toMatchObject({ status: 'failed' });
  at(now + hour);
  // The user's retry answers the question whether the text may be sent again. The rate limit that
  // follows stops it before anything is typed, so that answer has not been used up yet.
  await ask('retry-scheduled-item', { agentId: 'a', itemId: '1' });
  site.beforeSending = () => {
    throw new RateLimitError('reddit');
  };
  await tick();
  expect(item()).toMatchObject({ note: expect.stringMatching(/^Rate limited by reddit/) });
  site.beforeSending = () => {};
  // The text may have been published this time, so the user has to confirm again.
  at(now + 2 * hour);
  // Runs without another request from the user. That the page error turns up again proves the text
  // was really sent and not stopped by the warning, so the consent outlived the rest.
  await tick();
  expect(item()).toMatchObject({ status: 'failed', error: expect.stringContaining('The page went away') });
  expect(item()._retry).toBeUndefined();
});

test('a failed text is tried again after five minutes, three times in total, and then shows the reason', async () => {
  const { site, ask, tick, sent, store } = backlogOf();
  site.beforeSending = () => {
    throw new Error('The comment is gone. Nothing was posted.');
  };
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  const item = () => store.loadScheduledBacklog().a[0];
  const now = Date.now();
  for (const attempt of [1, 2]) {
    await tick();
    expect(item()).toMatchObject({
      _attempts: attempt,
      note: expect.stringMatching(/^The comment is gone.* Trying again at /),
    });
    expect(item()).not.toHaveProperty('status');
    // A second pass at the same time must not count as an attempt, because the item is not due
    // again yet.
    await tick();
    expect(item()._attempts).toBe(attempt);
    // A second more than five minutes for each attempt: the clock stands at 301 seconds after the
    // first and at 602 after the second, so the item is just due again.
    vi.spyOn(Date, 'now').mockReturnValue(now + attempt * 301_000);
  }
  await tick();
  const error = 'The comment is gone. Nothing was posted.';
  // On the third failure the stored error is the bare reason without “Trying again at”, and the
  // failure is announced once, not for the two attempts before.
  expect(item()).toMatchObject({ status: 'failed', error, _attempts: 3 });
  expect(sent('scheduled-item-failed')).toEqual([{ agentId: 'a', itemId: '1', error }]);
  await tick();
  site.beforeSending = () => {};
  // Three attempts are the limit for the schedule, not for the user, whose retry makes the item
  // due again.
  expect(await ask('retry-scheduled-item', { agentId: 'a', itemId: '1' })).toEqual({ ok: true });
  await tick();
  expect(site.texts).toEqual(['Reply 1']);
});

test.each([
  new Error('net::ERR_INTERNET_DISCONNECTED'),
  new SendError('Compose button not found', 'no-composer'),
])('without a network, a planned text waits until there is one (%s)', async (error) => {
  const { site, ask, tick, store, host } = backlogOf();
  site.beforeSending = () => {
    throw error;
  };
  // The second error looks like a fault of the page. Only the answer that there is no network
  // turns it into a reason to wait.
  vi.mocked(host.hasNetwork).mockResolvedValue(false);
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  const now = Date.now();
  // Five passes, more than the three attempts after which other failures are given up. Being
  // offline must not use them up, or a night without a connection would end as a failed item.
  for (let tries = 1; tries <= 5; tries++) {
    await tick();
    const [item] = store.loadScheduledBacklog().a;
    expect(item.note).toMatch(/^There is no internet connection\. Trying again at /);
    expect(item).not.toHaveProperty('status');
    at(now + tries * 301_000);
  }
  // hasNetwork still answers false here, and the text goes out all the same. The check explains a
  // failure afterwards and does not prevent a send.
  site.beforeSending = () => {};
  await tick();
  expect(site.texts).toEqual(['Reply 1']);
});

test.each([
  [
    'the wrong account stops an item at once',
    new SendError('Log in as ada.', 'other-account'),
    { status: 'failed', error: 'Log in as ada.' },
  ],
  [
    'a limit of the site delays an item by half an hour without counting an attempt',
    new RateLimitError('reddit'),
    { note: expect.stringMatching(/^Rate limited by reddit\. Trying again at /) },
  ],
])('%s, even if this happens before anything is typed', async (_, error, item) => {
  const { site, ask, tick, store } = backlogOf();
  site.beforeSending = () => {
    throw error;
  };
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  await tick();
  const [kept] = store.loadScheduledBacklog().a;
  expect(kept).toMatchObject(item);
  // Neither case counts as an attempt: the wrong account is final at once, and a limit of the site
  // says nothing against the text itself.
  expect(kept._attempts).toBeUndefined();
});

test('after a rate limit, the site is not contacted for the other planned texts', async () => {
  const { site, ask, tick, store } = backlogOf();
  const now = Date.now();
  site.beforeSending = vi.fn(() => {
    throw new RateLimitError('reddit');
  });
  for (const id of ['1', '2', '3']) {
    // Item 3 is due after 45 seconds, so it is not part of the first pass and becomes due only by
    // the second, a minute in. The rest has to cover it as well as items that were already due.
    await ask('save-scheduled-item', { agentId: 'a', item: planned(id, id === '3' ? 45_000 : -1000) });
  }
  await tick();
  at(now + 60_000);
  await tick();
  // One call for three items and two passes: the first item met the limit, and the others were
  // held back without opening the site.
  expect(site.beforeSending).toHaveBeenCalledTimes(1);
  const notes = store.loadScheduledBacklog().a.map(({ note }) => note);
  expect(notes).toEqual([
    expect.stringContaining('Rate limited'),
    ...Array(2).fill(expect.stringContaining('Reddit wants less of this account, so it rests until')),
  ]);
  site.beforeSending = () => {};
  // The rest lasts half an hour, so 31 minutes is the first look after it. Three passes a minute
  // apart leave room for all three texts.
  for (const minutes of [31, 32, 33]) {
    at(now + minutes * 60_000);
    await tick();
  }
  expect(site.texts.sort()).toEqual(['Reply 1', 'Reply 2', 'Reply 3']);
});

test('without a login an item says what to do, and is published when the user tries again', async () => {
  const { backlog, site, ask, tick, store } = backlogOf();
  site.isLoggedIn = false;
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  await tick();
  const error = 'Not logged in to reddit. Log in inside Tarvo AI, then retry this item.';
  expect(store.loadScheduledBacklog().a).toMatchObject([{ status: 'failed', error }]);
  backlog.persistDraft('a', reply('2'));
  // The draft gets the same explanation as the planned item and stays in the pending list, so it
  // can be sent once the user has logged in.
  expect(await ask('execute-backlog-item', { agentId: 'a', item: reply('2') })).toEqual({
    ok: false,
    reason: 'login_required',
    error,
  });
  expect(await ask('get-pending-backlog', 'a')).toHaveLength(1);
});

test('at the daily limit and while the account rests, items wait, say so once, and are published afterwards', async () => {
  const { site, ask, tick, store, lines, book } = backlogOf([replier('a', { commentLimitPerDay: 1 })]);
  for (const id of ['1', '2', '3']) await ask('save-scheduled-item', { agentId: 'a', item: planned(id) });
  // The first pass publishes one text and reaches the limit. The two after it find the same
  // situation, and the log must not repeat the line for them.
  for (let look = 0; look < 3; look++) await tick();
  expect(site.texts).toEqual(['Reply 1']);
  const why = 'Daily limit reached (1/1 replies). They go out after the reset.';
  expect(lines().filter((line) => line === `2 scheduled item(s) held back. ${why}`)).toHaveLength(1);
  expect(store.loadScheduledBacklog().a).toMatchObject([{ note: why }, { note: why }]);
  // Asking for it by hand does not get round the daily limit. The refusal is also left on the item
  // as a note, so the calendar shows why it is still there.
  expect(await ask('execute-scheduled-item-now', { agentId: 'a', itemId: '2' })).toEqual({
    ok: false,
    reason: 'daily_limit',
    count: 1,
    limit: 1,
    label: 'replies',
    error: 'Daily limit reached (1/1 replies).',
  });
  expect(store.loadScheduledBacklog().a[0].note).toBe(
    'It was not posted when you asked for it: Daily limit reached (1/1 replies).',
  );

  // Saves the agent without its limit of one, which leaves the pause set below as the only thing
  // that holds the remaining items back.
  store.saveAgents([replier()]);
  const reddit = { site: 'reddit', account: '' } as const;
  book.pauseAutoSending(reddit);
  await tick();
  expect(site.texts).toHaveLength(1);
  // Ending the pause at the present moment lifts it, and the next pass sends both remaining texts.
  book.pauseAutoSending(reddit, Date.now());
  await tick();
  expect(site.texts).toEqual(['Reply 1', 'Reply 2', 'Reply 3']);
});

test('after hours without the computer, posts are published an hour apart, and say why', async () => {
  const { site, ask, tick, store } = backlogOf([replier('a', { platform: 'linkedin-post' })]);
  // Minutes by which the posts are late. All three are due, the oldest first, so without spacing
  // they would leave in one go.
  for (const [id, minutes] of Object.entries({ 1: 170, 2: 100, 3: 30 })) {
    await ask('save-scheduled-item', {
      agentId: 'a',
      item: planned(id, -minutes * MINUTE, { type: 'post' }),
    });
  }
  const now = Date.now();
  // Freezes the clock, so that the new times can be compared exactly and the second pass happens
  // at the same moment as the first.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now);
  await tick();
  await tick();
  expect(site.texts).toEqual(['Reply 1']);
  const note = expect.stringMatching(/^Planned for .+ not everything comes at once\.$/);
  // One hour after now for the second post and two for the third (a 24th and a 12th of a day),
  // counted from the moment the first one left and not from the planned times.
  expect(store.loadScheduledBacklog().a).toMatchObject([
    { id: '2', scheduledAt: now + DAY / 24, note },
    { id: '3', scheduledAt: now + DAY / 12, note },
  ]);
  // The note explains a time that the schedule chose. Once the user picks one, it no longer
  // applies and must go.
  await ask('reschedule-scheduled-item', { agentId: 'a', id: '2', scheduledAt: now + DAY });
  expect(store.loadScheduledBacklog().a[0]).not.toHaveProperty('note');
  // Two hours on, only the third post is due, because the second was moved to the next day.
  clock.mockReturnValue(now + DAY / 12);
  await tick();
  expect(site.texts).toEqual(['Reply 1', 'Reply 3']);
});

test('“Tonight at 8, live” is not published the next morning: the user decides about it', async () => {
  const { site, ask, tick, store, sent } = backlogOf();
  // Twelve hours late is too late to send unasked, while two hours late still goes out. Two passes
  // follow, yet the failure is announced once.
  const late = planned('1', -12 * HOUR);
  await ask('save-scheduled-item', { agentId: 'a', item: late });
  await ask('save-scheduled-item', { agentId: 'a', item: planned('2', -2 * HOUR) });
  await tick();
  await tick();
  expect(site.texts).toEqual(['Reply 2']);
  expect(store.loadScheduledBacklog().a).toMatchObject([{ id: '1', status: 'failed', reason: 'too-late' }]);
  expect(sent('scheduled-item-failed')).toMatchObject([{ agentId: 'a', itemId: '1' }]);
  // Retrying with a time plans the text anew, so it is measured against that time and no longer
  // against the missed evening.
  await ask('retry-scheduled-item', { agentId: 'a', itemId: '1', scheduledAt: Date.now() + HOUR });
  at(Date.now() + HOUR);
  await tick();
  expect(site.texts).toEqual(['Reply 2', 'Reply 1']);
});

test('if the browser hangs while typing, the item is returned; if it was sent after all, the item is removed', async () => {
  // Only the timeouts are replaced. setImmediate stays real, because turn is needed below to let
  // pending work finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { backlog, site, ask, sent } = backlogOf();
  const { promise: stuck, resolve: goOn } = Promise.withResolvers<void>();
  backlog.persistDraft('a', reply());
  // The text is already on the site when the page hangs, so the timeout cannot say that nothing
  // was posted.
  site.afterSending = () => stuck;
  const answer = ask('execute-backlog-item', { agentId: 'a', item: reply() });
  await vi.advanceTimersByTimeAsync(120_000);
  const error =
    'Browser timed out after 120s. It may be out all the same: look there before you send it again.';
  expect(await answer).toMatchObject({ ok: false, mayBeOut: true, error });
  // If it is sent again later, the agent first checks whether it was already published.
  expect(sent('pending-backlog-updated')).toMatchObject([{ itemId: '1', action: 'updated' }]);
  expect(await ask('get-pending-backlog', 'a')).toMatchObject([{ _firstAttemptAt: expect.any(Number) }]);
  // The user has an answer, but the hanging job still holds the draft. Sending it again now could
  // publish it twice, so the request is refused until the job ends.
  expect(await ask('execute-backlog-item', { agentId: 'a', item: reply() })).toEqual(posting);
  // The hanging send ends after all and is recorded as published, even though its request was
  // answered with an error long before.
  goOn();
  await turn();
  expect(await ask('execute-backlog-item', { agentId: 'a', item: reply() })).toEqual({
    ok: true,
    alreadyPosted: true,
  });
  expect(site.texts).toEqual(['Reply 1']);
  expect(await ask('get-pending-backlog', 'a')).toEqual([]);
});

test('a planned text whose page hangs after the last key counts as possibly sent', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { site, ask, store } = backlogOf();
  const { promise: stuck, resolve: goOn } = Promise.withResolvers<void>();
  site.afterSending = () => stuck;
  // Planned an hour ahead and published by hand, so this covers the timeout outside a scheduler
  // pass.
  await ask('save-scheduled-item', { agentId: 'a', item: planned('1', HOUR) });
  const answer = ask('execute-scheduled-item-now', { agentId: 'a', itemId: '1' });
  await vi.advanceTimersByTimeAsync(120_000);
  expect(await answer).toMatchObject({ ok: false, mayBeOut: true });
  const error = expect.stringContaining('It may be out all the same');
  expect(store.loadScheduledBacklog().a).toMatchObject([{ status: 'failed', error }]);
  goOn();
  await turn();
  // The late success removes the item although it was already marked as failed. Otherwise the user
  // would be asked to check a text that is known to be out.
  expect(store.loadScheduledBacklog().a).toEqual([]);
});

test('a text that was given up because the page hangs is not sent later', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { site, ask, tick, store } = backlogOf();
  const { promise: stuck, resolve: goOn } = Promise.withResolvers<void>();
  // Hangs before the text is sent, the opposite of the two tests above. When the page comes back
  // after the timeout, the abandoned attempt must not go on and publish.
  site.beforeSending = () => stuck;
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  const look = tick();
  await vi.advanceTimersByTimeAsync(120_000);
  await look;
  goOn();
  await turn();
  expect(site.texts).toEqual([]);
  // Nothing went out, so this is an ordinary failure: one attempt is counted and the item stays
  // planned.
  expect(store.loadScheduledBacklog().a).toMatchObject([{ _attempts: 1 }]);
});

test("while runs are paused nothing is published, and a deleted agent's items are deleted too", async () => {
  const { site, pause, ask, tick, store } = backlogOf();
  await ask('save-scheduled-item', { agentId: 'a', item: planned() });
  pause.isPaused = true;
  await tick();
  expect(store.loadScheduledBacklog().a).toHaveLength(1);
  pause.isPaused = false;
  const agentsFile = join(store.dataDir, 'config.json');
  const agents = readFileSync(agentsFile);
  // A file cut off in the middle cannot be parsed, so the agents are unknown and not deleted.
  // Clearing items here would lose the user's plan over a damaged file.
  writeFileSync(agentsFile, '{"version": 2, "agen');
  await tick();
  expect(store.loadScheduledBacklog().a, 'its file may be there again').toHaveLength(1);
  writeFileSync(agentsFile, agents);
  // Now the list of agents can be read and is really empty, so the items belong to nobody and are
  // removed without being sent.
  store.saveAgents([]);
  await tick();
  expect(store.loadScheduledBacklog().a).toEqual([]);
  expect(site.texts).toEqual([]);
});

test.each([{ scheduledAt: null }, { scheduledAt: '5' }, { status: ['failed'] }, { awaitsApproval: null }])(
  'a planned text waits for the user when its plan is damaged by %j',
  async (spoilt) => {
    const { site, store, ask, tick } = backlogOf();
    const file = join(store.dataDir, 'scheduled-backlog.json');
    // Written directly to the file, so the damaged value reaches the schedule the way it would
    // from disk.
    writeFileSync(file, JSON.stringify({ a: [{ ...planned(), ...spoilt }] }));
    await tick();
    expect(site.texts).toEqual([]);
    const error = expect.stringContaining('choose a time');
    expect(store.loadScheduledBacklog().a).toMatchObject([{ status: 'failed', error }]);
    // Works without a new time even though the old one may be unusable: the user's retry makes the
    // item due, and the damaged field no longer holds it back.
    expect(await ask('retry-scheduled-item', { agentId: 'a', itemId: '1' })).toEqual({ ok: true });
    await tick();
    expect(site.texts).toHaveLength(1);
  },
);

test('a post cannot be planned for a time when its sources are too old, even if it has failed before', async () => {
  const until = Date.now() + 7 * DAY;
  // The sources hold for seven days from now and there are no other objections, so the chosen time
  // alone decides.
  const studied = { studiedPosts: { holdsUntil: () => until, flawsOf: () => undefined } };
  const { ask, store } = backlogOf([replier('r', { platform: 'reddit-post' })], {
    'reddit-post': studied,
  } as never);
  const post = { type: 'post', content: 'Pots.', context: {}, scheduledAt: 1 } as const;
  store.saveScheduledBacklog({
    r: [
      { ...post, id: 'new' },
      { ...post, id: 'failed', status: 'failed' },
    ],
  });
  // Waiting and failed items get a new time through different requests, and both have to apply the
  // same bound. A day past it is refused for both, a day before it is accepted.
  const move = (to: number) => [
    ask('reschedule-scheduled-item', { agentId: 'r', id: 'new', scheduledAt: to }),
    ask('retry-scheduled-item', { agentId: 'r', itemId: 'failed', scheduledAt: to }),
  ];
  const tooLate = { ok: false, error: expect.stringContaining('Choose an earlier time') };
  expect(await Promise.all(move(until + DAY))).toEqual([tooLate, tooLate]);
  expect(await Promise.all(move(until - DAY))).toEqual([{ ok: true }, { ok: true }]);
});

test('a post that breaks the rules of its subreddit cannot be planned in any way', async () => {
  const error = 'This subreddit requires post flair.';
  const studied = { studiedPosts: { holdsUntil: () => undefined, flawsOf: () => error } };
  const { ask, store, backlog } = backlogOf([replier('r', { platform: 'reddit-post' })], {
    'reddit-post': studied,
  } as never);
  const post = { id: '1', type: 'post', content: 'Pots.', context: {} } as const;
  const scheduledAt = Date.now() + DAY;
  backlog.persistDraft('r', post);
  const refused = { ok: false, error };
  // Both ways into the schedule are closed, for a new item and for an existing draft. The draft
  // must survive the refusal, or the user would lose the text along with the plan.
  expect(await ask('save-scheduled-item', { agentId: 'r', item: { ...post, scheduledAt } })).toEqual(refused);
  expect(await ask('schedule-pending-item', { agentId: 'r', itemId: '1', scheduledAt })).toEqual(refused);
  expect(store.loadPendingBacklog().r).toHaveLength(1);
  expect(store.loadScheduledBacklog()).toEqual({});
  // If it was planned before the rules changed, it can be restored after the user deletes it by mistake.
  const back = { agentId: 'r', item: { ...post, scheduledAt }, isBack: true } as const;
  // isBack lets the item through although flawsOf still objects, and what is stored equals the
  // given item with nothing added.
  expect(await ask('save-scheduled-item', back)).toEqual({ ok: true });
  expect(store.loadScheduledBacklog().r).toEqual([back.item]);
});
