/*
 * Checks the functions that work out, from the saved states of several agents, whom an account
 * already knows, which profiles it watches and which threads it has answered. Each test saves a
 * few agents with their state files in a temporary store, calls a collector and compares the
 * result with the expected list in its exact order. The states deliberately mix spellings,
 * duplicates, damaged entries and different accounts, so one expected list covers merging,
 * filtering and sorting together. The times in the states count from one shared moment, which
 * keeps the order of events the same whenever the tests run.
 */
import { expect, test } from 'vitest';
import {
  collectEngagedInstagramUsers,
  collectInstagramWatchlist,
  countInstagramPeerAgents,
} from '../../src/agents/common/common.ts';
import { collectEngagedLinkedInProfiles } from '../../src/agents/linkedin-outreach/known-people.ts';
import {
  collectEngagedRedditUsers,
  collectRecentRedditThreads,
} from '../../src/agents/reddit-dm/known-people.ts';
import { collectEngagedHandles } from '../../src/agents/x-dm/known-people.ts';
import type { Agent } from '../../src/shared/shared.ts';
import { temporaryStore } from '../store/temporary.ts';

/**
 * Read once when the module loads, so that `at(5)` in a state and `at(5)` in an expectation give
 * the same text. It lies a day back, which keeps hours 1 to 9 in the past.
 */
const start = Date.now() - 24 * 3600_000;
/**
 * A higher hour is more recent, and a negative one goes back before `start`: `at(-24 * 31)` is 32
 * days ago.
 */
const at = (hour: number) => new Date(start + hour * 3600_000).toISOString();

/** A store with agents that have these states. If a state is a text, it is written to the file unchanged. */
function agents(...list: [id: string, platform: string | undefined, state: unknown, more?: object][]) {
  // The cast is needed because the tests give only the fields that matter to them. `more` is
  // spread last, so it could also replace the id or the platform.
  const { store, put } = temporaryStore();
  store.saveAgents(list.map(([id, platform, , more]) => ({ id, platform, ...more }) as Agent));
  // The file name must match the one the store looks for: agent `a` on `twitter-post` gets
  // `twitter-post-state-a.json`. An agent without a platform is filed under `twitter`, but its
  // saved record still has no platform.
  for (const [id, platform, state] of list) put(`${platform ?? 'twitter'}-state-${id}.json`, state);
  return store;
}

// Agent `b` has JSON that breaks off in the middle, which must neither throw nor hide the handles
// of the others.
test('X handles of the other agents are listed once each; a broken file affects only itself', () => {
  const store = agents(
    ['a', 'twitter-post', { interactedUsers: ['@Ada', 'bob '] }],
    ['b', 'twitter-reply', '{"interactedUsers": ["lost'],
    ['c', 'twitter-reply', { interactedUsers: ['ada', 'Cy'] }],
    ['agent-default', undefined, { interactedUsers: ['dot'] }],
    ['me', 'twitter-reply', { interactedUsers: ['mine'] }],
  );
  expect(collectEngagedHandles(store, 'me')).toEqual(['ada', 'bob', 'cy', 'dot']);
});

test('Instagram agents of one account share the people they know, with what was said if known', () => {
  const log = [
    { author: 'ada', at: at(2), postUrl: '/p/1', captionSnippet: 'first', comment: 'hi', hashtag: 'tea' },
    { author: '@Ada', at: at(5), url: '/p/2', captionSnippet: 'x'.repeat(2000), reply: 'again' },
    { author: 'shop', at: at(9), comment: 'own account' },
  ];
  const store = agents(
    ['a', 'instagram', { log, interactedUsersAt: { ada: at(6) } }, { instagramHandle: 'shop' }],
    ['b', 'instagram', { interactedUsersAt: { bob: at(7) } }, { instagramHandle: '@Shop' }],
    ['c', 'instagram', { interactedUsersAt: { eve: at(8) } }, { instagramHandle: 'other' }],
    ['d', 'instagram-dm', {}, { instagramHandle: 'shop', isDraft: true }],
  );
  // The most recent contact comes first. For `ada` the time comes from `interactedUsersAt` (hour
  // 6), and the rest from her latest log entry (hour 5), whose `url` and `reply` serve as post
  // address and comment. The caption of 2000 letters is cut to 1200. `eve` belongs to another
  // account, and `shop` is the account itself.
  expect(collectEngagedInstagramUsers(store, '@Shop ', 'd')).toEqual([
    { handle: 'bob', at: at(7) },
    { handle: 'ada', at: at(6), postUrl: '/p/2', caption: 'x'.repeat(1200), comment: 'again' },
  ]);
  expect(countInstagramPeerAgents(store, '@Shop ', 'a')).toBe(2);
  // An empty account name matches no agent, rather than those that have no name set.
  expect(countInstagramPeerAgents(store, '', 'a')).toBe(0);
});

