/*
 * Follows people who accept no direct messages through the steps that come before a message: an
 * answer from a linked reply agent, a follow, and a wait for the follow-back. One browser page and
 * one simulated site serve all the tests, so `beforeEach` puts both back to one person with one
 * post. A test usually runs the agent once to get a qualified person with a waiting draft, then
 * calls `nextDay` for the next step. It compares the stored relationship with what the site
 * received from ada.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { minuteOf } from '../../src/agents/x-dm/hourly.ts';
import { HOUR } from '../../src/shared/shared.ts';
import { hurry } from '../doubles/hurry.ts';
import { readPeople } from '../doubles/x/people.ts';
import { openX, type Setup } from '../sites/x-setup.ts';
import { recordTwoUnconfirmed } from './publishing-work.ts';
import { finder, newStore, replier, xFinder } from './x-dm-setup.ts';

// Vitest lifts this call above the imports, so `pause` comes from the double as well. With the
// real timers, one call of `nextDay` would wait 25 hours.
vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

/**
 * Turns on both steps, answering and following. The linked id has to match the id of an agent in
 * the store, because that agent's state decides whether a reply can go out. Tests that need only
 * the follow pass `followQualifiedProspects` alone.
 */
const WINS_OVER = {
  engageBeforeMessaging: true,
  followQualifiedProspects: true,
  linkedTwitterReplyAgentId: 'replier',
};

let setup: Setup;
beforeAll(async () => {
  setup = await openX();
});
// If `openX` fails, `setup` is still undefined here. The optional call keeps that first error from
// being joined by a second one. Returning the promise makes Vitest wait until everything is
// closed.
afterAll(() => setup?.[Symbol.asyncDispose]());
// Posts and follows are emptied in place, so the site keeps using the same array and set. The
// troubles are replaced as a whole, which also clears one that a failed test left behind.
beforeEach(async () => {
  const { x, page } = setup;
  hurry(page);
  x.trouble = {};
  x.posts.length = 0;
  x.follows.clear();
  x.people = readPeople('- pia (Pia Lindqvist), 5120 followers, reserved: Freelance brand designer.');
  x.write('- pia, 5h ago: A client paid my invoice after 94 days today. I have framed the bank statement.');
  await setup.logIn();
});

type Finder = ReturnType<typeof xFinder>;

/** Runs the agent a day later. It first continues with the people it is getting to know. */
async function nextDay(agent: Finder, handle = 'pia') {
  // One hour more than a full day, so that anything due after 24 hours is due by now.
  await pause(25 * HOUR);
  await agent.run(true);
  return agent.known(handle);
}

// The whole path in three runs: the first leaves a draft that waits, the second answers and
// follows, and the third sees the follow-back and makes the message ready for review.
test('a person who accepts no messages is answered, followed, and written to after following back', async () => {
  const { x } = setup;
  const agent = xFinder(setup, WINS_OVER);
  await agent.run();
  const [draft] = agent.drafts();
  expect(draft).toMatchObject({ handle: 'pia', dmOpen: false, followState: 'waiting' });
  // The relationship points to its draft by id. Later steps use this link to update the right
  // message.
  expect(agent.known('pia')).toMatchObject({ state: 'qualified', message_id: draft.id });

  expect(await nextDay(agent)).toMatchObject({
    state: 'waiting_for_follow_back',
    reason: 'Waiting for follow-back',
    reply: { status: 'confirmed' },
  });
  expect(x.by('ada').map(({ text }) => text)).toEqual(['Ask for the day of their payment run next time.']);
  expect(x.isFollowing('ada', 'pia')).toBe(true);
  const news = { agentId: 'finder', messageId: draft.id };
  expect(agent.told).toContainEqual(['outreach-updated', news]);

  // A pair names the follower first, so this says that pia follows ada. The agent's own follow is
  // the reverse pair, "ada pia".
  x.follows.add('pia ada');
  expect(await nextDay(agent)).toMatchObject({ state: 'ready', reason: null });
  expect(agent.drafts()).toMatchObject([{ status: 'pending_review', followState: 'ready' }]);
  // Still one text from ada: the follow-back neither causes a second reply nor sends the message,
  // which waits for review.
  expect(x.by('ada')).toHaveLength(1);
});

