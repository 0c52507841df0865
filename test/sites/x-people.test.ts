/*
 * Checks how people, profiles and the notices of X are read. One site serves the tests, which
 * replace its list of people and then compare what the reader returns. The main risk covered is
 * mixing up what people write about themselves with what the site says.
 */
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { x as site } from '../../src/sites/sites.ts';
import { hurry } from '../doubles/hurry.ts';
import { readPeople } from '../doubles/x/people.ts';
import { openX, type Setup } from './x-setup.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

let setup: Setup;
beforeAll(async () => {
  setup = await openX('', '');
});
afterAll(() => setup?.[Symbol.asyncDispose]());
beforeEach(() => {
  hurry(setup.page);
  // The double is shared, so a slowdown set by one test would otherwise reach the next.
  setup.x.trouble = {};
});

test('followers are read up to the wanted number, without suggested people', async () => {
  const { x, page } = setup;
  const names = Array.from({ length: 30 }, (_, place) => `fan${place}`);
  x.people = readPeople([...names, 'stranger'].map((name) => `- ${name} (${name}): Writes.`).join('\n'));
  // An entry names the follower first and then the followed account. `stranger` gets none, and so
  // must be missing from the rows.
  for (const name of names) x.follows.add(`${name} ada`);
  const some = await site.readFollowers(page, 'ada', 12);
  expect(some.rows.map(({ handle }) => handle)).toEqual(names.slice(0, 12));
  const all = await site.readFollowers(page, 'ada', 100);
  expect(all).toMatchObject({ ended: true, rows: { length: 30 } });
  // The same request with 0 as its last argument stops early and returns fewer than 12 of the 30
  // rows.
  expect((await site.readFollowers(page, 'ada', 100, 0)).rows.length).toBeLessThan(12);
});

test('a person is identified by the address of their profile, whatever name they use', async () => {
  const { x, page } = setup;
  // The display name looks like a handle, but the result must still be `mila`.
  x.people = readPeople('- mila (@acme): Follows the rules of nobody.');
  await site.searchPeople(page, 'rules');
  expect(await site.readUserCells(page, { mainOnly: true })).toEqual([
    { handle: 'mila', name: '@acme', bio: 'Follows the rules of nobody.', followsYou: false },
  ]);
});

test('the words of people are not taken for a notice of the site', async () => {
  const { x, page } = setup;
  // Name, place and description all contain words that X uses for its own notices, and the post
  // below adds one about protected posts.
  x.people = readPeople(
    '- mila (Account suspended), 12 followers, in Rate limit exceeded: Something went wrong.',
  );
  x.posts.length = 0;
  x.write('- mila, 1h ago: These posts are protected by my dog.');
  expect(await site.readProfile(page, 'mila')).toMatchObject({
    slowDown: false,
    profile: { followers: '12 Followers' },
  });
  expect(await site.readNotice(page)).toEqual({ slowDown: false, gone: false, missing: false, empty: false });
  // The counterpart with the same people: a real slowdown must still be noticed, so ignoring
  // notices altogether would fail here.
  x.trouble.slowDown = true;
  expect(await site.readProfile(page, 'mila')).toMatchObject({ slowDown: true });
});

test('in a language that nobody knows, X says that it wants fewer requests, or that somebody is gone', async () => {
  const { x, page, speak } = setup;
  speak('eo');
  // Puts the language back even if the test fails, since later tests use the same site.
  onTestFinished(() => speak(''));
  x.people = readPeople('- mila (Mila), 12 followers: Writes.');
  // Opens the profile again for each look, so that the notice reflects the trouble or mark set
  // just before.
  const look = async () => {
    await site.openPerson(page, 'mila');
    return site.readNotice(page);
  };
  expect(await look()).toMatchObject({ slowDown: false, gone: false });
  x.trouble.slowDown = true;
  expect(await look()).toMatchObject({ slowDown: true, gone: false });
  // Cleared first, so that the suspended account is seen by itself and not behind the slowdown.
  x.trouble = {};
  x.people[0].marks.push('suspended');
  expect(await look()).toMatchObject({ slowDown: false, gone: true });
});