test('watched profiles of an account are listed once, pinned ones first, without paused ones', () => {
  const watch = (profileWatchlist: object) => ({ profileWatchlist });
  const own = { instagramHandle: 'shop' };
  const store = agents(
    [
      'a',
      'instagram',
      watch({ ada: { score: 90 }, bob: { score: 10 }, cy: { status: 'paused' }, shop: {} }),
      own,
    ],
    [
      'b',
      'instagram',
      watch({ Bob: { score: 5, pinned: true }, ada: { score: 20 }, dot: { score: 95 } }),
      own,
    ],
  );
  // The pinned `Bob` wins over the unpinned `bob` although 5 is less than 10, and goes before
  // higher scores. `ada` is in both lists and keeps the better score, 90. `cy` is paused, and
  // `shop` is the account that asks.
  expect(collectInstagramWatchlist(store, 'shop').map(({ handle, score }) => [handle, score])).toEqual([
    ['Bob', 5],
    ['dot', 95],
    ['ada', 90],
  ]);
});

// The same person appears as an encoded address on a country domain and as a plain path with an
// accent. A company page, a contact 32 days old and an entry that is null must all drop out
// without an error.
test('LinkedIn people are listed once however their address is written, for 30 days, per account', () => {
  const person = (profileUrl: string, hour: number, more = {}) => ({
    at: at(hour),
    name: 'José',
    profileUrl,
    ...more,
  });
  const store = agents(
    [
      'a',
      'linkedin-comment',
      {
        interactedProfiles: {
          1: person('https://de.linkedin.com/in/Jos%C3%A9/?x=1', 3, { text: 'older' }),
          2: person('https://www.linkedin.com/company/acme/', 4),
          3: person('https://www.linkedin.com/in/past', -24 * 31),
        },
      },
      { linkedinHandle: 'https://www.linkedin.com/in/Me/' },
    ],
    [
      'b',
      'linkedin-comment',
      {
        log: [
          { author: 'José', at: at(5), profileUrl: '/in/josé', targetText: 'newer', postUrl: '/feed/1' },
          { author: 'Kim', at: at(4), thread: [{ role: 'parent', profileUrl: '/in/kim', text: 'hers' }] },
        ],
      },
      { linkedinHandle: 'me' },
    ],
    ['c', 'linkedin-comment', { interactedProfiles: { 1: person('/in/eve', 6) } }, { linkedinHandle: 'you' }],
    ['broken', 'linkedin-comment', { interactedProfiles: { 1: null } }, { linkedinHandle: 'me' }],
  );
  const jose = { name: 'José', profileUrl: 'https://www.linkedin.com/in/jos%C3%A9/' };
  // `ME` matches both the full address and the bare name in `linkedinHandle`, so agents `a` and
  // `b` are read and `c` is not. The entry of hour 5 replaces that of hour 3. The log entry about
  // Kim has no address of its own, so address and text come from the parent in its thread.
  expect(collectEngagedLinkedInProfiles(store, 'ME', 'x')).toEqual([
    { ...jose, hook: 'newer', sourceUrl: '/feed/1', engagedAt: at(5) },
    {
      name: 'Kim',
      profileUrl: 'https://www.linkedin.com/in/kim/',
      hook: 'hers',
      sourceUrl: null,
      engagedAt: at(4),
    },
  ]);
  // An empty account stands for all accounts here, unlike the Instagram count above. With `b` left
  // out, `eve` comes first and the older text about José returns.
  expect(collectEngagedLinkedInProfiles(store, '', 'b')).toMatchObject([
    { engagedAt: at(6) },
    { hook: 'older' },
  ]);
});

test('Reddit people include everybody in the thread; old entries without a thread still count as answered', () => {
  // Leaving out `thread` imitates an old entry, which says what was answered but not who took
  // part.
  const entry = (url: string, hour: number, thread?: object[]) => ({
    type: 'reply',
    url,
    at: at(hour),
    title: `t${hour}`,
    subreddit: 'tea',
    thread,
  });
  const store = agents([
    'a',
    'reddit-reply',
    {
      log: [
        entry('/1', 1, [
          { author: 'u/Ada', text: 'root' },
          { author: '[deleted]', text: 'gone' },
        ]),
        entry('/1', 3, [
          { author: 'ada', text: 'later' },
          { author: 'Bob', text: 'hm' },
        ]),
        entry('/2', 2),
      ],
    },
  ]);
  // `u/Ada` and `ada` are one person, shown with the text of the later entry. `[deleted]` is no
  // person, and `/2` adds nobody.
  expect(collectEngagedRedditUsers(store, 'x')).toEqual([
    { username: 'ada', subreddit: 'tea', text: 'later', url: '/1' },
    { username: 'bob', subreddit: 'tea', text: 'hm', url: '/1' },
  ]);
  // Entries with the same address count as one thread: `/1` has two replies and takes title and
  // time from hour 3.
  expect(collectRecentRedditThreads(store)).toEqual([
    { url: '/1', title: 't3', subreddit: 'tea', at: at(3), replies: 2 },
    { url: '/2', title: 't2', subreddit: 'tea', at: at(2), replies: 1 },
  ]);
  expect(collectRecentRedditThreads(store, 1)).toHaveLength(1);
});