test('a check that was given up does not answer anybody on the page of the next task', async () => {
  const agent = xFinder(setup, WINS_OVER);
  await agent.run();
  // Makes the page look closed while it still works, so a check that carried on regardless would
  // really publish a reply and be noticed.
  const page = vi.spyOn(setup.page, 'isClosed').mockReturnValue(true);
  expect(await nextDay(agent)).toMatchObject({ reply: null });
  expect(setup.x.by('ada')).toEqual([]);
  // The page is shared, so without this the following tests would also find it closed.
  page.mockRestore();
});

// Three obstacles in turn: the account rests, then X refuses the reply, then nothing is in the
// way. Only the refusal uses up the reply, and the follow goes ahead without it.
test('people who cannot be answered now are answered later, and can be followed even if X refuses the reply', async () => {
  const { x } = setup;
  const agent = xFinder(setup, WINS_OVER);
  await agent.run();
  await pause(24 * HOUR);
  // Recorded 24 hours after the first run and one hour before the next, so the two unconfirmed
  // texts are recent when the agent checks. The total is still 25 hours, as in `nextDay`.
  recordTwoUnconfirmed(agent.outreach.accountBook, { site: 'twitter', account: 'ada' });
  await pause(HOUR);
  await agent.run(true);
  expect(agent.known('pia')).toMatchObject({
    reason: expect.stringContaining('it rests until'),
    reply: null,
  });
  x.trouble.refuses = true;
  // The rest is over a day later, so the reply is now tried. `failed` differs from the `null`
  // above, which means that no attempt was made.
  expect(await nextDay(agent)).toMatchObject({ reply: { status: 'failed' } });
  x.trouble = {};
  expect(await nextDay(agent)).toMatchObject({ state: 'waiting_for_follow_back' });
  // The site accepts texts again, yet the failed reply is not repeated: the relationship moves on
  // to the follow with nothing published.
  expect(x.by('ada')).toEqual([]);
});

// With manual approval the reply becomes a draft of the reply agent. The relationship has to
// follow that draft through a refused attempt, a publication with a lost answer, and the end of
// the contact.
test('a reply for review waits, is published later, and is withdrawn together with the message', async () => {
  const { x } = setup;
  const reviewer = { ...replier, approvalMode: 'manual' as const };
  // The finder and the reviewer must be in the same store, since `pauseAll` changes them there and
  // the publication reads the result.
  const store = newStore({ ...finder, ...WINS_OVER }, reviewer);
  const agent = xFinder(setup, WINS_OVER, { store });
  await agent.run();
  expect(await nextDay(agent)).toMatchObject({ reply: { status: 'queued' } });
  const [reply] = agent.kept;
  expect(reply).toMatchObject({ type: 'reply', context: { author: 'pia', source: 'dm-outreach' } });
  expect(x.by('ada')).toEqual([]);

  const publish = () => agent.tools.drafts.publishNow(reviewer, reply);
  // Switches all stored agents together and keeps their other settings.
  const pauseAll = (schedulerOn: boolean) =>
    store.saveAgents(store.loadAgents().map((one) => ({ ...one, schedulerOn })));
  pauseAll(false);
  expect(await publish()).toMatchObject({ ok: false, error: expect.stringContaining('paused') });
  pauseAll(true);
  // The site does not answer, but the reply is found on the page of the post.
  x.trouble.loses = 'answer';
  expect(await publish()).toMatchObject({ ok: true });
  // The id is the one the site gave the post, so the confirmation reached the relationship even
  // though the answer to the click was lost.
  expect(agent.known('pia')).toMatchObject({ reply: { status: 'confirmed', replyId: x.by('ada')[0].id } });

  const [message] = agent.drafts();
  const stored = agent.outreach.getMessage(message.id);
  // Skipping the message ends the contact with the person as well: the relationship stops with
  // this reason, and no reply is kept for review.
  if (stored) agent.module.messenger?.note?.(agent.agent, stored, 'skipped');
  expect(agent.known('pia')).toMatchObject({ state: 'stopped', reason: 'Skipped' });
  expect(agent.kept).toEqual([]);
});

