/*
 * Checks the list of curated Instagram people in the main page: its order, the proposed messages,
 * removal, adding, read errors and the wording of times. `open` starts a page with a given list
 * and two pending drafts, sends `init` and goes to the list by way of the agent's card. It stores
 * the page in `main`, which the helpers read, so they work only after `open`. The tests then act
 * with mouse and keyboard and compare the calls that reach the answers.
 */
import { afterAll, afterEach, expect, test } from 'vitest';
import { relativeWatchTime } from '../../src/pages/main/people/times.ts';
import { DAY, type ListedProfile, type PendingDraft } from '../../src/shared/shared.ts';
import { at } from '../outreach/temporary.ts';
import { agent, initial } from './agents.ts';
import { type Answers, launchPages, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

let main: OpenPage;
afterEach(() => main.close());

/**
 * Negative numbers give a time in the future, so `ago(-1)` is this time tomorrow.
 */
const ago = (days: number) => new Date(Date.now() - days * DAY).toISOString();

/**
 * By default a person was added, judged and checked one day ago and is active with a score of 80.
 * Tests pass just the fields in which somebody differs from that.
 */
function person(handle: string, fields: Partial<ListedProfile> = {}): ListedProfile {
  return {
    handle,
    agentId: 'ig',
    agentName: 'Ada',
    status: 'active',
    qualifiedAt: ago(1),
    score: 80,
    scoreReasoning: 'Sells bikes.',
    pinned: false,
    source: 'auto',
    sourceHashtag: 'bikes',
    avatarUrl: '',
    addedAt: ago(1),
    lastRelevantPostAt: null,
    lastCheckedAt: ago(1),
    nextCheckAt: ago(-1),
    isNextUp: false,
    checkedRecently: false,
    ...fields,
  } as ListedProfile;
}

/**
 * `context.author` is what ties a draft to a person. The tests write it as `Mila` while the
 * profile is `mila`, so the match must ignore case.
 */
const draft = (id: string, author: string): PendingDraft => ({
  id,
  type: 'comment',
  content: `For ${author}`,
  status: 'pending',
  generatedAt: 1,
  context: { author, postUrl: `https://www.instagram.com/p/${id}/`, postText: 'A post.' },
});

async function open(people: ListedProfile[], answers: Answers = {}) {
  main = await pages.open('main', {
    answers: {
      // The list and the drafts are separate answers that the page has to join. `stranger` is on
      // no list used here, so that draft must not be shown among the people. `answers` comes last
      // and can replace the defaults.
      getInstagramWatchlist: () => people,
      getPendingBacklog: (agentId) =>
        agentId === 'ig' ? [draft('d1', 'Mila'), draft('d2', 'stranger')] : [],
      mutateInstagramWatchlist: { ok: true },
      ...answers,
    },
  });
  await main.send('init', initial([agent('ig', { platform: 'instagram', approvalMode: 'manual' })]));
  // The link is found by its text, so this step also checks that the card counts the whole list,
  // including people whom the default view hides.
  await main.page.locator(`#agent-card-ig ::-p-text(${people.length} curated people)`).click();
  await main.reads('#queue-title', 'Curated people');
}

const handles = () => main.texts('.watched-person > header b');
const press = (key: string) => main.page.keyboard.press(key as 'Enter');

test('people are sorted, each with the proposed message, and the user decides only about that', async () => {
  await open([
    person('old', { addedAt: ago(8), score: 99 }),
    person('mila'),
    person('best', { score: 90 }),
    person('paused', { pinned: true, status: 'paused' }),
    person('unjudged', { score: 95, qualifiedAt: null }),
    person('pinned', { pinned: true, score: 1 }),
  ]);
  // Pinned people come first, even with a score of 1, and among them an active one precedes a
  // paused one with 80. The others follow by score: 95, 90, 80. `old` was added eight days ago and
  // is left out until all profiles are asked for.
  expect(await handles()).toEqual(['@pinned', '@paused', '@unjudged', '@best', '@mila']);
  // `unjudged` has the higher score, but `qualifiedAt` is null, so the badge goes to the best
  // person who has been judged.
  await main.reads('.watched-person[aria-label="@best"] .badge', '★ Best match');
  await main.reads('.watched-person[aria-label="@mila"] .proposal .text', 'For Mila');
  expect(await main.page.$$('.queue-row')).toHaveLength(1);
  // The arrow key moves between proposals rather than people: one press reaches Mila's, although
  // four people stand above her. Then x asks for the reason and Enter confirms without one.
  await press('ArrowDown');
  await press('x');
  await press('Enter');
  expect(await main.called('deletePendingItem', 1)).toEqual([{ agentId: 'ig', itemId: 'd1' }]);
  await main.page.locator('::-p-text(All profiles)').click();
  expect(await handles()).toContain('@old');
});

test('people that are selected and visible are removed, with a reason to learn from', async () => {
  await open([person('mila'), person('otto'), person('old', { addedAt: ago(8) })], {
    mutateInstagramWatchlist: { ok: false, error: 'The disk is full.' },
  });
  // `old` is hidden by the default view, so two of the three people are selected. Deleting
  // somebody whom the user cannot see would be a surprise.
  await main.page.locator('::-p-text(Select all)').click();
  await main.reads('.chosen', '2 selected');
  await main.page.locator('::-p-text(Delete selected)').click();
  await main.reads('#remove-people-title', /^Remove 2 selected profiles\?/);
  await main.page.select('#remove-people select', 'Wrong topic');
  await main.page.locator('#remove-people .input').fill('  bakers ');
  await main.page.locator('#remove-people .danger').click();
  // The chosen reason and the typed words become one note, with the spaces around the words
  // removed.
  const feedback = { note: 'Wrong topic: bakers', teach: true };
  expect(await main.called('mutateInstagramWatchlist', 1)).toEqual([
    { agentId: 'ig', action: 'remove-many', handles: ['mila', 'otto'], feedback },
  ]);
  await main.reads('.toast', 'The disk is full.');
  expect(await main.texts('.chosen'), 'they are chosen for the next try').toEqual(['2 selected']);
});

test('a list of people that cannot be read is not shown as empty', async () => {
  // A rejected promise is different from an empty list: the page has to report the failure and
  // offer a button. The answer is replaced before that button is clicked, so the second read
  // succeeds.
  await open([], { getInstagramWatchlist: () => Promise.reject(new Error('Locked')) });
  await main.reads('.queue-rows .notice p', 'The profiles could not be read.');
  main.answers.getInstagramWatchlist = [person('mila')];
  await main.click('.queue-rows .notice button');
  await main.reads('.watched-person > header b', '@mila');
});

test('a refusal is shown below the handle that was typed', async () => {
  const error = 'This watchlist is limited to 30 profiles. Remove one first.';
  await open([], { mutateInstagramWatchlist: { ok: false, error } });
  await main.page.locator('.add-person').click();
  // The form is sent empty first. This must be refused in the page itself, because just one call
  // is expected at the end, the one with a handle.
  await press('Enter');
  await main.reads('#add-person .error', 'Enter an Instagram handle.');
  // The space and the @ are dropped before the call, but the capital letter is kept.
  await main.page.keyboard.type(' @Mila');
  await press('Enter');
  await main.reads('#add-person .error', error);
  expect(await main.called('mutateInstagramWatchlist', 1)).toEqual([
    { agentId: 'ig', action: 'add', handle: 'Mila' },
  ]);
});

test.each([
  [0.5 / 24, 'in under 1 hour'],
  [-0.5 / 24, 'under 1 hour ago'],
  [1.5 / 24, 'in 2 hours'],
  [-1.5 / 24, '1 hours ago'],
  [1.1, 'in 2 days'],
  [-2.9, '2 days ago'],
])('%s days from now is %s', (days, text) => {
  at('2026-12-30T12:00:00Z');
  // `ago` counts backwards, so the sign is turned: 1.1 days become a time 26.4 hours ahead. Times
  // ahead are rounded up and past ones down, so an hour and a half is "in 2 hours" but "1 hours
  // ago". Below one hour the text gives no number.
  expect(relativeWatchTime(ago(-days))).toBe(text);
});