test('people who wait for an agent that is paused or deleted show the reason, until the user has fixed it', async () => {
  // With a cap of 1, the single draft from the first run already fills the review queue. The run
  // after the pause therefore reports the full queue and finds nobody new.
  const agent = xFinder(setup, { ...WINS_OVER, reviewDraftCap: 1 });
  await agent.run();
  const [message] = agent.drafts();
  const needs = () => agent.module.messenger?.needs?.(agent.agent, message);
  // Starts from the original two agents at each call and changes just one of them, so changes do
  // not add up. Clearing the link of the finder, for example, also switches the replier on again,
  // and `become({})` restores both.
  const become = (changes: object, one = replier) =>
    agent.store.saveAgents(
      [{ ...finder, ...WINS_OVER }, replier].map((now) => (now.id === one.id ? { ...now, ...changes } : now)),
    );
  expect(needs()).toBeUndefined();
  become({ schedulerOn: false });
  expect(await nextDay(agent)).toMatchObject({ state: 'qualified', reply: null });
  expect(agent.lines().at(-1), 'nobody can be looked after').toContain('already waiting for review');
  expect(needs()).toContain('Linked X Reply agent is paused or missing');
  // The explicit `undefined` overwrites the link from `WINS_OVER`. A missing link gives the same
  // reason as a paused reply agent.
  become({ linkedTwitterReplyAgentId: undefined }, finder);
  expect(needs()).toContain('Linked X Reply agent is paused or missing');
  become({ schedulerOn: false }, finder);
  expect(needs()).toContain('This agent is paused');
  become({});
  expect(needs()).toBeUndefined();
  expect(await nextDay(agent)).toMatchObject({ state: 'waiting_for_follow_back' });
  // Sets the state by hand to skip the follow-back. Once somebody is `ready`, the reply agent has
  // no more work to do, so pausing it no longer holds the message up.
  agent.outreach.xRelationships().update('ada', 'pia', { state: 'ready' });
  become({ schedulerOn: false });
  expect(needs(), 'the message can go out').toBeUndefined();
});

// A queued reply stays queued for as long as its draft exists, which the two equal days show. Once
// the draft is gone the status becomes `cancelled`, and no new reply is written in its place.
test('nobody waits any longer for a reply that the user rejected', async () => {
  const store = newStore({ ...finder, ...WINS_OVER }, { ...replier, approvalMode: 'manual' });
  const agent = xFinder(setup, WINS_OVER, { store });
  await agent.run();
  expect(await nextDay(agent)).toMatchObject({ reply: { status: 'queued' } });
  expect(await nextDay(agent)).toMatchObject({ reply: { status: 'queued' } });
  agent.kept.pop();
  expect(await nextDay(agent)).toMatchObject({ reply: { status: 'cancelled' } });
  expect(setup.x.by('ada')).toEqual([]);
});

test('nobody is followed twice if the application ended right after the click', async () => {
  const { x } = setup;
  const agent = xFinder(setup, { followQualifiedProspects: true });
  await agent.run();
  const known = agent.known('pia');
  // Records the start of a follow without clicking, which is the state an application leaves if it
  // ends between the two. The condition only narrows the type.
  if (known) agent.outreach.xRelationships().beginAction(known, 'follow');
  expect(await nextDay(agent)).toMatchObject({ reason: 'Following is not confirmed' });
  // An open record blocks a new click, because the agent cannot tell whether the first one
  // arrived.
  expect(x.isFollowing('ada', 'pia')).toBe(false);
  // Now the site shows the follow, as if the click had worked. The next check confirms the
  // existing record, so the list still has a single entry.
  x.follows.add('ada pia');
  await nextDay(agent);
  expect(agent.outreach.xRelationships().actions('ada', 'pia')).toMatchObject([
    { kind: 'follow', status: 'confirmed' },
  ]);
});

test('a first check that fails is repeated, and the account rests only after a rate limit', async () => {
  const { x } = setup;
  const agent = xFinder(setup, { followQualifiedProspects: true });
  await agent.run();
  // Asks only for rests of the kind `limit`, so a rest for another cause would not show up here.
  const rest = () => agent.outreach.accountBook.restOf('twitter', 'ada', ['limit']);
  // An unavailable profile is a problem of that person. It leaves the state at `qualified`, so the
  // follow is tried again, and it puts no rest on the account.
  x.people[0].marks.push('suspended');
  expect(await nextDay(agent)).toMatchObject({
    state: 'qualified',
    reason: 'Profile is private, unavailable, or temporarily limited',
  });
  expect(rest()).toBeUndefined();
  x.people[0].marks.pop();
  // The post begins like an error message. The follow has to succeed anyway, so words in a post
  // must not be taken for a failure of the page.
  x.posts[0].text = 'Something went wrong with every invoice that I ever sent.';
  expect(await nextDay(agent)).toMatchObject({ reason: 'Waiting for follow-back' });
  expect(x.isFollowing('ada', 'pia')).toBe(true);
  x.trouble.slowDown = true;
  await nextDay(agent);
  expect(rest()).toBeDefined();
});

test('days without a network do not count as tries to follow somebody', async () => {
  const { x, page } = setup;
  const agent = xFinder(setup, { followQualifiedProspects: true });
  await agent.run();
  // Both sides have to agree: the host reports no network, and the browser really cannot load a
  // page.
  vi.mocked(agent.tools.host.hasNetwork).mockResolvedValue(false);
  await page.setOfflineMode(true);
  // A run may reject while the browser is offline. That is accepted here, as only the stored state
  // afterwards matters.
  for (const _day of [1, 2]) await nextDay(agent).catch(() => {});
  // The page is shared, so it has to be online again before the next run and the next test.
  await page.setOfflineMode(false);
  expect(agent.known('pia')).toMatchObject({ state: 'qualified', reason: 'There is no internet connection' });
  vi.mocked(agent.tools.host.hasNetwork).mockResolvedValue(true);
  // Two lost days did not use up the tries: the first day with a network leads to the follow.
  expect(await nextDay(agent)).toMatchObject({ reason: 'Waiting for follow-back' });
  expect(x.isFollowing('ada', 'pia')).toBe(true);
});

// Five people fit into the cycle, four of them reserved. Three reserved people and the open one
// get a draft, which makes four, and the fourth reserved person is left for another day.
test('only a few people a day must be followed first, and they do not delay messages to others', async () => {
  const { x } = setup;
  x.posts.length = 0;
  const names = ['one', 'two', 'three', 'four'];
  x.people = readPeople(
    [
      ...names.map((name) => `- ${name} (${name}), reserved: Freelance designer.`),
      '- open (Open), 1 followers: Freelance designer.',
    ].join('\n'),
  );
  const agent = xFinder(setup, {
    followQualifiedProspects: true,
    prospectsPerCycle: 5,
    dmKeywords: ['nothing'],
  });
  await agent.run(true);
  expect(
    agent
      .drafts()
      .map(({ handle }) => handle)
      .sort(),
  ).toHaveLength(4);
  expect(agent.drafts().filter(({ dmOpen }) => dmOpen)).toMatchObject([{ handle: 'open' }]);
  // `null` means that the person was not evaluated. The one left over must not be recorded as
  // judged, or the next day would pass them by.
  const left = names.filter((name) => agent.outreach.wasEvaluated('finder', name) === null);
  expect(left).toHaveLength(1);

  // A person who has to wait does not take the place of others, and comes back the next day.
  await pause(HOUR);
  await agent.run(true);
  expect(agent.lines()).toContain(
    'No new candidates surfaced this cycle — will try a different search next run.',
  );
  // The daily allowance is free again, so the person who was left gets the fifth draft.
  await nextDay(agent);
  expect(agent.drafts()).toHaveLength(5);
});

test('a stop ends the work on one person, and does not affect the others', async () => {
  const { x } = setup;
  x.people = readPeople(
    [
      '- pia (Pia Lindqvist), reserved: Freelance brand designer.',
      '- tom (Tom), reserved: Freelance writer.',
    ].join('\n'),
  );
  const agent = xFinder(setup, { followQualifiedProspects: true, prospectsPerCycle: 2 });
  await agent.run(true);
  // Raises the stop at the moment the first follow reaches the site. It needs a `function` for its
  // own `this`, and it calls the method of the prototype because `x.follows.add` would lead back
  // into the spy.
  const follow = vi.spyOn(x.follows, 'add').mockImplementation(function (this: Set<string>, pair) {
    agent.user.stops = () => true;
    return Set.prototype.add.call(this, pair) as Set<string>;
  });
  await nextDay(agent);
  follow.mockRestore();
  const states = ['pia', 'tom'].map((handle) => agent.known(handle)?.state);
  // Sorted, because it does not matter who came first. One follow is complete and recorded despite
  // the stop, and the other person was not touched.
  expect(states.sort()).toEqual(['qualified', 'waiting_for_follow_back']);

  agent.user.stops = () => false;
  await nextDay(agent);
  const after = ['pia', 'tom'].map((handle) => agent.known(handle)?.state);
  expect(after).toEqual(['waiting_for_follow_back', 'waiting_for_follow_back']);
});

test('pausing all automation also ends a reply that is just being written', async () => {
  const agent = xFinder(setup, WINS_OVER);
  await agent.run();
  // Automation counts as paused from the first reply prompt on, so the pause falls between the
  // question to the model and the sending. The answer is dropped and the follow is left out too.
  agent.tools.isPaused = () => agent.prompts('reply').length > 0;
  expect(await nextDay(agent)).toMatchObject({ state: 'qualified', reply: null });
  expect(agent.prompts('reply')).toHaveLength(1);
  expect(setup.x.by('ada')).toEqual([]);
  expect(setup.x.isFollowing('ada', 'pia')).toBe(false);
});

test('after an agent is deleted, it does not continue to follow people', async () => {
  const agent = xFinder(setup, { followQualifiedProspects: true });
  await agent.run();
  const agentsFile = join(agent.store.dataDir, 'config.json');
  const agents = readFileSync(agentsFile);
  // Cuts the file off in the middle of a key, so it cannot be parsed. An unreadable list must not
  // pass for a list without the agent, which would cancel its relationships for good.
  writeFileSync(agentsFile, '{"version": 2, "agen');
  expect(await nextDay(agent), 'its file may be there again').toMatchObject({ state: 'qualified' });
  writeFileSync(agentsFile, agents);
  // Now the list is readable and the finder is really gone, because saving replaces the whole
  // list.
  agent.store.saveAgents([{ ...finder, id: 'other' }]);
  await pause(25 * HOUR);
  // The job acts only in the minute that belongs to the account, so the clock has to show that
  // minute or the job would do nothing.
  const minute = vi.spyOn(Date.prototype, 'getMinutes').mockReturnValue(minuteOf('ada'));
  await agent.jobs.find(({ name }) => name === 'relationships')?.run();
  minute.mockRestore();
  expect(agent.known('pia')).toMatchObject({ state: 'stopped', reason: 'Cancelled' });
  expect(setup.x.isFollowing('ada', 'pia')).toBe(false);
});

test('each account has its own minute for checks, unless automation is paused', async () => {
  // Pins one known result, so a change in how names are spread over the hour is noticed.
  expect(minuteOf('abc')).toBe(54);
  const agent = xFinder(setup, { followQualifiedProspects: true });
  await agent.run();
  const job = agent.jobs.find(({ name }) => name === 'relationships');
  // One minute past the right one. The remainder keeps it between 0 and 59, so 59 becomes 0.
  vi.spyOn(Date.prototype, 'getMinutes').mockReturnValue((minuteOf('ada') + 1) % 60);
  await pause(2 * HOUR);
  await job?.run();
  expect(agent.known('pia')).toMatchObject({ state: 'qualified' });
  vi.spyOn(Date.prototype, 'getMinutes').mockReturnValue(minuteOf('ada'));
  // X has limited the account, so the agent pauses.
  const rest = (rateLimitedUntil: number) =>
    agent.store.saveAgents(agent.store.loadAgents().map((one) => ({ ...one, rateLimitedUntil })));
  // The minute is right now, so only the limit, which ends two hours from now, can hold the follow
  // back.
  rest(Date.now() + 2 * HOUR);
  await job?.run();
  expect(agent.known('pia')).toMatchObject({ state: 'qualified' });
  rest(0);
  await pause(2 * HOUR);
  await job?.run();
  expect(agent.known('pia')).toMatchObject({ state: 'waiting_for_follow_back' });
});

test('one person is followed and written to as a demonstration, once, and the settings stay as before', async () => {
  const { x } = setup;
  // Replaces the marks from `beforeEach`, so pia is no longer `reserved` here.
  x.people[0].marks = ['friendly'];
  const agent = xFinder(setup);
  const request = { agentId: 'finder', linkedAgentId: 'replier' };
  const ask = () => agent.handlers['run-x-relationship-once']?.(request, { via: 'app' });
  expect(await ask()).toEqual({ ok: false, reason: 'Pause automatic work for this session first' });
  // The demonstration needs automatic work to be paused, so that no ordinary run acts at the same
  // time. The same request was refused just before for this reason.
  agent.tools.isPaused = () => true;
  const before = agent.store.loadAgents();
  expect(await ask()).toMatchObject({
    ok: true,
    status: 'pending_review',
    reason: null,
    sentAfter: 0,
    relationship: { handle: 'pia', state: 'waiting_for_follow_back', reply: { status: 'confirmed' } },
  });
  // The request names the linked agent itself. The link and the steps apply to this one call and
  // are not saved.
  expect(agent.store.loadAgents()).toEqual(before);
  expect(await ask()).toMatchObject({ reason: 'This one-prospect session has already been used' });
});
